/*
 * Creates the table of prepared documents with its indexes, and does nothing where they exist, so
 * it can run again. A row starts as pending with a random key of its own. Deleting the company
 * deletes its rows, while deleting a user or the booked transaction only empties the column that
 * pointed there.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The first index fits a company's list by status, newest first. The other three let the deletion
 * of a user or transaction find its rows without reading the whole table, and leave out the rows
 * where the column is empty.
 */
export const schema: SchemaSection[] = [
  {
    name: 'staged transactions',
    run: `
      -- What the assistant has prepared and nobody has booked yet.
      CREATE TABLE IF NOT EXISTS staged_transactions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        created_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        source TEXT NOT NULL DEFAULT 'ai-chat',
        action_type TEXT NOT NULL, -- the form that opens it again
        title TEXT,
        summary TEXT,
        payload JSONB NOT NULL DEFAULT '{}',
        status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'approved', 'declined')),
        request_key TEXT NOT NULL DEFAULT gen_random_uuid(), -- its form and its approval save with it, so only one of them does
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        resolved_at TIMESTAMPTZ,
        resolved_by_user_id INTEGER REFERENCES users ON DELETE SET NULL,
        result_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL
      );
      CREATE INDEX IF NOT EXISTS staged_transactions_by_company
        ON staged_transactions (company_id, status, created_at DESC);
      CREATE INDEX IF NOT EXISTS staged_transactions_by_creator ON staged_transactions (created_by_user_id)
        WHERE created_by_user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS staged_transactions_by_resolver ON staged_transactions (resolved_by_user_id)
        WHERE resolved_by_user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS staged_transactions_by_result ON staged_transactions (result_transaction_id)
        WHERE result_transaction_id IS NOT NULL;`,
  },
];

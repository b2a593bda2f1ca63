// Memorized transactions and what was made from them. All rows belong to a company.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The statements use IF NOT EXISTS, so they can run again over existing tables; for the same
 * reason a column added to a CREATE TABLE here does not reach a table that is already there.
 * document_id has no foreign key, because document_type decides which table it points into: read
 * the two together, and expect that the document may be gone. The index memorized_transactions_due
 * holds just active rows with auto_create, so a query has to repeat those conditions to use it.
 * Under inCopies, a row with auto_create becomes 'ended', which keeps it out of that index, while
 * other rows keep their status.
 */
export const templateSchema: SchemaSection = {
  name: 'memorized transactions',
  run: `
    CREATE TABLE IF NOT EXISTS memorized_transactions (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      transaction_type TEXT NOT NULL, -- 'invoice', 'bill', 'transaction' or 'journal_entry'
      template_name TEXT NOT NULL,
      entity_type TEXT NOT NULL DEFAULT 'none', -- or 'customer', 'vendor'
      entity_id INTEGER NOT NULL DEFAULT 0,
      frequency TEXT NOT NULL,
      days_in_advance INTEGER NOT NULL DEFAULT 0,
      next_date DATE NOT NULL, -- from then on the next document is due to be made
      end_date DATE,
      last_created_date DATE,
      template_data JSONB NOT NULL,
      is_active BOOLEAN NOT NULL DEFAULT TRUE,
      auto_create BOOLEAN NOT NULL DEFAULT FALSE,
      status TEXT NOT NULL DEFAULT 'active', -- or 'ended'
      sort_order INTEGER NOT NULL DEFAULT 0,
      resumed_on DATE, -- what was due before has been missed, and waits for the user's answer
      last_failure TEXT,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      written_by INTEGER REFERENCES users ON DELETE SET NULL -- the last to change the content: its documents are theirs
    );
    CREATE INDEX IF NOT EXISTS memorized_transactions_by_company ON memorized_transactions (company_id);
    CREATE INDEX IF NOT EXISTS memorized_transactions_due ON memorized_transactions (next_date)
      WHERE is_active AND status = 'active' AND auto_create;
    CREATE INDEX IF NOT EXISTS memorized_transactions_by_creator ON memorized_transactions (created_by)
      WHERE created_by IS NOT NULL;
    CREATE INDEX IF NOT EXISTS memorized_transactions_by_writer ON memorized_transactions (written_by)
      WHERE written_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS memorized_transaction_history (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      memorized_transaction_id INTEGER NOT NULL REFERENCES memorized_transactions ON DELETE CASCADE,
      created_date DATE NOT NULL, -- of the document
      occurrence_date DATE NOT NULL, -- for which it was made; a form may date it otherwise
      document_type TEXT, -- 'invoice', 'bill' or 'transaction'
      document_id INTEGER,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS memorized_transaction_history_by_template
      ON memorized_transaction_history (memorized_transaction_id, occurrence_date);
    CREATE INDEX IF NOT EXISTS memorized_transaction_history_by_document
      ON memorized_transaction_history (company_id, document_type, document_id);`,
  tables: {
    memorized_transactions: {
      inMerges: {},
      inCopies: { status: `CASE WHEN auto_create THEN 'ended' ELSE status END` },
    },
    memorized_transaction_history: { inMerges: {} },
  },
};

// Which repairs are in force, with what taking them back needs.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The statements can run again on a database that has the tables already, which is why the later
 * column comes by ALTER TABLE. An item_key joins its parts with colons: prefix p, id 12, account 7
 * and mark m give p:12:a7:m, and without account and mark p:12. If item_id is null, the whole key
 * is null, and the unique constraint doesn't compare nulls. Otherwise it allows one repair in
 * force for each item of a category; undoing deletes the row and so makes room for another.
 * Deleting an entry clears the correcting and replaced ids, which undo.ts reads as a sign that it
 * is gone.
 */
export const reviewSchema: SchemaSection = {
  name: 'repairs of the books',
  run: `
    CREATE TABLE IF NOT EXISTS review_repair_log (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      category TEXT NOT NULL,
      -- What was repaired. The key is made of it, so that it still fits after a move has given new ids.
      item_prefix TEXT NOT NULL,
      item_type TEXT NOT NULL,
      item_id INTEGER,
      item_account_id INTEGER,
      item_mark TEXT,
      item_key TEXT GENERATED ALWAYS AS (
        item_prefix || ':' || item_id::text || COALESCE(':a' || item_account_id::text, '') || COALESCE(':' || item_mark, '')
      ) STORED,
      action TEXT NOT NULL,
      document_type TEXT,
      document_id INTEGER,
      document_label TEXT,
      problem TEXT,
      amount DECIMAL(15,2) NOT NULL DEFAULT 0,
      source_transaction_id INTEGER, -- the entry that was wrong, which the repair may have deleted
      correcting_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      replaced_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
      correcting_date DATE,
      adjusted BOOLEAN NOT NULL DEFAULT FALSE,
      snapshot JSONB, -- the rows as they were; a copy has other ids, so nothing can be undone there
      applied_by INTEGER REFERENCES users ON DELETE SET NULL,
      applied_by_name TEXT, -- of somebody who is no user here
      applied_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, category, item_key)
    );
    -- Undoing writes what the snapshot says into the tables that it names: only a snapshot of this installation may do that.
    ALTER TABLE review_repair_log ADD COLUMN IF NOT EXISTS snapshot_seal TEXT;
    CREATE INDEX IF NOT EXISTS review_repair_log_by_correction ON review_repair_log (correcting_transaction_id)
      WHERE correcting_transaction_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS review_repair_log_by_replaced ON review_repair_log (replaced_transaction_id)
      WHERE replaced_transaction_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS review_repair_log_by_source ON review_repair_log (source_transaction_id)
      WHERE source_transaction_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS review_repair_log_by_user ON review_repair_log (applied_by) WHERE applied_by IS NOT NULL;

    -- What the latest scan of each company came to, and which version of the program has made it.
    CREATE TABLE IF NOT EXISTS review_repair_notices (
      company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
      program_version TEXT NOT NULL,
      repairable_count INTEGER NOT NULL
    );`,
  tables: {
    review_repair_log: {
      ids: { item_account_id: 'accounts', source_transaction_id: 'transactions', snapshot: null },
      inCopies: { snapshot: 'NULL' },
    },
    review_repair_notices: 'not transferable',
    gateway_payments_unbooked: { calledAs: ['unbooked payment'] },
  },
};

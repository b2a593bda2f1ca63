// What migrations from other products remember: each run, what it has read, and what people decided about it. All rows belong
// to a company. The runs themselves are import batches, which bank statements have too.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Everything is created only if absent, so running a section again does no harm. Columns added by
 * ALTER TABLE also reach a table that already exists, which CREATE TABLE IF NOT EXISTS would skip.
 * Deleting a batch removes its run, its list of records and its source transactions. Deleting an
 * entry merely empties transaction_id: the row and its identity stay, so the transaction can still
 * be recognized in a later file. The index on identity is not unique, so equal transactions may
 * stand side by side, while a company has one account choice for each source name.
 */
export const schema: SchemaSection[] = [
  {
    name: 'runs of migrations',
    run: `
      -- A caller may be gone when its run ends: the outcome waits here.
      CREATE TABLE IF NOT EXISTS import_runs (
        batch_id INTEGER PRIMARY KEY REFERENCES qb_import_batches ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        outcome JSONB, -- what the caller was answered; empty while the run goes on
        worked_on_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS import_runs_by_company ON import_runs (company_id);

      -- The records that a batch created, beside entries and documents, which name it themselves.
      CREATE TABLE IF NOT EXISTS import_records (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        batch_id INTEGER NOT NULL REFERENCES qb_import_batches ON DELETE CASCADE,
        record_type TEXT NOT NULL, -- 'account', 'customer', 'vendor', 'product', 'employee' or 'tracking dimension value'
        record_id INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS import_records_by_company ON import_records (company_id);
      CREATE INDEX IF NOT EXISTS import_records_by_batch ON import_records (batch_id, record_type);`,
  },
  {
    name: 'imported transactions',
    run: `
      -- A file of the next month often begins in January: what was read once is known again by these.
      CREATE TABLE IF NOT EXISTS import_source_transactions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        batch_id INTEGER NOT NULL REFERENCES qb_import_batches ON DELETE CASCADE,
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL, -- empty when people have deleted it since
        identity TEXT NOT NULL, -- a digest of date, type, number, name and total
        lines_digest TEXT NOT NULL
      );
      ALTER TABLE import_source_transactions
        ADD COLUMN IF NOT EXISTS due_date DATE, -- of an invoice or a bill, where the file has one
        ADD COLUMN IF NOT EXISTS cost_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL, -- what sold goods cost
        ADD COLUMN IF NOT EXISTS is_applied BOOLEAN NOT NULL DEFAULT FALSE; -- it has paid bills once; people may have undone that
      CREATE INDEX IF NOT EXISTS import_source_transactions_by_cost_entry
        ON import_source_transactions (cost_transaction_id) WHERE cost_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS import_source_transactions_by_identity
        ON import_source_transactions (company_id, identity);
      CREATE INDEX IF NOT EXISTS import_source_transactions_by_batch ON import_source_transactions (batch_id);
      CREATE INDEX IF NOT EXISTS import_source_transactions_by_entry ON import_source_transactions (transaction_id)
        WHERE transaction_id IS NOT NULL;

      -- Which account people chose for a name that no account has.
      CREATE TABLE IF NOT EXISTS import_account_choices (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        source_name TEXT NOT NULL, -- in lower case
        account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
        PRIMARY KEY (company_id, source_name)
      );
      CREATE INDEX IF NOT EXISTS import_account_choices_by_account ON import_account_choices (account_id);

      -- What was read of an uploaded file, until somebody imports it or a day has passed.
      CREATE TABLE IF NOT EXISTS import_files (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        filename TEXT NOT NULL,
        platform TEXT,
        transactions BYTEA NOT NULL, -- packed, one line of JSON for each
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS import_files_by_company ON import_files (company_id);`,
    tables: { import_files: 'not transferable' },
  },
];

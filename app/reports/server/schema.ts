// What reports keep of their own. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Every statement says IF NOT EXISTS, so a section can run again on a database that has its
 * tables; for the same reason, a column changed here doesn't reach a table that already exists.
 * Unique indexes on memorized reports use COALESCE(…, 0) because PostgreSQL treats nulls as
 * different from each other, and two shared folders could otherwise have the same name. Deleting a
 * folder keeps its reports, which then have none. A payment names its outside invoice by text
 * without a foreign key, so it can be stored first. The index on year-end entries helps only
 * queries that filter by those types.
 */
export const schema: SchemaSection[] = [
  {
    name: 'computed reports',
    run: `
      CREATE TABLE IF NOT EXISTS report_cache (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        report_type TEXT NOT NULL,
        cache_key TEXT NOT NULL,
        report_data JSON NOT NULL,
        data_version INTEGER NOT NULL, -- the company's when the report was computed: any other makes it stale
        query_time_ms INTEGER NOT NULL,
        generated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, report_type, cache_key)
      );

      -- Few entries, which net income leaves out: reports sum them apart.
      CREATE INDEX IF NOT EXISTS transactions_between_years ON transactions (company_id, transaction_date)
        WHERE transaction_type IN ('Year-End Close', 'Opening Balance');`,
    tables: {
      report_cache: 'not transferable',
    },
  },
  {
    name: 'invoices of other programs',
    run: `
      CREATE TABLE IF NOT EXISTS outside_invoices (
        transaction_id INTEGER PRIMARY KEY REFERENCES transactions ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL, -- by which payments know it
        UNIQUE (company_id, name)
      );

      CREATE TABLE IF NOT EXISTS outside_invoice_payments (
        transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_name TEXT NOT NULL, -- the invoice may be recorded later
        amount DECIMAL(15,2) NOT NULL,
        PRIMARY KEY (transaction_id, invoice_name)
      );
      CREATE INDEX IF NOT EXISTS outside_invoice_payments_by_company ON outside_invoice_payments (company_id);`,
  },
  {
    name: 'memorized reports',
    run: `
      -- Rows of nobody are shared with the whole company. A user's own go with the user, or they would become shared.
      CREATE TABLE IF NOT EXISTS memorized_report_folders (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE CASCADE,
        name TEXT NOT NULL,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS memorized_report_folders_by_name
        ON memorized_report_folders (company_id, COALESCE(user_id, 0), name);
      CREATE INDEX IF NOT EXISTS memorized_report_folders_by_user ON memorized_report_folders (user_id)
        WHERE user_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS memorized_reports (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE CASCADE,
        folder_id INTEGER REFERENCES memorized_report_folders ON DELETE SET NULL,
        name TEXT NOT NULL,
        description TEXT,
        report_type TEXT NOT NULL,
        config JSONB NOT NULL,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_run_at TIMESTAMPTZ
      );
      CREATE UNIQUE INDEX IF NOT EXISTS memorized_reports_by_name
        ON memorized_reports (company_id, COALESCE(user_id, 0), COALESCE(folder_id, 0), name);
      CREATE INDEX IF NOT EXISTS memorized_reports_by_folder ON memorized_reports (folder_id) WHERE folder_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS memorized_reports_by_user ON memorized_reports (user_id) WHERE user_id IS NOT NULL;`,
    tables: {
      memorized_report_folders: { private: 'user_id' },
      memorized_reports: { private: 'user_id' },
    },
  },
];

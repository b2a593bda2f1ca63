// Hours that people worked, and the projects they worked on. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'projects and time entries',
    run: `
      CREATE TABLE IF NOT EXISTS projects (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        name TEXT NOT NULL,
        code TEXT,
        description TEXT,
        status TEXT DEFAULT 'active',
        budget_hours NUMERIC,
        budget_amount DECIMAL(15,2),
        hourly_rate NUMERIC,
        start_date DATE,
        end_date DATE,
        color TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS projects_by_company ON projects (company_id);
      CREATE INDEX IF NOT EXISTS projects_by_customer ON projects (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS projects_by_creator ON projects (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS time_entries (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE SET NULL,
        customer_id INTEGER REFERENCES customers,
        project_id INTEGER REFERENCES projects,
        entry_date DATE NOT NULL,
        hours NUMERIC NOT NULL DEFAULT 0,
        description TEXT,
        billable BOOLEAN NOT NULL DEFAULT TRUE,
        hourly_rate NUMERIC,
        total_amount DECIMAL(15,2),
        invoiced BOOLEAN NOT NULL DEFAULT FALSE,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL, -- the invoice that billed the entry
        timer_start TIMESTAMPTZ,
        timer_end TIMESTAMPTZ,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS time_entries_by_company ON time_entries (company_id, entry_date);
      CREATE INDEX IF NOT EXISTS time_entries_by_user ON time_entries (user_id) WHERE user_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_customer ON time_entries (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_project ON time_entries (project_id) WHERE project_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_invoice ON time_entries (invoice_id) WHERE invoice_id IS NOT NULL;

      -- The hours of a deleted invoice can be billed again.
      CREATE OR REPLACE FUNCTION free_time_entry() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        NEW.invoiced := FALSE;
        RETURN NEW;
      END $$;
      CREATE OR REPLACE TRIGGER free_time_entry BEFORE UPDATE OF invoice_id ON time_entries
        FOR EACH ROW WHEN (OLD.invoice_id IS NOT NULL AND NEW.invoice_id IS NULL) EXECUTE FUNCTION free_time_entry();`,
  },
];

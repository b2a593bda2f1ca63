// Jobs of builders, what they cost and what is billed for them. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Every statement may run again on a database that has these tables; a column added to a CREATE
 * TABLE here doesn't reach an existing table, which needs an ALTER. Order counts: jobs and cost
 * codes precede what refers to them, and bills must already have its cn_job_id, as only the index
 * is made here. Deleting an invoice takes its application with the lines, or its release, along.
 * previous_id and the release's pay_app_id don't cascade, so with applications 1, 2 and 3 only the
 * invoice of 3 can go, and not while a release names it. Once the release is gone, the unique
 * job_id admits another.
 */
export const schema: SchemaSection[] = [
  {
    name: 'construction jobs',
    run: `
      CREATE TABLE IF NOT EXISTS cn_cost_codes (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        code TEXT NOT NULL,
        name TEXT NOT NULL,
        cost_type TEXT NOT NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        UNIQUE (company_id, code)
      );

      CREATE TABLE IF NOT EXISTS cn_jobs (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        job_number TEXT NOT NULL,
        job_name TEXT NOT NULL,
        customer_id INTEGER REFERENCES customers, -- the owner, whom the job is billed to
        site_address TEXT,
        contract_amount DECIMAL(15,2),
        retainage_percent NUMERIC NOT NULL DEFAULT 10 CHECK (retainage_percent BETWEEN 0 AND 100),
        start_date DATE,
        expected_end_date DATE,
        status TEXT NOT NULL DEFAULT 'active',
        notes TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, job_number)
      );
      CREATE INDEX IF NOT EXISTS cn_jobs_by_customer ON cn_jobs (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS cn_jobs_by_creator ON cn_jobs (created_by) WHERE created_by IS NOT NULL;

      -- Goes with its invoice. Only the last one of a job can: the next one names it, and so does the release.
      CREATE TABLE IF NOT EXISTS cn_pay_apps (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        job_id INTEGER NOT NULL REFERENCES cn_jobs,
        application_number INTEGER NOT NULL,
        previous_id INTEGER REFERENCES cn_pay_apps,
        period_to DATE NOT NULL,
        this_period_total DECIMAL(15,2) NOT NULL,
        materials_stored_total DECIMAL(15,2) NOT NULL,
        retainage_this_period DECIMAL(15,2) NOT NULL,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (job_id, application_number)
      );
      CREATE INDEX IF NOT EXISTS cn_pay_apps_by_company ON cn_pay_apps (company_id);
      CREATE INDEX IF NOT EXISTS cn_pay_apps_by_previous ON cn_pay_apps (previous_id) WHERE previous_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS cn_pay_apps_by_invoice ON cn_pay_apps (invoice_id);
      CREATE INDEX IF NOT EXISTS cn_pay_apps_by_creator ON cn_pay_apps (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS cn_pay_app_lines (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        pay_app_id INTEGER NOT NULL REFERENCES cn_pay_apps ON DELETE CASCADE,
        description TEXT NOT NULL,
        scheduled_value DECIMAL(15,2) NOT NULL,
        previous_billed DECIMAL(15,2) NOT NULL,
        this_period DECIMAL(15,2) NOT NULL,
        materials_stored DECIMAL(15,2) NOT NULL,
        sort_order INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS cn_pay_app_lines_by_application ON cn_pay_app_lines (pay_app_id, sort_order);
      CREATE INDEX IF NOT EXISTS cn_pay_app_lines_by_company ON cn_pay_app_lines (company_id);

      -- While its invoice stands, the job's retainage is billed.
      CREATE TABLE IF NOT EXISTS cn_retainage_releases (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        job_id INTEGER NOT NULL UNIQUE REFERENCES cn_jobs,
        pay_app_id INTEGER NOT NULL REFERENCES cn_pay_apps, -- the last one
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS cn_retainage_releases_by_company ON cn_retainage_releases (company_id);
      CREATE INDEX IF NOT EXISTS cn_retainage_releases_by_application ON cn_retainage_releases (pay_app_id);
      CREATE INDEX IF NOT EXISTS cn_retainage_releases_by_invoice ON cn_retainage_releases (invoice_id);

      ALTER TABLE time_entries
        ADD COLUMN IF NOT EXISTS cn_job_id INTEGER REFERENCES cn_jobs,
        ADD COLUMN IF NOT EXISTS cn_cost_code_id INTEGER REFERENCES cn_cost_codes;
      CREATE INDEX IF NOT EXISTS time_entries_by_job ON time_entries (cn_job_id)
        INCLUDE (total_amount, hours, hourly_rate) WHERE cn_job_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS time_entries_by_cost_code ON time_entries (cn_cost_code_id)
        WHERE cn_cost_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_job ON bills (cn_job_id)
        INCLUDE (status, base_currency_total, total_amount) WHERE cn_job_id IS NOT NULL;`,
  },
];

// Employees, and the payroll runs that pay them. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Gives the database its payroll tables as a list of named sections, each with SQL to run and some
 * with notes on their tables. Sections depend on their order: files, connections and runs refer to
 * employees, so that section comes first. The SQL may run again on a filled database, but IF NOT
 * EXISTS leaves an existing table as it is, so a new column needs an ALTER as external_run_id has.
 * Pay rows must balance: gross 1000.00 with 200.00 withheld needs net 800.00, employer taxes left
 * aside. An employee with pay rows can't be deleted, and voiding a run frees its provider id for
 * another import.
 */
export const schema: SchemaSection[] = [
  {
    name: 'employees',
    run: `
      CREATE TABLE IF NOT EXISTS employees (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        employee_number TEXT,
        first_name TEXT NOT NULL,
        last_name TEXT NOT NULL,
        email TEXT,
        phone TEXT,
        job_title TEXT,
        department TEXT,
        employment_type TEXT, -- 'full-time', 'part-time' or 'contractor'
        pay_type TEXT, -- 'hourly' or 'salary'
        pay_rate NUMERIC, -- for an hour, or for a year; 17.355 an hour has to stay that
        pay_frequency TEXT,
        hire_date DATE,
        termination_date DATE,
        date_of_birth DATE,
        ssn TEXT, -- encrypted
        user_id INTEGER REFERENCES users ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      ALTER TABLE employees ALTER COLUMN pay_rate TYPE NUMERIC;
      CREATE INDEX IF NOT EXISTS employees_by_name ON employees (company_id, last_name, first_name);
      CREATE INDEX IF NOT EXISTS employees_by_user ON employees (user_id) WHERE user_id IS NOT NULL;`,
    tables: { employees: { encrypted: ['ssn'] } },
  },
  {
    name: 'employee files',
    run: `
      CREATE TABLE IF NOT EXISTS employee_emergency_contacts (
        id SERIAL PRIMARY KEY,
        employee_id INTEGER NOT NULL REFERENCES employees ON DELETE CASCADE,
        name TEXT NOT NULL,
        relationship TEXT,
        phone TEXT,
        is_primary BOOLEAN NOT NULL DEFAULT FALSE
      );
      CREATE INDEX IF NOT EXISTS employee_emergency_contacts_by_employee ON employee_emergency_contacts (employee_id);
      CREATE UNIQUE INDEX IF NOT EXISTS employee_emergency_contacts_primary ON employee_emergency_contacts (employee_id)
        WHERE is_primary;

      CREATE TABLE IF NOT EXISTS employee_pay_history (
        id SERIAL PRIMARY KEY,
        employee_id INTEGER NOT NULL REFERENCES employees ON DELETE CASCADE,
        effective_date DATE NOT NULL,
        pay_type TEXT NOT NULL,
        pay_rate NUMERIC NOT NULL,
        reason TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      ALTER TABLE employee_pay_history ALTER COLUMN pay_rate TYPE NUMERIC;
      CREATE INDEX IF NOT EXISTS employee_pay_history_by_employee ON employee_pay_history (employee_id);
      CREATE INDEX IF NOT EXISTS employee_pay_history_by_creator ON employee_pay_history (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS employee_documents (
        id SERIAL PRIMARY KEY,
        employee_id INTEGER NOT NULL REFERENCES employees ON DELETE CASCADE,
        document_type TEXT NOT NULL DEFAULT 'Other',
        file_name TEXT NOT NULL,
        file_size INTEGER NOT NULL,
        file_type TEXT, -- as the sender declared it
        file_data BYTEA NOT NULL,
        uploaded_by INTEGER REFERENCES users ON DELETE SET NULL,
        uploaded_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS employee_documents_by_employee ON employee_documents (employee_id);
      CREATE INDEX IF NOT EXISTS employee_documents_by_uploader ON employee_documents (uploaded_by)
        WHERE uploaded_by IS NOT NULL;`,
  },
  {
    name: 'payroll provider connections',
    run: `
      CREATE TABLE IF NOT EXISTS payroll_connections (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        provider TEXT NOT NULL,
        access_token_encrypted TEXT,
        refresh_token_encrypted TEXT,
        token_expires_at TIMESTAMPTZ,
        external_company_id TEXT, -- the provider's id of the company
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_synced_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS payroll_connections_by_company ON payroll_connections (company_id);

      CREATE TABLE IF NOT EXISTS payroll_sync_log (
        id SERIAL PRIMARY KEY,
        connection_id INTEGER NOT NULL REFERENCES payroll_connections ON DELETE CASCADE,
        sync_type TEXT NOT NULL,
        sync_direction TEXT NOT NULL,
        status TEXT NOT NULL,
        records_processed INTEGER NOT NULL DEFAULT 0,
        records_failed INTEGER NOT NULL DEFAULT 0,
        error_message TEXT,
        started_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        completed_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS payroll_sync_log_by_connection ON payroll_sync_log (connection_id);

      CREATE TABLE IF NOT EXISTS employee_payroll_mapping (
        employee_id INTEGER NOT NULL REFERENCES employees ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES payroll_connections ON DELETE CASCADE,
        external_employee_id TEXT NOT NULL, -- the provider's id of the employee
        last_synced_at TIMESTAMPTZ,
        sync_status TEXT,
        PRIMARY KEY (employee_id, connection_id)
      );
      CREATE INDEX IF NOT EXISTS employee_payroll_mapping_by_connection ON employee_payroll_mapping (connection_id);

      -- Users who are signing in at a provider. Each state counts once.
      CREATE TABLE IF NOT EXISTS payroll_oauth_states (
        state_digest TEXT PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        user_id INTEGER REFERENCES users ON DELETE CASCADE,
        provider TEXT NOT NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS payroll_oauth_states_by_company ON payroll_oauth_states (company_id);
      CREATE INDEX IF NOT EXISTS payroll_oauth_states_by_user ON payroll_oauth_states (user_id) WHERE user_id IS NOT NULL;`,
    tables: {
      // The connection stays with the books that made it: a copy would push the staff to the same provider.
      payroll_connections: 'not transferable',
      payroll_sync_log: 'not transferable',
      employee_payroll_mapping: 'not transferable',
      payroll_oauth_states: 'not transferable',
    },
  },
  {
    name: 'payroll runs',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS payroll_provider TEXT;

      CREATE TABLE IF NOT EXISTS payroll_import_templates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER REFERENCES companies ON DELETE CASCADE, -- none for those that come with the program
        template_name TEXT NOT NULL,
        provider_name TEXT NOT NULL DEFAULT 'custom',
        column_mapping TEXT NOT NULL, -- JSON, from a field to the heading of its column
        is_default BOOLEAN NOT NULL DEFAULT FALSE
      );
      CREATE INDEX IF NOT EXISTS payroll_import_templates_by_company ON payroll_import_templates (company_id);
      CREATE UNIQUE INDEX IF NOT EXISTS payroll_import_templates_built_in ON payroll_import_templates (template_name)
        WHERE is_default;

      CREATE TABLE IF NOT EXISTS payroll_imports (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        import_date TIMESTAMPTZ NOT NULL DEFAULT now(),
        imported_by INTEGER REFERENCES users ON DELETE SET NULL,
        template_id INTEGER REFERENCES payroll_import_templates ON DELETE SET NULL,
        source_provider TEXT, -- none for paychecks that were written here
        source_file_name TEXT,
        notes TEXT,
        pay_period_start DATE,
        pay_period_end DATE,
        payment_date DATE,
        run_date DATE NOT NULL, -- the payment date, or else the day of the import: when the run counts
        total_gross_wages DECIMAL(15,2) NOT NULL,
        total_employee_taxes DECIMAL(15,2) NOT NULL,
        total_deductions DECIMAL(15,2) NOT NULL,
        total_net_pay DECIMAL(15,2) NOT NULL,
        total_employer_taxes DECIMAL(15,2) NOT NULL DEFAULT 0,
        employee_count INTEGER NOT NULL,
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'completed' -- or 'voided'
      );
      ALTER TABLE payroll_imports ADD COLUMN IF NOT EXISTS external_run_id TEXT; -- the provider's id of the run
      CREATE UNIQUE INDEX IF NOT EXISTS payroll_imports_of_provider
        ON payroll_imports (company_id, source_provider, external_run_id)
        WHERE external_run_id IS NOT NULL AND status = 'completed';
      CREATE INDEX IF NOT EXISTS payroll_imports_by_date ON payroll_imports (company_id, run_date);
      CREATE INDEX IF NOT EXISTS payroll_imports_by_import ON payroll_imports (company_id, import_date);
      CREATE INDEX IF NOT EXISTS payroll_imports_by_entry ON payroll_imports (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payroll_imports_by_template ON payroll_imports (template_id)
        WHERE template_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payroll_imports_by_importer ON payroll_imports (imported_by)
        WHERE imported_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS payroll_import_employees (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        payroll_import_id INTEGER NOT NULL REFERENCES payroll_imports ON DELETE CASCADE,
        employee_id INTEGER REFERENCES employees, -- none where the name is nobody's on file
        employee_name TEXT NOT NULL,
        gross_wages DECIMAL(15,2) NOT NULL,
        federal_tax DECIMAL(15,2) NOT NULL DEFAULT 0,
        state_tax DECIMAL(15,2) NOT NULL DEFAULT 0,
        social_security DECIMAL(15,2) NOT NULL DEFAULT 0,
        medicare DECIMAL(15,2) NOT NULL DEFAULT 0,
        health_insurance DECIMAL(15,2) NOT NULL DEFAULT 0,
        retirement DECIMAL(15,2) NOT NULL DEFAULT 0,
        other_deductions DECIMAL(15,2) NOT NULL DEFAULT 0,
        net_pay DECIMAL(15,2) NOT NULL,
        employer_taxes DECIMAL(15,2) NOT NULL DEFAULT 0,
        paycheck_detail JSONB, -- the amounts of a paycheck that was written here, one by one
        CHECK (gross_wages = federal_tax + state_tax + social_security + medicare + health_insurance + retirement
          + other_deductions + net_pay)
      );
      CREATE INDEX IF NOT EXISTS payroll_import_employees_by_run ON payroll_import_employees (payroll_import_id);
      CREATE INDEX IF NOT EXISTS payroll_import_employees_by_company ON payroll_import_employees (company_id);
      CREATE INDEX IF NOT EXISTS payroll_import_employees_by_employee ON payroll_import_employees (employee_id)
        WHERE employee_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payroll_import_employees_paychecks ON payroll_import_employees (employee_id, id)
        WHERE paycheck_detail IS NOT NULL;

      -- Which lines on sales tax accounts a later entry has moved, so that none is moved twice.
      CREATE TABLE IF NOT EXISTS payroll_tax_corrections (
        line_id INTEGER PRIMARY KEY REFERENCES transaction_entries ON DELETE CASCADE,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        transaction_id INTEGER NOT NULL REFERENCES transactions ON DELETE CASCADE
      );
      CREATE INDEX IF NOT EXISTS payroll_tax_corrections_by_company ON payroll_tax_corrections (company_id);
      CREATE INDEX IF NOT EXISTS payroll_tax_corrections_by_entry ON payroll_tax_corrections (transaction_id);`,
    tables: {
      payroll_imports: { calledAs: ['payroll run'] },
      // As the detail of a paycheck names them.
      accounts: { calledAs: ['bank account', 'tax expense account'] },
    },
  },
];

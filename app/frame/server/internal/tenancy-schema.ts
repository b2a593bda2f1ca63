// The records that every request touches. All of these tables belong to the installation, not to a company's books;
// only the audit log carries a company.
import type { SchemaSection } from '../schema.ts';

/**
 * The order matters: companies refer to users, memberships to companies, users and roles, and the
 * audit log to companies and users. Each statement can run again on a database that has it
 * already. For that reason a column added inside CREATE TABLE never reaches an existing table and
 * needs its own ALTER TABLE, as `last_activity_at` and `is_shared` have. Partial unique indexes
 * keep two rules: at most one primary admin, and at most one active session per user that isn't
 * shared, so the old one must be made inactive before the next is inserted. Deleting a user keeps
 * their audit entries without a name; deleting a company removes its entries.
 */
export const tenancySchema: SchemaSection[] = [
  {
    name: 'Installation settings and secrets',
    run: `
      CREATE TABLE IF NOT EXISTS app_secrets (
        id SERIAL PRIMARY KEY,
        secret_name VARCHAR(60) NOT NULL UNIQUE,
        secret_value TEXT NOT NULL,
        created_at TIMESTAMPTZ DEFAULT now()
      );
      CREATE TABLE IF NOT EXISTS system_settings (
        key TEXT PRIMARY KEY,
        value TEXT,
        updated_at TIMESTAMPTZ DEFAULT now()
      );`,
    tables: {
      app_secrets: 'installation',
      system_settings: 'not transferable',
    },
  },
  {
    name: 'Users and roles',
    run: `
      CREATE TABLE IF NOT EXISTS users (
        id SERIAL PRIMARY KEY,
        username TEXT NOT NULL UNIQUE,
        email TEXT NOT NULL UNIQUE,
        password_hash TEXT NOT NULL,
        is_active BOOLEAN NOT NULL DEFAULT true,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_login TIMESTAMPTZ,
        is_primary_admin BOOLEAN NOT NULL DEFAULT false,
        is_demo BOOLEAN NOT NULL DEFAULT false,
        is_admin BOOLEAN NOT NULL DEFAULT false,
        password_reset_required BOOLEAN NOT NULL DEFAULT false
      );
      CREATE UNIQUE INDEX IF NOT EXISTS users_one_primary_admin ON users (is_primary_admin) WHERE is_primary_admin;
      CREATE TABLE IF NOT EXISTS user_roles (
        id INTEGER PRIMARY KEY,
        role_name TEXT NOT NULL UNIQUE,
        description TEXT
      );
      INSERT INTO user_roles (id, role_name, description) VALUES
        (1, 'admin', 'Manages the company, its users and its settings, and works in all of its books.'),
        (2, 'manager', 'Works in all of the books and manages users and most settings.'),
        (3, 'accountant', 'Posts, corrects, reconciles and closes, and runs every report.'),
        (4, 'bookkeeper', 'Enters the daily invoices, bills, payments and journal entries.'),
        (5, 'viewer', 'Reads the books and runs reports, and changes nothing.'),
        (6, 'contractor', 'Records own hours and clocks in and out, and sees the dashboard.')
      ON CONFLICT DO NOTHING;`,
    tables: {
      users: 'installation',
      user_roles: 'installation',
    },
  },
  {
    name: 'Companies',
    run: `
      CREATE TABLE IF NOT EXISTS companies (
        id SERIAL PRIMARY KEY,
        name TEXT NOT NULL,
        address TEXT, city TEXT, state TEXT, zip TEXT, country TEXT,
        phone TEXT, email TEXT, website TEXT, tax_id TEXT, industry TEXT,
        fiscal_year_end TEXT,
        created_by INTEGER REFERENCES users (id) ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        is_active BOOLEAN NOT NULL DEFAULT true,
        is_demo BOOLEAN NOT NULL DEFAULT false,
        reporting_standard TEXT,
        fund_type TEXT,
        accounting_method TEXT,
        allow_draft_invoices BOOLEAN,
        default_invoice_status TEXT,
        default_income_account_id INTEGER,
        lock_date DATE,
        lock_date_set_by INTEGER REFERENCES users (id) ON DELETE SET NULL,
        lock_date_set_at TIMESTAMPTZ,
        data_version INTEGER NOT NULL DEFAULT 0,
        email_method TEXT,
        reply_to_email TEXT,
        invoice_thank_you_url TEXT,
        smtp_host TEXT,
        smtp_port INTEGER,
        smtp_secure BOOLEAN,
        smtp_user TEXT,
        smtp_password TEXT,
        smtp_from_name TEXT,
        smtp_from_email TEXT,
        reminder_settings JSONB
      ) WITH (fillfactor = 70);
      CREATE INDEX IF NOT EXISTS companies_created_by ON companies (created_by);
      CREATE INDEX IF NOT EXISTS companies_lock_date_set_by ON companies (lock_date_set_by)
        WHERE lock_date_set_by IS NOT NULL;`,
    tables: {
      companies: {
        ids: { default_income_account_id: 'accounts' },
        encrypted: ['smtp_password'],
        inCopies: { reminder_settings: `reminder_settings || '{"enabled": false}'` },
      },
    },
  },
  {
    name: 'Memberships and sessions',
    run: `
      CREATE TABLE IF NOT EXISTS company_users (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        role_id INTEGER REFERENCES user_roles (id),
        added_by INTEGER REFERENCES users (id) ON DELETE SET NULL,
        added_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        cfo_center_access BOOLEAN,
        UNIQUE (user_id, company_id)
      );
      ALTER TABLE company_users ADD COLUMN IF NOT EXISTS last_activity_at TIMESTAMPTZ;
      CREATE INDEX IF NOT EXISTS company_users_company ON company_users (company_id);
      CREATE INDEX IF NOT EXISTS company_users_added_by ON company_users (added_by) WHERE added_by IS NOT NULL;
      -- session_token holds a digest of the token: who reads the table, or a backup of it, can't sign in with it.
      CREATE TABLE IF NOT EXISTS active_sessions (
        id SERIAL PRIMARY KEY,
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        company_id INTEGER REFERENCES companies (id) ON DELETE SET NULL,
        session_token TEXT NOT NULL UNIQUE,
        is_active BOOLEAN NOT NULL DEFAULT true,
        expires_at TIMESTAMPTZ NOT NULL,
        last_activity_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      -- Many visitors of the hosted demo use one account at the same time.
      ALTER TABLE active_sessions ADD COLUMN IF NOT EXISTS is_shared BOOLEAN NOT NULL DEFAULT false;
      DROP INDEX IF EXISTS active_sessions_one_live;
      CREATE UNIQUE INDEX IF NOT EXISTS active_sessions_one_own ON active_sessions (user_id)
        WHERE is_active AND NOT is_shared;
      CREATE INDEX IF NOT EXISTS active_sessions_user ON active_sessions (user_id, company_id);
      CREATE INDEX IF NOT EXISTS active_sessions_company ON active_sessions (company_id) WHERE company_id IS NOT NULL;`,
    tables: {
      company_users: 'installation',
      active_sessions: 'installation',
    },
  },
  {
    name: 'Audit log',
    run: `
      CREATE TABLE IF NOT EXISTS accounting_audit_log (
        id BIGSERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
        user_id INTEGER REFERENCES users (id) ON DELETE SET NULL,
        entity_type TEXT NOT NULL,
        entity_id INTEGER,
        action TEXT NOT NULL,
        changes JSONB,
        ip_address VARCHAR(45),
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS accounting_audit_log_company ON accounting_audit_log (company_id, created_at DESC, id DESC);
      CREATE INDEX IF NOT EXISTS accounting_audit_log_entity ON accounting_audit_log (company_id, entity_type, entity_id);
      CREATE INDEX IF NOT EXISTS accounting_audit_log_action ON accounting_audit_log (company_id, action);
      CREATE INDEX IF NOT EXISTS accounting_audit_log_user ON accounting_audit_log (user_id) WHERE user_id IS NOT NULL;`,
  },
];

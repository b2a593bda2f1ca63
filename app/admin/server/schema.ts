// The tables of users' and companies' administration, beside those that every request touches. All of them belong to
// the installation.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Sections may run again on a database that has them: IF NOT EXISTS guards what is created, and
 * the two UPDATEs fill only columns that are still NULL. A recorded smtp_password_host thus stays
 * when smtp_host changes later. The tables users and companies must exist before. A section that
 * creates tables also names each of them in `tables`, so a new table needs an entry there. The
 * unique indexes on lower() can't be created while two users differ only in case. The partial
 * unique index on connection_profiles allows a user one default beside any number of other
 * profiles.
 */
export const schema: SchemaSection[] = [
  {
    name: 'Sign-in',
    run: `
      -- "Anna" and "anna" are one person to everybody who reads the names.
      CREATE UNIQUE INDEX IF NOT EXISTS users_username_any_case ON users (lower(username));
      CREATE UNIQUE INDEX IF NOT EXISTS users_email_any_case ON users (lower(email));
      CREATE TABLE IF NOT EXISTS session_audit_log (
        id BIGSERIAL PRIMARY KEY,
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        company_id INTEGER REFERENCES companies (id) ON DELETE CASCADE,
        event_type TEXT NOT NULL,
        event_description TEXT,
        device_ip VARCHAR(45),
        device_fingerprint TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS session_audit_log_user ON session_audit_log (user_id, created_at DESC);
      CREATE INDEX IF NOT EXISTS session_audit_log_company ON session_audit_log (company_id, created_at DESC);
      CREATE TABLE IF NOT EXISTS password_reset_tokens (
        id SERIAL PRIMARY KEY,
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        token TEXT NOT NULL,
        expires_at TIMESTAMPTZ NOT NULL,
        used BOOLEAN NOT NULL DEFAULT false,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS password_reset_tokens_user ON password_reset_tokens (user_id);
      CREATE TABLE IF NOT EXISTS attempt_counters (
        key TEXT PRIMARY KEY,
        attempts INTEGER NOT NULL,
        window_ends_at TIMESTAMPTZ NOT NULL
      );`,
    tables: {
      session_audit_log: 'installation',
      password_reset_tokens: 'installation',
      attempt_counters: 'installation',
    },
  },
  {
    name: 'Who decides about accounts',
    run: `
      ALTER TABLE users ADD COLUMN IF NOT EXISTS invited_to_company_id INTEGER
        REFERENCES companies (id) ON DELETE SET NULL; -- empty for people who registered themselves
      ALTER TABLE users ADD COLUMN IF NOT EXISTS deactivated_by_company BOOLEAN NOT NULL DEFAULT false;
      CREATE INDEX IF NOT EXISTS users_by_invitation ON users (invited_to_company_id)
        WHERE invited_to_company_id IS NOT NULL;
      -- An invitation creates the account and its first membership in one transaction.
      UPDATE users SET invited_to_company_id = invitation.company_id FROM company_users invitation
      WHERE invitation.user_id = users.id AND invitation.added_at = users.created_at
        AND users.invited_to_company_id IS NULL;`,
  },
  {
    name: 'Company profile',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS base_currency TEXT;
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS formation_date DATE;
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS statement_signer_name TEXT;
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS statement_signer_title TEXT;`,
  },
  {
    name: 'Where mail passwords belong',
    run: `
      -- The server for which the password was entered. No other one is told it.
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS smtp_password_host TEXT;
      UPDATE companies SET smtp_password_host = smtp_host
      WHERE smtp_password IS NOT NULL AND smtp_password_host IS NULL AND smtp_host IS NOT NULL;`,
  },
  {
    name: 'What users keep for themselves',
    run: `
      -- A column without a value stands for the usual setting.
      CREATE TABLE IF NOT EXISTS user_app_settings (
        user_id INTEGER PRIMARY KEY REFERENCES users (id) ON DELETE CASCADE,
        changelog_notifications_enabled BOOLEAN,
        changelog_last_seen_id INTEGER,
        changelog_intro_acknowledged BOOLEAN,
        changelog_welcome_modal_shown BOOLEAN,
        backup_reminder_dismissed BOOLEAN,
        home_screen TEXT,
        home_prompt_dismissed_at TIMESTAMPTZ,
        hide_ez_switch BOOLEAN,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE TABLE IF NOT EXISTS connection_profiles (
        id SERIAL PRIMARY KEY,
        user_id INTEGER NOT NULL REFERENCES users (id) ON DELETE CASCADE,
        profile_name TEXT NOT NULL,
        host TEXT NOT NULL,
        port INTEGER NOT NULL DEFAULT 5432,
        database_name TEXT NOT NULL,
        username TEXT NOT NULL,
        password_encrypted TEXT NOT NULL,
        ssl_enabled BOOLEAN NOT NULL DEFAULT true,
        is_default BOOLEAN NOT NULL DEFAULT false,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        last_used_at TIMESTAMPTZ,
        UNIQUE (user_id, profile_name)
      );
      CREATE UNIQUE INDEX IF NOT EXISTS connection_profiles_one_default ON connection_profiles (user_id) WHERE is_default;`,
    tables: {
      user_app_settings: 'not transferable',
      connection_profiles: 'not transferable',
    },
  },
  {
    // People who work only in the books of clients on other computers, and in none that are kept here.
    name: 'Staff for clients elsewhere',
    run: `
      ALTER TABLE users ADD COLUMN IF NOT EXISTS client_only_staff BOOLEAN NOT NULL DEFAULT false;
      ALTER TABLE users ADD COLUMN IF NOT EXISTS all_client_access BOOLEAN NOT NULL DEFAULT false;
      -- Its administrators manage them, and "all clients" means those that were paired for it.
      ALTER TABLE users ADD COLUMN IF NOT EXISTS
        staff_of_company_id INTEGER REFERENCES companies (id) ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS users_staff_of_company ON users (staff_of_company_id)
        WHERE staff_of_company_id IS NOT NULL;`,
  },
];

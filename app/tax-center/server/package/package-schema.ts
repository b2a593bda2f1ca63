/*
 * Keeps one row for each tax package that was published for an accountant. The statements can run
 * again at any start, since they create only what is absent, and mailed_at has its own ALTER so
 * that an existing table gets it too. A row starts as 'sent' with mailed_at null, which means
 * published but not known to be mailed.
 */
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Copies of the books get NULL for the token, so a copy can't withdraw documents that the original
 * has sent.
 */
export const packageSchema: SchemaSection = {
  name: 'Tax packages that were sent',
  run: `
    CREATE TABLE IF NOT EXISTS tax_package_sends (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      accountant_name TEXT,
      accountant_email TEXT NOT NULL,
      tax_year INTEGER NOT NULL,
      package_format TEXT NOT NULL,
      file_manifest JSONB NOT NULL DEFAULT '[]',
      package_url TEXT NOT NULL,
      access_token TEXT, -- encrypted; withdraws the documents
      expires_at TIMESTAMPTZ NOT NULL,
      status TEXT NOT NULL DEFAULT 'sent',
      revoked_at TIMESTAMPTZ,
      connect_invitation_code TEXT,
      first_opened_at TIMESTAMPTZ,
      last_opened_at TIMESTAMPTZ,
      open_count INTEGER NOT NULL DEFAULT 0,
      first_downloaded_at TIMESTAMPTZ,
      download_count INTEGER NOT NULL DEFAULT 0,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    ALTER TABLE tax_package_sends ADD COLUMN IF NOT EXISTS mailed_at TIMESTAMPTZ; -- when the mail server took the e-mail
    CREATE INDEX IF NOT EXISTS tax_package_sends_by_company ON tax_package_sends (company_id, created_at DESC);`,
  tables: { tax_package_sends: { encrypted: ['access_token'], inCopies: { access_token: 'NULL' } } },
};

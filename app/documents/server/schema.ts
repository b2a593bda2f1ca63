// What all kinds of documents share. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The SQL creates tables and adds columns only where they don't exist yet, so running it again
 * does no harm. For the same reason, a column added to a CREATE TABLE never reaches a database
 * that already has the table; it needs an ALTER TABLE such as the one for companies. Tables keyed
 * by company_id alone hold at most one row for a company. No constraint limits is_default:
 * templates.ts clears the old default itself. When document numbers merge, the larger one stays:
 * 41 and 57 give 57, so the next number isn't one that either side has used.
 */
export const schema: SchemaSection[] = [
  {
    name: 'document numbers',
    run: `
      CREATE TABLE IF NOT EXISTS document_series (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        document_type TEXT NOT NULL,
        last_number BIGINT NOT NULL, -- the largest that any document of the type ends with
        PRIMARY KEY (company_id, document_type)
      );`,
    tables: {
      document_series: { inMerges: { last_number: 'GREATEST(mine.last_number, excluded.last_number)' } },
    },
  },
  {
    name: 'how documents look',
    run: `
      CREATE TABLE IF NOT EXISTS invoice_branding (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        brand_color TEXT DEFAULT '#2563eb',
        accent_color TEXT DEFAULT '#1e40af',
        font_family TEXT DEFAULT 'Helvetica, Arial, sans-serif',
        template_style TEXT DEFAULT 'modern',
        show_logo BOOLEAN DEFAULT TRUE,
        show_company_phone BOOLEAN DEFAULT TRUE,
        show_company_email BOOLEAN DEFAULT TRUE,
        show_tax_id BOOLEAN DEFAULT FALSE,
        show_status BOOLEAN DEFAULT TRUE,
        envelope_window BOOLEAN DEFAULT FALSE,
        envelope_offset_x FLOAT8 DEFAULT 0, -- inches
        envelope_offset_y FLOAT8 DEFAULT 0,
        envelope_fold_marks BOOLEAN DEFAULT TRUE,
        custom_footer TEXT DEFAULT '',
        payment_instructions TEXT DEFAULT '',
        terms_and_conditions TEXT DEFAULT '',
        thank_you_message TEXT DEFAULT 'Thank you for your business!',
        logo_data TEXT, -- Base64
        logo_mime_type TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE TABLE IF NOT EXISTS company_invoice_payment_block (
        company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
        show_on_invoices BOOLEAN NOT NULL DEFAULT FALSE,
        zelle_recipient_name TEXT,
        zelle_email TEXT,
        zelle_phone TEXT,
        check_payable_to TEXT,
        check_mailing_address TEXT,
        ach_bank_name TEXT,
        ach_routing_number TEXT,
        ach_account_number_last4 TEXT, -- never more of the number
        ach_instructions TEXT,
        custom_instructions TEXT,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );`,
  },
  {
    name: 'document templates',
    run: `
      CREATE TABLE IF NOT EXISTS invoice_templates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        template_kind TEXT NOT NULL DEFAULT 'invoice', -- or 'estimate', or 'both'
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        field_config JSONB NOT NULL DEFAULT '{}',
        style_config JSONB NOT NULL DEFAULT '{}',
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE TABLE IF NOT EXISTS invoice_template_fields (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        field_key TEXT NOT NULL, -- stays as it is when the label changes: documents keep their values under it
        field_label TEXT NOT NULL,
        field_type TEXT NOT NULL,
        field_scope TEXT NOT NULL DEFAULT 'header',
        options JSONB,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, field_key)
      );`,
    tables: {
      invoice_templates: { calledAs: ['template'] },
    },
  },
  {
    name: 'texts of e-mails',
    run: `
      CREATE TABLE IF NOT EXISTS email_templates (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        template_type TEXT NOT NULL,
        subject_template TEXT, -- empty means the usual text
        body_template TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (company_id, template_type)
      );
      ALTER TABLE companies
        ADD COLUMN IF NOT EXISTS email_signature TEXT,
        ADD COLUMN IF NOT EXISTS hide_platform_branding BOOLEAN;`,
  },
];

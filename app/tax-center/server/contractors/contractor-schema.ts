// What the books keep for 1099 forms: who a vendor is to the tax office, the forms, and the company as their payer.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * The SQL can run again on books that already have these tables, since each statement is skipped
 * when its object exists. `CREATE TABLE IF NOT EXISTS` skips a whole table, however, so a column
 * added to an existing one needs its own `ALTER TABLE`, as `reported` has. A vendor has at most
 * one form per company and year, and a company one settings row. Deleting a company takes its
 * forms and settings along, but a vendor with a form can't be deleted, as that reference has no
 * cascade. Columns listed under `encrypted` must also be set to NULL in `inCopies` to stay out of
 * copies.
 */
export const contractorSchema: SchemaSection = {
  name: '1099 forms',
  run: `
    -- Eligible and numbered are vendors by columns of their own area.
    ALTER TABLE vendors
      ADD COLUMN IF NOT EXISTS tin_type TEXT,
      ADD COLUMN IF NOT EXISTS w9_received BOOLEAN NOT NULL DEFAULT FALSE,
      ADD COLUMN IF NOT EXISTS w9_received_date DATE,
      ADD COLUMN IF NOT EXISTS same_person_as_id INTEGER REFERENCES vendors ON DELETE SET NULL; -- who carries the 1099
    CREATE INDEX IF NOT EXISTS vendors_by_same_person ON vendors (same_person_as_id) WHERE same_person_as_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS form_1099s (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      vendor_id INTEGER NOT NULL REFERENCES vendors,
      tax_year INTEGER NOT NULL,
      status TEXT NOT NULL DEFAULT 'draft', -- then 'submitting', 'submitted', 'transmitting', 'filed'
      nonemployee_compensation DECIMAL(15,2) NOT NULL, -- box 1
      submitted_encrypted TEXT, -- payer and recipient as they were submitted, as JSON
      claimed_at TIMESTAMPTZ, -- when the e-file service was asked to take or transmit it
      tb_environment TEXT, -- where the following ids are valid
      tb_payee_ref TEXT, -- made for each attempt, so that the service can be asked about one whose answer was lost
      tb_submission_id TEXT,
      tb_record_id TEXT,
      irs_status TEXT,
      irs_status_detail TEXT,
      transmitted_at TIMESTAMPTZ,
      filed_at TIMESTAMPTZ,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, tax_year, vendor_id)
    );
    CREATE INDEX IF NOT EXISTS form_1099s_by_vendor ON form_1099s (vendor_id);
    -- Whose payments a form reported when it was submitted, as {"vendorIds": […]}: names may be unlinked since.
    ALTER TABLE form_1099s ADD COLUMN IF NOT EXISTS reported JSONB;

    CREATE TABLE IF NOT EXISTS form_1099_settings (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
      payer_name TEXT,
      payer_name_line2 TEXT,
      payer_tin TEXT,
      payer_address1 TEXT,
      payer_address2 TEXT,
      payer_city TEXT,
      payer_state TEXT,
      payer_zip TEXT,
      payer_phone TEXT,
      efile_provider TEXT,
      efile_api_key TEXT, -- encrypted, as are the secret and the token
      tb_client_id TEXT,
      tb_client_secret TEXT,
      tb_user_token TEXT,
      tb_environment TEXT,
      tb_business_id TEXT,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );`,
  tables: {
    form_1099s: { ids: { tb_submission_id: null, tb_record_id: null } },
    form_1099_settings: {
      encrypted: ['efile_api_key', 'tb_client_secret', 'tb_user_token'],
      ids: { tb_client_id: null, tb_business_id: null },
      // A copy files nothing in the company's name.
      inCopies: { efile_api_key: 'NULL', tb_client_secret: 'NULL', tb_user_token: 'NULL' },
    },
  },
};

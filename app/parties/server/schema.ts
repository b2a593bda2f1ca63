// Customers, vendors, their contacts, and the sales reps who serve customers. All of their rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { taxNumberEncryption } from './tax-numbers.ts';

/**
 * Order counts: contacts and sales reps refer to the tables of the first section, and the last
 * section alters customers. CREATE TABLE IF NOT EXISTS skips a table that exists, so a new column
 * needs ALTER TABLE with ADD COLUMN IF NOT EXISTS to reach it. Deleting a company takes all these
 * rows along. Deleting a vendor removes its contacts but only empties `vendor_id` on a rep, while
 * a rep named on a transaction can't be deleted. `inactive` is computed from `is_active` and can't
 * be written itself.
 */
export const schema: SchemaSection[] = [
  {
    name: 'customers and vendors',
    run: `
      CREATE TABLE IF NOT EXISTS customers (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_name TEXT NOT NULL,
        company_name VARCHAR(100),
        first_name TEXT,
        last_name TEXT,
        email TEXT, -- email and phone follow the primary contact
        phone TEXT,
        address VARCHAR(255),
        city VARCHAR(50),
        state VARCHAR(50),
        zip TEXT,
        country TEXT,
        notes TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        inactive BOOLEAN GENERATED ALWAYS AS (NOT is_active) STORED,
        contact_type TEXT,
        default_restrict_payment_methods TEXT,
        default_pass_processing_fee BOOLEAN,
        intercompany_partner_company_id INTEGER REFERENCES companies ON DELETE SET NULL,
        reminder_override JSONB,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, customer_name)
      );
      CREATE INDEX IF NOT EXISTS customers_by_partner ON customers (intercompany_partner_company_id)
        WHERE intercompany_partner_company_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS vendors (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_name TEXT NOT NULL,
        company_name VARCHAR(100),
        email TEXT, -- email and phone follow the primary contact
        phone TEXT,
        address VARCHAR(255),
        city VARCHAR(50),
        state VARCHAR(50),
        zip TEXT,
        country TEXT,
        notes TEXT,
        payment_terms TEXT,
        tax_id TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        zelle_recipient_name TEXT,
        zelle_recipient_type TEXT NOT NULL DEFAULT 'business',
        zelle_email TEXT,
        zelle_phone TEXT,
        intercompany_partner_company_id INTEGER REFERENCES companies ON DELETE SET NULL,
        default_expense_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        is_1099_eligible BOOLEAN NOT NULL DEFAULT FALSE,
        vendor_1099_type TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, vendor_name)
      );
      CREATE INDEX IF NOT EXISTS vendors_by_partner ON vendors (intercompany_partner_company_id)
        WHERE intercompany_partner_company_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS vendors_by_expense_account ON vendors (default_expense_account_id)
        WHERE default_expense_account_id IS NOT NULL;`,
  },
  taxNumberEncryption,
  {
    name: 'contacts of customers and vendors',
    run: `
      CREATE TABLE IF NOT EXISTS customer_contacts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers ON DELETE CASCADE,
        contact_name TEXT,
        email TEXT,
        phone TEXT,
        role TEXT NOT NULL DEFAULT 'Billing',
        is_primary BOOLEAN NOT NULL DEFAULT FALSE,
        receives_invoices BOOLEAN NOT NULL DEFAULT TRUE,
        receives_statements BOOLEAN NOT NULL DEFAULT TRUE,
        receives_estimates BOOLEAN NOT NULL DEFAULT TRUE,
        sort_order INTEGER NOT NULL DEFAULT 0,
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_contacts_by_customer ON customer_contacts (customer_id);
      CREATE INDEX IF NOT EXISTS customer_contacts_by_company ON customer_contacts (company_id);

      CREATE TABLE IF NOT EXISTS vendor_contacts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER NOT NULL REFERENCES vendors ON DELETE CASCADE,
        contact_name TEXT,
        email TEXT,
        phone TEXT,
        role TEXT NOT NULL DEFAULT 'Billing',
        is_primary BOOLEAN NOT NULL DEFAULT FALSE,
        receives_invoices BOOLEAN NOT NULL DEFAULT TRUE, -- a vendor's bills
        receives_statements BOOLEAN NOT NULL DEFAULT TRUE,
        sort_order INTEGER NOT NULL DEFAULT 0,
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS vendor_contacts_by_vendor ON vendor_contacts (vendor_id);
      CREATE INDEX IF NOT EXISTS vendor_contacts_by_company ON vendor_contacts (company_id);`,
  },
  {
    name: 'sales reps',
    run: `
      CREATE TABLE IF NOT EXISTS sales_reps (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        initials TEXT,
        email TEXT,
        phone TEXT,
        rep_type TEXT,
        default_commission_percent DECIMAL(5,2),
        notes TEXT,
        vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS sales_reps_by_vendor ON sales_reps (vendor_id) WHERE vendor_id IS NOT NULL;

      -- Whose sale an entry is, where no document says so.
      ALTER TABLE transactions ADD COLUMN IF NOT EXISTS sales_rep_id INTEGER REFERENCES sales_reps;
      CREATE INDEX IF NOT EXISTS transactions_by_rep ON transactions (sales_rep_id) WHERE sales_rep_id IS NOT NULL;`,
  },
  {
    name: 'related parties of customers',
    run: `
      ALTER TABLE customers
        ADD COLUMN IF NOT EXISTS client_type TEXT,
        ADD COLUMN IF NOT EXISTS coi_related_parties JSONB; -- whose interests are theirs: [{ name, relationship, notes }]`,
  },
];

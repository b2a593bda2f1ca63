// Invoices and estimates. All of their rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'invoices',
    run: `
      CREATE TABLE IF NOT EXISTS invoices (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        invoice_number TEXT NOT NULL,
        invoice_date DATE NOT NULL,
        due_date DATE,
        status TEXT NOT NULL DEFAULT 'draft',
        subtotal DECIMAL(15,2) NOT NULL DEFAULT 0,
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        amount_paid DECIMAL(15,2) NOT NULL DEFAULT 0,
        currency VARCHAR(3), -- empty means US dollars
        exchange_rate NUMERIC, -- units of the invoice's currency for one US dollar
        payment_terms TEXT,
        notes TEXT,
        transaction_id INTEGER REFERENCES transactions, -- empty until the invoice is posted
        ar_account_id INTEGER REFERENCES accounts,
        sales_rep_id INTEGER REFERENCES sales_reps,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS invoices_by_date ON invoices (company_id, invoice_date);
      CREATE INDEX IF NOT EXISTS invoices_by_customer ON invoices (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_unpaid ON invoices (company_id, customer_id) WHERE total_amount > amount_paid;
      CREATE INDEX IF NOT EXISTS invoices_by_entry ON invoices (transaction_id) WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_receivable ON invoices (ar_account_id) WHERE ar_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_rep ON invoices (sales_rep_id) WHERE sales_rep_id IS NOT NULL;`,
  },
  {
    name: 'invoices as documents',
    run: `
      ALTER TABLE invoices
        ADD COLUMN IF NOT EXISTS tax_rate NUMERIC, -- percent, for lines without a rate of their own
        ADD COLUMN IF NOT EXISTS tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS currency_code VARCHAR(3), -- the same as currency, under the name that papers use
        ADD COLUMN IF NOT EXISTS base_currency_total DECIMAL(15,2), -- in US dollars
        ADD COLUMN IF NOT EXISTS balance_due DECIMAL(15,2),
        ADD COLUMN IF NOT EXISTS payment_status TEXT,
        ADD COLUMN IF NOT EXISTS last_payment_date DATE,
        ADD COLUMN IF NOT EXISTS internal_notes TEXT,
        ADD COLUMN IF NOT EXISTS class_id INTEGER REFERENCES classes ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS location_id INTEGER REFERENCES tracking_locations ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS template_id INTEGER,
        ADD COLUMN IF NOT EXISTS custom_fields JSONB,
        ADD COLUMN IF NOT EXISTS restrict_payment_methods TEXT, -- 'all', 'ach_only' or 'card_only'; empty follows the customer
        ADD COLUMN IF NOT EXISTS pass_processing_fee_to_customer BOOLEAN,
        ADD COLUMN IF NOT EXISTS stripe_payment_link_id TEXT,
        ADD COLUMN IF NOT EXISTS intercompany_partner_company_id INTEGER REFERENCES companies ON DELETE SET NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS invoices_by_number ON invoices (company_id, invoice_number);
      CREATE INDEX IF NOT EXISTS invoices_by_tax_code ON invoices (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_class ON invoices (class_id) WHERE class_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_location ON invoices (location_id) WHERE location_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_partner ON invoices (intercompany_partner_company_id)
        WHERE intercompany_partner_company_id IS NOT NULL;

      -- Whoever changes a total or what was paid, the balance follows.
      CREATE OR REPLACE FUNCTION invoices_derive_balance() RETURNS trigger LANGUAGE plpgsql AS $$
      BEGIN
        NEW.balance_due := COALESCE(NEW.total_amount, 0) - COALESCE(NEW.amount_paid, 0);
        NEW.payment_status := CASE
          WHEN COALESCE(NEW.amount_paid, 0) <= 0 THEN 'unpaid'
          WHEN NEW.balance_due <= 0.005 THEN 'paid'
          ELSE 'partial'
        END;
        RETURN NEW;
      END $$;
      CREATE OR REPLACE TRIGGER invoices_derive_balance BEFORE INSERT OR UPDATE OF total_amount, amount_paid
        ON invoices FOR EACH ROW EXECUTE FUNCTION invoices_derive_balance();
      UPDATE invoices SET total_amount = total_amount WHERE balance_due IS NULL;

      CREATE TABLE IF NOT EXISTS invoice_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        line_type TEXT NOT NULL DEFAULT 'item',
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_price NUMERIC NOT NULL DEFAULT 0, -- the percentage, on lines that are one
        tax_rate NUMERIC, -- percent; empty means the invoice's
        tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        product_id INTEGER REFERENCES products,
        account_id INTEGER REFERENCES accounts, -- the income account that the line credits
        from_group_id INTEGER REFERENCES products ON DELETE SET NULL, -- the group that the line was expanded from
        time_entry_id INTEGER,
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS invoice_items_by_invoice ON invoice_items (invoice_id);
      CREATE INDEX IF NOT EXISTS invoice_items_by_company ON invoice_items (company_id);
      CREATE INDEX IF NOT EXISTS invoice_items_by_tax_code ON invoice_items (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_product ON invoice_items (product_id) WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_account ON invoice_items (account_id) WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_group ON invoice_items (from_group_id) WHERE from_group_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_time_entry ON invoice_items (time_entry_id) WHERE time_entry_id IS NOT NULL;`,
  },
  {
    name: 'estimates',
    run: `
      CREATE TABLE IF NOT EXISTS estimates (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        estimate_number TEXT NOT NULL,
        estimate_date DATE NOT NULL,
        expiration_date DATE,
        status TEXT NOT NULL DEFAULT 'draft',
        subtotal DECIMAL(15,2) NOT NULL DEFAULT 0,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        notes TEXT,
        sales_rep_id INTEGER REFERENCES sales_reps,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, estimate_number)
      );
      CREATE INDEX IF NOT EXISTS estimates_by_customer ON estimates (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS estimates_by_rep ON estimates (sales_rep_id) WHERE sales_rep_id IS NOT NULL;`,
  },
];

// Invoices and estimates. All of their rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The order of the sections matters: invoice_items gets estimate_item_id only under the billing of
 * estimates, because estimate_items must exist first. Statements are written to be repeatable, so
 * a column added inside an existing CREATE TABLE never reaches a database that has the table; it
 * needs an ALTER. The balance trigger fires on inserts and on updates that name total_amount or
 * amount_paid, which is why setting a total to itself fills older rows. A total of 100 with 40
 * paid gives 60 and 'partial', with 100 paid 0 and 'paid'; a total of 0 with nothing paid stays
 * 'unpaid', as that case comes first.
 */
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
      DROP INDEX IF EXISTS invoices_by_customer;
      CREATE INDEX IF NOT EXISTS invoices_of_customer ON invoices (customer_id, transaction_id)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_unpaid ON invoices (company_id, customer_id) WHERE total_amount > amount_paid;
      -- What the sums above a list of all invoices are made of: the rows themselves take twice as long to read.
      CREATE INDEX IF NOT EXISTS invoices_sums ON invoices (company_id)
        INCLUDE (exchange_rate, status, total_amount, amount_paid, due_date);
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
    name: 'deposits asked for on invoices',
    run: `
      ALTER TABLE invoices
        ADD COLUMN IF NOT EXISTS deposit_type TEXT, -- 'percent' or 'fixed'; empty without a deposit
        ADD COLUMN IF NOT EXISTS deposit_value NUMERIC;`,
  },
  {
    name: 'invoices from elsewhere',
    run: `
      -- An invoice that stands for one line of an entry, which it has not posted: what a customer owed before.
      ALTER TABLE invoices
        ADD COLUMN IF NOT EXISTS import_batch_id INTEGER,
        ADD COLUMN IF NOT EXISTS journal_line_id INTEGER REFERENCES transaction_entries;
      CREATE UNIQUE INDEX IF NOT EXISTS invoices_by_journal_line ON invoices (journal_line_id)
        WHERE journal_line_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoices_by_import ON invoices (import_batch_id) WHERE import_batch_id IS NOT NULL;`,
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
  {
    name: 'estimates as documents',
    run: `
      ALTER TABLE estimates
        ADD COLUMN IF NOT EXISTS tax_rate NUMERIC, -- percent, for lines without a rate of their own
        ADD COLUMN IF NOT EXISTS tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        ADD COLUMN IF NOT EXISTS discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        ADD COLUMN IF NOT EXISTS currency VARCHAR(3), -- empty means US dollars
        ADD COLUMN IF NOT EXISTS exchange_rate NUMERIC, -- units of the estimate's currency for one US dollar
        ADD COLUMN IF NOT EXISTS base_currency_total DECIMAL(15,2), -- in US dollars
        ADD COLUMN IF NOT EXISTS transaction_id INTEGER, -- every document has one; an estimate posts nothing
        ADD COLUMN IF NOT EXISTS retainage_percent NUMERIC,
        ADD COLUMN IF NOT EXISTS template_id INTEGER,
        ADD COLUMN IF NOT EXISTS custom_fields JSONB;
      CREATE INDEX IF NOT EXISTS estimates_by_date ON estimates (company_id, estimate_date);
      CREATE INDEX IF NOT EXISTS estimates_by_tax_code ON estimates (tax_code_id) WHERE tax_code_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS estimate_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        estimate_id INTEGER NOT NULL REFERENCES estimates ON DELETE CASCADE,
        line_type TEXT NOT NULL DEFAULT 'item',
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_price NUMERIC NOT NULL DEFAULT 0, -- the percentage, on lines that are one
        tax_rate NUMERIC, -- percent; empty means the estimate's
        tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        product_id INTEGER REFERENCES products,
        account_id INTEGER REFERENCES accounts,
        from_group_id INTEGER REFERENCES products ON DELETE SET NULL, -- the group that the line was expanded from
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS estimate_items_by_estimate ON estimate_items (estimate_id);
      CREATE INDEX IF NOT EXISTS estimate_items_by_company ON estimate_items (company_id);
      CREATE INDEX IF NOT EXISTS estimate_items_by_tax_code ON estimate_items (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS estimate_items_by_product ON estimate_items (product_id) WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS estimate_items_by_account ON estimate_items (account_id) WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS estimate_items_by_group ON estimate_items (from_group_id) WHERE from_group_id IS NOT NULL;`,
  },
  {
    name: 'billing of estimates',
    run: `
      CREATE TABLE IF NOT EXISTS estimate_invoices (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        estimate_id INTEGER NOT NULL REFERENCES estimates ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL UNIQUE REFERENCES invoices ON DELETE CASCADE,
        status_before TEXT NOT NULL, -- the estimate's, which it gets back when the invoice of its conversion is deleted
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS estimate_invoices_by_company ON estimate_invoices (company_id);
      CREATE INDEX IF NOT EXISTS estimate_invoices_by_estimate ON estimate_invoices (estimate_id);

      -- The estimate's line that an invoice's line bills. What is left of it is worked out from here.
      ALTER TABLE invoice_items
        ADD COLUMN IF NOT EXISTS estimate_item_id INTEGER REFERENCES estimate_items ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS invoice_items_by_estimate_item ON invoice_items (estimate_item_id)
        WHERE estimate_item_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS payment_schedule_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        entity_type TEXT NOT NULL, -- 'estimate' or 'invoice'
        entity_id INTEGER NOT NULL,
        label TEXT NOT NULL,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        due_date DATE,
        due_condition TEXT,
        status TEXT NOT NULL DEFAULT 'pending',
        payment_id INTEGER,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL, -- the one that billed this draw of an estimate
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS payment_schedule_items_by_document
        ON payment_schedule_items (company_id, entity_type, entity_id);
      CREATE INDEX IF NOT EXISTS payment_schedule_items_by_invoice ON payment_schedule_items (invoice_id)
        WHERE invoice_id IS NOT NULL;`,
  },
  {
    name: 'signatures of estimates',
    run: `
      ALTER TABLE companies
        ADD COLUMN IF NOT EXISTS acceptance_terms_text TEXT,
        ADD COLUMN IF NOT EXISTS acceptance_default_expiry_days INTEGER;
      ALTER TABLE estimates
        ADD COLUMN IF NOT EXISTS acceptance_token TEXT,
        ADD COLUMN IF NOT EXISTS acceptance_token_expires_at TIMESTAMPTZ, -- empty: never
        ADD COLUMN IF NOT EXISTS accepted_at TIMESTAMPTZ,
        ADD COLUMN IF NOT EXISTS accepted_by_name TEXT,
        ADD COLUMN IF NOT EXISTS accepted_by_email TEXT,
        ADD COLUMN IF NOT EXISTS accepted_by_title TEXT,
        ADD COLUMN IF NOT EXISTS signature_type TEXT,
        ADD COLUMN IF NOT EXISTS signature_data TEXT, -- an image as a data URL
        ADD COLUMN IF NOT EXISTS signature_ip TEXT,
        ADD COLUMN IF NOT EXISTS signature_user_agent TEXT,
        ADD COLUMN IF NOT EXISTS signature_hash TEXT,
        ADD COLUMN IF NOT EXISTS acceptance_terms_text TEXT,
        ADD COLUMN IF NOT EXISTS declined_at TIMESTAMPTZ,
        ADD COLUMN IF NOT EXISTS decline_reason TEXT;
      CREATE UNIQUE INDEX IF NOT EXISTS estimates_by_token ON estimates (acceptance_token)
        WHERE acceptance_token IS NOT NULL;

      CREATE TABLE IF NOT EXISTS estimate_acceptance_events (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        estimate_id INTEGER NOT NULL REFERENCES estimates ON DELETE CASCADE,
        event_type TEXT NOT NULL,
        actor_name TEXT,
        actor_email TEXT,
        ip_address TEXT,
        user_agent TEXT,
        details JSONB,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS estimate_acceptance_events_by_company ON estimate_acceptance_events (company_id);
      CREATE INDEX IF NOT EXISTS estimate_acceptance_events_by_estimate ON estimate_acceptance_events (estimate_id);`,
    tables: {
      estimates: { inCopies: { acceptance_token: 'NULL', acceptance_token_expires_at: 'NULL' } },
    },
  },
  {
    name: 'files attached to invoices',
    run: `
      CREATE TABLE IF NOT EXISTS invoice_attachments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        file_name TEXT NOT NULL,
        file_size INTEGER NOT NULL,
        file_type TEXT,
        file_data BYTEA NOT NULL,
        uploaded_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS invoice_attachments_by_company ON invoice_attachments (company_id);
      CREATE INDEX IF NOT EXISTS invoice_attachments_by_invoice ON invoice_attachments (invoice_id);
      CREATE INDEX IF NOT EXISTS invoice_attachments_by_user ON invoice_attachments (uploaded_by)
        WHERE uploaded_by IS NOT NULL;`,
  },
];

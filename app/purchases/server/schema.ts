// Bills, what was paid on them, and the documents that were photographed for them. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * The order matters: later sections alter or reference tables that earlier ones create. The
 * statements can run again on existing tables, but CREATE TABLE IF NOT EXISTS never changes one
 * that is there, so new columns need an ALTER of their own. A reference without ON DELETE, such as
 * bill_payments.bill_id, blocks deleting its target; SET NULL drops just the link. base_amount is
 * filled where currencies differ: 33.33 euros at 0.9 take 37.03 dollars. bills_by_own_number
 * indexes 'BILL-12' as the number 12, so BILL-10 comes after BILL-9, which text order would
 * reverse.
 */
export const schema: SchemaSection[] = [
  {
    name: 'bills',
    run: `
      CREATE TABLE IF NOT EXISTS bills (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER REFERENCES vendors,
        bill_number TEXT,
        bill_date DATE NOT NULL,
        due_date DATE,
        status TEXT DEFAULT 'unpaid',
        subtotal DECIMAL(15,2) NOT NULL DEFAULT 0,
        tax_rate DECIMAL(9,4) NOT NULL DEFAULT 0, -- percent
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        amount_paid DECIMAL(15,2) NOT NULL DEFAULT 0,
        payment_terms TEXT,
        notes TEXT,
        transaction_id INTEGER REFERENCES transactions,
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS bills_by_date ON bills (company_id, bill_date);
      CREATE INDEX IF NOT EXISTS bills_by_vendor ON bills (vendor_id) WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_entry ON bills (transaction_id) WHERE transaction_id IS NOT NULL;`,
  },
  {
    name: 'bill payments',
    run: `
      CREATE TABLE IF NOT EXISTS bill_payments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        bill_id INTEGER NOT NULL REFERENCES bills,
        amount DECIMAL(15,2) NOT NULL, -- the part of the payment that this bill got
        payment_date DATE NOT NULL,
        payment_method TEXT,
        reference_number TEXT,
        notes TEXT,
        payment_account_id INTEGER REFERENCES accounts,
        transaction_id INTEGER REFERENCES transactions -- one entry may pay several bills
      );
      CREATE INDEX IF NOT EXISTS bill_payments_by_company ON bill_payments (company_id);
      CREATE INDEX IF NOT EXISTS bill_payments_by_bill ON bill_payments (bill_id);
      CREATE INDEX IF NOT EXISTS bill_payments_by_account ON bill_payments (payment_account_id)
        WHERE payment_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bill_payments_by_entry ON bill_payments (transaction_id)
        WHERE transaction_id IS NOT NULL;`,
    tables: {
      transactions: { calledAs: ['bill payment'] },
    },
  },
  {
    name: 'bills as documents',
    run: `
      ALTER TABLE bills
        ALTER COLUMN tax_rate DROP NOT NULL,
        ADD COLUMN IF NOT EXISTS tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS currency VARCHAR(3), -- empty means US dollars
        ADD COLUMN IF NOT EXISTS exchange_rate NUMERIC, -- units of the bill's currency for one US dollar
        ADD COLUMN IF NOT EXISTS base_currency_total DECIMAL(15,2), -- in US dollars
        ADD COLUMN IF NOT EXISTS reference_number TEXT,
        ADD COLUMN IF NOT EXISTS class_id INTEGER REFERENCES classes ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS location_id INTEGER REFERENCES tracking_locations ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS intercompany_partner_company_id INTEGER REFERENCES companies ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS import_batch_id INTEGER,
        ADD COLUMN IF NOT EXISTS billable BOOLEAN, -- whether a law firm passes the cost on; empty counts as true
        ADD COLUMN IF NOT EXISTS cost_type TEXT,
        ADD COLUMN IF NOT EXISTS markup_percent NUMERIC,
        ADD COLUMN IF NOT EXISTS matter_id INTEGER,
        ADD COLUMN IF NOT EXISTS billed_on_invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        ADD COLUMN IF NOT EXISTS cn_job_id INTEGER,
        ADD COLUMN IF NOT EXISTS cn_cost_code_id INTEGER,
        ADD COLUMN IF NOT EXISTS created_at TIMESTAMPTZ NOT NULL DEFAULT now();
      CREATE INDEX IF NOT EXISTS bills_by_vendor_number ON bills (vendor_id, lower(bill_number));
      CREATE INDEX IF NOT EXISTS bills_by_own_number
        ON bills (company_id, (substring(bill_number FROM '^BILL-([0-9]+)$')::numeric))
        WHERE substring(bill_number FROM '^BILL-([0-9]+)$') IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_open ON bills (company_id, vendor_id) WHERE status <> 'paid';
      CREATE INDEX IF NOT EXISTS bills_by_tax_code ON bills (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_class ON bills (class_id) WHERE class_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_location ON bills (location_id) WHERE location_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_billed_invoice ON bills (billed_on_invoice_id)
        WHERE billed_on_invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_partner ON bills (intercompany_partner_company_id)
        WHERE intercompany_partner_company_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS bill_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        bill_id INTEGER NOT NULL REFERENCES bills ON DELETE CASCADE,
        line_type TEXT NOT NULL DEFAULT 'item',
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_price NUMERIC NOT NULL DEFAULT 0,
        tax_rate NUMERIC, -- percent; empty means the bill's
        amount DECIMAL(15,2) NOT NULL DEFAULT 0, -- rules where it isn't quantity times price: scanned bills have such lines
        product_id INTEGER REFERENCES products,
        account_id INTEGER REFERENCES accounts, -- what the line debits
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS bill_items_by_bill ON bill_items (bill_id);
      CREATE INDEX IF NOT EXISTS bill_items_by_company ON bill_items (company_id);
      CREATE INDEX IF NOT EXISTS bill_items_by_product ON bill_items (product_id) WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bill_items_by_account ON bill_items (account_id) WHERE account_id IS NOT NULL;`,
    tables: {
      // Tables that come with law firms and builders.
      bills: {
        ids: {
          matter_id: 'matters',
          cn_job_id: 'cn_jobs',
          cn_cost_code_id: 'cn_cost_codes',
        },
      },
    },
  },
  {
    name: 'bills from elsewhere',
    run: `
      -- A bill that stands for one line of an entry, which it has not posted: what a vendor was owed before.
      ALTER TABLE bills ADD COLUMN IF NOT EXISTS journal_line_id INTEGER REFERENCES transaction_entries;
      CREATE UNIQUE INDEX IF NOT EXISTS bills_by_journal_line ON bills (journal_line_id)
        WHERE journal_line_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bills_by_import ON bills (import_batch_id) WHERE import_batch_id IS NOT NULL;`,
  },
  {
    name: 'vendor credits',
    run: `
      CREATE TABLE IF NOT EXISTS vendor_credits (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER NOT NULL REFERENCES vendors,
        credit_number TEXT,
        credit_date DATE NOT NULL,
        amount DECIMAL(15,2) NOT NULL, -- with its tax
        tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        account_id INTEGER REFERENCES accounts, -- what the credit lowers; empty means the usual account for returns
        reason TEXT,
        remaining_amount DECIMAL(15,2) NOT NULL,
        status TEXT NOT NULL DEFAULT 'open', -- 'applied' once nothing remains
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS vendor_credits_by_date ON vendor_credits (company_id, credit_date);
      CREATE INDEX IF NOT EXISTS vendor_credits_by_vendor ON vendor_credits (vendor_id);
      CREATE INDEX IF NOT EXISTS vendor_credits_by_tax_code ON vendor_credits (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS vendor_credits_by_account ON vendor_credits (account_id) WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS vendor_credits_by_creator ON vendor_credits (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS vendor_credit_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        credit_id INTEGER NOT NULL REFERENCES vendor_credits ON DELETE CASCADE,
        product_id INTEGER REFERENCES products,
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_cost NUMERIC NOT NULL DEFAULT 0,
        remove_from_inventory BOOLEAN NOT NULL DEFAULT FALSE,
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS vendor_credit_items_by_company ON vendor_credit_items (company_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_items_by_credit ON vendor_credit_items (credit_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_items_by_product ON vendor_credit_items (product_id)
        WHERE product_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS vendor_credit_applications (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        credit_id INTEGER NOT NULL REFERENCES vendor_credits,
        bill_id INTEGER NOT NULL REFERENCES bills,
        amount DECIMAL(15,2) NOT NULL,
        transaction_id INTEGER REFERENCES transactions, -- this application's own entry
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS vendor_credit_applications_by_company ON vendor_credit_applications (company_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_applications_by_credit ON vendor_credit_applications (credit_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_applications_by_bill ON vendor_credit_applications (bill_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_applications_by_entry ON vendor_credit_applications (transaction_id)
        WHERE transaction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS vendor_credit_refunds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        credit_id INTEGER NOT NULL REFERENCES vendor_credits,
        refund_date DATE NOT NULL,
        amount DECIMAL(15,2) NOT NULL,
        payment_method TEXT,
        deposit_to_account_id INTEGER REFERENCES accounts,
        reference_number TEXT,
        memo TEXT,
        transaction_id INTEGER REFERENCES transactions
      );
      CREATE INDEX IF NOT EXISTS vendor_credit_refunds_by_company ON vendor_credit_refunds (company_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_refunds_by_credit ON vendor_credit_refunds (credit_id);
      CREATE INDEX IF NOT EXISTS vendor_credit_refunds_by_account ON vendor_credit_refunds (deposit_to_account_id)
        WHERE deposit_to_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS vendor_credit_refunds_by_entry ON vendor_credit_refunds (transaction_id)
        WHERE transaction_id IS NOT NULL;`,
  },
  {
    name: 'payments of bills in other currencies',
    run: `
      ALTER TABLE bill_payments
        ADD COLUMN IF NOT EXISTS base_amount DECIMAL(15,2); -- what it took of the payment, in US dollars; empty means the same
      -- Imports bring bills and payments without a journal entry, which balances look for.
      CREATE INDEX IF NOT EXISTS bills_without_entry ON bills (company_id) WHERE transaction_id IS NULL;
      CREATE INDEX IF NOT EXISTS bill_payments_without_entry ON bill_payments (company_id) WHERE transaction_id IS NULL;`,
  },
  {
    name: 'photographed receipts',
    run: `
      CREATE TABLE IF NOT EXISTS receipts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        original_filename TEXT,
        file_type TEXT,
        file_size INTEGER,
        receipt_type TEXT NOT NULL DEFAULT 'receipt', -- or 'vendor_invoice'
        status TEXT,
        extracted_vendor TEXT,
        extracted_amount DECIMAL(15,2),
        extracted_date DATE,
        extraction_confidence NUMERIC, -- 0 to 1
        assigned_vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        assigned_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        linked_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        linked_bill_id INTEGER REFERENCES bills ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS receipts_by_date ON receipts (company_id, created_at);
      CREATE INDEX IF NOT EXISTS receipts_by_vendor ON receipts (assigned_vendor_id) WHERE assigned_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS receipts_by_account ON receipts (assigned_account_id) WHERE assigned_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS receipts_by_entry ON receipts (linked_transaction_id)
        WHERE linked_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS receipts_by_bill ON receipts (linked_bill_id) WHERE linked_bill_id IS NOT NULL;`,
  },
  {
    name: 'purchase orders',
    run: `
      CREATE TABLE IF NOT EXISTS purchase_orders (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER REFERENCES vendors,
        po_number TEXT NOT NULL,
        po_date DATE NOT NULL,
        expected_date DATE,
        status TEXT NOT NULL DEFAULT 'draft',
        subtotal DECIMAL(15,2) NOT NULL DEFAULT 0,
        tax_rate NUMERIC, -- percent, for lines without a rate of their own
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        shipping_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        base_currency_total DECIMAL(15,2), -- in US dollars
        currency VARCHAR(3),
        currency_code VARCHAR(3) GENERATED ALWAYS AS (COALESCE(currency, 'USD')) STORED,
        exchange_rate NUMERIC, -- units of the order's currency for one US dollar
        notes TEXT,
        ship_to_address TEXT,
        transaction_id INTEGER REFERENCES transactions, -- stays empty: orders post nothing
        bill_id INTEGER REFERENCES bills ON DELETE SET NULL, -- what the order was turned into
        encumbrance_status TEXT NOT NULL DEFAULT 'not_encumbered',
        encumbrance_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, po_number)
      );
      CREATE INDEX IF NOT EXISTS purchase_orders_by_vendor ON purchase_orders (vendor_id) WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS purchase_orders_by_bill ON purchase_orders (bill_id) WHERE bill_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS purchase_orders_by_entry ON purchase_orders (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS purchase_orders_by_encumbrance ON purchase_orders (encumbrance_transaction_id)
        WHERE encumbrance_transaction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS purchase_order_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        purchase_order_id INTEGER NOT NULL REFERENCES purchase_orders ON DELETE CASCADE,
        line_type TEXT NOT NULL DEFAULT 'item',
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        quantity_received NUMERIC NOT NULL DEFAULT 0, -- so far
        unit_price NUMERIC NOT NULL DEFAULT 0,
        tax_rate NUMERIC,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        encumbered_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        product_id INTEGER REFERENCES products,
        account_id INTEGER REFERENCES accounts,
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS purchase_order_items_by_company ON purchase_order_items (company_id);
      CREATE INDEX IF NOT EXISTS purchase_order_items_by_order ON purchase_order_items (purchase_order_id);
      CREATE INDEX IF NOT EXISTS purchase_order_items_by_product ON purchase_order_items (product_id)
        WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS purchase_order_items_by_account ON purchase_order_items (account_id)
        WHERE account_id IS NOT NULL;`,
    tables: {
      purchase_orders: { calledAs: ['encumbrance'] },
    },
  },
];

// Bills and what was paid on them. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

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
  },
];

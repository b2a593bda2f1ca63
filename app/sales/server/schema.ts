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

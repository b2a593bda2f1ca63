// What customers paid. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'invoice payments',
    run: `
      CREATE TABLE IF NOT EXISTS invoice_payments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices,
        amount DECIMAL(15,2) NOT NULL,
        payment_date DATE NOT NULL,
        payment_method TEXT,
        reference_number TEXT,
        notes TEXT,
        deposit_account_id INTEGER REFERENCES accounts,
        transaction_id INTEGER REFERENCES transactions
      );
      CREATE INDEX IF NOT EXISTS invoice_payments_by_company ON invoice_payments (company_id);
      CREATE INDEX IF NOT EXISTS invoice_payments_by_invoice ON invoice_payments (invoice_id);
      CREATE INDEX IF NOT EXISTS invoice_payments_by_account ON invoice_payments (deposit_account_id)
        WHERE deposit_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_payments_by_entry ON invoice_payments (transaction_id)
        WHERE transaction_id IS NOT NULL;`,
  },
];

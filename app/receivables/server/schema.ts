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
  {
    name: 'payment gateways',
    run: `
      CREATE TABLE IF NOT EXISTS payment_gateway_settings (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        gateway_provider TEXT NOT NULL, -- 'stripe' or 'paypal'
        is_active BOOLEAN NOT NULL DEFAULT FALSE,
        is_live_mode BOOLEAN NOT NULL DEFAULT FALSE,
        api_key_public TEXT,
        api_key_secret TEXT, -- encrypted
        default_fee_percentage NUMERIC, -- empty means the usual rate of cards
        default_fee_flat NUMERIC,
        who_pays_fees TEXT,
        deposit_to_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        fee_expense_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        UNIQUE (company_id, gateway_provider)
      );
      CREATE INDEX IF NOT EXISTS payment_gateway_settings_by_deposit ON payment_gateway_settings (deposit_to_account_id)
        WHERE deposit_to_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_gateway_settings_by_fee ON payment_gateway_settings (fee_expense_account_id)
        WHERE fee_expense_account_id IS NOT NULL;`,
  },
];

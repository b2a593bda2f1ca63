// What customers paid, and what they were given credit for. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { gatewaySchema } from './gateways/schema.ts';
import { paymentBatchSchema } from './imports/payment-batches.ts';
import { mailChoiceSchema } from './payers/mail-choices.ts';
import { retainerSchema } from './retainers/schema.ts';
import { subscriptionSchema } from './subscriptions/schema.ts';

/**
 * The order of the sections matters, as later ones build on earlier ones: customer_payments refers
 * to bank_deposits, the view reads both payment models, and installments refer to
 * customer_payments. Columns that came after their table are added with ADD COLUMN IF NOT EXISTS,
 * because CREATE TABLE IF NOT EXISTS leaves an existing table as it is. In the view, one
 * application row is enough to shut out an invoice's older payments, even a reversed one: an
 * invoice with an older payment of 80 and a single reversed application shows no payment at all.
 */
export const schema: SchemaSection[] = [
  {
    // The older model: nothing writes it any more, and everybody still reads it.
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
      ALTER TABLE invoice_payments ADD COLUMN IF NOT EXISTS gateway_payment_id TEXT;
      CREATE INDEX IF NOT EXISTS invoice_payments_by_company ON invoice_payments (company_id);
      CREATE INDEX IF NOT EXISTS invoice_payments_by_invoice ON invoice_payments (invoice_id);
      CREATE INDEX IF NOT EXISTS invoice_payments_by_account ON invoice_payments (deposit_account_id)
        WHERE deposit_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_payments_by_entry ON invoice_payments (transaction_id)
        WHERE transaction_id IS NOT NULL;`,
  },
  {
    name: 'customer payments',
    run: `
      CREATE TABLE IF NOT EXISTS bank_deposits (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        deposit_number TEXT NOT NULL,
        deposit_date DATE NOT NULL,
        bank_account_id INTEGER NOT NULL REFERENCES accounts,
        memo TEXT,
        total_amount DECIMAL(15,2) NOT NULL, -- in US dollars
        transaction_id INTEGER REFERENCES transactions,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, deposit_number)
      );
      CREATE INDEX IF NOT EXISTS bank_deposits_by_date ON bank_deposits (company_id, deposit_date);
      CREATE INDEX IF NOT EXISTS bank_deposits_by_account ON bank_deposits (bank_account_id);
      CREATE INDEX IF NOT EXISTS bank_deposits_by_entry ON bank_deposits (transaction_id) WHERE transaction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS customer_payments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers,
        payment_number TEXT NOT NULL,
        payment_date DATE NOT NULL,
        payment_amount DECIMAL(15,2) NOT NULL,
        currency VARCHAR(3) NOT NULL DEFAULT 'USD',
        base_currency_amount DECIMAL(15,2) NOT NULL, -- the payment in US dollars
        unapplied_amount DECIMAL(15,2) NOT NULL DEFAULT 0, -- what of these dollars is neither applied nor paid back
        deposited_amount DECIMAL(15,2) NOT NULL, -- dollars that reached the deposit account, without the gateway's fee
        payment_method TEXT,
        reference_number TEXT,
        deposit_to_account_id INTEGER REFERENCES accounts,
        bank_deposit_id INTEGER REFERENCES bank_deposits, -- empty until the payment is taken to the bank
        memo TEXT,
        status TEXT NOT NULL DEFAULT 'unapplied', -- or 'partial', or 'applied'
        gateway_provider TEXT, -- 'stripe' or 'paypal'; empty when no gateway was asked
        gateway_transaction_id TEXT,
        gateway_status TEXT, -- 'partially_refunded' or 'refunded'
        gateway_fee DECIMAL(15,2) NOT NULL DEFAULT 0, -- in US dollars
        fee_account_id INTEGER REFERENCES accounts,
        transaction_id INTEGER REFERENCES transactions,
        voided_at TIMESTAMPTZ,
        import_batch_id INTEGER,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, payment_number)
      );
      CREATE UNIQUE INDEX IF NOT EXISTS customer_payments_by_gateway_id
        ON customer_payments (company_id, gateway_transaction_id) WHERE gateway_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_date ON customer_payments (company_id, payment_date);
      CREATE INDEX IF NOT EXISTS customer_payments_by_customer ON customer_payments (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_account ON customer_payments (deposit_to_account_id)
        WHERE deposit_to_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_fee_account ON customer_payments (fee_account_id)
        WHERE fee_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_deposit ON customer_payments (bank_deposit_id)
        WHERE bank_deposit_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_entry ON customer_payments (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_user ON customer_payments (created_by) WHERE created_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_unused ON customer_payments (company_id, customer_id)
        WHERE unapplied_amount > 0;

      CREATE TABLE IF NOT EXISTS customer_payment_applications (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        payment_id INTEGER NOT NULL REFERENCES customer_payments ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices,
        amount_applied DECIMAL(15,2) NOT NULL, -- in the invoice's currency
        base_currency_amount DECIMAL(15,2) NOT NULL, -- by so many dollars the receivable fell
        is_reversed BOOLEAN NOT NULL DEFAULT FALSE,
        notes TEXT,
        applied_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_payment_applications_by_company ON customer_payment_applications (company_id);
      CREATE INDEX IF NOT EXISTS customer_payment_applications_by_payment ON customer_payment_applications (payment_id);
      CREATE INDEX IF NOT EXISTS customer_payment_applications_by_invoice ON customer_payment_applications (invoice_id);

      CREATE TABLE IF NOT EXISTS bank_deposit_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        deposit_id INTEGER NOT NULL REFERENCES bank_deposits ON DELETE CASCADE,
        payment_id INTEGER NOT NULL UNIQUE REFERENCES customer_payments ON DELETE CASCADE
      );
      CREATE INDEX IF NOT EXISTS bank_deposit_items_by_company ON bank_deposit_items (company_id);
      CREATE INDEX IF NOT EXISTS bank_deposit_items_by_deposit ON bank_deposit_items (deposit_id);`,
    tables: {
      customer_payments: { calledAs: ['payment'] },
    },
  },
  {
    // The one source of what was paid on invoices, over both models. An invoice that has payments of the newer one is not
    // looked up in the older: its payments were moved.
    name: 'payments of invoices',
    run: `
      CREATE OR REPLACE VIEW invoice_payment_rows AS
        SELECT application.id, application.company_id, application.invoice_id, payment.id AS payment_id,
          payment.transaction_id, application.amount_applied AS amount, payment.payment_date, payment.payment_method,
          payment.reference_number, payment.memo AS notes, payment.deposit_to_account_id AS deposit_account_id,
          payment.gateway_provider,
          -- Money from a pay link is known by its checkout; refunds name the payment behind it.
          CASE WHEN payment.gateway_transaction_id LIKE 'cs\\_%' THEN payment.reference_number
            ELSE payment.gateway_transaction_id END AS gateway_payment_id,
          application.base_currency_amount
        -- Named on both sides, the company leads to the payments of its days alone, whatever others were paid then.
        FROM customer_payment_applications application JOIN customer_payments payment
          ON payment.id = application.payment_id AND payment.company_id = application.company_id
        WHERE NOT application.is_reversed AND payment.voided_at IS NULL
        UNION ALL
        SELECT id, company_id, invoice_id, NULL, transaction_id, amount, payment_date, payment_method, reference_number,
          notes, deposit_account_id,
          CASE WHEN gateway_payment_id ~ '^(pi|ch|py)_' THEN 'stripe' WHEN gateway_payment_id IS NOT NULL THEN 'paypal' END,
          gateway_payment_id, NULL
        FROM invoice_payments older
        WHERE NOT EXISTS (SELECT FROM customer_payment_applications WHERE invoice_id = older.invoice_id);`,
  },
  {
    name: 'payments from elsewhere',
    run: `
      -- A payment that stands for one line of an entry, which it has not posted, such as a credit within a journal entry.
      ALTER TABLE customer_payments
        ADD COLUMN IF NOT EXISTS journal_line_id INTEGER REFERENCES transaction_entries;
      CREATE UNIQUE INDEX IF NOT EXISTS customer_payments_by_journal_line ON customer_payments (journal_line_id)
        WHERE journal_line_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_payments_by_import ON customer_payments (import_batch_id)
        WHERE import_batch_id IS NOT NULL;`,
  },
  {
    name: 'bank accounts of customers',
    run: `
      CREATE TABLE IF NOT EXISTS customer_bank_accounts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers ON DELETE CASCADE,
        bank_name TEXT,
        account_holder_name TEXT,
        last_4 VARCHAR(4) NOT NULL, -- never more of the number
        routing_number_last_4 VARCHAR(4),
        account_type TEXT,
        is_verified BOOLEAN NOT NULL DEFAULT FALSE,
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_bank_accounts_by_company ON customer_bank_accounts (company_id);
      CREATE INDEX IF NOT EXISTS customer_bank_accounts_by_customer ON customer_bank_accounts (customer_id);`,
  },
  {
    name: 'sales receipts',
    run: `
      CREATE TABLE IF NOT EXISTS sales_receipts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        receipt_number TEXT NOT NULL,
        receipt_date DATE NOT NULL,
        customer_id INTEGER REFERENCES customers,
        customer_name TEXT, -- as it was typed; without any name somebody walked in
        payment_method TEXT NOT NULL DEFAULT 'Cash',
        deposit_account_id INTEGER NOT NULL REFERENCES accounts,
        status TEXT NOT NULL DEFAULT 'paid',
        tax_rate NUMERIC, -- percent, for lines without a rate of their own
        tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        subtotal DECIMAL(15,2) NOT NULL DEFAULT 0,
        typed_tax_amount DECIMAL(15,2), -- stands in place of what the rates come to
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        discount_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        currency VARCHAR(3), -- empty means US dollars
        exchange_rate NUMERIC, -- units of the receipt's currency for one US dollar
        base_currency_total DECIMAL(15,2), -- in US dollars
        notes TEXT,
        gateway_provider TEXT, -- set when a gateway took the money
        gateway_transaction_id TEXT,
        gateway_fee DECIMAL(15,2) NOT NULL DEFAULT 0, -- in US dollars
        fee_account_id INTEGER REFERENCES accounts,
        transaction_id INTEGER REFERENCES transactions,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, receipt_number)
      );
      CREATE UNIQUE INDEX IF NOT EXISTS sales_receipts_by_gateway_id
        ON sales_receipts (company_id, gateway_transaction_id) WHERE gateway_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS sales_receipts_by_date ON sales_receipts (company_id, receipt_date);
      CREATE INDEX IF NOT EXISTS sales_receipts_by_customer ON sales_receipts (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS sales_receipts_by_account ON sales_receipts (deposit_account_id);
      CREATE INDEX IF NOT EXISTS sales_receipts_by_tax_code ON sales_receipts (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS sales_receipts_by_fee_account ON sales_receipts (fee_account_id)
        WHERE fee_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS sales_receipts_by_entry ON sales_receipts (transaction_id) WHERE transaction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS sales_receipt_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        receipt_id INTEGER NOT NULL REFERENCES sales_receipts ON DELETE CASCADE,
        line_type TEXT NOT NULL DEFAULT 'item',
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_price NUMERIC NOT NULL DEFAULT 0,
        tax_rate NUMERIC, -- percent; empty means the receipt's
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        product_id INTEGER REFERENCES products,
        account_id INTEGER REFERENCES accounts, -- the income account that the line credits
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS sales_receipt_items_by_receipt ON sales_receipt_items (receipt_id);
      CREATE INDEX IF NOT EXISTS sales_receipt_items_by_company ON sales_receipt_items (company_id);
      CREATE INDEX IF NOT EXISTS sales_receipt_items_by_product ON sales_receipt_items (product_id)
        WHERE product_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS sales_receipt_items_by_account ON sales_receipt_items (account_id)
        WHERE account_id IS NOT NULL;`,
  },
  {
    name: 'sales receipts in bank deposits',
    run: `
      ALTER TABLE sales_receipts ADD COLUMN IF NOT EXISTS bank_deposit_id INTEGER REFERENCES bank_deposits;
      CREATE INDEX IF NOT EXISTS sales_receipts_by_deposit ON sales_receipts (bank_deposit_id)
        WHERE bank_deposit_id IS NOT NULL;`,
  },
  {
    name: 'payment plans and terms',
    run: `
      CREATE TABLE IF NOT EXISTS payment_plans (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        plan_name TEXT,
        total_amount DECIMAL(15,2) NOT NULL,
        installment_amount DECIMAL(15,2),
        number_of_installments INTEGER,
        frequency TEXT, -- 'weekly', 'biweekly', 'monthly' or 'quarterly'
        start_date DATE,
        next_due_date DATE, -- empty once everything is paid
        status TEXT NOT NULL DEFAULT 'active', -- or 'completed'
        late_fee_type TEXT, -- 'flat', or a percentage
        late_fee_amount DECIMAL(15,2),
        grace_period_days INTEGER NOT NULL DEFAULT 0,
        memo TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS payment_plans_by_company ON payment_plans (company_id, created_at);
      CREATE INDEX IF NOT EXISTS payment_plans_by_customer ON payment_plans (customer_id) WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_plans_by_invoice ON payment_plans (invoice_id) WHERE invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_plans_by_user ON payment_plans (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS payment_plan_installments (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        payment_plan_id INTEGER NOT NULL REFERENCES payment_plans ON DELETE CASCADE,
        installment_number INTEGER NOT NULL,
        due_date DATE,
        amount_due DECIMAL(15,2) NOT NULL,
        amount_paid DECIMAL(15,2) NOT NULL DEFAULT 0,
        paid_date DATE,
        payment_id INTEGER REFERENCES customer_payments ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'pending', -- or 'partial', or 'paid'
        UNIQUE (payment_plan_id, installment_number)
      );
      CREATE INDEX IF NOT EXISTS payment_plan_installments_by_company ON payment_plan_installments (company_id);
      CREATE INDEX IF NOT EXISTS payment_plan_installments_by_payment ON payment_plan_installments (payment_id)
        WHERE payment_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS payment_terms (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        term_name TEXT,
        net_days INTEGER,
        discount_percentage NUMERIC,
        discount_days INTEGER,
        late_fee_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        late_fee_type TEXT, -- 'flat', or a percentage
        late_fee_amount NUMERIC,
        grace_period_days INTEGER NOT NULL DEFAULT 0,
        is_default BOOLEAN NOT NULL DEFAULT FALSE,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS payment_terms_by_company ON payment_terms (company_id);`,
  },
  {
    name: 'payment reminders',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS reminders_since DATE; -- the day on which they were switched on
      CREATE TABLE IF NOT EXISTS invoice_reminders (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        reminder_type TEXT NOT NULL, -- 'manual', or a step such as 'before_3' and 'after_14'
        email_to TEXT,
        email_subject TEXT,
        success BOOLEAN NOT NULL,
        error_message TEXT,
        sent_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS invoice_reminders_by_company ON invoice_reminders (company_id);
      CREATE INDEX IF NOT EXISTS invoice_reminders_by_invoice ON invoice_reminders (invoice_id);`,
  },
  {
    name: 'customer credits',
    run: `
      CREATE TABLE IF NOT EXISTS customer_credits (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers,
        credit_number TEXT NOT NULL,
        credit_date DATE NOT NULL,
        subtotal DECIMAL(15,2) NOT NULL, -- before tax
        tax_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        credit_amount DECIMAL(15,2) NOT NULL, -- with tax, in US dollars
        remaining_balance DECIMAL(15,2) NOT NULL, -- what of it is neither applied nor paid out
        status TEXT DEFAULT 'open', -- or 'applied', or 'voided'; empty means open
        reason TEXT,
        reason_code TEXT,
        notes TEXT,
        tax_code_id INTEGER REFERENCES tax_codes ON DELETE SET NULL,
        void_reason TEXT,
        voided_at TIMESTAMPTZ,
        transaction_id INTEGER REFERENCES transactions,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, credit_number)
      );
      CREATE INDEX IF NOT EXISTS customer_credits_by_date ON customer_credits (company_id, credit_date);
      CREATE INDEX IF NOT EXISTS customer_credits_by_customer ON customer_credits (customer_id);
      CREATE INDEX IF NOT EXISTS customer_credits_by_tax_code ON customer_credits (tax_code_id) WHERE tax_code_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_credits_by_entry ON customer_credits (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_credits_by_user ON customer_credits (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS customer_credit_items (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        credit_id INTEGER NOT NULL REFERENCES customer_credits ON DELETE CASCADE,
        product_id INTEGER REFERENCES products,
        description TEXT,
        quantity NUMERIC NOT NULL DEFAULT 1,
        unit_price NUMERIC NOT NULL DEFAULT 0,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE INDEX IF NOT EXISTS customer_credit_items_by_company ON customer_credit_items (company_id);
      CREATE INDEX IF NOT EXISTS customer_credit_items_by_credit ON customer_credit_items (credit_id);
      CREATE INDEX IF NOT EXISTS customer_credit_items_by_product ON customer_credit_items (product_id)
        WHERE product_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS customer_credit_applications (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        credit_id INTEGER NOT NULL REFERENCES customer_credits ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices,
        amount_applied DECIMAL(15,2) NOT NULL, -- in the invoice's currency
        base_currency_amount DECIMAL(15,2) NOT NULL,
        is_reversed BOOLEAN NOT NULL DEFAULT FALSE,
        applied_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_credit_applications_by_company ON customer_credit_applications (company_id);
      CREATE INDEX IF NOT EXISTS customer_credit_applications_by_credit ON customer_credit_applications (credit_id);
      CREATE INDEX IF NOT EXISTS customer_credit_applications_by_invoice ON customer_credit_applications (invoice_id);`,
    tables: {
      customer_credits: { calledAs: ['credit'] },
    },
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
    tables: {
      payment_gateway_settings: {
        calledAs: ['payment gateway'],
        encrypted: ['api_key_secret'],
        inCopies: { is_active: 'false' },
      },
    },
  },
  ...gatewaySchema,
  ...subscriptionSchema,
  retainerSchema,
  paymentBatchSchema,
  mailChoiceSchema,
];

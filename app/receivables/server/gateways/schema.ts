// What goes through the company's accounts at card companies. All rows belong to a company.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Lays out the tables for charges, unbooked money, payment links and refunds. The sections build
 * on each other and must keep their order: the second alters gateway_charges, which the first
 * creates, and the last alters payment_refunds from the one before. Each statement is written with
 * IF NOT EXISTS, so running it again changes nothing. UNIQUE (company_id, request_key) keeps one
 * request from leaving two charges; in payment_refunds, rows without a key don't collide, as
 * Postgres treats nulls as distinct. Deleting an invoice empties the reference in
 * gateway_payments_unbooked and keeps the row, while an invoice with a payment_refunds row can't
 * be deleted alone.
 */
export const gatewaySchema: SchemaSection[] = [
  {
    name: 'charges of gateways',
    run: `
      ALTER TABLE payment_gateway_settings
        ADD COLUMN IF NOT EXISTS created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        ADD COLUMN IF NOT EXISTS updated_at TIMESTAMPTZ NOT NULL DEFAULT now();

      -- Written before a gateway is asked for money, so that nothing is forgotten whose answer gets lost.
      CREATE TABLE IF NOT EXISTS gateway_charges (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        request_key TEXT NOT NULL, -- of the form that asked for the money
        gateway_provider TEXT NOT NULL,
        gateway_charge_id TEXT NOT NULL, -- Stripe's payment intent or PayPal's order
        booking JSONB NOT NULL, -- what is to be recorded once the money has arrived
        user_id INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        settled_at TIMESTAMPTZ, -- set when nothing is left to ask the gateway for
        UNIQUE (company_id, request_key)
      );
      CREATE INDEX IF NOT EXISTS gateway_charges_open ON gateway_charges (created_at) WHERE settled_at IS NULL;
      CREATE INDEX IF NOT EXISTS gateway_charges_by_user ON gateway_charges (user_id) WHERE user_id IS NOT NULL;

      -- Money that has arrived and that the books don't know.
      CREATE TABLE IF NOT EXISTS gateway_payments_unbooked (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        amount DECIMAL(15,2) NOT NULL,
        gateway_provider TEXT NOT NULL,
        gateway_transaction_id TEXT NOT NULL,
        source TEXT,
        error TEXT,
        booking JSONB, -- all that was to be recorded, where it is more than one invoice's payment
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, gateway_transaction_id)
      );
      CREATE INDEX IF NOT EXISTS gateway_payments_unbooked_by_invoice ON gateway_payments_unbooked (invoice_id)
        WHERE invoice_id IS NOT NULL;`,
    tables: {
      gateway_charges: 'not transferable',
    },
  },
  {
    name: 'what charges pay',
    run: `
      ALTER TABLE gateway_charges
        ADD COLUMN IF NOT EXISTS amount DECIMAL(15,2) NOT NULL DEFAULT 0, -- in the currency of what it pays
        ADD COLUMN IF NOT EXISTS attempt INTEGER NOT NULL DEFAULT 1; -- how often the gateway was asked for the money
      CREATE INDEX IF NOT EXISTS gateway_charges_under_way ON gateway_charges (company_id) WHERE settled_at IS NULL;`,
  },
  {
    name: 'payment links',
    run: `
      -- Each link pays one invoice once. Another amount needs another link, and both are asked for payments.
      CREATE TABLE IF NOT EXISTS invoice_pay_links (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        invoice_number TEXT NOT NULL,
        stripe_link_id TEXT NOT NULL,
        url TEXT NOT NULL,
        currency VARCHAR(3) NOT NULL,
        amount DECIMAL(15,2) NOT NULL, -- what the invoice gets
        surcharge DECIMAL(15,2) NOT NULL DEFAULT 0, -- the fee that the customer pays on top
        restriction TEXT, -- as restrict_payment_methods
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        switched_off_at TIMESTAMPTZ,
        settled_at TIMESTAMPTZ, -- set when no payment can come any more
        UNIQUE (company_id, stripe_link_id)
      );
      CREATE INDEX IF NOT EXISTS invoice_pay_links_by_invoice ON invoice_pay_links (invoice_id) WHERE invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_pay_links_by_customer ON invoice_pay_links (customer_id)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS invoice_pay_links_open ON invoice_pay_links (company_id) WHERE settled_at IS NULL;
      CREATE INDEX IF NOT EXISTS invoices_with_pay_link ON invoices (company_id) WHERE stripe_payment_link_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS checkout_links (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        title TEXT NOT NULL,
        description TEXT,
        amount_type TEXT NOT NULL, -- 'fixed', or 'custom' where the payer enters the amount
        amount DECIMAL(15,2),
        restrict_payment_methods TEXT NOT NULL DEFAULT 'all',
        custom_field_label TEXT,
        stripe_link_id TEXT,
        stripe_link_url TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS checkout_links_by_stripe_id ON checkout_links (company_id, stripe_link_id);
      CREATE INDEX IF NOT EXISTS checkout_links_by_customer ON checkout_links (customer_id) WHERE customer_id IS NOT NULL;`,
  },
  {
    name: 'refunds through gateways',
    run: `
      CREATE TABLE IF NOT EXISTS payment_refunds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices,
        payment_id INTEGER REFERENCES customer_payments,
        transaction_id INTEGER REFERENCES transactions, -- empty while the refund isn't in the books
        gateway_provider TEXT NOT NULL,
        gateway_payment_id TEXT NOT NULL,
        gateway_refund_id TEXT,
        refund_amount DECIMAL(15,2) NOT NULL,
        merchant_fee_refunded DECIMAL(15,2) NOT NULL DEFAULT 0,
        refund_reason TEXT,
        refund_notes TEXT,
        refunded_by INTEGER REFERENCES users ON DELETE SET NULL,
        gateway_status TEXT,
        gateway_response JSONB,
        request_key TEXT, -- under which the gateway knows the request
        refunded_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, request_key)
      );
      CREATE UNIQUE INDEX IF NOT EXISTS payment_refunds_by_gateway_id
        ON payment_refunds (company_id, gateway_refund_id) WHERE gateway_refund_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_refunds_by_invoice ON payment_refunds (invoice_id);
      CREATE INDEX IF NOT EXISTS payment_refunds_by_payment ON payment_refunds (payment_id) WHERE payment_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_refunds_by_entry ON payment_refunds (transaction_id) WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS payment_refunds_by_user ON payment_refunds (refunded_by) WHERE refunded_by IS NOT NULL;`,
    tables: {
      payment_refunds: { calledAs: ['gateway refund'], ids: { gateway_response: null } },
    },
  },
  {
    name: 'money paid back to customers',
    run: `
      ALTER TABLE payment_refunds
        ADD COLUMN IF NOT EXISTS base_currency_amount DECIMAL(15,2); -- by so many dollars the receivable rises again
      ALTER TABLE customer_payments
        ADD COLUMN IF NOT EXISTS withdrawn_amount DECIMAL(15,2) NOT NULL DEFAULT 0; -- refunded while it waited for the bank

      CREATE TABLE IF NOT EXISTS customer_refunds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers,
        refund_number TEXT NOT NULL,
        refund_date DATE NOT NULL,
        refund_amount DECIMAL(15,2) NOT NULL, -- in US dollars
        refund_method TEXT,
        refund_from_account_id INTEGER NOT NULL REFERENCES accounts,
        credit_id INTEGER REFERENCES customer_credits, -- what it pays back: a credit
        payment_id INTEGER REFERENCES customer_payments, -- or money that was paid and not used
        refund_reason TEXT,
        check_number TEXT,
        memo TEXT,
        transaction_id INTEGER REFERENCES transactions,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, refund_number)
      );
      CREATE INDEX IF NOT EXISTS customer_refunds_by_customer ON customer_refunds (customer_id);
      CREATE INDEX IF NOT EXISTS customer_refunds_by_account ON customer_refunds (refund_from_account_id);
      CREATE INDEX IF NOT EXISTS customer_refunds_by_credit ON customer_refunds (credit_id) WHERE credit_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_refunds_by_payment ON customer_refunds (payment_id) WHERE payment_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_refunds_by_entry ON customer_refunds (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_refunds_by_user ON customer_refunds (created_by) WHERE created_by IS NOT NULL;`,
    tables: {
      customer_refunds: { calledAs: ['refund'] },
    },
  },
];

// What customers subscribe to, and what was billed for it. All rows belong to a company.
import type { SchemaSection } from '../../../frame/server/schema.ts';

/**
 * Each run may be repeated, since IF NOT EXISTS passes over what is there; for the same reason a
 * column added to a CREATE TABLE does not reach a database that already has the table. Periods
 * have two partial unique indexes: an invoice written here is unique by subscription and start of
 * period, one from Stripe by its Stripe id, so Stripe may bill twice within a period. In a copy, a
 * subscription that is not canceled becomes paused, and neither nightly run picks it up. late_fees
 * counts nulls as equal, which allows one fee for a whole invoice.
 */
export const subscriptionSchema: SchemaSection[] = [
  {
    name: 'subscriptions',
    run: `
      -- Bookable services have their plans here too, with columns of their own.
      CREATE TABLE IF NOT EXISTS subscription_plans (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        plan_name TEXT NOT NULL,
        description TEXT,
        amount DECIMAL(15,2) NOT NULL DEFAULT 0, -- for one period, in US dollars
        billing_interval TEXT, -- 'daily', 'weekly', 'monthly', 'quarterly' or 'yearly'
        trial_period_days INTEGER NOT NULL DEFAULT 0,
        income_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        gateway_provider TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, plan_name)
      );
      CREATE INDEX IF NOT EXISTS subscription_plans_by_account ON subscription_plans (income_account_id)
        WHERE income_account_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS customer_subscriptions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        customer_id INTEGER NOT NULL REFERENCES customers ON DELETE CASCADE,
        subscription_plan_id INTEGER REFERENCES subscription_plans ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'active', -- or 'trialing', 'past_due', 'paused', 'canceled'
        start_date DATE,
        current_period_start DATE,
        current_period_end DATE, -- the first day of the next period
        anchor_day INTEGER, -- on which months are billed; a shorter month takes its last one
        amount DECIMAL(15,2),
        cancel_at_period_end BOOLEAN NOT NULL DEFAULT FALSE,
        canceled_at TIMESTAMPTZ,
        paused_on DATE,
        gateway_subscription_id TEXT, -- set when Stripe bills and collects
        failed_payment_count INTEGER NOT NULL DEFAULT 0,
        last_payment_attempt TIMESTAMPTZ,
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS customer_subscriptions_by_company ON customer_subscriptions (company_id);
      CREATE INDEX IF NOT EXISTS customer_subscriptions_by_customer ON customer_subscriptions (customer_id);
      CREATE INDEX IF NOT EXISTS customer_subscriptions_by_plan ON customer_subscriptions (subscription_plan_id)
        WHERE subscription_plan_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS customer_subscriptions_due ON customer_subscriptions (current_period_end)
        WHERE status IN ('active', 'trialing');
      CREATE UNIQUE INDEX IF NOT EXISTS customer_subscriptions_by_gateway_id
        ON customer_subscriptions (company_id, gateway_subscription_id) WHERE gateway_subscription_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS subscription_invoices (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        subscription_id INTEGER NOT NULL REFERENCES customer_subscriptions ON DELETE CASCADE,
        invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        period_start DATE NOT NULL,
        period_end DATE NOT NULL,
        amount DECIMAL(15,2) NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending', -- or 'paid', or 'failed'
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        payment_succeeded_at TIMESTAMPTZ,
        payment_failed_at TIMESTAMPTZ,
        failure_reason TEXT,
        gateway_invoice_id TEXT -- Stripe's, where Stripe bills
      );
      CREATE INDEX IF NOT EXISTS subscription_invoices_by_company ON subscription_invoices (company_id);
      CREATE INDEX IF NOT EXISTS subscription_invoices_by_subscription ON subscription_invoices (subscription_id);
      CREATE INDEX IF NOT EXISTS subscription_invoices_by_invoice ON subscription_invoices (invoice_id)
        WHERE invoice_id IS NOT NULL;
      -- Nobody pays for a period twice, whoever bills it.
      CREATE UNIQUE INDEX IF NOT EXISTS subscription_invoices_by_period
        ON subscription_invoices (subscription_id, period_start) WHERE gateway_invoice_id IS NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS subscription_invoices_by_gateway_id
        ON subscription_invoices (subscription_id, gateway_invoice_id) WHERE gateway_invoice_id IS NOT NULL;`,
    tables: {
      customer_subscriptions: {
        calledAs: ['subscription'],
        inMerges: {},
        inCopies: {
          status: "CASE WHEN status = 'canceled' THEN status ELSE 'paused' END",
          paused_on: "CASE WHEN status = 'canceled' THEN paused_on ELSE COALESCE(paused_on, current_date) END",
        },
      },
    },
  },
  {
    name: 'late fees',
    run: `
      -- What was charged for being late, so that it is charged once, even after its invoice was deleted.
      CREATE TABLE IF NOT EXISTS late_fees (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        invoice_id INTEGER NOT NULL REFERENCES invoices ON DELETE CASCADE,
        installment_id INTEGER REFERENCES payment_plan_installments ON DELETE CASCADE, -- empty: for the whole invoice
        fee_invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE NULLS NOT DISTINCT (invoice_id, installment_id)
      );
      CREATE INDEX IF NOT EXISTS late_fees_by_company ON late_fees (company_id);
      CREATE INDEX IF NOT EXISTS late_fees_by_installment ON late_fees (installment_id) WHERE installment_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS late_fees_by_fee_invoice ON late_fees (fee_invoice_id) WHERE fee_invoice_id IS NOT NULL;`,
  },
];

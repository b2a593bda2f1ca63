// Money that is given for a purpose, who gave it, and what churches keep beside it. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Builds the tables for giving as a list of named sections, each with SQL to run and, in some,
 * notes on its tables. The order matters: restrictions come before the funds that point to them,
 * funds before batches, and batches before gifts. Statements carry IF NOT EXISTS, so a second run
 * leaves existing tables as they are. A gift outside a batch has an entry to itself, while gifts
 * of one batch may share one. An online payment is unique per company by its payment id. A column
 * named stripe_charge_id must not return to ch_online_gifts, as its presence makes the section
 * drop that table first.
 */
export const schema: SchemaSection[] = [
  {
    name: 'donors and their restrictions',
    run: `
      CREATE TABLE IF NOT EXISTS donor_restrictions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        restriction_type TEXT NOT NULL CHECK (restriction_type IN ('purpose', 'time', 'permanent')),
        donor_name TEXT,
        original_amount DECIMAL(15,2), -- as it was typed; empty: what the books have taken in
        released_when_condition TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS donor_restrictions_by_company ON donor_restrictions (company_id);

      CREATE TABLE IF NOT EXISTS donors (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        donor_name TEXT NOT NULL,
        salutation TEXT,
        email TEXT,
        phone TEXT,
        address_line1 TEXT,
        address_line2 TEXT,
        city TEXT,
        state TEXT,
        postal_code TEXT,
        country TEXT,
        donor_type TEXT NOT NULL DEFAULT 'individual',
        statement_delivery TEXT NOT NULL DEFAULT 'email',
        envelope_number TEXT,
        member_status TEXT NOT NULL DEFAULT 'member',
        household_members TEXT,
        created_from TEXT, -- 'online_giving': made from a gift, and perhaps somebody who is there already
        notes TEXT,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS donors_by_name ON donors (company_id, donor_name);
      CREATE INDEX IF NOT EXISTS donors_by_email ON donors (company_id, lower(email)) WHERE email IS NOT NULL;
      CREATE UNIQUE INDEX IF NOT EXISTS donors_by_envelope ON donors (company_id, envelope_number)
        WHERE is_active AND envelope_number IS NOT NULL;`,
  },
  {
    name: 'church funds and offerings',
    run: `
      CREATE TABLE IF NOT EXISTS ch_funds (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        description TEXT,
        income_account_id INTEGER REFERENCES accounts,
        donor_restriction_id INTEGER REFERENCES donor_restrictions,
        sort_order INTEGER NOT NULL DEFAULT 0,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        online_enabled BOOLEAN NOT NULL DEFAULT FALSE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, name)
      );
      CREATE INDEX IF NOT EXISTS ch_funds_by_account ON ch_funds (income_account_id) WHERE income_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ch_funds_by_restriction ON ch_funds (donor_restriction_id)
        WHERE donor_restriction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS ch_offering_batches (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        batch_date DATE NOT NULL,
        description TEXT,
        deposit_account_id INTEGER REFERENCES accounts,
        loose_cash DECIMAL(15,2) NOT NULL DEFAULT 0 CHECK (loose_cash >= 0),
        loose_cash_fund_id INTEGER REFERENCES ch_funds,
        counted_by_1 TEXT,
        counted_by_2 TEXT,
        status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'posted')),
        posted_at TIMESTAMPTZ,
        posted_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS ch_offering_batches_by_day ON ch_offering_batches (company_id, batch_date, id);
      CREATE INDEX IF NOT EXISTS ch_offering_batches_by_account ON ch_offering_batches (deposit_account_id)
        WHERE deposit_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ch_offering_batches_by_fund ON ch_offering_batches (loose_cash_fund_id)
        WHERE loose_cash_fund_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ch_offering_batches_by_poster ON ch_offering_batches (posted_by) WHERE posted_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ch_offering_batches_by_creator ON ch_offering_batches (created_by)
        WHERE created_by IS NOT NULL;`,
    tables: {
      ch_funds: { calledAs: ['church_fund', 'fund'] },
      ch_offering_batches: { calledAs: ['offering', 'offering_batch'] },
    },
  },
  {
    name: 'gifts',
    run: `
      CREATE TABLE IF NOT EXISTS contribution_details (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        transaction_id INTEGER REFERENCES transactions ON DELETE CASCADE,
        donor_id INTEGER NOT NULL REFERENCES donors,
        contribution_date DATE NOT NULL, -- decides the tax year, also where the entry had to move to an open day
        amount DECIMAL(15,2) NOT NULL,
        is_noncash BOOLEAN NOT NULL DEFAULT FALSE,
        noncash_description TEXT,
        is_quid_pro_quo BOOLEAN NOT NULL DEFAULT FALSE,
        goods_services_description TEXT,
        goods_services_fmv DECIMAL(15,2) NOT NULL DEFAULT 0,
        church_fund_id INTEGER REFERENCES ch_funds,
        church_batch_id INTEGER REFERENCES ch_offering_batches,
        memo TEXT,
        is_voided BOOLEAN NOT NULL DEFAULT FALSE, -- with its entry: it counts nowhere
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE UNIQUE INDEX IF NOT EXISTS contribution_details_of_entry ON contribution_details (transaction_id)
        WHERE church_batch_id IS NULL;
      CREATE INDEX IF NOT EXISTS contribution_details_by_entry ON contribution_details (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS contribution_details_by_donor ON contribution_details (donor_id, contribution_date);
      CREATE INDEX IF NOT EXISTS contribution_details_by_day ON contribution_details (company_id, contribution_date)
        INCLUDE (donor_id, amount, is_noncash, is_quid_pro_quo, is_voided);
      CREATE INDEX IF NOT EXISTS contribution_details_by_fund ON contribution_details (church_fund_id, contribution_date)
        INCLUDE (donor_id, amount, is_voided) WHERE church_fund_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS contribution_details_by_batch ON contribution_details (church_batch_id)
        WHERE church_batch_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS ch_batch_gifts (
        id SERIAL PRIMARY KEY,
        batch_id INTEGER NOT NULL REFERENCES ch_offering_batches ON DELETE CASCADE,
        donor_id INTEGER NOT NULL REFERENCES donors,
        fund_id INTEGER NOT NULL REFERENCES ch_funds,
        amount DECIMAL(15,2) NOT NULL CHECK (amount > 0),
        method TEXT NOT NULL DEFAULT 'check',
        check_number VARCHAR(40),
        memo TEXT,
        sort_order INTEGER NOT NULL DEFAULT 0,
        contribution_detail_id INTEGER REFERENCES contribution_details ON DELETE SET NULL -- empty while the batch is open
      );
      CREATE INDEX IF NOT EXISTS ch_batch_gifts_by_batch ON ch_batch_gifts (batch_id);
      CREATE INDEX IF NOT EXISTS ch_batch_gifts_by_donor ON ch_batch_gifts (donor_id);
      CREATE INDEX IF NOT EXISTS ch_batch_gifts_by_fund ON ch_batch_gifts (fund_id);
      CREATE INDEX IF NOT EXISTS ch_batch_gifts_by_contribution ON ch_batch_gifts (contribution_detail_id)
        WHERE contribution_detail_id IS NOT NULL;`,
    tables: {
      contribution_details: { calledAs: ['gift', 'contribution'] },
    },
  },
  {
    name: 'pledges, housing allowances and statements',
    run: `
      CREATE TABLE IF NOT EXISTS ch_pledges (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        donor_id INTEGER NOT NULL REFERENCES donors,
        fund_id INTEGER NOT NULL REFERENCES ch_funds,
        campaign_name TEXT,
        pledge_amount DECIMAL(15,2) NOT NULL CHECK (pledge_amount > 0),
        start_date DATE NOT NULL,
        end_date DATE NOT NULL,
        frequency TEXT NOT NULL DEFAULT 'monthly'
          CHECK (frequency IN ('weekly', 'monthly', 'quarterly', 'annually', 'one_time')),
        status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'cancelled')),
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        CHECK (end_date >= start_date)
      );
      CREATE INDEX IF NOT EXISTS ch_pledges_by_company ON ch_pledges (company_id);
      CREATE INDEX IF NOT EXISTS ch_pledges_by_donor ON ch_pledges (donor_id);
      CREATE INDEX IF NOT EXISTS ch_pledges_by_fund ON ch_pledges (fund_id);

      CREATE TABLE IF NOT EXISTS ch_housing_allowances (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        minister_name TEXT NOT NULL,
        employee_id INTEGER REFERENCES employees ON DELETE SET NULL,
        tax_year INTEGER NOT NULL,
        designated_amount DECIMAL(15,2) NOT NULL,
        resolution_date DATE NOT NULL,
        resolution_body TEXT NOT NULL DEFAULT 'Church Board',
        home_type TEXT NOT NULL DEFAULT 'owned' CHECK (home_type IN ('owned', 'rented', 'parsonage')),
        amount_paid DECIMAL(15,2) NOT NULL DEFAULT 0,
        actual_expenses DECIMAL(15,2), -- empty: not reported yet
        fair_rental_value DECIMAL(15,2),
        notes TEXT,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, minister_name, tax_year)
      );
      CREATE INDEX IF NOT EXISTS ch_housing_allowances_by_employee ON ch_housing_allowances (employee_id)
        WHERE employee_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS contribution_statement_runs (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        donor_id INTEGER NOT NULL REFERENCES donors ON DELETE CASCADE,
        tax_year INTEGER NOT NULL,
        status TEXT NOT NULL, -- 'sent' once the mail server has taken it; 'failed'
        sent_to TEXT,
        total_amount DECIMAL(15,2) NOT NULL DEFAULT 0,
        error TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS contribution_statement_runs_by_year
        ON contribution_statement_runs (company_id, tax_year, created_at);
      CREATE INDEX IF NOT EXISTS contribution_statement_runs_by_donor ON contribution_statement_runs (donor_id, tax_year);
      CREATE INDEX IF NOT EXISTS contribution_statement_runs_by_user ON contribution_statement_runs (created_by)
        WHERE created_by IS NOT NULL;`,
    tables: {
      contribution_statement_runs: { calledAs: ['contribution_statement'] },
    },
  },
  {
    name: 'online giving',
    run: `
      CREATE TABLE IF NOT EXISTS ch_giving_config (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL UNIQUE REFERENCES companies ON DELETE CASCADE,
        slug TEXT NOT NULL UNIQUE,
        publish_token_encrypted TEXT NOT NULL, -- proves to the giving service whose page this is
        headline TEXT,
        message TEXT,
        presets TEXT, -- a JSON array of numbers
        allow_custom_amount BOOLEAN NOT NULL DEFAULT TRUE,
        offer_recurring BOOLEAN NOT NULL DEFAULT TRUE,
        offer_fee_coverage BOOLEAN NOT NULL DEFAULT TRUE,
        fee_percent DECIMAL(6,3) NOT NULL DEFAULT 2.9,
        fee_flat DECIMAL(15,2) NOT NULL DEFAULT 0.30,
        manage_portal_url TEXT,
        contact_email TEXT,
        is_live BOOLEAN NOT NULL DEFAULT FALSE,
        last_published_at TIMESTAMPTZ,
        stripe_account_id TEXT, -- whose payments have been read
        read_up_to TIMESTAMPTZ, -- payments at Stripe that were made before are known
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );

      CREATE TABLE IF NOT EXISTS ch_giving_links (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        fund_id INTEGER NOT NULL REFERENCES ch_funds,
        mode TEXT NOT NULL, -- 'one_time' or 'monthly'
        amount DECIMAL(15,2), -- empty: the giver types it
        fee_covered BOOLEAN NOT NULL DEFAULT FALSE,
        charge_amount DECIMAL(15,2),
        stripe_account_id TEXT NOT NULL, -- which made it: links of another account pay into another bank
        stripe_link_id TEXT NOT NULL,
        stripe_link_url TEXT NOT NULL,
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, stripe_link_id)
      );
      CREATE INDEX IF NOT EXISTS ch_giving_links_by_fund ON ch_giving_links (fund_id);

      -- It first stood without the payments' own ids, when nothing could be written to it yet.
      DO $$ BEGIN
        IF EXISTS (SELECT FROM pg_attribute WHERE attrelid = to_regclass('ch_online_gifts') AND attname = 'stripe_charge_id')
        THEN DROP TABLE ch_online_gifts; END IF;
      END $$;
      CREATE TABLE IF NOT EXISTS ch_online_gifts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        stripe_payment_id TEXT NOT NULL, -- the payment intent
        stripe_invoice_id TEXT, -- of a monthly gift
        fund_id INTEGER NOT NULL REFERENCES ch_funds,
        donor_id INTEGER NOT NULL REFERENCES donors,
        donor_name TEXT,
        donor_email TEXT,
        gross DECIMAL(15,2) NOT NULL,
        fee DECIMAL(15,2) NOT NULL DEFAULT 0,
        refunded DECIMAL(15,2) NOT NULL DEFAULT 0, -- so much of the gross was paid back and is booked
        fee_covered BOOLEAN NOT NULL DEFAULT FALSE,
        kind TEXT NOT NULL DEFAULT 'one_time', -- or 'recurring'
        subscription_id TEXT,
        occurred_at TIMESTAMPTZ NOT NULL,
        status TEXT NOT NULL DEFAULT 'recorded', -- or 'refunded'
        needs_donor_review BOOLEAN NOT NULL DEFAULT FALSE,
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        contribution_detail_id INTEGER REFERENCES contribution_details ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, stripe_payment_id)
      );
      CREATE INDEX IF NOT EXISTS ch_online_gifts_by_day ON ch_online_gifts (company_id, occurred_at);
      CREATE INDEX IF NOT EXISTS ch_online_gifts_by_fund ON ch_online_gifts (fund_id);
      CREATE INDEX IF NOT EXISTS ch_online_gifts_by_donor ON ch_online_gifts (donor_id);
      CREATE INDEX IF NOT EXISTS ch_online_gifts_by_entry ON ch_online_gifts (transaction_id)
        WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS ch_online_gifts_by_contribution ON ch_online_gifts (contribution_detail_id)
        WHERE contribution_detail_id IS NOT NULL;`,
    tables: {
      // A copy takes no gifts: its page, its links and its account at Stripe are those of the original.
      ch_giving_config: {
        ids: { stripe_account_id: null },
        inCopies: { is_live: 'FALSE' },
        reaches: ['slug'],
      },
      ch_giving_links: { ids: { stripe_account_id: null, stripe_link_id: null }, reaches: ['stripe_link_id'] },
      ch_online_gifts: { ids: { stripe_payment_id: null, stripe_invoice_id: null, subscription_id: null } },
    },
  },
  {
    name: 'funds of governments',
    run: `
      ALTER TABLE companies ADD COLUMN IF NOT EXISTS accrual_basis TEXT, -- 'cash', 'accrual' or 'modified_accrual'
        ADD COLUMN IF NOT EXISTS measurable_available_window_days INTEGER;`,
  },
];

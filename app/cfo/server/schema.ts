// Plans, forecasts and what is watched, in the order in which the tables refer to each other.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Budgets come first because lines and adopted entries refer to them and go when the budget goes.
 * A line has no company of its own and is reached through its budget. Accounts are referred to
 * without a delete rule, so an account still used in a line or entry cannot be deleted by itself.
 * A removed user leaves created_by null and the budget stays. Since tables are created only if
 * absent, changing a column here does not change a table that already exists. The partial indexes
 * leave out null rows, which a lookup by that column does not need.
 */
const budgetSchema: SchemaSection = {
  name: 'budgets',
  run: `
    CREATE TABLE IF NOT EXISTS budgets (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      name VARCHAR(255) NOT NULL,
      fiscal_year INTEGER NOT NULL,
      start_date DATE NOT NULL,
      end_date DATE NOT NULL,
      period_type VARCHAR(20) NOT NULL DEFAULT 'monthly' CHECK (period_type IN ('monthly', 'quarterly', 'annual')),
      status VARCHAR(20) NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'active', 'approved')),
      notes TEXT,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      CHECK (start_date <= end_date)
    );
    CREATE INDEX IF NOT EXISTS budgets_by_company ON budgets (company_id);
    CREATE INDEX IF NOT EXISTS budgets_by_creator ON budgets (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS budget_lines (
      id SERIAL PRIMARY KEY,
      budget_id INTEGER NOT NULL REFERENCES budgets ON DELETE CASCADE,
      account_id INTEGER REFERENCES accounts,
      period_start DATE NOT NULL,
      period_end DATE NOT NULL,
      amount DECIMAL(15,2) NOT NULL,
      notes TEXT,
      CHECK (period_start <= period_end)
    );
    CREATE INDEX IF NOT EXISTS budget_lines_by_budget ON budget_lines (budget_id);
    CREATE INDEX IF NOT EXISTS budget_lines_by_account ON budget_lines (account_id) WHERE account_id IS NOT NULL;

    -- The ledger of what a governing body has adopted. It stands beside the journal: nothing in it is money.
    CREATE TABLE IF NOT EXISTS budgetary_journal_entries (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      budget_id INTEGER NOT NULL REFERENCES budgets ON DELETE CASCADE,
      account_id INTEGER NOT NULL REFERENCES accounts,
      kind VARCHAR(20) NOT NULL CHECK (kind IN ('adoption', 'amendment')),
      entry_date DATE NOT NULL,
      debit_account VARCHAR(40) NOT NULL,
      credit_account VARCHAR(40) NOT NULL,
      amount DECIMAL(15,2) NOT NULL, -- below 0 where an amendment lowers it
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS budgetary_entries_by_company ON budgetary_journal_entries (company_id);
    CREATE INDEX IF NOT EXISTS budgetary_entries_by_budget ON budgetary_journal_entries (budget_id, account_id);
    CREATE INDEX IF NOT EXISTS budgetary_entries_by_account ON budgetary_journal_entries (account_id);
    CREATE INDEX IF NOT EXISTS budgetary_entries_by_creator ON budgetary_journal_entries (created_by)
      WHERE created_by IS NOT NULL;`,
};

/**
 * Deleting a forecast takes along its cases, its own adjustments and its snapshots, so these
 * tables follow it. The cases in cash_flow_scenarios scale and delay a single forecast; the
 * what-if scenarios in cfo_scenarios are separate and laid over one. horizon_periods counts weeks
 * or months depending on horizon_type, so 13 is 91 days in a weekly forecast and over a year in a
 * monthly one. is_default has no constraint of its own: listForecasts decides by its order which
 * forecast comes first. An adjustment's sign gives its direction, and 0 is refused.
 */
const forecastSchema: SchemaSection = {
  name: 'cash flow forecasts',
  run: `
    CREATE TABLE IF NOT EXISTS cash_flow_forecasts (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      name VARCHAR(200) NOT NULL,
      horizon_type VARCHAR(10) NOT NULL DEFAULT 'weekly' CHECK (horizon_type IN ('weekly', 'monthly')),
      horizon_periods INTEGER NOT NULL DEFAULT 13 CHECK (horizon_periods BETWEEN 1 AND 104),
      start_date DATE NOT NULL,
      is_default BOOLEAN NOT NULL DEFAULT FALSE,
      include_open_invoices BOOLEAN NOT NULL DEFAULT TRUE,
      include_open_bills BOOLEAN NOT NULL DEFAULT TRUE,
      include_recurring BOOLEAN NOT NULL DEFAULT TRUE,
      include_budget_fallback BOOLEAN NOT NULL DEFAULT FALSE,
      payment_lag_mode VARCHAR(20) NOT NULL DEFAULT 'historical'
        CHECK (payment_lag_mode IN ('historical', 'due_date', 'fixed')),
      payment_lag_days INTEGER NOT NULL DEFAULT 0,
      negative_floor DECIMAL(15,2), -- a closing balance below it is warned of
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cash_flow_forecasts_by_company ON cash_flow_forecasts (company_id);
    CREATE INDEX IF NOT EXISTS cash_flow_forecasts_by_creator ON cash_flow_forecasts (created_by)
      WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cash_flow_scenarios (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      forecast_id INTEGER NOT NULL REFERENCES cash_flow_forecasts ON DELETE CASCADE,
      name VARCHAR(200) NOT NULL,
      inflow_multiplier DECIMAL(10,4) NOT NULL DEFAULT 1 CHECK (inflow_multiplier >= 0),
      outflow_multiplier DECIMAL(10,4) NOT NULL DEFAULT 1 CHECK (outflow_multiplier >= 0),
      collection_delay_days INTEGER NOT NULL DEFAULT 0,
      is_base BOOLEAN NOT NULL DEFAULT FALSE, -- the base case has no row
      sort_order INTEGER NOT NULL DEFAULT 0,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cash_flow_scenarios_by_company ON cash_flow_scenarios (company_id);
    CREATE INDEX IF NOT EXISTS cash_flow_scenarios_by_forecast ON cash_flow_scenarios (forecast_id);

    CREATE TABLE IF NOT EXISTS cash_flow_adjustments (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      forecast_id INTEGER REFERENCES cash_flow_forecasts ON DELETE CASCADE, -- null for every forecast of the company
      scenario_id INTEGER REFERENCES cash_flow_scenarios ON DELETE CASCADE, -- null for every case
      label VARCHAR(255) NOT NULL,
      account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      amount DECIMAL(15,2) NOT NULL CHECK (amount <> 0), -- below 0 it is paid
      expected_date DATE NOT NULL,
      confidence VARCHAR(20) NOT NULL DEFAULT 'likely' CHECK (confidence IN ('confirmed', 'likely', 'possible')),
      recurs VARCHAR(20),
      recurs_until DATE,
      notes TEXT,
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cash_flow_adjustments_by_company ON cash_flow_adjustments (company_id);
    CREATE INDEX IF NOT EXISTS cash_flow_adjustments_by_forecast ON cash_flow_adjustments (forecast_id)
      WHERE forecast_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cash_flow_adjustments_by_scenario ON cash_flow_adjustments (scenario_id)
      WHERE scenario_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cash_flow_adjustments_by_account ON cash_flow_adjustments (account_id)
      WHERE account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cash_flow_adjustments_by_creator ON cash_flow_adjustments (created_by)
      WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cash_flow_snapshots (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      forecast_id INTEGER NOT NULL REFERENCES cash_flow_forecasts ON DELETE CASCADE,
      scenario_id INTEGER REFERENCES cash_flow_scenarios ON DELETE CASCADE, -- null for the base case
      made_on DATE NOT NULL, -- there is one a day for each case
      period_start DATE NOT NULL,
      period_end DATE NOT NULL,
      opening_balance DECIMAL(15,2) NOT NULL,
      projected_inflow DECIMAL(15,2) NOT NULL,
      projected_outflow DECIMAL(15,2) NOT NULL,
      projected_closing DECIMAL(15,2) NOT NULL,
      generated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cash_flow_snapshots_by_company ON cash_flow_snapshots (company_id);
    CREATE INDEX IF NOT EXISTS cash_flow_snapshots_by_forecast ON cash_flow_snapshots (forecast_id, made_on);
    CREATE INDEX IF NOT EXISTS cash_flow_snapshots_by_scenario ON cash_flow_snapshots (scenario_id)
      WHERE scenario_id IS NOT NULL;`,
};

/**
 * Nulls never clash in a unique index, so the variance comments index maps a missing class or
 * location to 0, an id that SERIAL does not give out by itself. Without that, one account and
 * period could hold two comments with no class. An upsert must name the same expressions. The
 * adjustments of cfo_scenarios are JSON, so no foreign key guards the customer, vendor and account
 * ids inside; validateOwnership checks them on saving. normalizeBody holds horizon_weeks to 1 to
 * 104, as the column has no check. Deleting a base forecast leaves null, which a run reads as the
 * default forecast.
 */
const centerSchema: SchemaSection = {
  name: 'CFO center',
  run: `
    CREATE TABLE IF NOT EXISTS cfo_variance_comments (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      period_start DATE NOT NULL,
      period_end DATE NOT NULL,
      account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
      class_id INTEGER REFERENCES classes ON DELETE CASCADE,
      location_id INTEGER REFERENCES tracking_locations ON DELETE CASCADE,
      comment TEXT NOT NULL,
      author_user_id INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE UNIQUE INDEX IF NOT EXISTS uq_cfo_variance_comments_key ON cfo_variance_comments
      (company_id, period_start, period_end, account_id, COALESCE(class_id, 0), COALESCE(location_id, 0));
    CREATE INDEX IF NOT EXISTS cfo_variance_comments_by_account ON cfo_variance_comments (account_id);
    CREATE INDEX IF NOT EXISTS cfo_variance_comments_by_class ON cfo_variance_comments (class_id)
      WHERE class_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_variance_comments_by_location ON cfo_variance_comments (location_id)
      WHERE location_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_variance_comments_by_author ON cfo_variance_comments (author_user_id)
      WHERE author_user_id IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_kpi_targets (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      kpi_key VARCHAR(50) NOT NULL,
      target_value NUMERIC(18,4) NOT NULL,
      direction VARCHAR(10) NOT NULL DEFAULT 'above' CHECK (direction IN ('above', 'below')),
      updated_by INTEGER REFERENCES users ON DELETE SET NULL,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (company_id, kpi_key)
    );
    CREATE INDEX IF NOT EXISTS cfo_kpi_targets_by_user ON cfo_kpi_targets (updated_by) WHERE updated_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_covenants (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      lender VARCHAR(200) NOT NULL,
      loan_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      name VARCHAR(200) NOT NULL,
      metric VARCHAR(40) NOT NULL,
      operator VARCHAR(2) NOT NULL DEFAULT '>=' CHECK (operator IN ('>=', '<=', '>', '<')),
      threshold NUMERIC(20,4) NOT NULL,
      test_frequency VARCHAR(10) NOT NULL DEFAULT 'quarterly'
        CHECK (test_frequency IN ('monthly', 'quarterly', 'annually')),
      measurement VARCHAR(20) NOT NULL DEFAULT 'point_in_time'
        CHECK (measurement IN ('point_in_time', 'trailing_12m')),
      warn_margin_pct NUMERIC(7,2) NOT NULL DEFAULT 10,
      next_test_date DATE,
      notes TEXT,
      active BOOLEAN NOT NULL DEFAULT TRUE,
      account_map JSONB NOT NULL DEFAULT '{}', -- by role { account_ids }, by which name copies find them again
      custom_unit VARCHAR(10),
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS idx_cfo_covenants_company ON cfo_covenants (company_id, active);
    CREATE INDEX IF NOT EXISTS cfo_covenants_by_loan ON cfo_covenants (loan_account_id) WHERE loan_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_covenants_by_creator ON cfo_covenants (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_covenant_tests (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      covenant_id INTEGER NOT NULL REFERENCES cfo_covenants ON DELETE CASCADE,
      test_date DATE NOT NULL,
      value NUMERIC(20,4),
      threshold NUMERIC(20,4) NOT NULL, -- with its operator, as they were on that day
      operator VARCHAR(2) NOT NULL,
      passed BOOLEAN,
      headroom NUMERIC(20,4),
      headroom_pct NUMERIC(12,2),
      status VARCHAR(20) NOT NULL,
      state VARCHAR(40),
      source VARCHAR(10) NOT NULL DEFAULT 'computed',
      components JSONB,
      notes TEXT,
      tested_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      UNIQUE (covenant_id, test_date)
    );
    CREATE INDEX IF NOT EXISTS idx_cfo_covenant_tests_company
      ON cfo_covenant_tests (company_id, covenant_id, test_date DESC);
    CREATE INDEX IF NOT EXISTS cfo_covenant_tests_by_user ON cfo_covenant_tests (tested_by) WHERE tested_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_risk_dismissals (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      flag_key VARCHAR(200) NOT NULL,
      dismissed_by INTEGER REFERENCES users ON DELETE SET NULL,
      dismissed_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      note TEXT,
      UNIQUE (company_id, flag_key)
    );
    CREATE INDEX IF NOT EXISTS cfo_risk_dismissals_by_user ON cfo_risk_dismissals (dismissed_by)
      WHERE dismissed_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_scenarios (
      id SERIAL PRIMARY KEY,
      company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
      name VARCHAR(200) NOT NULL,
      description TEXT,
      base_forecast_id INTEGER REFERENCES cash_flow_forecasts ON DELETE SET NULL,
      horizon_weeks INTEGER NOT NULL DEFAULT 13,
      adjustments JSONB NOT NULL DEFAULT '[]',
      created_by INTEGER REFERENCES users ON DELETE SET NULL,
      created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS idx_cfo_scenarios_company ON cfo_scenarios (company_id, updated_at DESC);
    CREATE INDEX IF NOT EXISTS cfo_scenarios_by_forecast ON cfo_scenarios (base_forecast_id)
      WHERE base_forecast_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_scenarios_by_creator ON cfo_scenarios (created_by) WHERE created_by IS NOT NULL;

    CREATE TABLE IF NOT EXISTS cfo_tax_reserve_settings (
      company_id INTEGER PRIMARY KEY REFERENCES companies ON DELETE CASCADE,
      entity_type VARCHAR(20) NOT NULL DEFAULT 'llc'
        CHECK (entity_type IN ('c_corp', 's_corp', 'partnership', 'sole_prop', 'llc', 'nonprofit')),
      federal_rate NUMERIC(7,3),
      state_rate NUMERIC(7,3),
      effective_rate_override NUMERIC(7,3),
      reserve_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      estimated_payments_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      safe_harbor_prior_year_tax NUMERIC(15,2),
      updated_by INTEGER REFERENCES users ON DELETE SET NULL,
      updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
    );
    CREATE INDEX IF NOT EXISTS cfo_tax_reserve_by_reserve ON cfo_tax_reserve_settings (reserve_account_id)
      WHERE reserve_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_tax_reserve_by_payments ON cfo_tax_reserve_settings (estimated_payments_account_id)
      WHERE estimated_payments_account_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS cfo_tax_reserve_by_user ON cfo_tax_reserve_settings (updated_by)
      WHERE updated_by IS NOT NULL;`,
  tables: {
    // Their keys are made of ids: in a copy of the company they would hide other flags.
    cfo_risk_dismissals: 'not transferable',
  },
};

/**
 * The order counts: cfo_scenarios refers to cash_flow_forecasts, so the forecast section must run
 * before the center's. The tables for companies, users, accounts, classes and tracking locations
 * are referred to but not made here, so they have to exist before these sections run.
 */
export const schema: SchemaSection[] = [budgetSchema, forecastSchema, centerSchema];

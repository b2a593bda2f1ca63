// Cash flow forecasts as the server answers them.

export const horizonTypes = ['weekly', 'monthly'] as const;
export const lagModes = ['historical', 'due_date', 'fixed'] as const;
export const confidences = ['confirmed', 'likely', 'possible'] as const;

export type HorizonType = (typeof horizonTypes)[number];

export interface Forecast {
  id: number;
  name: string;
  horizon_type: HorizonType;
  horizon_periods: number;
  start_date: string;
  is_default: boolean;
  include_open_invoices: boolean;
  include_open_bills: boolean;
  include_recurring: boolean;
  include_budget_fallback: boolean;
  payment_lag_mode: (typeof lagModes)[number];
  payment_lag_days: number;
  /** A closing balance below it is warned of. */
  negative_floor: string | null;
  created_by: number | null;
  created_at: string;
  updated_at: string;
}

export interface ListedForecast extends Forecast {
  created_by_name: string | null;
  scenario_count: number;
  adjustment_count: number;
}

/** Changes what is expected, and leaves alone what is certain. The base case has none. */
export interface Scenario {
  id: number;
  forecast_id: number;
  name: string;
  inflow_multiplier: string;
  outflow_multiplier: string;
  collection_delay_days: number;
  sort_order: number;
  updated_at: string;
}

export interface Adjustment {
  id: number;
  /** Null where it belongs to every forecast of the company. */
  forecast_id: number | null;
  /** Null where it belongs to every case. */
  scenario_id: number | null;
  label: string;
  account_id: number | null;
  /** Below 0 it is paid. */
  amount: string;
  expected_date: string;
  confidence: (typeof confidences)[number];
  recurs: string | null;
  recurs_until: string | null;
  notes: string | null;
  updated_at: string;
}

export interface ListedAdjustment extends Adjustment {
  account_name: string | null;
  scenario_name: string | null;
}

/** What a line comes from: its record is `source_id`. */
export type LineSource = 'invoice' | 'bill' | 'entry' | 'deposit' | 'recurring' | 'budget' | 'adjustment';

export interface ForecastLine {
  source: LineSource;
  source_id: number;
  label: string;
  /** Certain: no scenario changes it. */
  committed: boolean;
  confidence?: Adjustment['confidence'];
  /** By how many days the customer's habit moves the due date. */
  lag_days?: number;
  /** Below 0 it is paid. */
  amount: number;
  /** What is overdue keeps its date, and counts in the first period. */
  expected_date: string;
  scenario_amount: number;
}

export interface ForecastPeriod {
  index: number;
  label: string;
  period_start: string;
  period_end: string;
  opening_balance: number;
  projected_inflow: number;
  projected_outflow: number;
  projected_closing: number;
  net_change: number;
  is_negative: boolean;
  below_floor: boolean;
  committed_inflow: number;
  projected_only_inflow: number;
  committed_outflow: number;
  projected_only_outflow: number;
  /** How many there are: answers to the page leave out those beyond the first thousand. */
  line_count: number;
  lines: ForecastLine[];
}

export interface ForecastRun {
  periods: ForecastPeriod[];
  meta: {
    generated_at: string;
    is_empty: boolean;
    payment_lag: {
      effective_mode: Forecast['payment_lag_mode'];
      company_median_days: number;
      customers_with_own_history: number;
      /** Why the history isn't used. */
      reason?: string;
    };
    scenario: Scenario | null;
    first_negative_period: string | null;
    lowest_point: { balance: number; period_start: string };
    forecast: Forecast;
  };
}

/** What a snapshot said of a period that is over, and what became of it. */
export interface MeasuredPeriod {
  period_start: string;
  period_end: string;
  projected_closing: number;
  actual_closing: number;
  difference: number;
  made_on: string;
}

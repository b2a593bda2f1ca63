// What-if scenarios: changes that are laid over the cash forecast, and what becomes of it.
import type { Forecast } from '../forecast/forecast.ts';

/**
 * What all kinds have in common. WhatIf intersects these with the fields of one kind, so a name
 * used here should not be used again in AdjustmentFields with another type.
 */
interface CommonFields {
  id: string;
  /** Empty for what the kind is usually called. */
  label: string;
  start_date: string;
  /** Null for as long as the forecast goes. */
  end_date: string | null;
}

/**
 * The keys are the kinds themselves: AdjustmentType is derived from them, and TYPES stops
 * compiling until a kind added here has a title and an icon there.
 */
export interface AdjustmentFields {
  hire: { headcount: number; monthly_cost_per_head: number };
  price_change: { percent: number };
  lose_customer: { customer_id: number; keep_open_invoices: boolean };
  new_revenue: { amount_per_month: number; collection_days: number };
  expense_change: {
    /**
     * Says how to read value: 500 is a sum of money under 'amount' and a share under 'percent'.
     */
    mode: 'amount' | 'percent';
    value: number;
    account_id: number | null;
    category: ExpenseCategory;
  };
  loan: {
    amount: number;
    annual_rate: number;
    monthly_repayment: number;
    first_repayment_date: string | null;
  };
  delay_payment: { weeks: number; vendor_id: number | null; account_id: number | null };
  /** Above 0 it comes in. */
  one_off: { amount: number; affects_profit: boolean };
}

export type AdjustmentType = keyof AdjustmentFields;

/**
 * Maps each kind to its full shape and then looks Type up in that map, which gives a union.
 * WhatIf<'hire'> is the one shape with headcount, while WhatIf alone is the union of all eight,
 * and a check of its type field narrows it to the fields of that kind.
 */
export type WhatIf<Type extends AdjustmentType = AdjustmentType> = {
  [Each in Type]: CommonFields & { type: Each } & AdjustmentFields[Each];
}[Type];

/** What each kind is called, in the order in which they are offered. */
export const TYPES = {
  hire: { title: 'Hire', icon: 'people' },
  price_change: { title: 'Price change', icon: 'tag' },
  lose_customer: { title: 'Lose a customer', icon: 'customer' },
  new_revenue: { title: 'New revenue', icon: 'trend' },
  expense_change: { title: 'Expense change', icon: 'payment' },
  loan: { title: 'Loan', icon: 'bank' },
  delay_payment: { title: 'Pay bills later', icon: 'clock' },
  one_off: { title: 'One-off payment', icon: 'cash' },
} as const satisfies Record<AdjustmentType, { title: string; icon: string }>;

/**
 * Object.keys is typed as string[], hence the cast. It holds because satisfies lets TYPES neither
 * lack a kind nor have an extra one. The order is that of the literal above, so moving an entry
 * there moves it here.
 */
export const adjustmentTypes = Object.keys(TYPES) as AdjustmentType[];

/**
 * Groups of account types. The first is the sum of the other three, so a type added to one of
 * those has to be added to it as well if that is to stay true.
 */
export const EXPENSE_CATEGORIES = {
  all_expenses: {
    label: 'All expenses',
    types: ['Expense', 'Expenses', 'Other Expense', 'Cost of Goods Sold'],
  },
  operating_expenses: { label: 'Operating expenses', types: ['Expense', 'Expenses'] },
  cost_of_goods_sold: { label: 'Cost of goods sold', types: ['Cost of Goods Sold'] },
  other_expenses: { label: 'Other expenses', types: ['Other Expense'] },
} as const satisfies Record<string, { label: string; types: readonly string[] }>;

/**
 * The literal keys survive because the object is checked with satisfies; annotated as a
 * Record<string, …> it would make this plain string.
 */
export type ExpenseCategory = keyof typeof EXPENSE_CATEGORIES;

export const mostAdjustments = 50;
/** As many as can be told apart beside the forecast itself. */
export const mostCompared = 4;

export interface WhatIfScenario {
  id: number;
  name: string;
  description: string;
  /** Null for the company's default forecast. */
  base_forecast_id: number | null;
  horizon_weeks: number;
  adjustments: WhatIf[];
  created_by: number | null;
  created_by_name: string | null;
  created_at: string;
  updated_at: string;
}

export interface ScenarioList {
  scenarios: WhatIfScenario[];
  forecasts: Forecast[];
  needs_forecast: boolean;
  max_compare: number;
}

export interface RunPeriod {
  label: string;
  period_start: string;
  period_end: string;
  base_closing: number;
  scenario_closing: number;
}

export interface RunSummary {
  opening_cash: number;
  closing_cash: number;
  /**
   * Not nullable, unlike first_negative, so a summary needs at least one period to point at.
   */
  low_point: { period_index: number; label: string; period_start: string; balance: number };
  first_negative: { period_index: number; label: string; period_start: string } | null;
  /**
   * The type does not tie months to state, so a reader has to allow for months being null whatever
   * state says.
   */
  runway: { months: number | null; monthly_burn: number; state: 'not_burning' | null };
}

export interface AdjustmentResult {
  id: string;
  type: AdjustmentType;
  label: string;
  net_cash: number;
  profit_impact: number;
  details: string[];
  warnings: string[];
}

/**
 * The literal true sets this apart from ScenarioRun and ScenarioComparison, which carry false:
 * testing needs_forecast is enough for the compiler to know which answer it has.
 */
export interface MissingForecast {
  needs_forecast: true;
  message: string;
}

export interface ScenarioRun {
  needs_forecast: false;
  forecast: Forecast;
  /**
   * Without id, author and timestamps, so the shape also fits a scenario that has not been stored.
   */
  scenario: Pick<WhatIfScenario, 'name' | 'description' | 'base_forecast_id' | 'horizon_weeks' | 'adjustments'>;
  periods: RunPeriod[];
  base: RunSummary;
  result: RunSummary;
  profit_impact: number;
  cash_impact: number;
  adjustments: AdjustmentResult[];
  warnings: string[];
}

export interface ComparedScenario {
  id: number;
  name: string;
  description: string;
  /**
   * Not nullable, unlike base_forecast_id: it has to name a forecast even where the scenario
   * leaves the choice to the default.
   */
  forecast_id: number;
  result: RunSummary;
  profit_impact: number;
  cash_impact: number;
  adjustment_count: number;
  adjustments: Pick<AdjustmentResult, 'type' | 'label' | 'net_cash' | 'profit_impact'>[];
  /**
   * Bare numbers without periods of their own; the comparison carries the labels once for all
   * scenarios, next to base_series.
   */
  series: number[];
  warnings: string[];
}

export interface ScenarioComparison {
  needs_forecast: false;
  same_base: boolean;
  forecast: Forecast;
  base: RunSummary;
  labels: Pick<RunPeriod, 'label' | 'period_start' | 'period_end'>[];
  base_series: number[];
  scenarios: ComparedScenario[];
  warnings: string[];
  generated_at: string;
}

export interface ScenarioLookups {
  customers: { id: number; name: string }[];
  vendors: { id: number; name: string }[];
  expense_accounts: { id: number; name: string; type: string }[];
  expense_categories: { key: ExpenseCategory; label: string }[];
  types: typeof TYPES;
}

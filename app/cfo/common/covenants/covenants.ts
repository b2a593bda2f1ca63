// Loan covenants as the server answers them: what a lender tests, and how far the company is from failing.

export const operators = ['>=', '<=', '>', '<'] as const;
export const testFrequencies = ['monthly', 'quarterly', 'annually'] as const;
export const measurements = ['point_in_time', 'trailing_12m'] as const;
export const customUnits = ['ratio', 'currency', 'percent', 'number'] as const;

export type Operator = (typeof operators)[number];
export type TestFrequency = (typeof testFrequencies)[number];
export type CovenantUnit = (typeof customUnits)[number];

export const roleKeys = [
  'interest',
  'taxes',
  'depreciation',
  'principal',
  'debt',
  'intangibles',
  'capex',
  'distributions',
  'rent',
] as const;

/** What an account is to a loan agreement. Account types don't tell. */
export type AccountRole = (typeof roleKeys)[number];

/** How an account was found for its role. */
export type RoleSource = 'mapped' | 'loan_manager' | 'account_type' | 'name';

/** The accounts that somebody has chosen. A role that is missing finds its own; an empty list takes it out. */
export type AccountMap = Partial<Record<AccountRole, number[]>>;

export interface MetricDefinition {
  key: string;
  label: string;
  short: string;
  unit: CovenantUnit;
  operator: Operator;
  example: string | null;
  /** Balances may also be averaged over a year. */
  kind: 'balance' | 'trailing' | 'entered';
  roles: readonly AccountRole[];
  help: string;
  formula: string;
}

/** Why a figure has no value, or counts without one. */
export type CovenantState =
  | 'no_debt_service'
  | 'no_fixed_charges'
  | 'no_current_liabilities'
  | 'nonpositive_ebitda'
  | 'negative_equity'
  | 'needs_mapping'
  | 'awaiting_value'
  | 'incomplete'
  | 'no_equity';

export type MeasuredStatus = 'good' | 'warning' | 'breach' | 'needs_mapping' | 'no_value';
export type CovenantStatusKey = MeasuredStatus | 'inactive';

export interface Covenant {
  id: number;
  lender: string;
  loan_account_id: number | null;
  name: string;
  metric: string;
  metric_label: string;
  unit: CovenantUnit;
  custom_unit: CovenantUnit | null;
  operator: Operator;
  threshold: number;
  test_frequency: TestFrequency;
  measurement: (typeof measurements)[number];
  warn_margin_pct: number;
  next_test_date: string | null;
  notes: string;
  active: boolean;
  account_map: AccountMap;
  created_by: number | null;
  created_at: string;
  updated_at: string;
}

/** It keeps the threshold of its day, and what was measured, whatever is corrected later. */
export interface CovenantTest {
  id: number;
  covenant_id: number;
  test_date: string;
  value: number | null;
  threshold: number;
  operator: Operator;
  passed: boolean | null;
  headroom: number | null;
  headroom_pct: number | null;
  status: MeasuredStatus;
  state: CovenantState | null;
  source: 'computed' | 'entered';
  components: CovenantComponents | null;
  notes: string;
  tested_by: number | null;
  tested_by_name: string | null;
  created_at: string;
}

/** The figures behind a value, by their names, and the days that they were taken of. */
export type CovenantComponents = Record<string, number | string | string[]>;

export interface RoleAccounts {
  label: string;
  mapped: boolean;
  accounts: { id: number; number: string | null; name: string; source: RoleSource }[];
}

export interface TrendValue {
  date: string;
  value: number | null;
  state: CovenantState | null;
  status: MeasuredStatus;
}

export interface CovenantStatus extends Covenant {
  as_of: string;
  value: number | null;
  state: CovenantState | null;
  note: string | null;
  missing_roles: AccountRole[];
  passed: boolean | null;
  /** Above 0 on the safe side, whatever the operator. */
  headroom: number | null;
  headroom_pct: number | null;
  status: CovenantStatusKey;
  measured_status: MeasuredStatus;
  source: 'computed' | 'entered';
  last_entered: CovenantTest | null;
  components: CovenantComponents;
  accounts: Partial<Record<AccountRole, RoleAccounts>>;
  /** Recorded tests, the oldest first. */
  trend: Pick<CovenantTest, 'test_date' | 'value' | 'passed' | 'status'>[];
  /** What it was at the ends of past test periods. */
  computed_trend: TrendValue[];
  last_test: CovenantTest | null;
  test_due: boolean;
  metric_formula: string;
}

export interface CovenantOverview {
  asOf: string;
  basis?: 'accrual';
  hasData: boolean;
  ttm?: { firstTransactionDate: string | null };
  covenants: CovenantStatus[];
  counts: Record<'good' | 'warning' | 'breach' | 'other', number>;
  alertCount: number;
  dueCount: number;
}

export interface RoleChoice {
  label: string;
  help: string;
  types: readonly string[];
  candidates: {
    id: number;
    number: string | null;
    name: string;
    type: string;
    active: boolean;
    detected: RoleSource | null;
  }[];
  detected: number[];
}

/** What the editor offers. */
export interface CovenantOptions {
  roles: Record<AccountRole, RoleChoice>;
  loanAccounts: { id: number; number: string | null; name: string; type: string; isDebt: boolean }[];
  loans: {
    id: number;
    loan_name: string;
    lender_name: string | null;
    liability_account_id: number | null;
    status: string;
  }[];
  metrics: readonly MetricDefinition[];
  operators: readonly Operator[];
  frequencies: readonly TestFrequency[];
  measurements: readonly string[];
  customUnits: readonly CovenantUnit[];
}

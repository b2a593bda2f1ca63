// Profitability as the server answers it.

export const dimensions = ['class', 'location', 'customer', 'product', 'project'] as const;

/** By what the income statement is broken down. */
export type Dimension = (typeof dimensions)[number];

export const comparisons = ['prior_period', 'prior_year'] as const;
export type Comparison = (typeof comparisons)[number];

export interface MemberFigures {
  revenue: number;
  cogs: number;
  gross_margin: number;
  /** Percentages are null where there is no revenue to relate them to. */
  gross_margin_pct: number | null;
  other_income: number;
  operating_expenses: number;
  other_expenses: number;
  direct_expenses: number;
  contribution: number;
  contribution_pct: number | null;
}

export interface MemberChange {
  revenue: number;
  revenue_pct: number | null;
  contribution: number;
  contribution_pct_pts: number | null;
  gross_margin_pct_pts: number | null;
}

/** Income is above 0 where it was credited, costs where they were debited. */
export interface MemberAccount {
  account_id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
  amount: number;
}

export interface Member extends MemberFigures {
  key: string;
  /** Null for what belongs to nobody. */
  id: number | null;
  name: string;
  inactive: boolean;
  unassigned: boolean;
  kind?: 'time_project';
  share_of_revenue: number | null;
  account_count: number;
  /** The largest. */
  top_accounts: MemberAccount[];
  comparison: MemberFigures | null;
  change: MemberChange | null;
}

export interface DimensionChoice {
  key: Dimension;
  label: string;
}

export interface Profitability {
  dimension: Dimension;
  dimension_label: string;
  /** Those by which the books can be broken down. */
  available_dimensions: DimensionChoice[];
  from: string;
  to: string;
  compare: Comparison | null;
  compare_from: string | null;
  compare_to: string | null;
  companyAccountingMethod: 'cash' | 'accrual';
  /** The highest contribution first. */
  members: Member[];
  unassigned: Member;
  /** The whole income statement. */
  totals: MemberFigures;
  comparison_totals: MemberFigures | null;
  member_count: number;
  /** Members that aren't listed. */
  truncated: { count: number; revenue: number; contribution: number } | null;
  tie_out: {
    ties: boolean;
    income_statement: TiedFigures;
    /** What the members come to, less the income statement. */
    differences: TiedFigures;
  };
  method: string;
}

export interface TiedFigures {
  revenue: number;
  cogs: number;
  net_income: number;
}

/** The key of what belongs to nobody. */
export const unassignedKey = 'unassigned';

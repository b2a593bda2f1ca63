// Budgets as the server answers them.

export const periodTypes = ['monthly', 'quarterly', 'annual'] as const;
export const budgetStatuses = ['draft', 'active', 'approved'] as const;

export interface Budget {
  id: number;
  name: string;
  fiscal_year: number;
  start_date: string;
  end_date: string;
  period_type: (typeof periodTypes)[number];
  /** 'approved' is what a governing body has adopted. */
  status: (typeof budgetStatuses)[number];
  notes: string | null;
  created_by: number | null;
  created_at: string;
  updated_at: string;
}

export interface ListedBudget extends Budget {
  created_by_name: string | null;
  line_count: number;
  total_budgeted: string;
  /** It stands in the budgetary ledger: amounts change by amendments from then on. */
  is_posted: boolean;
}

export interface BudgetLine {
  id: number;
  account_id: number;
  period_start: string;
  period_end: string;
  amount: string;
  notes: string | null;
  account_name: string;
  account_number: string | null;
  account_type: string;
}

export interface BudgetDetail {
  budget: Budget & { is_posted: boolean };
  lines: BudgetLine[];
}

/** An account's plan beside what became of it. Income and expenses are both above 0. */
export interface VarianceRow {
  account_id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
  budgeted: number;
  actual: number;
  /** Actual less budget. */
  variance: number;
  /** Null where nothing was budgeted. */
  variance_pct: number | null;
  status: string;
}

export interface VarianceSum {
  budgeted: number;
  actual: number;
  variance: number;
}

export interface BudgetVariance {
  /** On which the actual amounts are: that of the company's own income statement. */
  basis: 'cash' | 'accrual';
  variance: VarianceRow[];
  totals: { revenue: VarianceSum; expenses: VarianceSum; net: VarianceSum };
}

export interface VarianceComment {
  id: number;
  period_start: string;
  period_end: string;
  account_id: number;
  class_id: number | null;
  location_id: number | null;
  comment: string;
  author_user_id: number | null;
  author_name: string | null;
  created_at: string;
  updated_at: string;
  account_number: string | null;
  account_name: string;
}

export type BudgetSummary = Pick<Budget, 'id' | 'name' | 'fiscal_year' | 'start_date' | 'end_date' | 'status'>;

export interface BudgetAgainstActual {
  budgets: BudgetSummary[];
  /** Without one there is nothing else. */
  budget: BudgetSummary | null;
  periodStart?: string;
  periodEnd?: string;
  basis?: BudgetVariance['basis'];
  variance: VarianceRow[];
  totals: BudgetVariance['totals'] | null;
  comments: VarianceComment[];
}

/** The ledger of adopted budgets, which stands beside the journal. */
export interface BudgetaryEntry {
  id: number;
  budget_id: number;
  account_id: number;
  kind: 'adoption' | 'amendment';
  entry_date: string;
  debit_account: string;
  credit_account: string;
  amount: string;
  created_by: number | null;
  created_at: string;
  created_by_username: string | null;
}

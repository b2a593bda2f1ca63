// Runs over a group's period: the documents that its companies have written each other, and what cancels them out.

export type RunStatus = 'draft' | 'scanned' | 'posted' | 'locked';

export interface ConsolidationRun {
  id: number;
  group_id: number;
  period_start: string;
  period_end: string;
  status: RunStatus;
  notes: string | null;
  posted_at: string | null;
  posted_by: number | null;
  created_at: string;
}

export interface ListedRun extends ConsolidationRun {
  pair_count: number;
}

/** An invoice of company a and the bill that company b has for it, in US dollars. */
export interface MatchPair {
  id: number;
  run_id: number;
  a_company_id: number;
  a_company_name: string;
  a_source_type: 'invoice';
  a_source_id: number;
  b_company_id: number;
  b_company_name: string;
  b_source_type: 'bill';
  b_source_id: number;
  number_a: string | null;
  number_b: string | null;
  date_a: string;
  date_b: string;
  amount_a: string;
  amount_b: string;
  is_discrepancy: boolean;
}

interface UnmatchedDocument {
  id: number;
  from_company_id: number;
  from_company_name: string;
  to_company_id: number;
  to_company_name: string;
  total_amount: string;
}

export interface UnmatchedInvoice extends UnmatchedDocument {
  invoice_date: string;
  invoice_number: string | null;
}

export interface UnmatchedBill extends UnmatchedDocument {
  bill_date: string;
  bill_number: string | null;
}

export interface RunDetail extends ConsolidationRun {
  parent_company_id: number;
  match_amount_tolerance: string;
  match_date_window_days: number;
  reporting_currency: string;
  pairs: MatchPair[];
  unmatched_a: UnmatchedInvoice[];
  unmatched_b: UnmatchedBill[];
  /** The run is posted, and its documents are others by now. */
  is_outdated: boolean;
}

export const outdatedSentence =
  'Invoices or bills of this run were changed since it was posted. Unpost it, re-scan it and generate its eliminations again.';

export interface ScanResult {
  matched: number;
  discrepancies: number;
  unmatched_a: number;
  unmatched_b: number;
}

/** What an elimination is for. The first two are also written for each pair by themselves. */
export const eliminationTypes = {
  profit_and_loss: 'Income and expense',
  balance_sheet: 'Receivable and payable',
  investment: 'Investment and equity',
  unrealized_profit: 'Profit in stock or assets',
  other: 'Other',
} as const;

export type EliminationType = keyof typeof eliminationTypes;

export interface EliminationLine {
  id: number;
  entry_id: number;
  company_id: number;
  company_name: string;
  account_id: number;
  account_name: string;
  account_number: string | null;
  debit: string;
  credit: string;
}

export interface EliminationEntry {
  id: number;
  run_id: number;
  /** Null for entries made by hand. */
  pair_id: number | null;
  description: string | null;
  entry_type: EliminationType;
  is_approved: boolean;
  approved_by: number | null;
  approved_by_name: string | null;
  approved_at: string | null;
  lines: EliminationLine[];
}

export interface GenerationResult {
  pairs_processed: number;
  pl_entries_created: number;
  bs_entries_created: number;
  skipped_for_missing_data: number;
}

/** What a run's approved eliminations do to one account. */
export interface AccountElimination {
  company_id: number;
  account_id: number;
  account_name: string;
  account_number: string | null;
  account_type: string;
  debit_total: string;
  credit_total: string;
  net_amount: string;
}

/** Nobody changes what a posted run stands on. */
export const isClosedRun = (status: string): boolean => status === 'posted' || status === 'locked';

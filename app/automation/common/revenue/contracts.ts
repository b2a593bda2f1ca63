// Revenue contracts as the server answers them. Amounts are decimal texts such as '1200.00'; figures that are worked out for
// the answer are numbers.

export const contractMethods = ['straight_line', 'milestone', 'percentage_of_completion', 'usage_based'] as const;
export type ContractMethod = (typeof contractMethods)[number];

export const frequencies = ['weekly', 'monthly', 'quarterly', 'annually'] as const;
export type Frequency = (typeof frequencies)[number];

export const obligationMethods = ['point_in_time', 'ratable', 'milestone', 'percent_complete', 'usage_based'] as const;
export type ObligationMethod = (typeof obligationMethods)[number];

/** Whoever sells by these reports how far the work is: no plan knows it. */
export const measuredMethods: readonly ObligationMethod[] = ['percent_complete', 'usage_based'];

export interface RevenueContract {
  id: number;
  company_id: number;
  customer_id: number | null;
  contract_name: string;
  description: string | null;
  contract_value: string;
  transaction_price: string | null;
  recognition_method: ContractMethod;
  frequency: Frequency;
  start_date: string;
  end_date: string | null;
  deferred_revenue_account_id: number | null;
  revenue_account_id: number | null;
  /** 'draft', 'active', 'completed', 'paused' or 'cancelled'. */
  status: string;
  recognized_amount: string;
  periods_recognized: number;
  created_at: string;
  updated_at: string;
}

export interface ListedContract extends RevenueContract {
  customer_name: string | null;
  deferred_account_name: string | null;
  revenue_account_name: string | null;
}

export interface ContractDetail extends ListedContract {
  entries: RecognitionEntry[];
  milestones: Milestone[];
  /** What the allocation proposes: the contract value with the constrained estimates. */
  proposed_price: string;
}

export interface RecognitionEntry {
  id: number;
  contract_id: number;
  obligation_id: number | null;
  period_number: number;
  /** The day on which it is due; null until that is known. */
  period_end: string | null;
  recognition_amount: string;
  status: 'pending' | 'recognized' | 'cancelled';
  /** False for corrections, for what reported progress has earned, and for a completion that was taken back. */
  is_planned: boolean;
  recognized_date: string | null;
  transaction_id: number | null;
  /** Why it could not be posted. */
  failure_reason: string | null;
  notes: string | null;
}

export interface ScheduledEntry extends RecognitionEntry {
  /** The reference number of its journal entry. */
  journal_ref: string | null;
}

export interface Milestone {
  id: number;
  contract_id: number;
  obligation_id: number;
  milestone_name: string;
  amount: string;
  target_date: string | null;
  display_order: number;
  is_completed: boolean;
  completed_date: string | null;
}

export interface PendingEntry extends RecognitionEntry {
  contract_name: string;
  recognition_method: ContractMethod;
  obligation_id_actual: number | null;
  obligation_name: string | null;
  effective_deferred_account_id: number | null;
  effective_revenue_account_id: number | null;
  customer_name: string | null;
  deferred_account_name: string | null;
  revenue_account_name: string | null;
}

export interface PendingEntries {
  asOfDate: string;
  pendingCount: number;
  totalAmount: number;
  entries: PendingEntry[];
}

export interface PostedRevenue {
  /** Says what was posted, what moved to an open day, and what could not be posted. */
  message: string;
  posted: number;
  /** How many of them are dated later than they were due, since their own day is locked or in a closed year. */
  moved: number;
  failed: { contract_name: string; reason: string }[];
}

export interface RevenueDashboard {
  totalContractValue: number;
  totalRecognized: number;
  totalDeferred: number;
  /** Whole percent. */
  recognitionRate: number;
  activeContracts: number;
  completedContracts: number;
  pendingEntries: number;
  pendingAmount: number;
  byMethod: { recognition_method: ContractMethod; count: number; total_value: number; recognized: number }[];
  upcoming: { period_end: string | null; recognition_amount: string; contract_name: string }[];
}

export interface Obligation {
  id: number;
  contract_id: number;
  company_id: number;
  /** The contract's own obligation: its allocated amount is what the others leave of the price. */
  holds_rest: boolean;
  name: string;
  description: string | null;
  item_id: number | null;
  ssp_amount: string;
  allocated_amount: string;
  recognition_method: ObligationMethod;
  start_date: string | null;
  end_date: string | null;
  delivery_date: string | null;
  deferred_revenue_account_id: number | null;
  revenue_account_id: number | null;
  display_order: number;
  /** Empty or 'active', else 'cancelled'. */
  status: string | null;
  recognized_amount: string;
  created_at: string;
  updated_at: string;
}

export interface ListedObligation extends Obligation {
  deferred_revenue_account_name: string | null;
  revenue_account_name: string | null;
  /** What has been earned so far, posted or not: what the next report of progress starts from. */
  earned_amount: string;
}

export const sspMethods = ['manual', 'observable_avg', 'observable_median', 'residual'] as const;
export type SspMethod = (typeof sspMethods)[number];

/** What a product costs when it is sold alone, over a span of days. */
export interface SellingPrice {
  id: number;
  company_id: number;
  item_id: number;
  ssp_amount: string;
  ssp_method: SspMethod;
  effective_from: string;
  /** Null while it is open. */
  effective_to: string | null;
  notes: string | null;
  created_by: number | null;
  created_at: string;
}

export interface PastSellingPrice extends SellingPrice {
  created_by_name: string | null;
}

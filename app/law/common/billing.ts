// What a firm's work and outlays are worth, as server and page tell each other of it.

export interface BillingRate {
  id: number;
  user_id: number;
  username?: string;
  role: string;
  hourly_rate: string;
  effective_from: string;
  /** The last day; null while the rate is the current one. */
  effective_to: string | null;
}

/** A bill that the firm has paid for a client. */
export interface MatterCost {
  id: number;
  bill_number: string | null;
  bill_date: string;
  total_amount: string;
  cost_type: 'hard' | 'soft' | null;
  markup_percent: string | null;
  billable: boolean | null;
  billed_on_invoice_id: number | null;
  billed_on_invoice_number: string | null;
  reimbursed_by_recovery_id: number | null;
  vendor_name: string | null;
  effective_markup: number;
  billable_amount: number;
}

/** Work of a matter that waits to be billed. */
export interface WorkInProgress {
  matter_id: number;
  matter_number: string;
  matter_name: string;
  status: string;
  billing_method: string;
  customer_name: string;
  unbilled_hours: number;
  unbilled_time_amount: number;
  time_0_30: number;
  time_31_60: number;
  time_61_90: number;
  time_90_plus: number;
  unbilled_cost_amount: number;
  total_wip: number;
  oldest_entry_date: string | null;
}

export interface BilledWork {
  id: number;
  invoice: { id: number; invoice_number: string; total_amount: string };
  line_count: number;
  /** What its owner should look at before it is sent. */
  warning?: string;
}

/** What a case was settled for, and how it is parted. */
export interface Recovery {
  id: number;
  matter_id: number;
  recovery_date: string;
  gross_recovery: string;
  case_costs_reimbursed: string;
  firm_fee: string;
  client_net: string;
  status: 'pending' | 'distributed';
  distribution_date: string | null;
  client_check_number: string | null;
  trust_posting_id: number | null;
  notes: string | null;
  contingency_percent: number;
  customer_name: string;
}

export interface ListedRecovery extends Recovery {
  matter_number: string;
  matter_name: string;
}

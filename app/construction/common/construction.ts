// Jobs of builders, what they cost and what they have billed, as server and page tell each other of them. Amounts in rows are
// decimals as text.

export const costTypes = ['labor', 'material', 'subcontractor', 'equipment', 'other'] as const;
export type CostType = (typeof costTypes)[number];

export const jobStatuses = { active: 'Active', on_hold: 'On hold', completed: 'Completed' } as const;
export type JobStatus = keyof typeof jobStatuses;

export interface CostCode {
  id: number;
  code: string;
  name: string;
  cost_type: CostType;
  is_active: boolean;
}

/** A row of `cn_jobs`, and what became of its retainage. */
export interface Job {
  id: number;
  job_number: string;
  job_name: string;
  /** The owner, whom the job is billed to. */
  customer_id: number | null;
  customer_name: string | null;
  site_address: string | null;
  contract_amount: string | null;
  retainage_percent: string;
  start_date: string | null;
  expected_end_date: string | null;
  status: JobStatus;
  notes: string | null;
  updated_at: string;
  retainage_released: boolean;
  retainage_release_invoice_id: number | null;
}

export interface ListedJob extends Job {
  cost_to_date: string;
  /** With what was withheld. */
  billed_to_date: string;
  retainage_held: string;
  pay_app_count: number;
}

export interface CostOfCode {
  /** Null for what has no code. */
  cost_code_id: number | null;
  code: string;
  name: string;
  cost_type: CostType;
  cost: string;
  entry_count: number;
}

/** So many bills and hours behind a sum are listed. */
export const mostCostEntries = 1000;

/** A bill or hours that are tagged to a job. */
export interface CostEntry {
  kind: 'bill' | 'hours';
  id: number;
  date: string;
  /** Whom it was paid to, or who worked. */
  name: string | null;
  details: string | null;
  cost: string;
}

/** An application for payment: what the owner is asked for in one period. */
export interface PayApp {
  id: number;
  job_id: number;
  application_number: number;
  period_to: string;
  this_period_total: string;
  materials_stored_total: string;
  retainage_this_period: string;
  invoice_id: number;
}

export interface ListedPayApp extends PayApp {
  invoice_number: string;
  payment_status: string;
  /** Of the invoice. */
  status: string;
}

export interface JobCosting {
  job: Job;
  cost_by_code: CostOfCode[];
  pay_apps: ListedPayApp[];
  totals: {
    contract_amount: number | null;
    cost_to_date: number;
    billed_to_date: number;
    retainage_held: number;
    margin_to_date: number;
    remaining_to_bill: number | null;
  };
}

/** A line of the schedule of values: one category of work. */
export interface ScheduleLine {
  description: string;
  scheduled_value: number;
  /** By earlier applications, with the materials that were stored then. */
  previous_billed: number;
  this_period: number;
  materials_stored: number;
}

/** What the next application begins with. */
export interface PayAppTemplate {
  application_number: number;
  lines: ScheduleLine[];
}

export interface CreatedPayApp {
  id: number;
  pay_app: PayApp;
  invoice: { id: number; invoice_number: string };
  net_due: number;
  retainage_withheld: number;
}

export interface ReleasedRetainage {
  invoice: { id: number; invoice_number: string };
  amount: number;
}

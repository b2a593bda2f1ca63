// Matters as server and page tell each other of them.
import type { TrustEntry } from './trust.ts';

/**
 * Matter.status is a plain string, so the compiler won't notice a status that is absent from this
 * list.
 */
export const matterStatuses = ['prospective', 'active', 'on_hold', 'closed', 'settled', 'withdrawn'] as const;
/**
 * Kept by hand beside the full list: a new status counts as open only once it is added here too.
 * The trust forms join these into their request for a client's matters.
 */
export const openStatuses = ['prospective', 'active', 'on_hold'] as const;

/**
 * The keys are the stored values, the texts what people read. Matter.billing_method is typed as
 * string, so looking up a label needs a narrowing first.
 */
export const billingMethods = {
  hourly: 'Hourly',
  flat_fee: 'Flat fee',
  contingency: 'Contingency',
  hybrid: 'Hybrid',
  pro_bono: 'Pro bono',
} as const;

/** A row of `matters`. */
export interface Matter {
  id: number;
  customer_id: number;
  matter_number: string;
  matter_name: string;
  description: string | null;
  matter_type: string | null;
  practice_area: string | null;
  referral_source: string | null;
  notes: string | null;
  billing_method: string;
  /**
   * Amounts and percentages of the row are text, not numbers, and null where none is set. Convert
   * before calculating.
   */
  flat_fee_amount: string | null;
  contingency_percent: string | null;
  hourly_rate_override: string | null;
  responsible_attorney_id: number | null;
  originating_attorney_id: number | null;
  status: string;
  opened_date: string | null;
  closed_date: string | null;
  settlement_date: string | null;
  statute_of_limitations_date: string | null;
  conflict_check_id: number | null;
  conflict_check_cleared: boolean | null;
  opposing_party_name: string | null;
  opposing_counsel_name: string | null;
  opposing_counsel_firm: string | null;
  updated_at: string;
}

/**
 * The figures added here are numbers, unlike the row's own amounts: adding flat_fee_amount to
 * unbilled_amount with a plus sign would join text.
 */
export interface ListedMatter extends Matter {
  customer_name: string;
  responsible_attorney_name: string | null;
  trust_balance: number;
  unbilled_hours: number;
  unbilled_amount: number;
  /** The statute of limitations runs out within 90 days, or has run out, and the matter is open. */
  sol_alert: boolean;
}

/**
 * Three separate lists, one for each place a name can turn up. ConflictCheck carries the same
 * shape as its results_summary, so a change here reaches both.
 */
export interface ConflictHits {
  customers: { id: number; customer_name: string; client_type: string | null }[];
  coi_parties: {
    customer_id: number;
    customer_name: string;
    party_name: string;
    relationship: string | null;
    notes: string | null;
  }[];
  matters: {
    id: number;
    matter_number: string;
    matter_name: string;
    status: string;
    opposing_party_name: string | null;
    opposing_counsel_name: string | null;
    opposing_counsel_firm: string | null;
    customer_name: string;
  }[];
}

/**
 * Extends Matter, not ListedMatter: unbilled work is found under wip here, and there is no
 * sol_alert.
 */
export interface MatterDetail extends Matter {
  customer_name: string;
  responsible_attorney_name: string | null;
  originating_attorney_name: string | null;
  trust_balance: number;
  /** Hours that wait to be billed. */
  wip: { hours: number; amount: number; entry_count: number };
  invoices: {
    id: number;
    invoice_number: string;
    invoice_date: string;
    status: string;
    total_amount: string;
    amount_paid: string;
    balance_due: string;
    payment_status: string;
  }[];
  /**
   * For sums use signed_amount, which is 0 for voided entries; amount keeps its value.
   */
  trust_activity: (TrustEntry & { created_by_name: string | null })[];
  status_history: {
    id: number;
    old_status: string | null;
    new_status: string;
    changed_at: string;
    changed_by_name: string | null;
    notes: string | null;
  }[];
}

export interface ConflictCheck {
  id: number;
  search_query: string;
  prospective_client_name: string | null;
  results_count: number;
  results_summary: ConflictHits;
  performed_at: string;
  /**
   * May be missing altogether as well as null, so test for both.
   */
  performed_by_name?: string | null;
  /** Null until the firm decides. */
  cleared_for_engagement: boolean | null;
  cleared_notes: string | null;
  linked_customer_id: number | null;
  linked_matter_id: number | null;
}

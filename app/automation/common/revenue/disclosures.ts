// Which invoices billed a revenue contract, and the reports on all contracts, as the server answers them. Their amounts are
// numbers; those of stored rows are decimal texts.

export interface EligibleInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  /** In US dollars, as contracts are. */
  total_amount: string;
  /** The part of the total that is never revenue. */
  sales_tax: string;
  status: string;
  /** What is bound of it already, to any contract. */
  already_bound: number;
}

export interface InvoiceLink {
  id: number;
  contract_id: number;
  invoice_id: number;
  obligation_id: number | null;
  amount: string;
  created_at: string;
}

/**
 * A line that credits income although its invoice is bound to a contract: with the contract's own postings, the revenue
 * would count twice. `PATCH /api/invoice-items/:id/account` moves it to the deferred revenue account.
 */
export interface IncomeLine {
  id: number;
  description: string | null;
  amount: string;
  account_name: string | null;
}

export interface BoundInvoice extends InvoiceLink {
  /** Where the invoice's lines should go; null for a contract without such an account. */
  deferred_revenue_account_id: number | null;
  income_lines: IncomeLine[];
}

export interface ListedInvoiceLink extends BoundInvoice {
  invoice_number: string;
  invoice_date: string;
  invoice_total: string;
  /** The part of the invoice's discount that lowers income. It follows the lines when the invoice is posted anew. */
  income_discount: string;
  /**
   * What the invoice's lines defer beyond all that is bound of it. Below zero, a part of the bound revenue stands in income, too;
   * otherwise lines that credit income are no contract's.
   */
  deferred_surplus: string;
  invoice_status: string;
  obligation_name: string | null;
}

export interface ContractReconciliation {
  contract_id: number;
  contract_value: number;
  transaction_price: number;
  billed_total: number;
  recognized_total: number;
  contract_asset: number;
  contract_liability: number;
  obligations: {
    id: number;
    name: string;
    allocated_amount: string;
    recognized_amount: string;
    billed_to_obligation: number;
  }[];
}

export type Grouping = 'monthly' | 'quarterly' | 'annual';

export interface RevenueWaterfall {
  grouping: Grouping;
  as_of: string;
  total_recognized: number;
  total_future: number;
  total_contracted: number;
  buckets: {
    /** The first day of the period. */
    bucket: string;
    label: string;
    recognized: number;
    future: number;
    total: number;
    cumulative: number;
  }[];
}

/** What customers have agreed to pay for and is no revenue yet, by when it is expected to become revenue. */
export interface RemainingObligations {
  as_of: string;
  total_remaining: number;
  within_12_months: number;
  within_24_months: number;
  later: number;
  /** Waits for a milestone, a delivery or reported progress. */
  unscheduled: number;
  /** By what is left, the most first. */
  contracts: {
    contract_id: number;
    contract_name: string;
    customer_name: string | null;
    /** What its live obligations come to. */
    allocated: number;
    recognized: number;
    remaining: number;
  }[];
}

export interface ContractPositionRollforward {
  period_start: string;
  period_end: string;
  contract_asset: PositionChange;
  contract_liability: PositionChange;
  note: string;
}

export interface PositionChange {
  beginning: number;
  net_change: number;
  ending: number;
}

/** Deferred revenue is what was billed and is not earned yet, contract by contract. */
export interface DeferredRevenueRollforward {
  period_start: string;
  period_end: string;
  beginning: number;
  /** Billed beyond what had been earned already. */
  additions: number;
  /** Earned of what had been billed. */
  releases: number;
  /** The beginning with the additions, less the releases. */
  ending: number;
}

const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

export function readGrouping(value: unknown): Grouping {
  return value === 'quarterly' || value === 'annual' ? value : 'monthly';
}

/** The first day of the period in which a date lies; null for what is no date. */
export function _bucketDate(date: string | null | undefined, grouping: Grouping): string | null {
  const [, year, month] = /^(\d{4})-(\d{2})-\d{2}/.exec(date ?? '') ?? [];
  if (!year || !months[Number(month) - 1]) return null;
  if (grouping === 'annual') return `${year}-01-01`;
  const first = grouping === 'quarterly' ? Math.floor((Number(month) - 1) / 3) * 3 + 1 : Number(month);
  return `${year}-${String(first).padStart(2, '0')}-01`;
}

/** 'Mar 2026', 'Q2 2026' or '2026'. */
export function _bucketLabel(bucket: string, grouping: Grouping): string {
  const [year, month] = bucket.split('-').map(Number) as [number, number];
  if (grouping === 'annual') return String(year);
  return grouping === 'quarterly' ? `Q${Math.floor((month - 1) / 3) + 1} ${year}` : `${months[month - 1]} ${year}`;
}

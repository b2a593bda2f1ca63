// Amounts that are spread over periods, as the server answers them, and which side each type debits.
import type { Frequency } from './periods.ts';

export const accrualTypes = ['prepaid_expense', 'deferred_revenue', 'accrued_expense', 'accrued_revenue'] as const;
export type AccrualType = (typeof accrualTypes)[number];

export function isAccrualType(value: unknown): value is AccrualType {
  return (accrualTypes as readonly unknown[]).includes(value);
}

/** Expenses debit their target, revenue credits it. */
export function debitsTarget(type: AccrualType): boolean {
  return type === 'prepaid_expense' || type === 'accrued_expense';
}

export interface AccrualSchedule {
  id: number;
  schedule_name: string;
  schedule_type: AccrualType;
  source_account_id: number;
  target_account_id: number;
  total_amount: string;
  per_period_amount: string;
  periods_total: number;
  periods_posted: number;
  frequency: Frequency;
  start_date: string;
  end_date: string | null;
  next_accrual_date: string;
  description: string | null;
  /** Its periods are posted on their days without anybody asking. */
  auto_post: boolean;
  last_failure: string | null;
  is_active: boolean;
  created_by: number | null;
  updated_at: string;
}

export interface ListedAccrual extends AccrualSchedule {
  source_account_name: string;
  source_account_number: string | null;
  target_account_name: string;
  target_account_number: string | null;
  /** The latest posting that is neither reversed nor voided. */
  last_transaction_id: number | null;
  /** What no posting has taken off the source account yet. */
  remaining_amount: string;
}

export interface DueAccrual {
  schedule_id: number;
  schedule_name: string;
  schedule_type: AccrualType;
  date: string;
  amount: number;
  source_account: string;
  target_account: string;
  /** '3 of 12'. */
  period: string;
  description: string;
}

export interface AccrualPreview {
  asOfDate: string;
  pendingCount: number;
  totalAmount: number;
  entries: DueAccrual[];
}

export interface AccrualPosting {
  id: number;
  transaction_date: string;
  description: string;
  reference_number: string;
  total_amount: string;
  created_at: string;
  is_reversed: boolean;
}

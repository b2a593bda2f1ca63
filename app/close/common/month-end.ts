// The close of a month, as server and page know it.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { periodLabel } from '../../reports/common/board-packs/table-text.ts';

/**
 * The keys are the source of `CheckKey`: a check added here extends the type, and one removed
 * makes code that still names it fail to compile. `isLockTask` relies on 'period_locked'.
 */
export const checkLabels = {
  bank_reconciled: 'Bank and credit card accounts reconciled',
  undeposited_funds: 'Undeposited funds cleared',
  suspense_clear: 'Suspense accounts empty',
  ar_aging: 'Receivables reviewed',
  ap_aging: 'Payables reviewed',
  depreciation_posted: 'Depreciation posted',
  inventory_used: 'Inventory counted',
  no_drafts: 'No drafts left',
  payroll_liabilities: 'Payroll liabilities reviewed',
  sales_tax_payable: 'Sales tax reviewed',
  unbalanced_entries: 'Every entry balances',
  balance_sheet_balances: 'The ledger balances',
  period_locked: 'The month is locked',
} as const;

export type CheckKey = keyof typeof checkLabels;

/** 'fail' and 'error' turn a sign-off into an override, 'na' completes a task without one. */
export type CheckStatus = 'pass' | 'fail' | 'warn' | 'info' | 'na' | 'pending' | 'error';

export interface CheckResult {
  label: string;
  status: CheckStatus;
  summary: string;
  items?: { label: string; ok: boolean; detail: string }[];
  /** Where it is put right: a view, and a function of the page to call there. At a place the view shows the month itself. */
  link?: { view: string; action?: string; place?: Record<string, string>; label: string };
}

/** Signing off over it is an override. */
export const isFailing = (check: CheckResult | null | undefined): check is CheckResult =>
  check?.status === 'fail' || check?.status === 'error';

/**
 * Suggestions more than a closed set: the category of a task or template is typed as any text, so
 * code must cope with others.
 */
export const categories = [
  'Banking',
  'Receivables and payables',
  'Assets and inventory',
  'Payroll and taxes',
  'Review',
  'Lock',
  'General',
];

/**
 * A task of one month. Without an `auto_check_key` no automatic check belongs to it. The type
 * doesn't tie the nullable fields together, so a `done_at` is no promise of a `done_by_name`.
 */
export interface CloseTask {
  id: number;
  template_id: number | null;
  title: string;
  description: string | null;
  category: string;
  owner_user_id: number | null;
  owner_name: string | null;
  due_date: string | null;
  done_at: string | null;
  done_by: number | null;
  done_by_name: string | null;
  note: string | null;
  auto_check_key: CheckKey | null;
  auto_check_status: CheckStatus | null;
  auto_check_detail: string | null;
  overridden: boolean;
  sort_order: number;
}

/**
 * Adds what is worked out about a task. `check` carries the whole result with its items and link,
 * where the task itself has only a status and a detail.
 */
export interface DecoratedTask extends CloseTask {
  check: CheckResult | null;
  complete: boolean;
  not_applicable: boolean;
  overdue: boolean;
}

/**
 * A `ClosePeriod` has only these three. 'in_progress' and 'ready' exist in `MonthStatus` alone,
 * which `CloseState` uses for its period.
 */
export type StoredStatus = 'open' | 'closed' | 'reopened';
export type MonthStatus = StoredStatus | 'in_progress' | 'ready';

export interface MonthBounds {
  /** 'YYYY-MM' */
  key: string;
  start: string;
  end: string;
}

export interface NamedMonth {
  key: string;
  label: string;
}

export interface ClosePeriod {
  id: number;
  period_start: string;
  period_end: string;
  status: StoredStatus;
  closed_at: string | null;
  closed_by: number | null;
  closed_by_name: string | null;
  reopened_at: string | null;
  reopened_by: number | null;
  reopened_by_name: string | null;
  reopen_reason: string | null;
  lock_date_before: string | null;
  created_at: string;
}

export interface Progress {
  total: number;
  done: number;
  signed: number;
  percent: number;
  ready_to_lock: boolean;
  /** The titles of what is still open. */
  remaining: string[];
  has_lock_task: boolean;
}

export interface User {
  id: number;
  username: string;
}

export interface CloseState {
  /**
   * The narrower `status` has to be omitted first. An intersection of both types would leave only
   * what they share, and 'ready' could not be assigned.
   */
  period: Omit<ClosePeriod, 'status'> & MonthBounds & { label: string; status: MonthStatus };
  progress: Progress;
  tasks: DecoratedTask[];
  users: User[];
  categories: string[];
  lock_date: string | null;
  earlier_unclosed: NamedMonth[];
  later_closed: NamedMonth[];
}

/**
 * Widens the stored status differently from `MonthStatus`: 'locked' and 'not_started' occur here,
 * 'ready' does not. The optional fields can be absent as well as null.
 */
export interface HistoryMonth extends NamedMonth {
  status: StoredStatus | 'locked' | 'not_started';
  closed_at: string | null;
  closed_by_name?: string | null;
  days_to_close: number | null;
  done: number;
  total: number;
  overdue: number;
  reopen_reason?: string | null;
}

export interface CloseHistory {
  months: HistoryMonth[];
  average_days_to_close: number | null;
  lock_date: string | null;
  alert_count: number;
}

export interface TaskTemplate {
  id: number;
  title: string;
  description: string | null;
  default_owner_user_id: number | null;
  default_owner_name: string | null;
  day_offset: number;
  category: string;
  auto_check_key: CheckKey | null;
  sort_order: number;
  active: boolean;
}

export interface TemplateList {
  templates: TaskTemplate[];
  categories: string[];
  auto_checks: { key: CheckKey; label: string }[];
  users: User[];
}

export const shortestNote = 3;
export const shortestReason = 5;

/**
 * Reads nothing but the key, so it takes a template as well as a task.
 */
export const isLockTask = ({ auto_check_key }: Pick<CloseTask, 'auto_check_key'>): boolean =>
  auto_check_key === 'period_locked';

/** 'September 2026' */
export function monthLabel(key: string): string {
  // A key that makes no calendar date is returned unchanged: '2026-09' is labelled from 2026-09-01
  // to 2026-09-30, while '2026-13' stays '2026-13'.
  const start = `${key}-01`;
  return isCalendarDate(start) ? periodLabel(start, lastOfMonth(start)) : key;
}

/**
 * Takes any day of the month, as 'YYYY-MM-DD'. `Date.UTC` counts months from 0, so the month's
 * usual number means the following one, and day 0 steps back to the last day before it.
 * '2026-02-10' gives day 0 of March, hence 28, and '2026-02-28'. December runs over into January
 * and comes back as 31. UTC keeps the local time zone out of it.
 */
export function lastOfMonth(date: string): string {
  const [year, month] = date.split('-').map(Number) as [number, number];
  return `${date.slice(0, 8)}${new Date(Date.UTC(year, month, 0)).getUTCDate()}`;
}

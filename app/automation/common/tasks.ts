// Reminders of work that comes again. Which day is the next one, and how near it is.
import { addDays, addMonths, dayInMonth } from '../../frame/common/dates.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';

export type DueStatus = 'overdue' | 'due_today' | 'upcoming' | 'future' | 'no_due_date';

export interface ScheduledTask {
  id: number;
  /** A key of `taskKinds`, or any other text, which is a chore like 'custom'. */
  task_type: string;
  task_name: string;
  description: string | null;
  schedule_type: string;
  /** Of the week from 0, Sunday, or of the month from 1. */
  schedule_day: number;
  /** For so many days before it is due, a task counts as upcoming. */
  notify_days_before: number;
  /** Running the task opens its screen at once, and only offers it otherwise. */
  auto_navigate: boolean;
  /** The list offers to run the task. */
  quick_action_enabled: boolean;
  is_active: boolean;
  next_due_at: string | null;
  last_completed_at: string | null;
  created_by: number | null;
  updated_at: string;
}

export interface DueTask extends ScheduledTask {
  due_status: DueStatus;
  /** The day of `next_due_at` where the books are kept: readers may live in another time zone. */
  due_date: string | null;
}

export interface ListedTask extends DueTask {
  created_by_name: string | null;
}

export interface TaskCompletion {
  id: number;
  completion_type: 'manual' | 'skipped';
  notes: string | null;
  completed_at: string;
  completed_by_name: string | null;
}

export interface TaskHistory {
  task: ScheduledTask & { created_by_name: string | null };
  history: TaskCompletion[];
}

export interface DueTasks {
  tasks: DueTask[];
  counts: { overdue_count: number; due_today_count: number; upcoming_count: number };
}

export interface TaskRun {
  task: ScheduledTask;
  /** The view where the work is done; null for a chore, which is done by saying so. */
  navigate: string | null;
  action: string | null;
  message: string;
}

interface TaskKind {
  label: string;
  description: string;
  navigate: string | null;
  /** What is to be done there. */
  action: string | null;
}

export const taskKinds: Record<string, TaskKind> = {
  bank_feed: {
    label: 'Bank Feed',
    description: 'Reminder to sync transactions from connected banks (Bank Import → Bank Feeds → Sync All).',
    navigate: 'bankimport',
    action: 'sync',
  },
  pdf_import: {
    label: 'PDF Import',
    description: 'Reminder to import bank statements from PDF files (Bank Import → Manual Import).',
    navigate: 'bankimport',
    action: 'upload',
  },
  reconciliation: {
    label: 'Reconciliation',
    description: 'Reminder to reconcile your bank account balances (Banking → Reconciliation).',
    navigate: 'reconciliation',
    action: null,
  },
  backup: {
    label: 'Backup',
    description:
      'Reminder to create a full database backup (Settings → Database Management). For automatic company JSON exports, use Automated Jobs below.',
    navigate: 'settings',
    action: 'backup',
  },
  reports_monthly: {
    label: 'Monthly Reports',
    description:
      'Reminder to generate the Income Statement and Balance Sheet. For automatic monthly PDFs, use Automated Jobs below.',
    navigate: 'reports',
    action: 'generate_monthly',
  },
  invoices_review: {
    label: 'Invoice Review',
    description: 'Reminder to review outstanding customer invoices.',
    navigate: 'invoices',
    action: 'filter_unpaid',
  },
  bills_review: {
    label: 'Bills Review',
    description: 'Reminder to review unpaid vendor bills.',
    navigate: 'vendors',
    action: 'filter_unpaid_bills',
  },
  ar_aging: {
    label: 'AR Aging',
    description: 'Reminder to review the Accounts Receivable aging report.',
    navigate: 'reports',
    action: 'ar_aging',
  },
  ap_aging: {
    label: 'AP Aging',
    description: 'Reminder to review the Accounts Payable aging report.',
    navigate: 'reports',
    action: 'ap_aging',
  },
  custom: {
    label: 'Custom',
    description: 'Reminder for a custom task — you mark it complete manually.',
    navigate: null,
    action: 'mark_complete',
  },
};

/** Undefined for a type that somebody else has made up. */
export const findTaskKind = (type: string): TaskKind | undefined =>
  Object.hasOwn(taskKinds, type) ? taskKinds[type] : undefined;

const months = new Map([
  ['monthly', 1],
  ['bimonthly', 2],
  ['quarterly', 3],
  ['yearly', 12],
]);

export const isWeekly = (scheduleType: string): boolean => scheduleType === 'weekly' || scheduleType === 'biweekly';

/** Counted from today, whenever the task was due last: what was missed is not made up for. It is always a later day. */
export function calculateNextDueDate(scheduleType: string, scheduleDay: number, today = todayLocal()): string {
  if (isWeekly(scheduleType)) {
    // A day of a month that the schedule had before is no weekday.
    const weekday = scheduleDay > 6 ? 1 : scheduleDay;
    const daysAhead = (weekday - weekdayOf(today) + 7) % 7 || 7;
    return addDays(today, scheduleType === 'weekly' ? daysAhead : daysAhead + 7);
  }
  const step = months.get(scheduleType);
  if (step === undefined) return addDays(today, 7);
  const [year, month] = addMonths(today, step).split('-').map(Number) as [number, number];
  return dayInMonth(year, month, Math.max(scheduleDay, 1));
}

const weekdayOf = (date: string): number => new Date(date).getUTCDay();

export function dueStatusOf(dueDate: string | null, leadDays: number, today: string): DueStatus {
  if (dueDate === null) return 'no_due_date';
  if (dueDate < today) return 'overdue';
  if (dueDate === today) return 'due_today';
  return dueDate <= addDays(today, leadDays) ? 'upcoming' : 'future';
}

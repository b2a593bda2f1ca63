// How the last months went, and how much in them waits for somebody.
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { getLockDate } from '../../../ledger/server/year-end/period-lock.ts';
import { type CloseHistory, type HistoryMonth, type MonthBounds, monthLabel } from '../../common/month-end.ts';
import { daysToClose, defaultMonth, monthsBetween } from './months.ts';

/**
 * Both the length of the list and the span behind the average, since the average is taken from the
 * months listed.
 */
const shownMonths = 12;

type Counts = Pick<HistoryMonth, 'done' | 'total' | 'overdue'>;

interface HistoryRow extends Omit<HistoryMonth, 'key' | 'label' | 'days_to_close' | 'closed_at'> {
  period_end: string;
  closed_at: Date | null;
}

export async function getHistory(companyId: number): Promise<CloseHistory> {
  const last = defaultMonth();
  // The same month a year earlier, so the range holds thirteen months and the slice below drops
  // the oldest. With 2026-06 as the last key, first is 2025-06-01 and the list runs from 2025-07
  // to 2026-06.
  const first = `${Number(last.key.slice(0, 4)) - 1}${last.key.slice(4)}-01`;
  const keys = monthsBetween(first, last.end).slice(-shownMonths);
  const lockDate = await getLockDate(companyId);
  const months = await readMonths(database, companyId, keys, lockDate);
  // Months without a figure drop out instead of counting as zero, while a month locked on its last
  // day would stay in with 0.
  const days = months.flatMap(({ days_to_close }) => days_to_close ?? []);
  return {
    months,
    average_days_to_close:
      days.length === 0 ? null : Math.round(days.reduce((sum, each) => sum + each, 0) / days.length),
    lock_date: lockDate,
    alert_count: await alertCount(companyId),
  };
}

/** Months that nobody has begun to close are there, too. */
export async function readMonths(
  client: Runner,
  companyId: number,
  months: readonly MonthBounds[],
  lockDate: string | null,
): Promise<HistoryMonth[]> {
  // The lateral count has no GROUP BY, so a month without tasks still gets one row of zeros. A
  // task marked 'na' counts as done and is not overdue, and IS DISTINCT FROM keeps tasks whose
  // status is NULL. One due today is not overdue yet.
  const { rows } = await client.query<HistoryRow>(
    `SELECT period_end, status, closed_at, COALESCE(username, closed_by_label) AS closed_by_name, reopen_reason, task.*
     FROM cfo_close_periods period LEFT JOIN users ON users.id = closed_by
     CROSS JOIN LATERAL (
       SELECT count(*)::integer AS total,
         (count(*) FILTER (WHERE done_at IS NOT NULL OR auto_check_status = 'na'))::integer AS done,
         (count(*) FILTER (WHERE done_at IS NULL AND due_date < $3 AND auto_check_status IS DISTINCT FROM 'na'))::integer AS overdue
       FROM cfo_close_tasks WHERE close_period_id = period.id
     ) task
     WHERE company_id = $1 AND period_end = ANY ($2)`,
    [companyId, months.map(({ end }) => end), todayLocal()],
  );
  const opened = new Map(rows.map((row) => [row.period_end, row]));
  return months.map(({ key, end }) => {
    const named = { key, label: monthLabel(key) };
    const row = opened.get(end);
    // A month without a row can still lie behind the lock date. With a lock date of 2026-06-30,
    // June shows as locked and July as not started; dates in this form compare correctly as text.
    if (!row) {
      const none: Counts = { done: 0, total: 0, overdue: 0 };
      const status = lockDate !== null && lockDate >= end ? 'locked' : 'not_started';
      return { ...named, status, closed_at: null, days_to_close: null, ...none };
    }
    const { period_end: _end, closed_at, overdue, ...rest } = row;
    // Reopening leaves closed_at in place, so the status decides here: a reopened month shows when
    // it was closed but has no days to close, and stays out of the average.
    const isClosed = row.status === 'closed';
    return {
      ...{ ...named, ...rest, closed_at: closed_at?.toISOString() ?? null, overdue: isClosed ? 0 : overdue },
      days_to_close: isClosed && closed_at ? daysToClose(end, localDateStr(closed_at)) : null,
    };
  });
}

/** What is overdue in months that anybody can still work on. */
export async function alertCount(companyId: number): Promise<number> {
  // Not limited to the months that the history lists. A reopened month counts wherever the lock
  // date stands, an open one while the lock date is unset or before its end. The count yields a
  // row even when nothing matches, so rows[0] exists.
  const { rows } = await database.query<{ count: number }>(
    `SELECT count(*)::integer AS count
     FROM companies company JOIN cfo_close_periods period ON period.company_id = company.id
     JOIN cfo_close_tasks task ON close_period_id = period.id
     WHERE company.id = $1 AND done_at IS NULL AND due_date < $2 AND auto_check_status IS DISTINCT FROM 'na'
       AND (status = 'reopened' OR status = 'open' AND (lock_date IS NULL OR lock_date < period_end))`,
    [companyId, todayLocal()],
  );
  return rows[0]!.count;
}

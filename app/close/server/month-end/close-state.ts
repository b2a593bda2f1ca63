// How far the close of a month has got: its tasks, with what the checks say of them.
import type { ReportSources } from '../../../cfo/server/report-sources.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  type ClosePeriod,
  type CloseState,
  type CloseTask,
  categories,
  type DecoratedTask,
  isLockTask,
  type MonthBounds,
  type MonthStatus,
  monthLabel,
  type NamedMonth,
  type Progress,
} from '../../common/month-end.ts';
import { type CheckResults, runChecks } from './checks.ts';
import { boundsOf, defaultMonth, monthsBetween, periodBounds } from './months.ts';
import { createPeriod, findPeriod, loadTasks } from './periods.ts';
import { companyUsers } from './templates.ts';

/** Opens the month where nobody has looked at it before. */
export async function getClose(
  companyId: number,
  key: string | undefined,
  sources: ReportSources,
): Promise<CloseState> {
  // Only a missing key leads to the default month. Any other text, even an empty one, goes to
  // periodBounds.
  const month = key === undefined ? defaultMonth() : periodBounds(key);
  // Has to come before describeClose, which expects the row of the period to exist; checkMonth
  // creates it where needed.
  const checked = await checkMonth(companyId, month, sources);
  return describeClose(companyId, month, checked);
}

/** What the system sees of the month now, noted at the tasks that nobody has signed off yet. */
export async function checkMonth(companyId: number, month: MonthBounds, sources: ReportSources): Promise<CheckResults> {
  const period = await openMonth(companyId, month);
  const tasks = await loadTasks(database, [period.id]);
  const keys = tasks.map(({ auto_check_key }) => auto_check_key);
  const checked = await runChecks(companyId, month, keys, sources);
  // A task is news when it is unsigned, has a result, and that result differs in status or summary
  // from the stored one. Without this test each look at a month would write to the database.
  const isNews = (task: CloseTask) => {
    const result = checkOf(task, checked);
    return (
      !task.done_at && result && (result.status !== task.auto_check_status || result.summary !== task.auto_check_detail)
    );
  };
  // The status read above may be out of date by now, so this only spares needless transactions.
  // noteResults looks again under a lock before it writes.
  if (period.status !== 'closed' && tasks.some(isNews))
    await transaction((client) => noteResults(client, period.id, checked));
  // Closed months return fresh results too, though these are not stored.
  return checked;
}

async function openMonth(companyId: number, month: MonthBounds): Promise<ClosePeriod> {
  // Dates compare as ISO text. On 2024-03-15 March passes, as it starts on 2024-03-01, while April
  // is refused. The current month may therefore be opened before it ends.
  if (month.start > todayLocal()) throw badRequest(`${monthLabel(month.key)} has not begun yet.`);
  const known = await findPeriod(database, companyId, month.end);
  if (known) return known;
  await createPeriod(companyId, month);
  // Reads the new row back, so that both ways through return what findPeriod gives.
  return (await findPeriod(database, companyId, month.end))!;
}

async function noteResults(client: Transaction, periodId: number, { results }: CheckResults): Promise<void> {
  // The row lock keeps the status from changing until this transaction ends, so a month can't be
  // closed between this look and the update.
  const { rows } = await client.query<{ status: string }>(
    'SELECT status FROM cfo_close_periods WHERE id = $1 FOR NO KEY UPDATE',
    [periodId],
  );
  if (rows[0]?.status === 'closed') return;
  const found = Object.entries(results).map(([key, { status, summary }]) => ({ key, status, summary }));
  // One statement writes all results, joined on the check key, so several tasks with the same key
  // each get it. Tasks signed since they were loaded are left out by done_at, which keeps the
  // result they were signed with.
  await client.query(
    `UPDATE cfo_close_tasks SET auto_check_status = result.status, auto_check_detail = result.summary
     FROM json_to_recordset($2) AS result (key text, status text, summary text)
     WHERE close_period_id = $1 AND auto_check_key = result.key AND done_at IS NULL`,
    [periodId, JSON.stringify(found)],
  );
}

/**
 * Null covers both a task without a check and a check that gave no result.
 */
const checkOf = (task: CloseTask, { results }: CheckResults) =>
  task.auto_check_key ? (results[task.auto_check_key] ?? null) : null;

/** The month as it stands, beside results that were found just before. */
export async function describeClose(
  companyId: number,
  { key, start, end }: MonthBounds,
  checked: CheckResults,
): Promise<CloseState> {
  // Callers must have opened the month before, since a missing row would fail on the next line.
  const period = (await findPeriod(database, companyId, end))!;
  const tasks = decorate(await loadTasks(database, [period.id]), checked, todayLocal());
  const progress = progressOf(tasks);
  const { lockDate } = checked;
  return {
    period: { ...period, key, label: monthLabel(key), start, end, status: derivedStatus(period, progress) },
    progress,
    tasks,
    users: await companyUsers(database, companyId),
    categories,
    lock_date: lockDate,
    earlier_unclosed: await earlierUnclosed(companyId, start, lockDate),
    later_closed: (await closedMonths(companyId, end)).map(nameMonth),
  };
}

/**
 * A signed task is complete whatever its check says; an unsigned one is complete only if the check
 * finds it not applicable. The due day itself still counts as in time: a task due 2024-05-03 is
 * overdue from 2024-05-04. Tasks without a due date are never overdue.
 */
export function decorate(tasks: readonly CloseTask[], checked: CheckResults, today: string): DecoratedTask[] {
  return tasks.map((task) => {
    const check = checkOf(task, checked);
    const not_applicable = !task.done_at && check?.status === 'na';
    const complete = task.done_at !== null || not_applicable;
    const overdue = !complete && task.due_date !== null && task.due_date < today;
    return { ...task, check, complete, not_applicable, overdue };
  });
}

export function progressOf(tasks: readonly DecoratedTask[]): Progress {
  const done = tasks.filter(({ complete }) => complete).length;
  // Leaves the lock task out, since it would otherwise stand in the way of the very lock it waits
  // for. It still counts in total and percent: with 15 of 16 tasks done, percent is 94 while
  // ready_to_lock is true.
  const remaining = tasks.filter((task) => !task.complete && !isLockTask(task)).map(({ title }) => title);
  return {
    total: tasks.length,
    done,
    signed: tasks.filter(({ done_at }) => done_at !== null).length,
    percent: tasks.length === 0 ? 0 : Math.round((done / tasks.length) * 100),
    ready_to_lock: remaining.length === 0,
    remaining,
    has_lock_task: tasks.some(isLockTask),
  };
}

/**
 * Refines only a stored 'open'; other statuses pass unchanged. 'ready' needs at least one task
 * besides the lock task: with that task alone, 1 > 1 fails, and with an empty list 0 > 0 fails,
 * although nothing remains in either case.
 */
function derivedStatus({ status }: ClosePeriod, progress: Progress): MonthStatus {
  if (status !== 'open') return status;
  if (progress.ready_to_lock && progress.total > Number(progress.has_lock_task)) return 'ready';
  return progress.signed > 0 ? 'in_progress' : 'open';
}

const mostEarlierMonths = 12;

/** What locking the month would lock besides, and nobody has closed: since the lock date, or since the books begin. */
async function earlierUnclosed(companyId: number, start: string, lockDate: string | null): Promise<NamedMonth[]> {
  const { rows } = await database.query<{ first: string | null }>(
    'SELECT min(transaction_date) AS first FROM transactions WHERE company_id = $1 AND transaction_date < $2',
    [companyId, start],
  );
  // Takes the later of the first transaction and the day after the lock date. With books from
  // 2024-01-15, locked through 2024-03-31, and a month starting 2024-06-01, the search begins at
  // 2024-04-01 and covers April and May.
  const from = [rows[0]!.first, lockDate && addDays(lockDate, 1)]
    .filter((date) => date !== null)
    .sort()
    .at(-1);
  // With no transactions before the month there is nothing to close, even if a lock date is set.
  if (!rows[0]!.first || !from) return [];
  // The lower bound is exclusive, so it steps back a day. Otherwise a closed month ending on the
  // very day the search begins would be listed as unclosed.
  const closed = new Set(await closedMonths(companyId, addDays(from, -1), start));
  // The cut to the latest twelve comes after closed months are dropped, so these don't use up
  // places.
  return monthsBetween(from, addDays(start, -1), Number.POSITIVE_INFINITY)
    .filter(({ end }) => !closed.has(end))
    .slice(-mostEarlierMonths)
    .map(({ end }) => nameMonth(end));
}

/** The ends of closed months, after that day and before the other. */
async function closedMonths(companyId: number, after: string, before = 'infinity'): Promise<string[]> {
  // Both bounds are exclusive, so a month asking for later ones by its own end doesn't find
  // itself. The default 'infinity' is a PostgreSQL date later than any other.
  const { rows } = await database.query<{ period_end: string }>(
    `SELECT period_end FROM cfo_close_periods
     WHERE company_id = $1 AND status = 'closed' AND period_end > $2 AND period_end < $3 ORDER BY period_end`,
    [companyId, after, before],
  );
  return rows.map(({ period_end }) => period_end);
}

function nameMonth(end: string): NamedMonth {
  const { key } = boundsOf(end);
  return { key, label: monthLabel(key) };
}

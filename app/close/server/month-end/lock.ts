// Locking a month, which moves the company's lock date to its end, and reopening it. Each is one transaction, in which the
// month's row is held before the company's.
import type { ReportSources } from '../../../cfo/server/report-sources.ts';
import { addDays, formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, hasLength, sanitizeString } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, Refusal } from '../../../frame/server/refusal.ts';
import {
  CLOSE_PERMISSION_ERROR,
  type ClosePermission,
  canLockFromClose,
  setLockDate,
} from '../../../ledger/server/year-end/period-lock.ts';
import {
  type CloseState,
  checkLabels,
  type MonthBounds,
  monthLabel,
  type StoredStatus,
  shortestReason,
} from '../../common/month-end.ts';
import { type CheckResults, checkLocked } from './checks.ts';
import { actorLabel } from './close-actor.ts';
import { checkMonth, decorate, describeClose, progressOf } from './close-state.ts';
import { periodBounds } from './months.ts';
import { holdPeriod, loadTasks } from './periods.ts';

export interface CloseOptions {
  sources: ReportSources;
  /** The calling route has admitted the user to the CFO center. */
  cfoCenterAccess?: boolean;
}

/**
 * Returns the permission that let the user in, because the audit record of a lock names it. An
 * access flag that is left out counts as no access.
 */
async function requireClosePermission({ companyId, actor }: Author, options: CloseOptions): Promise<ClosePermission> {
  const permission = await canLockFromClose(companyId, actor.id, { cfoCenterAccess: options.cfoCenterAccess ?? false });
  if (!permission) throw forbidden(CLOSE_PERMISSION_ERROR, { permission: 'lock_date' });
  return permission;
}

/**
 * The permission comes first, then the checks, which run before the transaction so that no row is
 * held while they read the ledger. The answer is put together after the commit, from those same
 * checks with the new lock date put in.
 */
export async function lockPeriod(author: Author, key: string, options: CloseOptions): Promise<CloseState> {
  const month = periodBounds(key);
  const permission = await requireClosePermission(author, options);
  const label = monthLabel(month.key);
  // The last day itself is too early: a month ending 2026-06-30 can be locked from 2026-07-01.
  if (month.end >= todayLocal()) throw badRequest(`${label} has not ended yet, so it cannot be locked.`);
  const checked = await checkMonth(author.companyId, month, options.sources);
  const name = await actorLabel(author);
  const lockDate = await transaction((client) => lockMonth(client, author, month, checked, { permission, name }));
  return describeClose(author.companyId, month, withLockDate(checked, lockDate, month));
}

async function lockMonth(
  client: Transaction,
  { companyId, userId, actor }: Author,
  month: MonthBounds,
  checked: CheckResults,
  { permission, name }: { permission: ClosePermission; name: string },
): Promise<string> {
  const label = monthLabel(month.key);
  // Holding the month's row makes a second request for the same month wait. It then reads 'closed'
  // and is refused below.
  const { id, status } = (await holdPeriod(client, companyId, month.end))!;
  const before = await holdLockDate(client, companyId);
  // The settings may have moved the date back since: then the month is locked once more, as it was signed off.
  if (status === 'closed' && before !== null && before >= month.end)
    throw new Refusal(409, `${label} is already locked.`);
  // The tasks are read again while the row is held, so ticks made since the checks ran still
  // count. The check results themselves are the earlier ones.
  const tasks = decorate(await loadTasks(client, [id]), checked, todayLocal());
  const { remaining } = progressOf(tasks);
  // A month that is already closed skips this, since it was signed off when it was first locked.
  if (status !== 'closed' && remaining.length > 0)
    throw new Refusal(409, `Finish the checklist first. Still open: ${remaining.join('; ')}.`);
  // The later of the two dates, so locking an old month never moves the lock date back. With books
  // locked through 2026-12-31, locking June keeps that date; with none, it becomes 2026-06-30.
  const lockDate = before !== null && before > month.end ? before : month.end;
  // lock_date_before is what reopening later reads to find its way back. It has to be the date
  // from before this lock, not the new one.
  await client.query(
    `UPDATE cfo_close_periods SET status = 'closed', closed_at = now(), closed_by = $2, closed_by_label = $3, lock_date_before = $4
     WHERE id = $1`,
    [id, userId, name, before],
  );
  // The condition on done_at keeps the first stamp when a closed month is locked once more. After
  // a reopening the stamp is gone, so a new one is written.
  await client.query(
    `UPDATE cfo_close_tasks SET done_at = now(), done_by = $2, done_by_label = $3, auto_check_status = 'pass',
       auto_check_detail = $4, overridden = FALSE
     WHERE close_period_id = $1 AND auto_check_key = 'period_locked' AND done_at IS NULL`,
    [id, userId, name, `Locked through ${formatDateOnPaper(lockDate)}`],
  );
  auditChange(client, companyId, actor, 'cfo_close_period', id, 'close_period_locked', `${label} closed and locked`, {
    ...{ period: month.key, lock_date_from: before, lock_date_to: lockDate, permission },
    overrides: tasks.filter(({ overridden }) => overridden).map(({ title }) => title),
  });
  // Nothing to move where the books were already locked through this date or a later one.
  if (lockDate !== before) await moveLockDate(client, { companyId, userId, actor }, lockDate, month.key);
  return lockDate;
}

/**
 * Two different months of a company hold different period rows, so this row is what puts their
 * changes to the lock date in order. NO KEY leaves inserts that refer to the company by foreign
 * key free to go on.
 */
async function holdLockDate(client: Runner, companyId: number): Promise<string | null> {
  const { rows } = await client.query<{ lock_date: string | null }>(
    'SELECT lock_date FROM companies WHERE id = $1 FOR NO KEY UPDATE',
    [companyId],
  );
  return rows[0]!.lock_date;
}

function moveLockDate(
  client: Transaction,
  { companyId, actor }: Author,
  lockDate: string | null,
  period: string,
): Promise<unknown> {
  const { id, ip, label } = actor;
  // Both callers have passed requireClosePermission before their transaction began, so the
  // permission is not asked for again.
  const change = {
    skipPermission: true,
    source: 'cfo_close',
    detail: { period },
    ip,
    ...(label && { actor: { label } }),
  };
  return setLockDate(client, companyId, id, lockDate, change);
}

/** What the checks found just before still holds; only the books are locked to another day now. */
function withLockDate(checked: CheckResults, lockDate: string | null, { end }: MonthBounds): CheckResults {
  // Replaces the one result that depends on the lock date, and adds none where the checks had
  // none.
  const { period_locked, ...results } = checked.results;
  if (!period_locked) return { results, lockDate };
  const found = { label: checkLabels.period_locked, ...checkLocked({ lockDate, end }) };
  return { results: { ...results, period_locked: found }, lockDate };
}

export async function reopenPeriod(
  author: Author,
  key: string,
  body: unknown,
  options: CloseOptions,
): Promise<CloseState & { lock_note: string | null }> {
  const month = periodBounds(key);
  await requireClosePermission(author, options);
  const reason = sanitizeString(fieldsOf(body).reason);
  // The cast to string further down relies on this test.
  if (!hasLength(reason, shortestReason, 2000)) throw badRequest('Give a reason (at least a few words).');
  const checked = await checkMonth(author.companyId, month, options.sources);
  const name = await actorLabel(author);
  const { lockDate, note } = await transaction((client) => reopenMonth(client, author, month, reason as string, name));
  const state = await describeClose(author.companyId, month, withLockDate(checked, lockDate, month));
  return { ...state, lock_note: note };
}

interface MovedLock {
  /**
   * Equal to the current date when nothing moves; null when no lock date is left.
   */
  lockDate: string | null;
  /** Why the date stays, where it does. */
  note: string | null;
}

async function reopenMonth(
  client: Transaction,
  author: Author,
  month: MonthBounds,
  reason: string,
  name: string,
): Promise<MovedLock> {
  const { companyId, userId, actor } = author;
  const label = monthLabel(month.key);
  const { id, status } = (await holdPeriod(client, companyId, month.end))!;
  // Also refuses the second of two reopenings, which waited for the row and now finds it
  // 'reopened'.
  if (status !== 'closed') throw new Refusal(409, `${label} is not locked.`);
  const current = await holdLockDate(client, companyId);
  // Read after the company's row is held, so no other lock or reopening of a month can change the
  // list or the date between this and the update.
  const moved = findLockDate(await readLockedMonths(client, companyId), month, current);
  // closed_at stays as it was. readLockedMonths selects by it, and a reopened month must remain in
  // that list for lockDateBefore to trace dates back through it.
  await client.query(
    `UPDATE cfo_close_periods SET status = 'reopened', reopened_at = now(), reopened_by = $2, reopened_by_label = $3,
       reopen_reason = $4
     WHERE id = $1`,
    [id, userId, name, reason],
  );
  // Only the lock's own task is cleared; the other ticks survive, so the month can be locked again
  // without going through the whole list.
  await client.query(
    `UPDATE cfo_close_tasks SET done_at = NULL, done_by = NULL, done_by_label = NULL, auto_check_status = NULL,
       auto_check_detail = NULL
     WHERE close_period_id = $1 AND auto_check_key = 'period_locked'`,
    [id],
  );
  const details = { period: month.key, reason, lock_date_from: current, lock_date_to: moved.lockDate };
  const summary = `${label} reopened: ${reason}`;
  auditChange(client, companyId, actor, 'cfo_close_period', id, 'close_period_reopened', summary, details);
  if (moved.lockDate !== current) await moveLockDate(client, author, moved.lockDate, month.key);
  return moved;
}

interface LockedMonth {
  start: string;
  end: string;
  status: StoredStatus;
  /** The company's lock date just before it was locked. */
  before: string | null;
}

/**
 * Includes months reopened since. findLockDate takes the last match as the nearest earlier month,
 * so it needs this order.
 */
async function readLockedMonths(client: Runner, companyId: number): Promise<LockedMonth[]> {
  const { rows } = await client.query<LockedMonth>(
    `SELECT period_start AS start, period_end AS end, status, lock_date_before AS before
     FROM cfo_close_periods WHERE company_id = $1 AND closed_at IS NOT NULL ORDER BY period_end`,
    [companyId],
  );
  return rows;
}

/** Where the lock date goes when the month is reopened. It never moves forward, and never behind what the settings had locked. */
export function findLockDate(months: readonly LockedMonth[], month: MonthBounds, current: string | null): MovedLock {
  const stays = (note: string | null): MovedLock => ({ lockDate: current, note });
  const later = months.filter(({ end, status }) => end > month.end && status === 'closed');
  const date = formatDateOnPaper(current);
  // The lock date lies before the month, so reopening has nothing to unlock.
  if (current === null || current < month.start) return stays(null);
  // A later closed month holds the date where it is only if the date still covers it. With October
  // closed and the date at 2026-10-31, reopening September moves nothing.
  if (later.length > 0 && later.some(({ end }) => end <= current)) {
    const names = later.map(({ end }) => monthLabel(end.slice(0, 7))).join(', ');
    const [are, those] = later.length === 1 ? ['is', 'that month is'] : ['are', 'those months are'];
    return stays(`${names} ${are} still locked, so the lock date stays at ${date} until ${those} reopened too.`);
  }
  // Reached for a date inside the month as well as for one past its end: neither is the date that
  // locking this month would have set.
  if (current !== month.end) return stays(`The lock date stays at ${date}, as it was set in the company settings.`);
  const closedBefore = months.findLast(({ end, status }) => end < month.start && status === 'closed')?.end ?? null;
  const lockedBefore = lockDateBefore(months, month.end);
  // The later of the two wins, so a closed month stays locked. With August closed and 2025-12-31
  // locked before, the date goes to 2026-08-31; with neither, it becomes null.
  return {
    lockDate:
      [closedBefore, lockedBefore]
        .filter((each) => each !== null)
        .sort()
        .at(-1) ?? null,
    note: null,
  };
}

/** A date that only another month had set doesn't count once that one is reopened: what was locked before it does. */
function lockDateBefore(months: readonly LockedMonth[], end: string): string | null {
  const month = months.find((each) => each.end === end);
  const before = month?.before ?? null;
  if (!month || before === null) return null;
  // The books were locked past this month when it was locked, so going back to that date would
  // leave it locked. For September with 2026-12-31 before it, the result is 2026-08-31.
  if (before >= end) return addDays(month.start, -1);
  // September was locked on top of 2026-08-31, but August has been reopened and had 2026-05-31
  // before it, so the answer is 2026-05-31. The date is earlier than this month's end here, so
  // each step goes further back and the search ends.
  const setBy = months.find((each) => each.end === before && each.status === 'reopened');
  return setBy ? lockDateBefore(months, setBy.end) : before;
}

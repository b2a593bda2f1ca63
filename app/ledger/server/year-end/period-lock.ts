// Each company may lock its books up to a day. Nothing dated on or before it can be posted, changed, voided or
// deleted; money that really arrived from outside is booked on the first open day instead.
import { addDays, isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal, toLocalDateStr } from '../../../frame/common/local-dates.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import { database, query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound, type Refusal } from '../../../frame/server/refusal.ts';

export type PostingVerb = 'create' | 'edit' | 'void' | 'delete';

/** Screens recognise the refusal by its status or by the words "lock date" and show it as it stands. */
export function lockRefusal(verb: PostingVerb, lockDate: string): Refusal {
  return forbidden(
    `Cannot ${verb} transactions on or before the lock date (${lockDate}). Contact your administrator to adjust the lock date.`,
  );
}

export async function assertPeriodOpenForDate(
  companyId: number,
  date: string,
  runner: Runner = database,
  verb: PostingVerb = 'create',
): Promise<void> {
  const lockDate = await lockDateCovering(companyId, date, runner);
  if (lockDate) throw lockRefusal(verb, lockDate);
}

export async function isDateLocked(companyId: number, date: string): Promise<boolean> {
  return (await lockDateCovering(companyId, date, database)) !== null;
}

/** For repairs that rewrite lines in place and leave locked entries alone. */
export async function isTransactionLocked(
  companyId: number,
  transactionId: number | null | undefined,
  runner: Runner = database,
): Promise<boolean> {
  const { rowCount } = await runner.query(
    `SELECT FROM transactions entry JOIN companies company ON company.id = entry.company_id
     WHERE entry.id = $1 AND entry.company_id = $2 AND entry.transaction_date <= company.lock_date`,
    [transactionId ?? null, companyId],
  );
  return rowCount > 0;
}

export interface OpenPostingDate {
  date: string;
  moved: boolean;
  originalDate: string;
  lockDate: string | null;
  /** Says that the date moved, for the entry's description; otherwise empty. */
  note: string;
}

/** The day on which money from outside is booked: its own, today without one, or the day after the lock date. */
export async function openPostingDate(
  companyId: number,
  date: string | null | undefined,
  runner: Runner = database,
): Promise<OpenPostingDate> {
  const originalDate = toLocalDateStr(date) || todayLocal();
  const lockDate = await getLockDate(companyId, runner);
  if (!lockDate || originalDate > lockDate)
    return { date: originalDate, moved: false, originalDate, lockDate, note: '' };
  const firstOpenDay = addDays(lockDate, 1);
  const note = `Originally dated ${originalDate}; posted ${firstOpenDay}, the first open day after the lock date (${lockDate})`;
  return { date: firstOpenDay, moved: true, originalDate, lockDate, note };
}

export async function getLockDate(companyId: number, runner: Runner = database): Promise<string | null> {
  const { rows } = await runner.query<{ lock_date: string | null }>('SELECT lock_date FROM companies WHERE id = $1', [
    companyId,
  ]);
  return rows[0]?.lock_date ?? null;
}

/** The company's lock date when the date lies on or before it, else null. */
export async function lockDateCovering(companyId: number, date: string, runner: Runner): Promise<string | null> {
  const { rows } = await runner.query<{ lock_date: string }>(
    'SELECT lock_date FROM companies WHERE id = $1 AND lock_date >= $2::date',
    [companyId, date],
  );
  return rows[0]?.lock_date ?? null;
}

export interface LockDateState {
  lock_date: string | null;
  set_by: number | null;
  set_at: Date | null;
}

export async function readLockDateState(companyId: number): Promise<LockDateState> {
  const { rows } = await query<LockDateState>(
    'SELECT lock_date, lock_date_set_by AS set_by, lock_date_set_at AS set_at FROM companies WHERE id = $1',
    [companyId],
  );
  if (!rows[0]) throw notFound('Company not found');
  return rows[0];
}

export interface LockDateChange {
  /** The caller has applied a rule of its own, such as that of the month-end close. */
  skipPermission?: boolean;
  source?: string;
  ip?: string | null;
  /** Further fields of the audit record, such as the period that was closed. */
  detail?: Record<string, unknown>;
  /** Who acted, when that is not a user of this installation. */
  actor?: { label: string; [field: string]: unknown };
}

/**
 * Sets the lock date, or clears it when none is given. Answers the new one and the one before. Postings that are still under
 * way read it again at their end, so none slips into the locked period; all of them wait from here to the commit, so do it last.
 */
export async function setLockDate(
  client: Transaction,
  companyId: number,
  userId: number,
  lockDate: string | null | undefined,
  change: LockDateChange = {},
): Promise<{ lock_date: string | null; previous: string | null }> {
  if (!change.skipPermission) await requireLockDatePermission(client, companyId, userId);
  const to = lockDate || null;
  if (to !== null && !isCalendarDate(to)) throw badRequest('Invalid date format');
  const { rows } = await client.query<{ lock_date: string | null }>(
    'SELECT lock_date FROM companies WHERE id = $1 FOR NO KEY UPDATE',
    [companyId],
  );
  if (!rows[0]) throw notFound('Company not found');
  const previous = rows[0].lock_date;
  await client.query(
    'UPDATE companies SET lock_date = $2, lock_date_set_by = $3, lock_date_set_at = now() WHERE id = $1',
    [companyId, to, localUserId(userId)],
  );
  const { source = 'settings', detail, actor, ip } = change;
  const action = to ? 'lock_date_set' : 'lock_date_cleared';
  const details = { from: previous, to, source, ...detail, ...(actor && { actor }) };
  auditChange(client, companyId, { id: userId, ip: ip ?? '' }, 'lock_date', companyId, action, null, details);
  const by = actor?.label ?? `user ${userId}`;
  client.afterCommit(() =>
    console.log(`Lock date of company ${companyId} ${to ? `set to ${to}` : 'cleared'} by ${by} (${source})`),
  );
  return { lock_date: to, previous };
}

/** The id for a column that refers to users: a remote accountant works under -1, which is nobody's row there. */
export function localUserId(userId: unknown): number | null {
  const id = Number(userId);
  return Number.isInteger(id) && id > 0 ? id : null;
}

export const CLOSE_PERMISSION_ERROR =
  'Only an administrator, the company owner, or a user with CFO Center access can lock or reopen a period. An administrator can grant CFO Center access under Company Settings → Users.';

export type ClosePermission = 'cfo_center_access' | 'admin' | 'owner' | 'primary_admin';

/**
 * What allows somebody to lock or reopen a month from the month-end close, or null. `cfoCenterAccess` is the calling
 * route's own verdict, the only way for a remote accountant.
 */
export async function canLockFromClose(
  companyId: number,
  userId: number,
  { cfoCenterAccess = false } = {},
): Promise<ClosePermission | null> {
  if (cfoCenterAccess) return 'cfo_center_access';
  const { rows } = await query<{ permission: ClosePermission | null }>(
    `SELECT CASE
       WHEN member.role_id <= 1 THEN 'admin'
       WHEN company.created_by = person.id THEN 'owner'
       WHEN person.is_primary_admin THEN 'primary_admin'
       WHEN member.cfo_center_access THEN 'cfo_center_access'
     END AS permission
     FROM users person JOIN companies company ON company.id = $1
     LEFT JOIN company_users member ON member.user_id = person.id AND member.company_id = company.id
     WHERE person.id = $2`,
    [companyId, localUserId(userId)],
  );
  return rows[0]?.permission ?? null;
}

/** Company settings are stricter than the close: only the company's administrators. */
async function requireLockDatePermission(client: Runner, companyId: number, userId: number): Promise<void> {
  const { rows } = await client.query<{ role_id: number | null }>(
    'SELECT role_id FROM company_users WHERE company_id = $1 AND user_id = $2',
    [companyId, localUserId(userId)],
  );
  if (!rows[0]) throw forbidden('Access denied');
  const roleId = rows[0].role_id;
  if (roleId === null || roleId > 1) throw forbidden('Only administrators can set the financial lock date');
}

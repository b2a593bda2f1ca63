// The managers' look at the punches: approved, rejected or corrected, until payroll has them.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { localDateStr, parseLocalDate } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { paginationOf, readPaging } from '../../../frame/server/paging.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { Approval, BulkApproval, ListedPunch, PunchList } from '../../common/time-clock.ts';
import { bookPunchHours, holdPunches, type PunchRow, punchColumns } from './approved-hours.ts';

export const missingPunch = 'Punch not found';

/** Longer ones are days that were mistyped. */
const longestPunchMs = 7 * 24 * 3_600_000;

/** Without pages, the newest ones. */
const mostPunches = 500;

/** Positions and photos are for those who run the time clock. */
export async function listPunches(
  companyId: number,
  query: Record<string, string | undefined>,
  seesPlaces: boolean,
): Promise<PunchList> {
  const [start, end] = [readDate(query.start_date), readDate(query.end_date)];
  // The end is exclusive and lies at the start of the next day: an end_date of 2026-03-08 takes
  // everything before 2026-03-09, late evening included. An employee_id that can't be read becomes
  // 0 and not null, since null would switch the filter off and list everybody.
  const values = [
    companyId,
    parseLocalDate(start),
    end && parseLocalDate(addDays(end, 1)),
    query.employee_id ? (readId(query.employee_id) ?? 0) : null,
    query.approval_status || null,
  ];
  // A null value switches its condition off, so the text stays the same for each combination of
  // filters. List and count share it together with its five values; the list adds $6 and $7 for
  // the page.
  const filter = `punch.company_id = $1 AND ($2::timestamptz IS NULL OR punch_in_at >= $2)
    AND ($3::timestamptz IS NULL OR punch_in_at < $3) AND ($4::integer IS NULL OR punch.employee_id = $4)
    AND ($5::text IS NULL OR punch.approval_status = $5)`;
  // The picture itself is only loaded on request and for those who may see it, since each can be
  // up to 2 MB.
  const withPhoto = seesPlaces && query.include_photo === 'true';
  const paging = query.page || query.limit ? readPaging(query) : null;
  // Without paging, the second entry is null and no count is made. An open punch is measured up to
  // now for is_too_long, against 16 hours if the company has set none. PostgreSQL breaks its
  // base64 into lines, and translate takes the line breaks out again.
  const [{ rows }, count] = await Promise.all([
    database.query<ListedPunch>(
      `SELECT ${punchColumns}, first_name, last_name, employee_number, project.name AS project_name,
         project.code AS project_code, punch_in_photo IS NOT NULL AS has_photo, regular_hours, overtime_hours,
         COALESCE(punch_out_at, now()) - punch_in_at > COALESCE(max_shift_hours, 16) * interval '1 hour' AS is_too_long
         ${withPhoto ? ", translate(encode(punch_in_photo, 'base64'), E'\\n', '') AS punch_in_photo" : ''}
       FROM time_clock_punches punch
         JOIN employees employee ON employee.id = punch.employee_id
         LEFT JOIN projects project ON project.id = punch.project_id
         LEFT JOIN time_entries entry ON entry.punch_id = punch.id
         LEFT JOIN time_clock_settings settings ON settings.company_id = punch.company_id
       WHERE ${filter} ORDER BY punch_in_at DESC, punch.id DESC LIMIT $6 OFFSET $7`,
      [...values, paging?.pageSize ?? mostPunches, paging ? (paging.page - 1) * paging.pageSize : 0],
    ),
    paging &&
      database.query<{ count: number }>(
        `SELECT count(*)::integer AS count FROM time_clock_punches punch WHERE ${filter}`,
        values,
      ),
  ]);
  const punches = seesPlaces ? rows : rows.map(withoutPlaces);
  return { punches, ...(paging && count && { pagination: paginationOf(paging, count.rows[0]!.count) }) };
}

/**
 * The picture needs no clearing here: withPhoto requires seesPlaces, so these rows were read
 * without it. Setting has_photo to false also hides that there is one.
 */
function withoutPlaces(punch: ListedPunch): ListedPunch {
  const nowhere = { punch_in_latitude: null, punch_in_longitude: null, punch_in_accuracy_meters: null };
  return { ...punch, ...nowhere, punch_out_latitude: null, punch_out_longitude: null, has_photo: false };
}

/**
 * Null for an unknown id, for a punch of another company and for one without a photo; the caller
 * can't tell which. A null id matches no row.
 */
export async function readPhoto(companyId: number, id: number | null): Promise<Buffer | null> {
  const { rows } = await database.query<{ punch_in_photo: Buffer | null }>(
    'SELECT punch_in_photo FROM time_clock_punches WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  return rows[0]?.punch_in_photo ?? null;
}

export function approvePunch(author: Author, userId: number | null, id: number): Promise<Approval> {
  return transaction((client) => tcApproveOne(client, author, userId, id));
}

/**
 * Runs in the caller's transaction and throws the refusal, so whatever the caller did before is
 * rolled back with it. The single id is either refused or approved, hence the first result.
 */
export async function tcApproveOne(
  client: Transaction,
  author: Author,
  userId: number | null,
  id: number,
): Promise<Approval> {
  const { results, refusals } = await approveAll(client, author, userId, [id]);
  const refusal = refusals.get(id);
  if (refusal) throw refusal;
  return results[0]!;
}

export async function approvePunches(author: Author, userId: number | null, body: unknown): Promise<BulkApproval> {
  const { punch_ids: asked } = fieldsOf(body);
  if (!Array.isArray(asked) || asked.length === 0) throw badRequest('punch_ids required');
  // Duplicates are dropped, so that no punch is booked twice. Ids that can't be read all become 0
  // and share one refusal.
  const ids = [...new Set(asked.map((id) => readId(id) ?? 0))];
  const { results, refusals } = await transaction((client) => approveAll(client, author, userId, ids));
  // Goes through the ids as they were sent, so each error carries the caller's own value, even an
  // unreadable one. An id that was sent twice and refused is listed twice.
  const errors = asked.flatMap((punch_id) => {
    const refusal = refusals.get(readId(punch_id) ?? 0);
    return refusal ? [{ punch_id, error: refusal.message }] : [];
  });
  return { approved: results.length, errors, results };
}

/** Approves those that can be, and says of the others why not. */
async function approveAll(client: Transaction, author: Author, userId: number | null, ids: readonly number[]) {
  const { companyId, actor } = author;
  // The rows are held before they are judged. Of two managers approving the same punch, the second
  // finds it approved and is refused. Ids that aren't found have no entry in the map, which
  // obstacleTo turns into 'not found'.
  const held = new Map((await holdPunches(client, companyId, ids)).map((punch) => [punch.id, punch]));
  const refusals = new Map<number, Refusal>();
  const ready: PunchRow[] = [];
  for (const id of ids) {
    const punch = held.get(id);
    const obstacle = obstacleTo(punch);
    // The row was read before the update below, so the copy gets the new status by hand;
    // bookPunchHours goes by it.
    if (obstacle) refusals.set(id, obstacle);
    else ready.push({ ...punch!, approval_status: 'approved' });
  }
  await client.query(
    `UPDATE time_clock_punches SET approval_status = 'approved', approved_by = $2, approved_at = now(), updated_at = now()
     WHERE id = ANY ($1)`,
    [ready.map(({ id }) => id), userId],
  );
  // All punches are booked in one call and in the same transaction, so status and hours can't
  // drift apart if something fails.
  const results = await bookPunchHours(client, companyId, ready);
  for (const { id } of ready)
    auditChange(client, companyId, actor, 'time_clock_punch', id, 'approve', 'Time clock punch approved');
  return { results, refusals };
}

/**
 * An open punch is refused before its status is looked at, as its hours aren't known yet. Punches
 * that were auto-approved count as reviewed, because only 'pending' passes.
 */
function obstacleTo(punch: PunchRow | undefined): Refusal | null {
  if (!punch) return notFound(missingPunch);
  if (!punch.punch_out_at) return new Refusal(409, 'This punch is still open');
  if (punch.approval_status !== 'pending') return new Refusal(409, 'This punch was reviewed already');
  return null;
}

/**
 * Unlike approving, this works from any status, also for an approved or an open punch; only the
 * export to payroll ends it. The columns approved_by and approved_at then tell who rejected it and
 * when.
 */
export function rejectPunch({ companyId, actor }: Author, userId: number | null, id: number, body: unknown) {
  const reason = readText(fieldsOf(body).reason);
  return transaction(async (client) => {
    const stored = await holdPunch(client, companyId, id);
    if (stored.exported_to_payroll) throw new Refusal(409, 'Cannot reject: already exported to payroll');
    await client.query(
      `UPDATE time_clock_punches SET approval_status = 'rejected', rejection_reason = $2, approved_by = $3,
         approved_at = now(), updated_at = now() WHERE id = $1`,
      [id, reason, userId],
    );
    const approval_status = 'rejected' as const;
    // Booking with the status 'rejected' takes the hours of a formerly approved punch out again.
    await bookPunchHours(client, companyId, [{ ...stored, approval_status }]);
    auditChange(client, companyId, actor, 'time_clock_punch', id, 'reject', 'Time clock punch rejected', { reason });
    return { id, approval_status };
  });
}

/** Corrects times, project and note. What the body leaves out or empty stays; approved hours follow. */
export function changePunch({ companyId, actor }: Author, userId: number | null, id: number, body: unknown) {
  const fields = fieldsOf(body);
  const project_id = readReference(fields.project_id);
  return transaction(async (client) => {
    const stored = await holdPunch(client, companyId, id);
    if (stored.exported_to_payroll) throw new Refusal(409, 'Cannot edit: already exported to payroll');
    // The page sends back the updated_at it was opened with; a difference means that somebody
    // saved in between. Leaving it out skips this check.
    if (!isEmptyField(fields.updated_at) && stored.updated_at.toISOString() !== fields.updated_at)
      throw new Refusal(409, 'Somebody else has changed this since you opened it.', { changedMeanwhile: true });
    // An empty time keeps the stored one, so a closed punch can't be reopened this way, and an
    // open one stays open unless an end is sent.
    const from = readMoment(fields.punch_in_at) ?? stored.punch_in_at;
    const to = readMoment(fields.punch_out_at) ?? stored.punch_out_at;
    if (to && to <= from) throw badRequest('Clock-out must be after clock-in');
    if (to && to.getTime() - from.getTime() > longestPunchMs)
      throw badRequest('A punch can last a week at most. Please check its days.');
    // Runs with the final times, after merging what was sent with what was stored. Moving only the
    // start can cause an overlap as well.
    await refuseOverlap(client, stored, from, to);
    await requireOwn(client, companyId, { projects: [project_id] });
    // The duration is computed anew from both times and is null while the punch is open. From
    // 06:00 to 12:20 on the next day makes 1820 minutes. Project and note keep their old value
    // when null arrives. The status isn't touched, so an approved punch stays approved.
    const { rows } = await client.query<PunchRow>(
      `UPDATE time_clock_punches punch SET punch_in_at = $2, punch_out_at = $3, duration_minutes = $4,
         project_id = COALESCE($5, project_id), manager_note = COALESCE($6, manager_note), edited_by = $7,
         edited_at = now(), updated_at = now() WHERE id = $1 RETURNING ${punchColumns}`,
      [
        id,
        from,
        to,
        to && Math.round((to.getTime() - from.getTime()) / 60_000),
        project_id,
        readText(fields.manager_note),
        userId,
      ],
    );
    // Gets the rows that the UPDATE returned, not the stored ones, so the hours follow the
    // corrected times.
    await bookPunchHours(client, companyId, rows);
    const summary = `Time clock punch of ${localDateStr(from)} corrected`;
    const before = { punch_in_at: stored.punch_in_at, punch_out_at: stored.punch_out_at };
    auditChange(client, companyId, actor, 'time_clock_punch', id, 'update', summary, {
      before,
      after: { punch_in_at: from, punch_out_at: to },
    });
    return rows[0]!;
  });
}

/** Nobody is paid twice for the same hours. Punches of 0 minutes only wait for a look. */
async function refuseOverlap(client: Transaction, { id, employee_id }: PunchRow, from: Date, to: Date | null) {
  // Both comparisons are strict: a punch that ends at 12:00 and another that starts at 12:00 don't
  // overlap. A missing end counts as infinity on either side. IS DISTINCT FROM keeps open punches
  // in the search, whose duration is null; a plain <> 0 would leave them out.
  const { rowCount } = await client.query(
    `SELECT FROM time_clock_punches
     WHERE employee_id = $1 AND id <> $2 AND approval_status <> 'rejected' AND duration_minutes IS DISTINCT FROM 0
       AND punch_in_at < COALESCE($4::timestamptz, 'infinity') AND COALESCE(punch_out_at, 'infinity') > $3 LIMIT 1`,
    [employee_id, id, from, to],
  );
  if (rowCount > 0)
    throw new Refusal(409, 'These hours overlap another punch of the same person. Correct or reject that one first.');
}

/**
 * Holds the row for the rest of the transaction, so that the checks made on it still hold when it
 * is written. A punch of another company gets the same answer as one that doesn't exist.
 */
async function holdPunch(client: Transaction, companyId: number, id: number): Promise<PunchRow> {
  const [punch] = await holdPunches(client, companyId, [id]);
  if (!punch) throw notFound(missingPunch);
  return punch;
}

function readMoment(value: unknown): Date | null {
  if (isEmptyField(value)) return null;
  // Whatever is neither text nor number becomes an invalid date. Its year is NaN, which fails both
  // comparisons, so it is refused below together with unreadable text. The range also catches
  // seconds sent as milliseconds: 1,772,000,000 lands in January 1970.
  const moment = new Date(typeof value === 'string' || typeof value === 'number' ? value : Number.NaN);
  const year = moment.getFullYear();
  if (year >= 2000 && year < 2200) return moment;
  throw badRequest('A time must be a day and an hour of the calendar');
}

// Clocking in and out, on whichever way somebody comes.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { PunchedIn, PunchedOut } from '../../common/time-clock.ts';
import { bookPunchHours, holdEmployees, isApproved, type PunchRow, punchColumns } from './approved-hours.ts';
import { readRules } from './clock-settings.ts';
import type { PunchContext } from './punch-context.ts';

/**
 * Measured on the decoded bytes: 2,097,152 of them. The base64 text that is sent may be about a
 * third longer.
 */
const largestPhoto = 2 * 1024 * 1024;

/**
 * Refusals go from cheap to costly: missing fields first, then the database, then the photo's
 * decoding. None of these checks prevents a double punch, though; that is decided by the insert in
 * openPunch.
 */
export async function punchIn(context: PunchContext, body: unknown): Promise<PunchedIn> {
  const { company_id, employee_id } = context;
  const fields = fieldsOf(body);
  const rules = await readRules(database, company_id, employee_id);
  const position = readPosition(fields);
  if (rules.require_photo && isEmptyField(fields.photo)) throw badRequest('Photo required at clock-in');
  // Compared with null and not by truth, because 0 is a real latitude and longitude.
  if (rules.require_geo && (position.latitude === null || position.longitude === null))
    throw badRequest('Location required at clock-in');
  if (rules.require_project && isEmptyField(fields.project_id)) throw badRequest('Project required at clock-in');
  const project_id = readReference(fields.project_id);
  await requireOwn(database, company_id, { projects: [project_id] });
  // Spares the decoding for somebody who is clocked in already, and names the open punch in the
  // refusal.
  await refuseSecond(context);
  const photo = tcDecodePhoto(fields.photo);
  // Only a required photo is refused when it can't be read. An optional one that is broken or too
  // large is dropped, and the punch is stored without it.
  if (rules.require_photo && !photo) throw badRequest('Invalid or oversized photo (max 2MB)');
  const punch = await openPunch(database, context, new Date(), { ...position, project_id, photo });
  if (punch) return punch;
  // Another request got in between the first look and the insert, so the look is repeated to name
  // its punch. If that punch has been closed again by now, the line below refuses without an id.
  await refuseSecond(context);
  throw new Refusal(409, 'Already clocked in', { punch_id: null });
}

async function refuseSecond({ company_id, employee_id }: PunchContext): Promise<void> {
  const { rows } = await database.query<{ id: number }>(
    'SELECT id FROM time_clock_punches WHERE company_id = $1 AND employee_id = $2 AND punch_out_at IS NULL',
    [company_id, employee_id],
  );
  if (rows[0]) throw new Refusal(409, 'Already clocked in', { punch_id: rows[0].id });
}

/**
 * Null stands for not sent as well as for unusable, see readNumber.
 */
export interface Position {
  latitude: number | null;
  longitude: number | null;
  accuracy_meters: number | null;
}

interface Arrival extends Position {
  project_id: number | null;
  photo: Buffer | null;
}

/** Null when the employee is on the clock already. */
export async function openPunch(
  client: Runner,
  { company_id, employee_id, source, device_id }: PunchContext,
  moment: Date,
  { latitude, longitude, accuracy_meters, project_id, photo }: Arrival,
): Promise<PunchedIn | null> {
  // Relies on the partial unique index over employee_id for rows without punch_out_at: one open
  // punch per employee. Of several inserts at once, one returns its row and the others return
  // none, without an error that would end the caller's transaction.
  const { rows } = await client.query<PunchedIn>(
    `INSERT INTO time_clock_punches (company_id, employee_id, project_id, punch_in_at, punch_in_latitude,
       punch_in_longitude, punch_in_accuracy_meters, punch_in_photo, punch_in_source, punch_in_device_id)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)
     ON CONFLICT (employee_id) WHERE punch_out_at IS NULL DO NOTHING
     RETURNING id, employee_id, project_id, punch_in_at, approval_status`,
    [company_id, employee_id, project_id, moment, latitude, longitude, accuracy_meters, photo, source, device_id],
  );
  return rows[0] ?? null;
}

export async function punchOut(context: PunchContext, body: unknown): Promise<PunchedOut> {
  const { company_id, employee_id } = context;
  const fields = fieldsOf(body);
  const notes = readText(fields.notes);
  const rules = await readRules(database, company_id, employee_id);
  if (rules.require_notes_on_clockout && !notes) throw badRequest('Notes required at clock-out');
  const punch = await transaction(async (client) => {
    // Held before closing, because closing may approve the punch and book its hours into a week
    // that others could be changing at the same time.
    await holdEmployees(client, company_id, [employee_id]);
    return closePunch(client, context, new Date(), { ...readPosition(fields), notes });
  });
  // Also the answer to the second of two clock-outs at once: it waited, and then found no open
  // punch.
  if (!punch) throw new Refusal(409, 'Not currently clocked in');
  const { id, punch_in_at, punch_out_at, duration_minutes, approval_status, project_id } = punch;
  return {
    id,
    punch_in_at: punch_in_at.toISOString(),
    punch_out_at: punch_out_at!.toISOString(),
    duration_minutes: duration_minutes!,
    approval_status,
    project_id,
  };
}

/** With the employee held. Null when they are not on the clock, or for a punch that arrives late, weren't yet then. */
export async function closePunch(
  client: Runner,
  { company_id, employee_id, source, device_id }: PunchContext,
  moment: Date,
  { latitude, longitude, notes }: Position & { notes: string | null },
): Promise<PunchRow | null> {
  // Asked without the employee, so the limit for automatic approval is the company's.
  const { auto_approve_under_minutes } = await readRules(client, company_id);
  // Minutes are rounded and never below 0, and the end is never before the start. With a limit of
  // 30, 29 minutes are auto-approved, 30 are pending, and so are 29:40, which round to 30. 0
  // minutes stay pending, as does everything when the limit is null. A punch rejected while open
  // stays rejected. For the source 'cloud', a moment before the punch-in matches nothing. The
  // repeated test on punch_out_at keeps an update that had to wait from closing the punch twice.
  const { rows } = await client.query<PunchRow>(
    `WITH left_at AS (
       SELECT id, GREATEST(round(EXTRACT(EPOCH FROM $3::timestamptz - punch_in_at) / 60), 0)::integer AS minutes
       FROM time_clock_punches
       WHERE company_id = $1 AND employee_id = $2 AND punch_out_at IS NULL AND ($7 <> 'cloud' OR punch_in_at <= $3::timestamptz)
     )
     UPDATE time_clock_punches punch SET punch_out_at = GREATEST($3, punch_in_at), punch_out_latitude = $4, punch_out_longitude = $5,
       punch_out_notes = $6, punch_out_source = $7, punch_out_device_id = $8, duration_minutes = minutes,
       approval_status = CASE
         WHEN approval_status = 'rejected' THEN 'rejected'
         WHEN minutes > 0 AND minutes < $9 THEN 'auto_approved'
         ELSE 'pending' END,
       updated_at = now()
     FROM left_at WHERE punch.id = left_at.id AND punch_out_at IS NULL RETURNING ${punchColumns}`,
    [company_id, employee_id, moment, latitude, longitude, notes, source, device_id, auto_approve_under_minutes],
  );
  const [punch] = rows;
  // Pending punches get no hours yet; those are booked when a manager approves them.
  if (punch && isApproved(punch)) await bookPunchHours(client, company_id, [punch]);
  return punch ?? null;
}

export function readPosition(fields: Record<string, unknown>): Position {
  return {
    latitude: readNumber(fields.latitude, 90),
    longitude: readNumber(fields.longitude, 180),
    accuracy_meters: readNumber(fields.accuracy_meters, 1e9),
  };
}

/**
 * Limits both directions: with 90, -90 to 90 pass. Text that is no number becomes NaN, for which
 * the comparison is false, so it ends as null like a value out of range. Empty values leave early
 * because Number('') would be 0, a real coordinate.
 */
function readNumber(value: unknown, most: number): number | null {
  if (isEmptyField(value) || (typeof value !== 'number' && typeof value !== 'string')) return null;
  const number = Number(value);
  return Math.abs(number) <= most ? number : null;
}

/** The picture's bytes, or null for whatever is no JPEG or too large: it is served as one later. */
export function tcDecodePhoto(photo: unknown): Buffer | null {
  if (typeof photo !== 'string') return null;
  // When the pattern fails, content is undefined and the buffer empty. Its first bytes then can't
  // match, so the check below refuses that case too.
  const [, content] = /^data:image\/jpe?g;base64,([A-Za-z0-9+/=]+)$/.exec(photo) ?? [];
  const bytes = Buffer.from(content ?? '', 'base64');
  // The label in the data URL is only what the sender claims, so the bytes themselves must begin
  // like a JPEG.
  const isJpeg = bytes.subarray(0, 3).equals(Buffer.from([0xff, 0xd8, 0xff]));
  return isJpeg && bytes.length <= largestPhoto ? bytes : null;
}

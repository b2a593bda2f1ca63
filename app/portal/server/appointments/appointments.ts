// The one writer of appointments, for the calendar and for whoever books online or pays in advance: two of them never take the
// same time.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { paginationOf, readPaging } from '../../../frame/server/paging.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { settleChargesFor } from '../../../receivables/server/gateways/open-charges.ts';
import {
  type AppointmentStatus,
  appointmentStatuses,
  holdsNoTime,
  type ListedAppointment,
  minutesOf,
  nextStatuses,
  type PaymentMode,
  paymentModes,
  timeOf,
} from '../../common/appointments.ts';
import { keepCardOnFile } from './cards-on-file.ts';
import { scheduleAppointmentReminder } from './reminders.ts';

/** A row of `appointments`. */
export interface AppointmentRow {
  id: number;
  company_id: number;
  customer_id: number | null;
  product_id: number | null;
  assigned_user_id: number | null;
  appointment_date: string;
  start_time: string;
  /**
   * Null when no end is known. Such an appointment is not tested by refuseOverlap and blocks
   * nobody else either, because a comparison with NULL is never true in SQL.
   */
  end_time: string | null;
  title: string | null;
  internal_notes: string | null;
  price: string | null;
  currency_code: string;
  status: AppointmentStatus;
  payment_mode: PaymentMode;
  /**
   * findAppointment, listAppointments and readOneAppointment put 'refunded' here once the whole
   * payment has been paid back; readAppointmentsBetween gives the column as it is stored.
   */
  payment_status: string;
  invoice_id: number | null;
  payment_id: number | null;
  awaits_payment: boolean;
  /**
   * Set anew by writeAppointment and changeStatus. callOff compares it to see whether a paid
   * appointment has changed since somebody looked at it.
   */
  updated_at: Date;
}

const missing = 'Appointment not found';

/** What a form says of an appointment. Whatever it leaves out becomes empty, or takes its default. */
export interface AppointmentColumns extends Columns {
  customer_id: number | null;
  product_id: number | null;
  assigned_user_id: number | null;
  appointment_date: string;
  start_time: string;
  end_time: string | null;
  price: string | null;
  payment_mode: PaymentMode;
  internal_notes: string | null;
}

/**
 * Status, invoice and payment are not taken from the body, so a form cannot set them; the status
 * moves through changeStatus. Pass isNew as false for a change: an appointment saved without end
 * and duration then keeps no end, where a new one would get 60 minutes.
 */
export function readAppointment(body: unknown, isNew = true): AppointmentColumns {
  const fields = fieldsOf(body);
  const appointment_date = readDate(fields.appointment_date);
  const start = minutesOf(readText(fields.start_time));
  // Midnight is minute 0 and a good start, hence the comparison with null and not a test for
  // falsiness. 1440 is the end of the day: it may end an appointment but leaves no time to begin
  // one.
  if (!appointment_date || start === null || start === 1440) throw badRequest('Date and start time are required');
  // A missing duration parses to NaN, which is not above 0, so it falls back to 60 just as 0 or a
  // negative number does.
  const given = Number.parseInt(String(fields.duration_minutes), 10);
  const duration = given > 0 ? given : 60;
  // With a start at 570 (09:30) and neither end nor duration, a new appointment ends at 630
  // (10:30) and a changed one gets null. If the form gives a duration of 45, both end at 615.
  const end = readEnd(fields.end_time, start, given > 0 || isNew ? duration : null);
  // Without one of these two types the percentage and the amount are both saved as 0, whatever the
  // form says of them.
  const discount = (['military', 'senior'] as const).find((type) => type === fields.discount_type) ?? null;
  const percent = Number(fields.discount_percent);
  return {
    customer_id: readReference(fields.customer_id),
    product_id: readReference(fields.product_id),
    assigned_user_id: readReference(fields.assigned_user_id),
    appointment_date,
    start_time: timeOf(start),
    end_time: end === null ? null : timeOf(end),
    duration_minutes: Math.min(duration, 1440),
    title: readText(fields.title),
    description: readText(fields.description),
    location: readText(fields.location),
    notes: readText(fields.notes),
    internal_notes: readText(fields.internal_notes),
    price: readPrice(fields.price),
    currency_code: readText(fields.currency_code)?.slice(0, 3).toUpperCase() ?? 'USD',
    color: /^#[0-9a-f]{6}$/i.test(String(fields.color)) ? fields.color : '#1976D2',
    payment_mode: paymentModes.find((mode) => mode === fields.payment_mode) ?? 'pay_later',
    discount_type: discount,
    discount_percent: discount && percent > 0 && percent <= 100 ? percent.toFixed(2) : 0,
    discount_amount: (discount && readPrice(fields.discount_amount)) ?? 0,
  };
}

/**
 * A given end wins over the duration. Text that cannot be read as a time is refused and does not
 * fall back to the duration; null comes back only if both are absent. From 1380 (23:00) a duration
 * of 60 gives 1440 and passes, while 90 gives 1470 and is refused.
 */
function readEnd(given: unknown, start: number, duration: number | null): number | null {
  const text = readText(given);
  const end = text ? minutesOf(text) : duration && start + duration;
  if (text === null && duration === null) return null;
  if (end === null || end <= start || end > 1440)
    throw badRequest('The appointment must end after its start, and on the same day');
  return end;
}

/**
 * A price of 0 becomes null, the same as no price at all. The discount amount turns that null back
 * into 0.
 */
function readPrice(value: unknown): string | null {
  const cents = readCents(value);
  if (cents !== null && cents < 0) throw badRequest('The price cannot be below 0');
  return cents ? centsToDecimal(cents) : null;
}

/** Writes a new appointment, or with its id changes one, with its reminder. Refuses a time that another one has. */
export async function writeAppointment(
  client: Transaction,
  { companyId, actor }: Author,
  id: number | null,
  columns: AppointmentColumns,
  updatedAt?: unknown,
): Promise<AppointmentRow> {
  const { customer_id, product_id, appointment_date: day, start_time } = columns;
  // The days are locked before anything is checked. The overlap query cannot lock a row that is
  // not written yet, so without this wait two bookings could both find the time free and both be
  // saved.
  const stored = id === null ? null : await holdWithDay(client, companyId, id, day, updatedAt);
  if (id === null) await holdDays(client, companyId, [day]);
  // Runs once the row is held, so the customer compared here is the current one and not the one
  // changeAppointment read earlier.
  if (stored && stored.customer_id !== customer_id) await refuseIfPaid(client, companyId, stored.id);
  await requireOwn(client, companyId, { customers: [customer_id], products: [product_id] });
  // Somebody who has left since stays with what was theirs.
  if (stored?.assigned_user_id !== columns.assigned_user_id)
    await requireMember(client, companyId, columns.assigned_user_id);
  // Notes are added to a cancelled one, too, when somebody else has its time already.
  if (!stored || !holdsNoTime(stored.status)) await refuseOverlap(client, companyId, id ?? 0, columns);
  const changes = { ...columns, updated_at: new Date() };
  const saved = stored
    ? (await updateRow<AppointmentRow>(client, 'appointments', companyId, stored.id, changes))!
    : await insertRow<AppointmentRow>(client, 'appointments', companyId, changes);
  // For a new appointment stored is null, so the left comparison is already true and the right one
  // is not reached. An edit that keeps both day and start leaves the reminder alone.
  if (stored?.appointment_date !== day || stored.start_time !== start_time)
    await scheduleAppointmentReminder(client, companyId, saved.id, day, start_time);
  const summary = `Appointment on ${day} at ${start_time} ${stored ? 'changed' : 'made'}`;
  auditChange(client, companyId, actor, 'appointment', saved.id, stored ? 'update' : 'create', summary);
  return saved;
}

/** Whoever writes into a day waits here for all others who do, and sees what they have written. */
export async function holdDays(client: Transaction, companyId: number, days: readonly string[]): Promise<void> {
  // Sorting gives every caller the same order: one moving from the 3rd to the 4th and another from
  // the 4th to the 3rd both ask for the 3rd first. The day's text is part of the key, so callers
  // must write the same day the same way. The locks end with the transaction; two keys that happen
  // to share a hash only wait for each other needlessly.
  for (const day of [...new Set(days)].sort())
    await client.query(`SELECT pg_advisory_xact_lock(hashtextextended('appointments of ' || $2, $1))`, [
      companyId,
      day,
    ]);
}

/** The day that it leaves is held too: both in their order, so that nobody waits for each other. */
async function holdWithDay(
  client: Transaction,
  companyId: number,
  id: number,
  day: string,
  updatedAt: unknown,
): Promise<AppointmentRow> {
  // Read without a lock, only to learn which day to hold. Should somebody move the appointment
  // before the locks are taken, the target day is held all the same, and that is the one
  // refuseOverlap looks at.
  const { rows } = await client.query<{ appointment_date: string }>(
    'SELECT appointment_date FROM appointments WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  await holdDays(client, companyId, [rows[0].appointment_date, day]);
  // The row is fetched again after the wait for the days, so the checks that follow see what an
  // earlier writer has saved.
  const stored = await holdRecord<AppointmentRow>(client, 'appointments', companyId, id, updatedAt, missing);
  refuseWhileCharged(stored);
  return stored;
}

/** Its card pays what was agreed, for somebody who is to find the appointment as it was. */
function refuseWhileCharged({ awaits_payment }: AppointmentRow): void {
  if (awaits_payment)
    throw new Refusal(409, 'The card for this appointment is being charged. Please try again in a few minutes.');
}

/** No card is being charged for it, and no money has arrived that the books could not take. */
export const nothingUnderWaySql = `NOT EXISTS (
    SELECT FROM gateway_charges WHERE company_id = appointments.company_id AND settled_at IS NULL
      AND booking -> 'purpose' ->> 'appointmentId' = appointments.id::text
  ) AND NOT EXISTS (
    SELECT FROM gateway_payments_unbooked WHERE company_id = appointments.company_id
      AND booking -> 'booking' -> 'purpose' ->> 'appointmentId' = appointments.id::text
  )`;

/**
 * The condition sits in the WHERE clause, so no row means that a payment is under way. A missing
 * appointment would look the same: callers hold the row first, which also settles that it belongs
 * to the company.
 */
async function refuseWhilePaying(client: Transaction, id: number): Promise<void> {
  const { rowCount } = await client.query(`SELECT FROM appointments WHERE id = $1 AND ${nothingUnderWaySql}`, [id]);
  if (rowCount === 0)
    throw new Refusal(
      409,
      'This customer pays for the appointment, and the payment is not in the books yet. Please try again in a few minutes. If it is in the list of payments to be recorded, record it there first.',
    );
}

/** Another customer's invoice could not take the payment, and would be asked for again. */
async function refuseIfPaid(client: Transaction, companyId: number, id: number): Promise<void> {
  await refuseWhilePaying(client, id);
  // findAppointment is asked, and not the held row, because it works out 'refunded'. A payment
  // returned in full lets the customer change; one returned in part still counts as 'paid'.
  if ((await findAppointment(companyId, id, client)).payment_status !== 'paid') return;
  const sentence =
    'The payment belongs to the customer of this appointment. Pay it back first, or make a new appointment for somebody else.';
  throw badRequest(sentence);
}

async function requireMember(client: Transaction, companyId: number, userId: number | null): Promise<void> {
  // Null means that nobody is assigned, which is allowed.
  if (userId === null) return;
  const { rowCount } = await client.query('SELECT FROM company_users WHERE company_id = $1 AND user_id = $2', [
    companyId,
    userId,
  ]);
  if (rowCount === 0) throw notFound('Team member not found');
}

/**
 * Call it only with the day held by holdDays, or the answer may be outdated before the row is
 * written. It looks at the whole company, whoever is assigned. The two statuses that free their
 * time are spelled out in the SQL apart from holdsNoTime, so a change to one has to be made in
 * both.
 */
async function refuseOverlap(
  client: Transaction,
  companyId: number,
  id: number,
  { appointment_date, start_time, end_time }: AppointmentColumns,
): Promise<void> {
  if (end_time === null) return;
  // Both comparisons are strict, so appointments may touch: 11:00 to 12:00 fits after 10:00 to
  // 11:00, but 10:30 to 11:30 conflicts with either. The id keeps an appointment from conflicting
  // with itself; a new one passes 0.
  const { rows: conflicts } = await client.query(
    `SELECT id, title, start_time, end_time FROM appointments
     WHERE company_id = $1 AND appointment_date = $2 AND id <> $3 AND status NOT IN ('cancelled', 'no_show')
       AND start_time < $5 AND end_time > $4 ORDER BY start_time`,
    [companyId, appointment_date, id, start_time, end_time],
  );
  if (conflicts.length > 0) throw new Refusal(409, 'Time slot conflict', { conflicts });
}

export async function createAppointment(author: Author, body: unknown): Promise<AppointmentRow> {
  // Read first, so that an unusable body is refused before the card or the database is touched.
  const columns = readAppointment(body);
  await keepCardOnFile(author.companyId, columns, null);
  return saveOnce(author.companyId, body, (client) => writeAppointment(client, author, null, columns));
}

export async function changeAppointment(author: Author, id: number, body: unknown): Promise<AppointmentRow> {
  const columns = readAppointment(body, false);
  // This early read only serves the charges and the card. writeAppointment fetches the row again
  // under its locks and decides on that one.
  const stored = await findAppointment(author.companyId, id);
  // A charge whose answer got lost keeps its customer only until the gateway has said what became of it.
  if (stored.customer_id !== columns.customer_id) await settleChargesFor('appointmentId', [id]);
  await keepCardOnFile(author.companyId, columns, stored);
  return transaction((client) => writeAppointment(client, author, id, columns, fieldsOf(body).updated_at));
}

/**
 * Ends an appointment without its invoice. Whoever does so sees to what was paid, so no money may be on its way, and none may
 * have come since they looked.
 */
async function callOff<Result>(
  companyId: number,
  id: number,
  updatedAt: unknown,
  end: (client: Transaction, stored: AppointmentRow) => Promise<Result>,
): Promise<Result> {
  const found = await findAppointment(companyId, id);
  // Taken before the charges are settled, since settling can itself bring in a payment. Without an
  // updated_at from the caller, the time read just now stands for what they saw.
  const seen = updatedAt ?? found.updated_at.toISOString();
  // Stays outside the transaction, so the row is not locked while the charges are settled.
  await settleChargesFor('appointmentId', [id]);
  return transaction(async (client) => {
    const stored = await holdAppointment(client, companyId, id);
    await refuseWhilePaying(client, id);
    refuseWhileCharged(stored);
    // Only a paid appointment has to be unchanged; an unpaid one can be ended even if it was
    // edited meanwhile. The times are compared as text, so a caller must send the ISO form with
    // milliseconds and Z that toISOString writes.
    if (stored.payment_id !== null && stored.updated_at.toISOString() !== seen)
      throw new Refusal(
        409,
        'A card has paid for this appointment, and the money stays with the customer. Please open the appointment again before you end it.',
      );
    return end(client, stored);
  });
}

/** The invoice and the money stay. */
export async function deleteAppointment({ companyId, actor }: Author, id: number, body: unknown): Promise<void> {
  await callOff(companyId, id, fieldsOf(body).updated_at, async (client, stored) => {
    const { appointment_date: day, start_time } = stored;
    // The id alone is enough here, because callOff has already held this row for the company.
    await client.query('DELETE FROM appointments WHERE id = $1', [id]);
    const summary = `Appointment on ${day} at ${start_time} deleted`;
    auditChange(client, companyId, actor, 'appointment', id, 'delete', summary);
  });
}

/**
 * Passes no updated_at, so a caller who must notice changes compares for itself, as callOff does.
 */
export const holdAppointment = (client: Transaction, companyId: number, id: number): Promise<AppointmentRow> =>
  holdRecord<AppointmentRow>(client, 'appointments', companyId, id, undefined, missing);

/**
 * Inside a transaction, pass its client: the default reads over another connection and does not
 * see what the transaction has written so far.
 */
export async function findAppointment(
  companyId: number,
  id: number,
  client: Runner = database,
): Promise<AppointmentRow> {
  // The computed payment_status has to follow appointment.*, because of two columns with the same
  // name the last one ends up in the row. With 100 paid, refunds of 40 and 60 give 'refunded',
  // while 40 alone keeps the stored status. Without a payment the comparison is NULL and the
  // stored status stands as well.
  const { rows } = await client.query<AppointmentRow>(
    `SELECT appointment.*, ${paymentStatusSql} FROM appointments appointment WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

export async function changeStatus({ companyId, actor }: Author, id: number, body: unknown): Promise<AppointmentRow> {
  const status = appointmentStatuses.find((each) => each === fieldsOf(body).status);
  if (!status) throw badRequest(`Invalid status. Must be one of: ${appointmentStatuses.join(', ')}`);
  // Used by both ways below, each with the row already held, so the transition is judged by the
  // current status and two changes at once cannot both start from the old one.
  const change = async (client: Transaction, stored: AppointmentRow) => {
    const valid = nextStatuses[stored.status];
    if (!valid?.includes(status))
      throw badRequest(`Cannot transition from '${stored.status}' to '${status}'`, { valid_transitions: valid });
    const changes = { status, updated_at: new Date() };
    const summary = `Appointment on ${stored.appointment_date} at ${stored.start_time}: ${status.replace('_', ' ')}`;
    auditChange(client, companyId, actor, 'appointment', id, 'update', summary);
    return (await updateRow<AppointmentRow>(client, 'appointments', companyId, id, changes))!;
  };
  // A status that gives up the time ends the appointment as deletion does, so it passes the same
  // checks on payments. The others only need the row held.
  if (holdsNoTime(status)) return callOff(companyId, id, fieldsOf(body).updated_at, change);
  return transaction(async (client) => change(client, await holdAppointment(client, companyId, id)));
}

/** What was paid back since pays for the appointment no more. */
const paymentStatusSql = `CASE WHEN (
    SELECT base_currency_amount <= (
      SELECT COALESCE(sum(refund_amount), 0) FROM customer_refunds WHERE payment_id = payment.id
    ) + (
      SELECT COALESCE(sum(base_currency_amount), 0) FROM payment_refunds
      WHERE payment_id = payment.id AND transaction_id IS NOT NULL
    ) FROM customer_payments payment WHERE payment.id = appointment.payment_id
  ) THEN 'refunded' ELSE appointment.payment_status END AS payment_status`;

/**
 * Left joins, so an appointment without customer, product or assigned user still appears, with
 * nulls in their columns.
 */
const joinedSql = `FROM appointments appointment
  LEFT JOIN customers customer ON customer.id = customer_id
  LEFT JOIN products product ON product.id = product_id
  LEFT JOIN users ON users.id = assigned_user_id`;

/**
 * Works only together with joinedSql, which defines the aliases used here.
 */
const joinedColumnsSql = `appointment.*, ${paymentStatusSql}, customer_name, customer.email AS customer_email,
  customer.phone AS customer_phone, product.name AS service_name, product.unit_price AS service_price,
  product.default_duration_minutes AS service_duration, username AS assigned_user_name`;

type Query = Record<string, string | undefined>;

/** All of them, or one page where the query asks for it. */
export async function listAppointments(
  companyId: number,
  query: Query,
): Promise<ListedAppointment[] | { appointments: ListedAppointment[]; pagination: Pagination }> {
  // In the order of $1 to $5, for both queries below. Null switches a condition off. A customer id
  // that cannot be read becomes 0, so it finds nobody's appointments and not everybody's.
  const filter = [
    companyId,
    readDate(query.start_date),
    readDate(query.end_date),
    query.status || null,
    query.customer_id ? (readId(query.customer_id) ?? 0) : null,
  ];
  const paging = query.page || query.limit ? readPaging(query) : null;
  // LIMIT NULL means no limit, so one query serves both cases. Page 3 at 20 a page skips 40 rows.
  // The id comes last in the order so that appointments with the same start do not change places
  // between pages.
  const { rows } = await database.query<ListedAppointment>(
    `SELECT ${joinedColumnsSql} ${joinedSql} WHERE appointment.company_id = $1
       AND ($2::date IS NULL OR appointment_date >= $2) AND ($3::date IS NULL OR appointment_date <= $3)
       AND ($4::text IS NULL OR status = $4) AND ($5::integer IS NULL OR customer_id = $5)
     ORDER BY appointment_date DESC, start_time DESC, appointment.id DESC LIMIT $6 OFFSET $7`,
    [...filter, paging?.pageSize ?? null, paging ? (paging.page - 1) * paging.pageSize : 0],
  );
  if (!paging) return rows;
  // The conditions must stay the same as above, or the number of pages will not fit the list. The
  // cast is there because the driver returns a bigint count as text.
  const { rows: counted } = await database.query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM appointments WHERE company_id = $1
       AND ($2::date IS NULL OR appointment_date >= $2) AND ($3::date IS NULL OR appointment_date <= $3)
       AND ($4::text IS NULL OR status = $4) AND ($5::integer IS NULL OR customer_id = $5)`,
    filter,
  );
  return { appointments: rows, pagination: paginationOf(paging, counted[0]!.count) };
}

export async function readOneAppointment(companyId: number, id: number): Promise<ListedAppointment> {
  const { rows } = await database.query<ListedAppointment>(
    `SELECT ${joinedColumnsSql}, invoice_number ${joinedSql} LEFT JOIN invoices invoice ON invoice.id = invoice_id
     WHERE appointment.id = $1 AND appointment.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

/** For the calendar, day by day. */
export async function readAppointmentsBetween(
  companyId: number,
  from: string,
  to: string,
): Promise<ListedAppointment[]> {
  // Both ends of the range are included, and there is no limit on the number of rows.
  const { rows } = await database.query<ListedAppointment>(
    `SELECT appointment.*, customer_name, customer.phone AS customer_phone, product.name AS service_name,
       username AS assigned_user_name ${joinedSql}
     WHERE appointment.company_id = $1 AND appointment_date BETWEEN $2 AND $3
     ORDER BY appointment_date, start_time, appointment.id`,
    [companyId, from, to],
  );
  return rows;
}

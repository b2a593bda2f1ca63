// Customers are reminded of their appointments by e-mail, once, and only of those that still stand.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { markup } from '../../../frame/common/markup.ts';
import { sendFromCompany, sendsMail } from '../../../frame/server/company-mail.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import * as mail from '../../../frame/server/mail.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { formatTime } from '../../common/appointments.ts';

/**
 * Stands in when a company has no settings row and when its row stores 0 hours.
 */
const usualHours = 24;

/** Of a new appointment, and of one that was moved: a reminder of the old time would be worse than none. */
export async function scheduleAppointmentReminder(
  client: Transaction,
  companyId: number,
  appointmentId: number,
  appointmentDate: string,
  startTime: string,
): Promise<void> {
  // NULLIF turns a stored 0 into null, so a 0 and a missing row both end at the usual hours on the
  // next line.
  const { rows } = await client.query<{ hours: number | null }>(
    'SELECT NULLIF(default_reminder_hours, 0) AS hours FROM dovari_settings WHERE company_id = $1',
    [companyId],
  );
  // Hours become milliseconds: 24 hours give 24 * 3,600,000 = 86,400,000.
  const leadMs = (rows[0]?.hours ?? usualHours) * 3_600_000;
  const remindAt = new Date(momentOf(appointmentDate, startTime).getTime() - leadMs);
  // Must come before the early return: an appointment moved to within the lead time would
  // otherwise keep the reminder of its old time. It also makes room for the insert, since
  // appointment_id is unique in this table. A reminder already sent goes too, so a moved
  // appointment can be reminded of again.
  await client.query('DELETE FROM appointment_reminders WHERE appointment_id = $1', [appointmentId]);
  // Too late for a reminder at the set distance. Booked at 10:00 for 15:00 the same day with 24
  // hours of lead, the reminder would have been due yesterday at 15:00, so no row is stored.
  if (remindAt <= new Date()) return;
  await client.query(
    `INSERT INTO appointment_reminders (company_id, appointment_id, reminder_type, remind_at)
     VALUES ($1, $2, 'email', $3)`,
    [companyId, appointmentId, remindAt],
  );
}

/**
 * Without a zone in the text, JavaScript reads it in the local time of the server process.
 * '2025-03-04' and '09:30' become '2025-03-04T09:30:00'. The time has to be hours and minutes
 * only, as seconds are appended here; the slice drops whatever follows the date.
 */
const momentOf = (date: string, time: string) => new Date(`${date.slice(0, 10)}T${time}:00`);

/**
 * One row of the query below. The date is a bare day such as '2025-03-04', because the mail text
 * appends a time to it.
 */
interface DueReminder {
  id: number;
  company_id: number;
  company_name: string;
  customer_name: string;
  email: string;
  appointment_date: string;
  start_time: string;
  location: string | null;
  title: string | null;
}

/**
 * One run clears out reminders of past days, reads those that are due, and passes on each whose
 * appointment is still ahead and whose company can send mail. Reminders left unsent keep sent_at
 * null, so a later run meets them again.
 */
export async function processAppointmentReminders(): Promise<void> {
  if (isDemoMode()) return;
  // Unsent reminders of earlier days can no longer be of use. Those of today stay, even if the
  // hour has passed; the loop skips them and a run on a later day deletes them here.
  await database.query(
    `DELETE FROM appointment_reminders reminder USING appointments appointment
     WHERE appointment.id = appointment_id AND sent_at IS NULL AND remind_at < now() AND appointment_date < $1`,
    [todayLocal()],
  );
  // The inner joins also filter: an inactive company, an appointment without a customer, or an
  // address without an @ yields no row. Nothing is marked for those, so a reminder can still leave
  // if the address is added or the appointment confirmed before its day is over.
  const { rows } = await database.query<DueReminder>(
    `SELECT reminder.id, reminder.company_id, company.name AS company_name, customer_name, customer.email,
       appointment_date, start_time, location, COALESCE(product.name, title) AS title
     FROM appointment_reminders reminder
       JOIN appointments appointment ON appointment.id = appointment_id
       JOIN companies company ON company.id = reminder.company_id AND company.is_active
       JOIN customers customer ON customer.id = customer_id AND customer.email LIKE '%@%'
       LEFT JOIN products product ON product.id = product_id
     WHERE sent_at IS NULL AND remind_at <= now() AND status IN ('scheduled', 'confirmed') AND NOT awaits_payment
     ORDER BY remind_at, reminder.id`,
  );
  // Remembers for this run whether a company can send, so that sendsMail is asked at most once for
  // each company however many reminders it has.
  const ways = new Map<number, boolean>();
  for (const reminder of rows) {
    const { company_id: companyId } = reminder;
    // The query compares only remind_at with the clock, so an appointment that has already begun
    // is caught here. That happens after an outage or after repeated delays.
    if (momentOf(reminder.appointment_date, reminder.start_time) <= new Date()) continue;
    if (!ways.has(companyId)) ways.set(companyId, mail.isConfigured || (await sendsMail(companyId)));
    // Without a way to send, the reminder is not even claimed and stays due for the next run.
    if (ways.get(companyId)) await send(reminder);
  }
}

/** Claimed first: whatever happens then, nobody is reminded twice. What did not leave is tried again later. */
async function send(reminder: DueReminder): Promise<void> {
  // The condition on sent_at decides between two runs that read the same row: the first update
  // changes one row, the second changes none and stops at the check below.
  const { rowCount } = await database.query(
    'UPDATE appointment_reminders SET sent_at = now() WHERE id = $1 AND sent_at IS NULL',
    [reminder.id],
  );
  if (rowCount === 0) return;
  // A null answer means that the mail was handed over; a text is the reason why it was not.
  const reason = await sendFromCompany(reminder.company_id, { to: reminder.email, ...write(reminder) });
  if (reason === null) return;
  console.warn(`Reminder ${reminder.id} of an appointment waits: ${reason}`);
  // Gives the claim back and pushes the next attempt on: a failure at 10:00 makes the reminder due
  // again at 10:30. If the appointment has begun by then, the loop passes it over.
  await database.query(
    `UPDATE appointment_reminders SET sent_at = NULL, remind_at = now() + interval '30 minutes' WHERE id = $1`,
    [reminder.id],
  );
}

function write({ company_name, customer_name, appointment_date, start_time, location, title }: DueReminder) {
  // The day is both read and written in UTC, so it cannot shift with the zone of the server.
  // '2025-03-04' comes out as 'Tuesday, March 4'; formatted in a zone west of UTC it would be
  // Monday.
  const day = new Date(`${appointment_date}T00:00:00Z`).toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    timeZone: 'UTC',
  });
  const when = `${day} at ${formatTime(start_time)}`;
  // Strangers book for any address under any name, and mail programs make links of names such as "prizes.example".
  const greeting = `Hello ${customer_name.replace(/\.(?=\S)/g, '. ')},`;
  const sentence = `we look forward to seeing you on ${when}${title ? ` for ${title}` : ''}.`;
  // A null location stays null here and is dropped by the filter below, so the mail has no empty
  // "Where" line.
  const place = location && `Where: ${location}`;
  const end = 'If you cannot come, please tell us.';
  const lines = [greeting, sentence, place, end, company_name].filter((line) => line !== null);
  // Both bodies are built from the same lines, so the plain text and the HTML cannot come to say
  // different things.
  return {
    subject: `Your appointment at ${company_name} on ${when}`,
    text: `${lines.join('\n\n')}\n`,
    html: markup`${lines.map((line) => markup`<p>${line}</p>`)}`.text,
  };
}

/**
 * Runs every five minutes, so a reminder normally leaves within about five minutes of its
 * remind_at.
 */
export const reminderJob: Job = {
  name: 'Remind customers of their appointments',
  schedule: '*/5 * * * *',
  run: processAppointmentReminders,
};

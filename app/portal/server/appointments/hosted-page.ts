// The maker's online service shows the booking page to the whole world. It learns what the company offers and which times are
// taken, and keeps bookings until it hears that they have arrived.
import { hash } from 'node:crypto';
import { portalBranding } from '../../../documents/server/paper/branding-store.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { authorOutside } from '../../../receivables/server/company-author.ts';
import { bookableDays, closedSpans, timeOf } from '../../common/appointments.ts';
import { writeAppointment } from './appointments.ts';
import { columnsOf, findService, listServices, readOnlineBooking } from './booking-page.ts';
import { readDays } from './free-times.ts';
import { readHours } from './hours.ts';
import { findSettings, type SettingsRow } from './settings.ts';

/**
 * Nothing is repeated within a call: what fails is left to a later pass of the job.
 */
const usual = { method: 'POST', retries: 0, timeoutMs: 15_000 } as const;

/** Nothing is offered where booking is closed: so the hosted page closes, too. */
async function snapshotOf(settings: SettingsRow, isOpen: boolean): Promise<object> {
  const { company_id: companyId } = settings;
  // readHours may write here, too: a company without stored hours gets its default week before the
  // page is first sent.
  const [branding, services, hours, { rows }] = await Promise.all([
    portalBranding(companyId),
    listServices(database, companyId, false),
    readHours(companyId),
    database.query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [companyId]),
  ]);
  // The digest is taken from this object as JSON, so its values and the order of its keys must
  // depend on stored data alone. A time stamp in here would make the page go out on every pass.
  // The fallbacks with `||` also replace a zero, so a duration of 0 is sent as 60.
  return {
    booking_token: settings.public_booking_token,
    company_name: rows[0]?.name || 'Unknown',
    page_title: settings.booking_page_title,
    page_description: settings.booking_page_description,
    page_color: settings.booking_page_color,
    org_branding: branding,
    default_location: settings.default_location,
    slot_duration_minutes: settings.slot_duration_minutes || 60,
    buffer_minutes: settings.buffer_minutes || 0,
    max_daily_appointments: settings.max_daily_appointments || 20,
    default_payment_mode: settings.default_payment_mode || 'pay_later',
    services: isOpen ? services : [],
    business_hours: hours.map(({ day_of_week, is_open, open_time, close_time }) => ({
      day_of_week,
      is_open: isOpen && is_open,
      open_time,
      close_time,
    })),
  };
}

/** Sends the page if the service doesn't have it as it is now. Never rejects; true when it has. */
export async function syncDovariToCloud(companyId: number, settings: SettingsRow, isOpen = true): Promise<boolean> {
  // Everything that can fail stands inside the try, the snapshot's queries included, because
  // callers rely on getting false and not a rejection.
  try {
    if (!(await isKnownToCloud())) {
      console.log(`The booking page of company ${companyId} stays here: there is no online service`);
      return false;
    }
    const snapshot = await snapshotOf(settings, isOpen);
    // Closing needs no flag of its own in the digest: it empties the services and shuts each day,
    // which changes the JSON of a page that offered something.
    const digest = hash('sha256', JSON.stringify(snapshot));
    // The comparison uses the row that the caller has read, so callers should pass settings that
    // they have just loaded.
    if (digest === settings.published_digest) return true;
    const { ok, status, body } = await callCloud('/api/dovari/sync', { ...usual, body: snapshot });
    if (!ok) throw new Error(readText(fieldsOf(body).error) ?? `HTTP ${status}`);
    // Stored only after the service has accepted the page. After a failure the former digest
    // stays, and the next call sends the page again.
    await database.query('UPDATE dovari_settings SET published_digest = $2 WHERE company_id = $1', [companyId, digest]);
    return true;
  } catch (error) {
    console.warn(`The booking page of company ${companyId} is not online yet: ${(error as Error).message}`);
    return false;
  }
}

/** One pass of the minutely job. */
export async function exchangeBookings(): Promise<void> {
  // A closed page stays in this list as long as it has a digest: it has to be sent once as closed,
  // and its last bookings have to be fetched. AND binds more tightly than OR, so the digest alone
  // is enough.
  const { rows: pages } = await database.query<SettingsRow & { is_open: boolean }>(
    `SELECT settings.*, allow_public_booking AND company.is_active AS is_open
     FROM dovari_settings settings JOIN companies company ON company.id = company_id
     WHERE public_booking_token IS NOT NULL AND (allow_public_booking AND company.is_active OR published_digest IS NOT NULL)
     ORDER BY company_id`,
  );
  const { rows: ended } = await database.query<{ booking_token: string }>(
    'SELECT booking_token FROM dovari_ended_pages',
  );
  // The service is asked about only if there is something to exchange.
  if (pages.length + ended.length === 0 || !(await isKnownToCloud())) return;
  // Each failure is caught by itself, so one page that can't be ended doesn't hold up the others.
  for (const { booking_token } of ended) await endPage(booking_token).catch(noteFailure);
  for (const { is_open, ...settings } of pages) {
    // Bookings are fetched only once the service has the current page. For a page that has just
    // closed, this means that closing comes first and the last collection after it.
    if (!(await syncDovariToCloud(settings.company_id, settings, is_open))) continue;
    // False, from a failure or from a booking that couldn't be kept, leaves the digest of a closed
    // page in place, and thereby the page in the list of the next pass.
    const isDone = await collectBookings(settings).catch(noteFailure);
    // What came in until the page had closed was the last.
    if (isDone && !is_open)
      await database.query(
        'UPDATE dovari_settings SET published_digest = NULL WHERE company_id = $1 AND NOT allow_public_booking',
        [settings.company_id],
      );
  }
}

/**
 * Returning false lets the callers treat a rejection like an ordinary "not done".
 */
const noteFailure = (error: Error): false => {
  console.warn('Online bookings have to wait:', error.message);
  return false;
};

async function endPage(booking_token: string): Promise<void> {
  // No settings row is needed for this: a page without services and hours is built from the token
  // alone.
  const body = { booking_token, company_name: 'Unknown', services: [], business_hours: [] };
  const { ok, status } = await callCloud('/api/dovari/sync', { ...usual, body });
  // Thrown before the row is deleted, so the token stays in dovari_ended_pages and the next pass
  // tries again.
  if (!ok) throw new Error(`HTTP ${status}`);
  // A company that was brought back from its file has its page again.
  await database.query('DELETE FROM dovari_ended_pages WHERE booking_token = $1', [booking_token]);
  // The service now holds an empty page under this token. A digest left in the settings could
  // claim that it still has the full one; null never equals a digest, so a later sync sends the
  // page.
  await database.query('UPDATE dovari_settings SET published_digest = NULL WHERE public_booking_token = $1', [
    booking_token,
  ]);
}

async function collectBookings(settings: SettingsRow): Promise<boolean> {
  const { company_id: companyId, public_booking_token: booking_token } = settings;
  // The busy times travel with the request that fetches the bookings, so they can't contain those
  // that this very answer brings. The next pass reports them.
  const body = { booking_token, busy: await readBusyTimes(settings) };
  const answer = await callCloud('/api/dovari/sync/bookings', { ...usual, body });
  const { bookings } = fieldsOf(answer.body);
  // An answer without a list counts as a failure even if its status is fine; otherwise a closed
  // page could be taken for fully collected.
  if (!answer.ok || !Array.isArray(bookings)) throw new Error(`HTTP ${answer.status}`);
  const ids: unknown[] = [];
  // One after the other, so that of two bookings for the same time the first gets it and the
  // second meets the conflict in `write`. One that fails isn't acknowledged, but the rest go on.
  for (const booking of bookings.map(fieldsOf))
    if (await keep(companyId, booking).catch(noteFailure)) ids.push(booking.id);
  // If this message gets lost and the bookings are sent again, `keep` finds their keys, writes
  // nothing and returns true, so their ids are acknowledged then.
  if (ids.length > 0) await callCloud('/api/dovari/sync/bookings/acknowledge', { ...usual, body: { ids } });
  // With three bookings sent and two kept this is false; with none sent it is true.
  return ids.length === bookings.length;
}

/** The page knows hours, buffer and daily maximum by itself. */
async function readBusyTimes({ company_id: companyId, max_daily_appointments: most }: SettingsRow) {
  const days = await readDays(database, companyId, todayLocal(), addDays(todayLocal(), bookableDays));
  return [...days].flatMap(([date, day]) => {
    // A full day goes out as one span from 00:00 to 24:00, and its single appointments needn't be
    // listed.
    if (day.appointments.length >= most) return [{ date, start_time: '00:00', end_time: '24:00' }];
    const closed = closedSpans(day).map(({ start, end }) => ({ start_time: timeOf(start), end_time: timeOf(end) }));
    // An appointment without an end takes up no span, although it counted towards the maximum
    // above.
    const taken = day.appointments.filter((each) => each.end_time !== null);
    return [...closed, ...taken].map(({ start_time, end_time }) => ({ date, start_time, end_time }));
  });
}

/** True when it needs to be sent no more. */
async function keep(companyId: number, sent: Record<string, unknown>): Promise<boolean> {
  const key = readText(sent.id);
  // Without an id there is nothing to recognize the booking by, or to acknowledge. The error ends
  // in noteFailure, and the other bookings continue.
  if (!key) throw new Error('a booking has no id');
  const author = await authorOutside(companyId, 'Online booking', '');
  // The arrival key and the appointment are committed together. If writing fails for a reason
  // other than a refusal, the key is rolled back as well, and the booking can be tried again when
  // it is next sent.
  await transaction(async (client) => {
    const { rowCount } = await client.query(
      'INSERT INTO dovari_hosted_bookings (company_id, arrival_key) VALUES ($1, $2) ON CONFLICT DO NOTHING',
      [companyId, key.slice(0, 200)],
    );
    // The key was there already: this booking was dealt with on an earlier arrival, whether it was
    // written or refused.
    if (rowCount === 0) return;
    try {
      // The savepoint undoes only what `write` has done. The key outlives a refusal, so a booking
      // that makes no sense is logged once and not tried again.
      await client.savepoint(() => write(client, author, sent));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.warn(`The online booking ${key} of company ${companyId} makes no sense: ${error.message}`);
    }
  });
  return true;
}

async function write(
  client: Transaction,
  author: Awaited<ReturnType<typeof authorOutside>>,
  sent: Record<string, unknown>,
): Promise<void> {
  const { companyId } = author;
  const booking = readOnlineBooking(sent, true);
  const service = await findService(client, companyId, sent.service_id, true);
  const settings = await findSettings(client, companyId);
  // Stands in when the service can't be found, so that columnsOf has a price and a duration to
  // work with: the customer has booked already. Its id of 0 belongs to no product, which is why
  // product_id is set to null below.
  const gone = { id: 0, name: '', description: null, unit_price: '0', default_duration_minutes: 60 };
  const columns = await columnsOf(client, author, booking, service ?? gone, settings?.default_location ?? null);
  if (!service) columns.product_id = null;
  try {
    // A savepoint of its own, so that a refused attempt leaves nothing behind and the transaction
    // can still take the second one.
    await client.savepoint(() => writeAppointment(client, author, null, columns));
  } catch (error) {
    // Only a conflict, status 409, gets a second attempt. Other refusals go up to `keep`, which
    // logs them and counts the booking as done.
    if (!(error instanceof Refusal && error.status === 409)) throw error;
    // The customer has been told that they may come: somebody has to call them.
    const note = 'This time was taken when the online booking arrived. Please agree on another one with the customer.';
    const notes = [note, columns.notes].filter(Boolean).join('\n');
    // Written without an end, it claims no span in readBusyTimes. The note comes first, and the
    // notes that came with the booking follow on their own line.
    await writeAppointment(client, author, null, { ...columns, end_time: null, notes });
  }
}

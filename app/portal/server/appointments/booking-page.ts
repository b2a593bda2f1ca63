// The page on which customers book a free time by themselves. Its address names the company, and nothing that they send does.
import { limitRequests } from '../../../admin/server/attempts.ts';
import { portalBranding } from '../../../documents/server/paper/branding-store.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays, formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, hasLength, validateEmail, validatePhone } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Call, readId } from '../../../frame/server/routes.ts';
import { authorOutside } from '../../../receivables/server/company-author.ts';
import {
  type BookableService,
  type BookingPage,
  bookableDays,
  formatTime,
  minutesOf,
  timeOf,
} from '../../common/appointments.ts';
import { limitsOf } from '../limits.ts';
import { addCustomer } from '../new-customers.ts';
import { readTypedLine } from '../typed-lines.ts';
import {
  type AppointmentColumns,
  findAppointment,
  holdDays,
  readAppointment,
  writeAppointment,
} from './appointments.ts';
import { earliestDay, findFreeTimes } from './free-times.ts';
import { readHours } from './hours.ts';
import type { SettingsRow } from './settings.ts';

/**
 * Answers the public booking page: what it shows, which times are free, and the booking itself.
 * Each of these requests first turns the token into the settings of an active company, and the
 * company's id comes from that row alone. A booking is read and checked, counted against the
 * limits, and then saved in one transaction that holds the day, looks for the time among the free
 * ones and finds or adds the customer. The steps for reading a booking, finding its service and
 * building its columns are exported, with a looser mode for people who have been told already that
 * they may come.
 */
type OpenPage = SettingsRow & { company_name: string };

/**
 * An unknown token, booking that is switched off and an inactive company all get the same answer,
 * so a stranger can't tell them apart. The row holds all the settings and is for the server:
 * callers pick from it what they send.
 */
async function findPage(token: string | undefined): Promise<OpenPage> {
  const { rows } = await database.query<OpenPage>(
    `SELECT settings.*, company.name AS company_name
     FROM dovari_settings settings JOIN companies company ON company.id = company_id AND company.is_active
     WHERE public_booking_token = $1 AND allow_public_booking`,
    [token ?? ''],
  );
  if (!rows[0]) throw notFound('Booking page not found or not enabled');
  return rows[0];
}

export async function readBookingPage({ params }: Call): Promise<BookingPage> {
  const page = await findPage(params.token);
  const { company_id: companyId, company_name } = page;
  const [branding, services, hours] = await Promise.all([
    portalBranding(companyId),
    listServices(database, companyId, true),
    readHours(companyId),
  ]);
  // Fields are named one by one to keep the other settings back. Where || stands, an empty text or
  // a zero also takes the default, so a slot of 0 minutes becomes 60; ?? replaces only a missing
  // value. The time zone is the one the server runs in, not a setting of the company.
  return {
    company_name,
    branding,
    page_title: page.booking_page_title || `Book with ${company_name}`,
    page_description: page.booking_page_description ?? '',
    page_color: page.booking_page_color || branding?.brand_color || '#1976D2',
    default_location: page.default_location ?? '',
    slot_duration: page.slot_duration_minutes || 60,
    time_zone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    services,
    business_hours: hours.map(({ day_of_week, is_open, open_time, close_time }) => ({
      day_of_week,
      is_open,
      open_time,
      close_time,
    })),
  };
}

/**
 * With isOnlyServices false, active products of other types are listed as well.
 */
export async function listServices(
  client: Runner,
  companyId: number,
  isOnlyServices: boolean,
): Promise<BookableService[]> {
  const { rows } = await client.query<BookableService>(
    `SELECT id, name, description, unit_price, default_duration_minutes FROM products
     WHERE company_id = $1 AND is_active AND (product_type = 'service' OR NOT $2) ORDER BY name`,
    [companyId, isOnlyServices],
  );
  return rows;
}

/** Whoever has booked already comes for what they have chosen, also when it is offered no more. */
export async function findService(
  client: Runner,
  companyId: number,
  id: unknown,
  isBooked = false,
): Promise<BookableService | null> {
  // AND binds before OR: the company and the id must match in either case. Then it takes an active
  // service or, with isBooked, anything with a price of zero or more that is no percentage, even
  // if it is inactive.
  const { rows } = await client.query<BookableService>(
    `SELECT id, name, description, unit_price, default_duration_minutes FROM products
     WHERE id = $2 AND company_id = $1 AND (is_active AND product_type = 'service' OR $3 AND unit_price >= 0 AND NOT is_percentage)`,
    [companyId, readId(id), isBooked],
  );
  return rows[0] ?? null;
}

export async function readFreeTimes({ params, query }: Call): Promise<{ slots: Record<string, string[]> }> {
  const page = await findPage(params.token);
  const service = await findService(database, page.company_id, query.service_id);
  if (!service) throw notFound('This service is not offered any more');
  const lastDay = addDays(todayLocal(), bookableDays);
  const from = readDate(query.from) ?? todayLocal();
  // Without this, a first day beyond the reach would give a span that ends before it begins.
  if (from > lastDay) return { slots: {} };
  // Without a last day the span runs 30 days on, so from 1 June to 1 July, but it is cut where
  // booking ahead ends.
  const span = { from, to: earliestDay(readDate(query.to) ?? addDays(from, 30), lastDay) };
  return { slots: await findFreeTimes(database, page.company_id, page, service.default_duration_minutes, span) };
}

export interface OnlineBooking {
  date: string;
  /**
   * Minutes since midnight: 09:30 is 570.
   */
  start: number;
  name: string;
  /**
   * Null only for somebody who is booked already; others are refused without a valid address.
   */
  email: string | null;
  phone: string | null;
  notes: string | null;
}

/**
 * What a stranger says of themselves and of the time. Somebody who was told already that they may come is not turned away for
 * an address or a number that is none: it stands in the notes.
 */
export function readOnlineBooking(body: unknown, isBooked = false): OnlineBooking {
  const fields = fieldsOf(body);
  // The texts as typed are kept beside the checked ones, because comparing the two shows below
  // whether something was rejected.
  const [name, typedEmail, typedPhone] = [readTypedLine(fields.name), readText(fields.email), readText(fields.phone)];
  const email = validateEmail(typedEmail) ? typedEmail : null;
  const phone = validatePhone(typedPhone) ? typedPhone : null;
  const date = readDate(fields.date);
  const start = minutesOf(readText(fields.start_time));
  // Compared with null, since midnight is 0 and a valid start. Day, time and name are required
  // even from those who are booked already.
  if (!date || start === null) throw badRequest('Please choose a day and a time');
  if (!name || !hasLength(name, 1, 100)) throw badRequest('Please enter your name');
  if (!email && !isBooked) throw badRequest('Please enter your e-mail address');
  // A phone number is optional: with none typed both sides are null and equal. Only one that was
  // typed and failed the check is refused.
  if (phone !== typedPhone && !isBooked) throw badRequest('Please check your phone number');
  const notes = [
    readText(fields.notes),
    email !== typedEmail && `Email as it was typed: ${typedEmail}`,
    phone !== typedPhone && `Phone as it was typed: ${typedPhone}`,
  ];
  // Comparisons that found no difference left false in the list, and the filter drops them. If
  // nothing remains, the notes are null and not an empty text.
  return { date, start, name, email, phone, notes: notes.filter(Boolean).join('\n').slice(0, 2000) || null };
}

export async function bookOnline(call: Call) {
  const page = await findPage(call.params.token);
  const { company_id: companyId } = page;
  const booking = readOnlineBooking(call.body);
  const { date, start, email } = booking;
  const ofOne = { key: `bookings of ${companyId} by ${email!.toLowerCase()}`, most: 5 };
  // Counted only after the form was read, so a mistyped one does not use up an attempt.
  await limitRequests(limitsOf(call.ip, 'bookings', 5, ofOne));
  const author = await authorOutside(companyId, 'Online booking', call.ip);
  const { request_key: key, ...asked } = fieldsOf(call.body);
  // Nobody can make a stranger's request key meet one of the company's own forms.
  const request = { ...asked, request_key: hasLength(key, 8, 80) ? `online booking ${key}` : undefined };
  const saved = await saveOnce(companyId, request, async (client) => {
    const service = await findService(client, companyId, fieldsOf(call.body).service_id);
    if (!service) throw notFound('This service is not offered any more');
    // The day is held before its free times are read. The other way round, two requests could both
    // see 09:00 free and both write it.
    await holdDays(client, companyId, [date]);
    // The page may have been open since yesterday, and a request can name whatever day it likes. A
    // day out of reach has no free times and ends in the same refusal as a taken one.
    const isInReach = date >= todayLocal() && date <= addDays(todayLocal(), bookableDays);
    const span = { from: date, to: date };
    const duration = service.default_duration_minutes;
    const free = isInReach ? await findFreeTimes(client, companyId, page, duration, span) : {};
    // The start must be one of those offered, not merely lie in a gap: if 09:00 and 09:30 are
    // free, 09:10 is still refused.
    if (!free[date]?.includes(timeOf(start))) throw new Refusal(409, 'Time slot conflict');
    const columns = await columnsOf(client, author, booking, service, page.default_location);
    const { id, appointment_date, start_time, end_time } = await writeAppointment(client, author, null, columns);
    return { id, appointment_date, start_time, end_time, service_name: service.name };
  }).catch(async (error: unknown) => {
    throw await nameEarlier(companyId, error);
  });
  // The appointment's id is taken out before the answer goes to a stranger.
  const { id: _, ...appointment } = saved;
  return { appointment };
}

/** The answer to the first attempt got lost, and the form was changed since: nobody is to book twice by that. */
async function nameEarlier(companyId: number, error: unknown): Promise<unknown> {
  // Only a refusal that names a saved record is reworded; other errors come back unchanged for the
  // caller to throw.
  const id = error instanceof Refusal ? readId(fieldsOf(error.flags.savedRecord).id) : null;
  if (id === null) return error;
  const { appointment_date, start_time } = await findAppointment(companyId, id);
  const when = `${formatDateOnPaper(appointment_date)} at ${formatTime(start_time)}`;
  // The empty record replaces the one with the id, so the stranger learns the time of the booking
  // but not its number.
  return new Refusal(409, `You have booked ${when} already. To change it, please call us.`, { savedRecord: {} });
}

/** The appointment of somebody who books by themselves, at the price of the service. */
export async function columnsOf(
  client: Transaction,
  author: Author,
  { date, start, notes, ...person }: OnlineBooking,
  service: BookableService,
  location: string | null,
): Promise<AppointmentColumns> {
  // Goes through the same reading as an appointment sent by the staff. Price and duration come
  // from the service's row, so nothing in the request can change them.
  return readAppointment({
    customer_id: await findOrAddCustomer(client, author, person),
    product_id: service.id,
    appointment_date: date,
    start_time: timeOf(start),
    duration_minutes: service.default_duration_minutes,
    price: service.unit_price,
    location,
    notes,
  });
}

/** Families share an address, and strangers a name: both together say who it is. */
async function findOrAddCustomer(
  client: Transaction,
  author: Author,
  { name, email, phone }: Pick<OnlineBooking, 'name' | 'email' | 'phone'>,
): Promise<number> {
  // Capitals don't matter, nor do spaces around the stored name and address. Among several matches
  // an active customer comes before an inactive one, then the lowest id. Without an address the
  // comparison is null and matches nobody, so a new customer is added.
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM customers
     WHERE company_id = $1 AND lower(btrim(customer_name)) = lower($2) AND lower(btrim(email)) = lower($3)
     ORDER BY is_active DESC, id LIMIT 1`,
    [author.companyId, name, email],
  );
  // Somebody who is found keeps the stored details; the phone number just typed is saved only with
  // a new customer.
  return rows[0]?.id ?? (await addCustomer(client, author, name, { email, phone })).id;
}

// When somebody may still come: for the page on which customers book, and once more when one of them does.
import { addDays } from '../../../frame/common/dates.ts';
import { localDateStr, todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { type BookableDay, type BookingRules, freeTimesOf } from '../../common/appointments.ts';
import { listBlockedTimes, listHours } from './hours.ts';

/** What decides about each day from the first to the last. */
export async function readDays(
  client: Runner,
  companyId: number,
  from: string,
  to: string,
): Promise<Map<string, BookableDay>> {
  // Three sources decide about a day: the weekly hours, the blocked times and the appointments. A
  // weekday without a stored row leaves `hours` undefined for its days.
  const hours = await listHours(client, companyId);
  const blocked = await listBlockedTimes(client, companyId, from, to);
  // Cancelled and missed appointments are left out, so they neither take up time nor count towards
  // the daily maximum of those who use this map.
  const { rows } = await client.query<{ day: string; start_time: string; end_time: string | null }>(
    `SELECT appointment_date AS day, start_time, end_time FROM appointments
     WHERE company_id = $1 AND appointment_date BETWEEN $2 AND $3 AND status NOT IN ('cancelled', 'no_show')`,
    [companyId, from, to],
  );
  const appointments = Map.groupBy(rows, (row) => row.day);
  const blocks = Map.groupBy(blocked, (block) => block.blocked_date);
  // One instant serves the whole loop. Only today gets `earliest`, the minute after the current
  // one: at 14:20 that is 14 * 60 + 20 + 1 = 861.
  const now = new Date();
  const days = new Map<string, BookableDay>();
  // Both ends are included, and a `from` after `to` gives an empty map. The weekday is read in UTC
  // from midnight UTC, so the server's time zone can't shift it.
  for (let day = from; day <= to; day = addDays(day, 1))
    days.set(day, {
      hours: hours.find(({ day_of_week }) => day_of_week === new Date(`${day}T00:00:00Z`).getUTCDay()),
      blocked: blocks.get(day) ?? [],
      appointments: appointments.get(day) ?? [],
      ...(day === localDateStr(now) && { earliest: now.getHours() * 60 + now.getMinutes() + 1 }),
    });
  return days;
}

const mostDays = 31;

/** Days compare as texts. */
export const earliestDay = (...days: string[]): string => days.sort()[0]!;

export async function findFreeTimes(
  client: Runner,
  companyId: number,
  rules: BookingRules,
  duration: number,
  { from, to }: { from: string; to: string },
): Promise<Record<string, string[]>> {
  // Days gone by are skipped. The first day counts among the 31, hence the minus one below; a `to`
  // before today yields an empty answer.
  const first = from < todayLocal() ? todayLocal() : from;
  const days = await readDays(client, companyId, first, earliestDay(to, addDays(first, mostDays - 1)));
  return Object.fromEntries([...days].map(([date, day]) => [date, freeTimesOf(day, rules, duration)]));
}

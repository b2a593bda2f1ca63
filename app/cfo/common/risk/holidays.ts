// The federal holidays of the United States on the days on which they fall, as people know them.
import { addDays } from '../../../frame/common/dates.ts';

/**
 * Shared by all callers: each year's map is made once and kept as long as the module is loaded, so
 * it is typed as read-only.
 */
const known = new Map<number, ReadonlyMap<string, string>>();

/** By date. */
export function holidaysFor(year: number): ReadonlyMap<string, string> {
  const holidays = known.get(year) ?? makeHolidays(year);
  known.set(year, holidays);
  return holidays;
}

function makeHolidays(year: number): ReadonlyMap<string, string> {
  const day = (month: number, date: number) =>
    `${year}-${String(month).padStart(2, '0')}-${String(date).padStart(2, '0')}`;
  // The keys have the same YYYY-MM-DD form that callers look up. A fixed date stays where it is on
  // a Saturday or Sunday; no substitute weekday is added.
  return new Map([
    [day(1, 1), "New Year's Day"],
    [weekdayOf(year, 1, 1, 3), 'Martin Luther King Jr. Day'],
    [weekdayOf(year, 2, 1, 3), "Presidents' Day"],
    [weekdayOf(year, 5, 1, 'last'), 'Memorial Day'],
    [day(6, 19), 'Juneteenth'],
    [day(7, 4), 'Independence Day'],
    [weekdayOf(year, 9, 1, 1), 'Labor Day'],
    [weekdayOf(year, 10, 1, 2), 'Columbus Day'],
    [day(11, 11), 'Veterans Day'],
    [weekdayOf(year, 11, 4, 4), 'Thanksgiving'],
    [day(12, 25), 'Christmas Day'],
  ]);
}

/** 0 is Sunday. */
export const weekday = (date: string): number => new Date(`${date}T00:00:00Z`).getUTCDay();

/** The third Monday of January is `weekdayOf(year, 1, 1, 3)`. */
export function weekdayOf(year: number, month: number, wantedDay: number, which: number | 'last'): string {
  const first = `${year}-${String(month).padStart(2, '0')}-01`;
  // Adding 7 before the remainder keeps the step within 0 to 6. January 2027 begins on a Friday
  // (5), so for a Monday (5 → 1) it is 3 days to the 4th, and the third Monday is the 18th.
  const begin = addDays(first, (wantedDay - weekday(first) + 7) % 7);
  if (which !== 'last') return addDays(begin, 7 * (which - 1));
  // A month has four or five of each weekday. In May 2027 the fifth Monday is the 31st and is
  // taken; in May 2026 it would be June 1, so the fourth, the 25th, is.
  const fifth = addDays(begin, 28);
  return fifth.slice(0, 7) === first.slice(0, 7) ? fifth : addDays(begin, 21);
}

// Which months there are to close, and on which days their tasks fall due.
import { addDays, isCalendarDate } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { lastOfMonth, type MonthBounds } from '../../common/month-end.ts';

export function periodBounds(key: unknown): MonthBounds {
  const text = String(key);
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(text)) throw badRequest('period must be YYYY-MM');
  const year = Number(text.slice(0, 4));
  if (year < 1900 || year > 2999) throw badRequest('period is out of range');
  return boundsOf(`${text}-01`);
}

export const boundsOf = (date: string): MonthBounds => ({
  key: date.slice(0, 7),
  start: `${date.slice(0, 8)}01`,
  end: lastOfMonth(date),
});

/** The one that ended last. */
export const defaultMonth = (today = todayLocal()): MonthBounds => boundsOf(addDays(`${today.slice(0, 8)}01`, -1));

/** The months that the days touch, the earliest first. */
export function monthsBetween(from: string, to: string, most = 36): MonthBounds[] {
  const months: MonthBounds[] = [];
  for (let month = boundsOf(from); month.start <= to && months.length < most; month = boundsOf(addDays(month.end, 1)))
    months.push(month);
  return months;
}

/** Monday to Friday. No days later is the day itself, or the Monday after a weekend. */
export function addBusinessDays(date: string, count: number): string {
  const isWeekend = (day: string) => Temporal.PlainDate.from(day).dayOfWeek > 5;
  let day = date;
  for (let left = count; left > 0 || isWeekend(day); ) {
    day = addDays(day, 1);
    if (!isWeekend(day)) left -= 1;
  }
  return day;
}

/** Whole days from the end of the month until it was locked. */
export function daysToClose(end: string, closedOn: string): number {
  if (!isCalendarDate(closedOn)) return 0;
  return Math.max(0, Temporal.PlainDate.from(end).until(closedOn).days);
}

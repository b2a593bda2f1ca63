// Accounting dates are calendar dates: text of the form 'YYYY-MM-DD' from the database to the screen.
import { Temporal } from './temporal.ts';

/** True for a day that exists, written as 'YYYY-MM-DD'. */
export function isCalendarDate(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value) && dayExists(value);
}

/** The date that many days later, or earlier when `days` is negative. */
export function addDays(date: string, days: number): string {
  return Temporal.PlainDate.from(date).add({ days }).toString();
}

/** The same day that many months later; a day that the month doesn't have becomes its last one. */
export function addMonths(date: string, months: number): string {
  return Temporal.PlainDate.from(date).add({ months }).toString();
}

/** The date of that day in that month, lowered to the month's last day when the month is shorter. */
export function dayInMonth(year: number, month: number, day: number): string {
  return Temporal.PlainDate.from({ year, month, day }, { overflow: 'constrain' }).toString();
}

const dateOnPaper = new Intl.DateTimeFormat('en-US', {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  timeZone: 'UTC',
});

/** 'Jul 4, 2027', as papers and e-mails write a date; the empty text for none. A time after the date is ignored. */
export function formatDateOnPaper(value: string | null | undefined): string {
  const date = value?.slice(0, 10);
  return isCalendarDate(date) ? dateOnPaper.format(Date.parse(date)) : '';
}

function dayExists(date: string): boolean {
  const [year, month, day] = date.split('-').map(Number) as [number, number, number];
  const moment = new Date(0);
  moment.setUTCFullYear(year, month - 1, day);
  return moment.getUTCMonth() === month - 1 && moment.getUTCDate() === day;
}

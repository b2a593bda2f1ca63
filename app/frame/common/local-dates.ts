// Today and other days in the time zone of the computer that asks. Accounting dates are 'YYYY-MM-DD' texts: every date-like value
// becomes one without moving by a day.

export function todayLocal(): string {
  return localDateStr(new Date());
}

export function localDateStr(moment: Date): string {
  return dateText(moment.getFullYear(), moment.getMonth(), moment.getDate());
}

export function utcDateStr(moment: Date): string {
  return dateText(moment.getUTCFullYear(), moment.getUTCMonth(), moment.getUTCDate());
}

/** The calendar date of a text, a moment or milliseconds; the empty text for anything else. */
export function toLocalDateStr(value: unknown): string {
  if (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value)) return value;
  const moment = momentOf(value);
  if (!moment) return '';
  // A date-only value that was read as UTC midnight keeps its own day west of Greenwich.
  return moment.getTime() % 86_400_000 === 0 ? utcDateStr(moment) : localDateStr(moment);
}

/** Local midnight of the date that the text begins with; null for nothing. */
export function parseLocalDate(value: string | Date | null | undefined): Date | null {
  if (!value) return null;
  if (value instanceof Date) return value;
  const date = /^(\d{4})-(\d{2})-(\d{2})/.exec(value);
  if (date) return new Date(Number(date[1]), Number(date[2]) - 1, Number(date[3]));
  const moment = new Date(value);
  return Number.isNaN(moment.getTime()) ? null : moment;
}

function momentOf(value: unknown): Date | null {
  if (value === '' || !(typeof value === 'string' || typeof value === 'number' || value instanceof Date)) return null;
  const moment = new Date(value);
  return Number.isNaN(moment.getTime()) ? null : moment;
}

function dateText(year: number, monthIndex: number, day: number): string {
  return `${String(year).padStart(4, '0')}-${String(monthIndex + 1).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}

// Dates in files from elsewhere: the same day is written 5/4 in one country and 4/5 in the next, and the whole file tells.
import { isCalendarDate } from './dates.ts';

export const dateFormats = ['YYYY-MM-DD', 'MM/DD/YYYY', 'DD/MM/YYYY'] as const;

/** The format that most of these dates have. Most files have a day after the 12th, which tells days from months. */
export function findDateFormat(dates: readonly string[]): string {
  const fits = (date: string, format: string) => {
    if (parseCSVDate(date, format) === null) return false;
    // A year that stands first is written in full; of 5/1/26 it is the last part.
    if (format === 'YYYY-MM-DD') return /^\s*\d{4}/.test(date);
    // With dots the day comes first wherever dates are written so.
    return !(date.includes('.') && format === 'MM/DD/YYYY');
  };
  const count = (format: string) => dates.filter((date) => fits(date, format)).length;
  return [...dateFormats].sort((one, other) => count(other) - count(one))[0]!;
}

/** 'YYYY-MM-DD' for a date whose parts stand in the order of the format, whatever stands between them. */
export function parseCSVDate(text: string, format: string): string | null {
  const parts = text.trim().split(/[^\d]+/);
  const names = format.split(/[^A-Z]+/);
  if (parts.length !== names.length) return null;
  const [year = '', month = '', day = ''] = ['YYYY', 'MM', 'DD'].map((name) => parts[names.indexOf(name)]);
  const century = year.length > 2 ? '' : Number(year) < 70 ? '20' : '19';
  const date = `${century}${year.padStart(2, '0')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isCalendarDate(date) ? date : null;
}

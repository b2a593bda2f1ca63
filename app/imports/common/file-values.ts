// What cells and headings of CSV files and spreadsheets from other products mean.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { toLocalDateStr, utcDateStr } from '../../frame/common/local-dates.ts';
import { type DecimalSign, parseWrittenAmount } from '../../frame/common/written-amounts.ts';
import { findDateFormat, parseCSVDate } from '../../frame/common/written-dates.ts';

const formatByExtension: Readonly<Record<string, string>> = {
  '.csv': 'csv',
  '.txt': 'csv',
  '.xlsx': 'excel',
  '.xls': 'excel',
  '.qif': 'qif',
  '.qfx': 'qfx',
  '.qbo': 'qbo',
  '.iif': 'iif',
};

/** Of an extension in lower case with its dot. */
export function detectFileFormat(extension: string): string {
  return Object.hasOwn(formatByExtension, extension) ? formatByExtension[extension]! : 'csv';
}

const firstSerialDay = Date.UTC(1900, 0, 1);

/** Titles and a period stand above the headings of reports. */
export const mostRowsAbove = 25;

/** A cell of a date column as text. Anywhere else an amount such as 30000 would become a date. */
export function processExcelValue(value: unknown): string | number {
  if (value === null || value === undefined || value === '') return '';
  if (typeof value === 'number') {
    if (value <= 25_000 || value >= 100_000) return value;
    const day = new Date(firstSerialDay + (Math.floor(value) - 2) * 86_400_000);
    return day.getUTCFullYear() > 1900 && day.getUTCFullYear() < 2100 ? utcDateStr(day) : value;
  }
  if (value instanceof Date) return toLocalDateStr(value);
  const text = String(value).trim();
  const compact = text.replace(/\s/g, '');
  return /^[$€£¥]?[+-]?\d[\d,]*(?:\.\d*)?[$€£¥]?$/.test(compact) ? compact.replace(/[$€£¥]/g, '') : text;
}

/** Whether a column of credits writes them with a minus, so that the sum of both columns is 0. */
export function areWrittenBelow(credits: readonly string[]): boolean {
  const amounts = credits.filter((credit) => /[1-9]/.test(credit));
  return amounts.length > 0 && amounts.every((credit) => /^\P{L}?\s*[-−(]/u.test(credit.trim()));
}

/** Answers the heading for a field. Each heading serves the first field that wants it. */
export function columnFinder(headers: readonly string[]): (candidates: readonly string[]) => string | null {
  const taken = new Set<string>();
  return function findColumn(candidates) {
    const names = candidates.map((candidate) => candidate.toLowerCase());
    const free = headers.filter((header) => !taken.has(header));
    const textOf = (header: string) => header.toLowerCase().trim();
    // Short names such as "num" stand within too many other words.
    const long = names.filter((name) => name.length > 3);
    const found =
      free.find((header) => names.includes(textOf(header))) ??
      free.find((header) => long.some((name) => textOf(header).includes(name)));
    if (found === undefined) return null;
    taken.add(found);
    return found;
  };
}

/** For lists, with the month first where both readings fit. What posts finds the order of the whole file. */
export function parseFlexibleDate(text: string | null | undefined): string | null {
  const written = (text ?? '').trim();
  if (written === '') return null;
  const yearFirst = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(written);
  if (yearFirst) {
    const date = dateOf(yearFirst[1]!, yearFirst[2]!, yearFirst[3]!);
    if (date) return date;
  }
  const yearLast = /^(\d{1,2})([/.-])(\d{1,2})\2(\d{4})$/.exec(written);
  if (yearLast) {
    const [, first, , second, year] = yearLast as unknown as [string, string, string, string, string];
    const date = dateOf(year, first, second) ?? dateOf(year, second, first);
    if (date) return date;
  }
  // The platform's reader turns February 30 into March 1, and any number into a year.
  if (yearFirst || yearLast || !/[a-z]{3}|T\d/i.test(written)) return null;
  return toLocalDateStr(written) || null;
}

function dateOf(year: string, month: string, day: string): string | null {
  const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  return isCalendarDate(date) ? date : null;
}

/** For lists: 0 when nothing can be read. What posts reads amounts strictly. */
export function parseAmount(value: string | number | null | undefined): number {
  const text = String(value ?? '').replace(/[$€£¥,\s]/g, '');
  return Number.parseFloat(text.replace(/[()]/g, '-')) || 0;
}

/** Null for what is no amount; an empty cell counts as nothing. */
export function centsOf(text: string, sign: DecimalSign): number | null {
  return text === '' ? 0 : parseWrittenAmount(text, sign);
}

/** The order of day and month holds for the whole file. */
export function dayReader(dates: readonly string[]): (text: string) => string | null {
  const yearFirst = /^\d{4}\D/;
  const format = findDateFormat(dates.filter((date) => date !== '' && !yearFirst.test(date)).slice(0, 20_000));
  const known = new Map<string, string | null>();
  const read = (text: string): string | null => {
    if (/^\d{5}(\.\d+)?$/.test(text)) {
      const day = processExcelValue(Number(text));
      return isCalendarDate(day) ? day : null;
    }
    const day = text.replace(/[T ,]+\d{1,2}:\d{2}.*$/, '');
    if (/[a-z]{3}/i.test(day)) {
      const moment = new Date(`${day} UTC`);
      return Number.isNaN(moment.getTime()) ? null : moment.toISOString().slice(0, 10);
    }
    return parseCSVDate(day, yearFirst.test(day) ? 'YYYY-MM-DD' : format);
  };
  return (text) => {
    if (text === '') return null;
    let day = known.get(text);
    if (day === undefined) {
      day = read(text);
      known.set(text, day);
    }
    return day;
  };
}

/** Trimmed, and without the quotes that some exports write around a name. */
export function unquoted(value: string | undefined): string {
  const text = value?.trim() ?? '';
  return text.length > 1 && text.startsWith('"') && text.endsWith('"') ? text.slice(1, -1).trim() : text;
}

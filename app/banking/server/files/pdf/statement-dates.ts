// The dates of a statement. Most banks print the day without its year, which then follows from the statement's period.
import { addDays, isCalendarDate } from '../../../../frame/common/dates.ts';

const month =
  '(?:Jan(?:uary)?|Feb(?:ruary)?|Mar(?:ch)?|Apr(?:il)?|May|June?|July?|Aug(?:ust)?|Sept?(?:ember)?|Oct(?:ober)?|Nov(?:ember)?|Dec(?:ember)?)';
const year = '(?:20\\d{2}|\\d{2})';

/** Every way in which statements write a day, as far as it is written. */
export const anyDate = [
  '\\d{4}-\\d{2}-\\d{2}(?!\\d)',
  `\\d{1,2}\\/\\d{1,2}(?:\\/${year})?(?![\\d/])`,
  `\\d{1,2}-\\d{1,2}(?:-${year})?(?![\\d-])`,
  `${month}\\.? ?\\d{1,2}(?:, ?20\\d{2})?(?![\\d.,]*\\d)`,
  `\\d{1,2}[ -]?${month}\\b\\.?(?:[ -]20\\d{2}(?!\\d))?`,
].join('|');

const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];

export interface StatementPeriod {
  /** The statement's own date, its last day. */
  closing: string | null;
  /** For days without one, where no closing date is known. */
  year: number;
  /** Days before months, as in 31/01. */
  isDayFirst: boolean;
}

/** 'YYYY-MM-DD' for a date that stands alone, or null. One without a year gets the latest that the statement can mean. */
export function parsePdfDate(text: string, period: StatementPeriod): string | null {
  const parts = partsOf(text.trim(), period.isDayFirst);
  if (!parts) return null;
  if (parts.year !== null) return dateOf(parts.year, parts);
  if (!period.closing) return dateOf(period.year, parts);
  // What is posted within days of the closing may still stand on the statement.
  const latest = addDays(period.closing, 10);
  const closingYear = Number(latest.slice(0, 4));
  const inYear = dateOf(closingYear, parts);
  return inYear && inYear <= latest ? inYear : (dateOf(closingYear - 1, parts) ?? inYear);
}

interface DateParts {
  year: number | null;
  month: number;
  day: number;
}

function partsOf(text: string, isDayFirst: boolean): DateParts | null {
  const iso = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text);
  if (iso) return { year: Number(iso[1]), month: Number(iso[2]), day: Number(iso[3]) };
  const numeric = /^(\d{1,2})[/-](\d{1,2})(?:[/-](\d{2,4}))?$/.exec(text);
  if (numeric) {
    const [first, second] = [Number(numeric[1]), Number(numeric[2])];
    const [month, day] = isDayFirst ? [second, first] : [first, second];
    return { year: fullYear(numeric[3]), month, day };
  }
  const named = /^(?:(\d{1,2})[ -]?)?([A-Za-z]{3})[a-z]*\.?(?: ?(\d{1,2}))?(?:(?:, ?|[ -])(\d{4})|\/(\d{2}))?$/i.exec(
    text,
  );
  const [, before, name = '', after, longYear, namedYear = longYear] = named ?? [];
  const monthNumber = months.indexOf(name.toLowerCase()) + 1;
  const day = Number(before ?? after);
  return monthNumber && day ? { year: fullYear(namedYear), month: monthNumber, day } : null;
}

function fullYear(text: string | undefined): number | null {
  if (!text) return null;
  const year = Number(text);
  return year < 100 ? 2000 + year : year;
}

function dateOf(year: number, { month, day }: DateParts): string | null {
  const date = [String(year).padStart(4, '0'), ...[month, day].map((part) => String(part).padStart(2, '0'))].join('-');
  return isCalendarDate(date) ? date : null;
}

/** In front of a line's text, what looks like a year may be the number of a check. */
const periodDate = `${month}\\.? ?\\d{1,2}(?:,? 20|\\/)\\d{2}(?!\\d)|${anyDate}`;
const range = new RegExp(`(${periodDate})\\s*(?:through|thru|to|until|-|–|—)\\s*(${periodDate})`, 'gi');
const closingDate = new RegExp(
  `(?:statement|closing|ending|period|through|as of)(?: (?:date|ending|ends|end|balance|closing|on))*\\s*:?\\s*(${periodDate})`,
  'gi',
);
const ofOneMonth = new RegExp(`\\b(${month}) \\d{1,2} ?[-–—] ?(\\d{1,2}), ?(20\\d{2})\\b`, 'gi');
const opening = /\b(?:previous|beginning|opening|starting) balance .*/gi;
/** At the top, with nothing but the page's number beside it. */
const dateAlone = new RegExp(`^(${periodDate})(?:\\W+page .*)?$`, 'i');
const headingLines = 15;

/** What the statement says of its period, from its own words and the days of its lines. */
export function findPeriod(text: string, today: string): StatementPeriod {
  const isDayFirst = writesDayFirst(text);
  const thisYear = Number(today.slice(0, 4));
  const years = [...text.matchAll(/(?<![\d.,/-])(20\d{2})(?![\d,/-]|\.\d)/g)].map((match) => Number(match[1]));
  const year = years.find((each) => each >= 2020 && each <= thisYear + 1) ?? thisYear;
  const written = [
    // 'January 1-31, 2027'
    ...Array.from(text.matchAll(ofOneMonth), ([, name, day, ofYear]) => `${name} ${day}, ${ofYear}`),
    ...Array.from(text.matchAll(range), (match) => match[2]!),
    ...Array.from(text.replace(opening, '').matchAll(closingDate), (match) => match[1]!),
    ...text.split('\n', headingLines).flatMap((line) => dateAlone.exec(line)?.[1] ?? []),
  ];
  const closing = written.find((date) => partsOf(date, isDayFirst)?.year);
  const period = { closing: null, year, isDayFirst };
  return { ...period, closing: closing ? parsePdfDate(closing, period) : null };
}

/** Some day lies after the 12th, which tells days from months. */
function writesDayFirst(text: string): boolean {
  const dates = Array.from(text.matchAll(/(?<![\d/-])(\d{1,2})\/(\d{1,2})(?=\s|\/(?:20)?\d{2}\b)/g), (match) => [
    Number(match[1]),
    Number(match[2]),
  ]);
  const count = (place: 0 | 1) =>
    dates.filter((date) => date[place]! > 12 && date[place]! <= 31 && date[1 - place]! <= 12).length;
  return count(0) > count(1);
}

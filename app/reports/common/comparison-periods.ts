// The periods that statements are compared over: their dates, and what each column is called.
import { addDays, formatDateOnPaper } from '../../frame/common/dates.ts';
import { fiscalYearContaining } from '../../ledger/common/fiscal-years.ts';

export const compareModes = {
  'previous-period': 'Previous period',
  'previous-year': 'Same period last year',
  months: 'Last months',
  quarters: 'Last quarters',
  years: 'Last years',
} as const;

export type CompareMode = keyof typeof compareModes;

/** These always have two columns; the others take a number of periods. */
export const isTwoColumnMode = (mode: string): boolean => mode === 'previous-period' || mode === 'previous-year';

export const mostComparedPeriods = 36;

export interface ComparedPeriod {
  from: string;
  to: string;
}

export const CMP_MONTH_ABBR = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

export function cmpYmdParts(ymd: string): { year: number; month: number; day: number } {
  const [year, month, day] = ymd.split('-').map(Number) as [number, number, number];
  return { year, month, day };
}

export const cmpDaysInMonth = (year: number, month: number): number => new Date(Date.UTC(year, month, 0)).getUTCDate();

export function cmpIsMonthEnd(ymd: string): boolean {
  const { year, month, day } = cmpYmdParts(ymd);
  return day === cmpDaysInMonth(year, month);
}

export function cmpMakeYmd(year: number, month: number, day: number): string {
  return `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
}

export const cmpFormatDate = (ymd: string): string => formatDateOnPaper(ymd);

/** So many months later, or earlier. With `preserveMonthEnd`, the last day of a month stays the last day. */
export function cmpAddMonths(ymd: string, n: number, preserveMonthEnd = false): string {
  const { year, month, day } = cmpYmdParts(ymd);
  const months = year * 12 + (month - 1) + n;
  const [targetYear, targetMonth] = [Math.floor(months / 12), (((months % 12) + 12) % 12) + 1];
  const length = cmpDaysInMonth(targetYear, targetMonth);
  const staysLast = preserveMonthEnd && cmpIsMonthEnd(ymd);
  return cmpMakeYmd(targetYear, targetMonth, staysLast ? length : Math.min(day, length));
}

/** '2026', 'Q2 2026', 'Mar 2026', or both days; a single day is named once. */
export function cmpPeriodLabel(fromYmd: string, toYmd: string): string {
  const [from, to] = [cmpYmdParts(fromYmd), cmpYmdParts(toYmd)];
  if (from.year === to.year && from.day === 1 && cmpIsMonthEnd(toYmd)) {
    if (from.month === 1 && to.month === 12) return String(from.year);
    if (from.month === to.month) return `${CMP_MONTH_ABBR[from.month - 1]} ${from.year}`;
    if (from.month % 3 === 1 && to.month === from.month + 2) return `Q${(from.month + 2) / 3} ${from.year}`;
  }
  if (fromYmd === toYmd) return cmpFormatDate(toYmd);
  return `${cmpFormatDate(fromYmd)} – ${cmpFormatDate(toYmd)}`;
}

/** The columns of a comparison, the newest first. Months, quarters and years up to a day in their midst end there. */
export function comparedPeriods(
  { from, to }: ComparedPeriod,
  mode: CompareMode,
  count: number,
  fiscalYearEnd: string | null,
): ComparedPeriod[] {
  if (mode === 'previous-period') return [{ from, to }, periodBefore({ from, to })];
  if (mode === 'previous-year')
    return [
      { from, to },
      { from: cmpAddMonths(from, -12, true), to: cmpAddMonths(to, -12, true) },
    ];
  const months = { months: 1, quarters: 3, years: 12 }[mode];
  const yearStart = fiscalYearContaining(to, fiscalYearEnd).start;
  // Steps are counted from the start of the fiscal year, so that its quarters and years are the firm's own.
  const first = months === 1 ? `${to.slice(0, 8)}01` : yearStart;
  let start = first;
  for (let next = cmpAddMonths(first, months); next <= to; next = cmpAddMonths(next, months)) start = next;
  const starts = Array.from({ length: count }, (_, index) => cmpAddMonths(start, -months * index));
  return starts.map((each, index) => ({ from: each, to: index === 0 ? to : addDays(starts[index - 1]!, -1) }));
}

/** As many whole months before, or else as many days. */
function periodBefore({ from, to }: ComparedPeriod): ComparedPeriod {
  const end = addDays(from, -1);
  const [first, last] = [cmpYmdParts(from), cmpYmdParts(to)];
  if (first.day === 1 && cmpIsMonthEnd(to)) {
    const months = (last.year - first.year) * 12 + last.month - first.month + 1;
    return { from: cmpAddMonths(from, -months), to: end };
  }
  const days = Math.round((Date.parse(to) - Date.parse(from)) / 86_400_000);
  return { from: addDays(end, -days), to: end };
}

// Periods with a name, such as "Last month". Years and quarters are those of the company.
import { addDays } from '../../frame/common/dates.ts';
import { fiscalYearContaining } from '../../ledger/common/fiscal-years.ts';
import { cmpAddMonths } from './comparison-periods.ts';

export interface DatePreset {
  key: string;
  label: string;
}

export interface ResolvedPreset {
  startDate: string | null;
  endDate: string | null;
  label: string;
}

/**
 * Both days belong to the period and are written like '2026-03-15', which lets them be compared as
 * plain texts.
 */
type Resolve = (today: string, fiscalYearEnd: string | null) => [start: string, end: string];

const monthStart = (day: string) => `${day.slice(0, 8)}01`;
const yearStart = (day: string, end: string | null) => fiscalYearContaining(day, end).start;

/** The quarters of a fiscal year are counted from its first day. */
function quarterStart(day: string, end: string | null): string {
  let start = yearStart(day, end);
  // Moves on by three months while the next quarter has begun by `day`. With a fiscal year from
  // 2025-07-01 and the day 2026-02-10 it passes 2025-10-01, reaches 2026-01-01 and stops, since
  // 2026-04-01 is later.
  for (let next = cmpAddMonths(start, 3); next <= day; next = cmpAddMonths(next, 3)) start = next;
  return start;
}

/** From that start up to the day before the start so many months later. */
const whole = (start: string, months: number): [string, string] => [start, addDays(cmpAddMonths(start, months), -1)];

/**
 * The order here is the order of `datePresets`. Periods that count back in days include today,
 * hence 6 and 29 instead of 7 and 30.
 */
const presets: Record<string, { label: string; resolve: Resolve | null }> = {
  custom: { label: 'Custom Range', resolve: null },
  today: { label: 'Today', resolve: (today) => [today, today] },
  yesterday: { label: 'Yesterday', resolve: (today) => [addDays(today, -1), addDays(today, -1)] },
  last_7_days: { label: 'Last 7 Days', resolve: (today) => [addDays(today, -6), today] },
  last_30_days: { label: 'Last 30 Days', resolve: (today) => [addDays(today, -29), today] },
  this_month: { label: 'This Month', resolve: (today) => whole(monthStart(today), 1) },
  month_to_date: { label: 'This Month to Date', resolve: (today) => [monthStart(today), today] },
  last_month: { label: 'Last Month', resolve: (today) => whole(cmpAddMonths(monthStart(today), -1), 1) },
  this_quarter: { label: 'This Quarter', resolve: (today, end) => whole(quarterStart(today, end), 3) },
  quarter_to_date: { label: 'This Quarter to Date', resolve: (today, end) => [quarterStart(today, end), today] },
  last_quarter: {
    label: 'Last Quarter',
    // On 2026-02-10 in a calendar year, the quarter began on 2026-01-01, so this gives 2025-10-01
    // to 2025-12-31.
    resolve: (today, end) => whole(cmpAddMonths(quarterStart(today, end), -3), 3),
  },
  this_year: {
    label: 'This Year',
    resolve: (today, end) => [yearStart(today, end), fiscalYearContaining(today, end).end],
  },
  year_to_date: { label: 'This Year to Date', resolve: (today, end) => [yearStart(today, end), today] },
  last_year: {
    label: 'Last Year',
    resolve: (today, end) => {
      const { priorEnd } = fiscalYearContaining(today, end);
      // The last day of the year before lies in that year, so looking up its own fiscal year gives
      // the first day.
      return [yearStart(priorEnd, end), priorEnd];
    },
  },
  last_12_months: {
    label: 'Last 12 Months',
    // Full months only: on 2026-03-15 this is 2025-03-01 to 2026-02-28.
    resolve: (today) => [cmpAddMonths(monthStart(today), -12), addDays(monthStart(today), -1)],
  },
};

export const datePresets: DatePreset[] = Object.entries(presets).map(([key, { label }]) => ({ key, label }));

/** Null for a key that there isn't. */
export function resolveDatePreset(key: string, today: string, fiscalYearEnd: string | null): ResolvedPreset | null {
  // A plain lookup would also find inherited names such as 'toString', which are no presets.
  if (!Object.hasOwn(presets, key)) return null;
  const { label, resolve } = presets[key]!;
  // 'custom' has nothing to resolve, so it keeps its label and gets null for both dates.
  const [startDate, endDate] = resolve?.(today, fiscalYearEnd) ?? [null, null];
  return { startDate, endDate, label };
}

// The date ranges that a register offers by name, worked out from today and the end of the company's fiscal year.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { state } from '../../../frame/browser/state.ts';
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { fiscalYearContaining } from '../../common/fiscal-years.ts';

/** In the order in which the select offers them. */
export const datePresets = {
  all: 'All dates',
  mtd: 'This month to date',
  qtd: 'This quarter to date',
  fytd: 'This fiscal year',
  'last-fy': 'Last fiscal year',
  'last-30': 'Last 30 days',
  'last-90': 'Last 90 days',
  'this-year': 'This calendar year to date',
  'last-year': 'Last calendar year',
  custom: 'Custom dates',
} as const;

/** Days as 'YYYY-MM-DD'; an empty text leaves that end open. */
export interface DateRange {
  from: string;
  to: string;
}

/** Null for dates that the user has typed, and for a name that nobody offers. */
export function computeRegisterDateRange(preset: string, today = todayLocal()): DateRange | null {
  const year = Number(today.slice(0, 4));
  switch (preset) {
    case 'all':
      return { from: '', to: '' };
    case 'mtd':
      return { from: `${today.slice(0, 7)}-01`, to: today };
    case 'qtd':
      return { from: quarterStart(today), to: today };
    case 'fytd':
      // Up to its end: entries dated later in the year, such as recurring ones, stay in view.
      return fiscalRange(0, today);
    case 'last-fy':
      return fiscalRange(-1, today);
    case 'last-30':
      return { from: addDays(today, -29), to: today };
    case 'last-90':
      return { from: addDays(today, -89), to: today };
    case 'this-year':
      return { from: `${year}-01-01`, to: today };
    case 'last-year':
      return { from: `${year - 1}-01-01`, to: `${year - 1}-12-31` };
    default:
      return null;
  }
}

/** The first and the last day of the fiscal year that lies `offset` years from the current one. */
export function getFiscalYearRange(offset = 0, today = todayLocal()): { start: string; end: string } {
  const yearEnd = state.company?.fiscal_year_end;
  const current = fiscalYearContaining(today, yearEnd);
  const { start, end } = offset === 0 ? current : fiscalYearContaining(addMonths(current.end, 12 * offset), yearEnd);
  return { start, end };
}

function fiscalRange(offset: number, today: string): DateRange {
  const { start, end } = getFiscalYearRange(offset, today);
  return { from: start, to: end };
}

function quarterStart(day: string): string {
  const month = Number(day.slice(5, 7));
  return `${day.slice(0, 4)}-${String(month - ((month - 1) % 3)).padStart(2, '0')}-01`;
}

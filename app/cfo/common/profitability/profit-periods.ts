// The periods that profitability is shown for, up to today.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { firstOfMonth } from '../budgets/budget-periods.ts';

export const profitPresets = {
  this_month: 'This month',
  last_month: 'Last month',
  this_quarter: 'This quarter',
  last_quarter: 'Last quarter',
  ytd: 'Year to date',
  last_year: 'Last year',
  last_12: 'Last 12 months',
  custom: 'Custom dates',
} as const;

export type ProfitPreset = keyof typeof profitPresets;

/** Null for dates that somebody enters. */
export function presetRange(preset: ProfitPreset, today: string): { from: string; to: string } | null {
  // Shifts by whole months start from the first, a day that no month lacks, so none of them is cut
  // to a shorter month.
  const month = firstOfMonth(today);
  // Steps back to the first month of the calendar quarter: May gives (5 - 1) % 3 = 1, so April.
  const quarter = addMonths(month, -((Number(today.slice(5, 7)) - 1) % 3));
  const year = Number(today.slice(0, 4));
  switch (preset) {
    case 'this_month':
      return { from: month, to: today };
    case 'last_month':
      // The day before this month's first is the last day of the previous one, however long that
      // is.
      return { from: addMonths(month, -1), to: addDays(month, -1) };
    case 'this_quarter':
      return { from: quarter, to: today };
    case 'last_quarter':
      return { from: addMonths(quarter, -3), to: addDays(quarter, -1) };
    case 'last_year':
      return { from: `${year - 1}-01-01`, to: `${year - 1}-12-31` };
    case 'last_12':
      // Starts a day after the same date a year ago, so that the date isn't counted twice: 15
      // January 2027 gives 16 January 2026.
      return { from: addDays(addMonths(today, -12), 1), to: today };
    case 'ytd':
      return { from: `${year}-01-01`, to: today };
    case 'custom':
      return null;
  }
}

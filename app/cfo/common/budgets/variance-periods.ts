// The periods in which a budget is compared: whole calendar months, since a month's budget counts in full.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { firstOfMonth, lastOfMonth } from './budget-periods.ts';
import type { BudgetSummary } from './budgets.ts';

export const variancePresets = {
  'last-month': 'Last month',
  'this-month': 'This month',
  'last-quarter': 'Last quarter',
  'this-quarter': 'This quarter',
  ytd: 'Year to date (closed months)',
  full: 'Full budget period',
  custom: 'Custom dates',
} as const;

export type VariancePreset = keyof typeof variancePresets;

export interface DateRange {
  from: string;
  to: string;
}

/** Null where the days aren't known yet: those of a budget that nobody has read, or dates that nobody has entered. */
export function cfoBvaPresetRange(
  preset: VariancePreset,
  budget: Pick<BudgetSummary, 'start_date' | 'end_date'> | undefined,
  today: string,
): DateRange | null {
  const month = firstOfMonth(today);
  const quarter = addMonths(month, -((Number(today.slice(5, 7)) - 1) % 3));
  const lastDayBefore = (date: string) => addDays(date, -1);
  switch (preset) {
    case 'last-month':
      return { from: addMonths(month, -1), to: lastDayBefore(month) };
    case 'this-month':
      return { from: month, to: lastOfMonth(month) };
    case 'last-quarter':
      return { from: addMonths(quarter, -3), to: lastDayBefore(quarter) };
    case 'this-quarter':
      return { from: quarter, to: lastDayBefore(addMonths(quarter, 3)) };
    case 'ytd': {
      const from = budget?.start_date ?? `${today.slice(0, 4)}-01-01`;
      const closed = lastDayBefore(month);
      // A budget that has just begun, or will, has no closed month yet; one that is over ends with its last day.
      const last = closed < from ? lastOfMonth(from) : closed;
      return { from, to: budget && budget.end_date < last ? budget.end_date : last };
    }
    case 'full':
      return budget ? { from: budget.start_date, to: budget.end_date } : null;
    case 'custom':
      return null;
  }
}

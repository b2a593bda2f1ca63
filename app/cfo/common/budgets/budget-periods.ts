// How a budget's days are cut into the periods that amounts are entered for, and what of an amount belongs to other days.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import type { Budget } from './budgets.ts';

export interface BudgetPeriod {
  start: string;
  end: string;
  label: string;
}

const monthNames = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

export function generateBudgetPeriods(
  budget: Pick<Budget, 'start_date' | 'end_date' | 'period_type' | 'fiscal_year'>,
): BudgetPeriod[] {
  const { start_date, end_date, period_type, fiscal_year } = budget;
  if (period_type === 'annual') return [{ start: start_date, end: end_date, label: `FY ${fiscal_year}` }];
  const periods: BudgetPeriod[] = [];
  if (period_type === 'quarterly') {
    for (let start = start_date; periods.length === 0 || start < end_date; start = addDays(periods.at(-1)!.end, 1)) {
      const [end] = [lastOfMonth(addMonths(firstOfMonth(start), 2)), end_date].sort() as [string, string];
      const quarter = Math.ceil(Number(start.slice(5, 7)) / 3);
      periods.push({ start, end, label: `Q${quarter} ${start.slice(0, 4)}` });
    }
    return periods;
  }
  for (let start = firstOfMonth(start_date); start <= end_date; start = addMonths(start, 1))
    periods.push({
      start,
      end: lastOfMonth(start),
      label: `${monthNames[Number(start.slice(5, 7)) - 1]} ${start.slice(0, 4)}`,
    });
  return periods;
}

/**
 * What of a line's amount belongs to the months that the days touch: the amount of a quarter or a year counts as equal months.
 * All months of a line add up to its amount.
 */
export function amountInMonths(
  cents: number,
  line: { period_start: string; period_end: string },
  days: { from: string; to: string },
): number {
  const [first, last] = [monthNumber(line.period_start), monthNumber(line.period_end)];
  const from = Math.max(first, monthNumber(days.from));
  const to = Math.min(last, monthNumber(days.to));
  if (from > to) return 0;
  const count = last - first + 1;
  const until = (months: number) => (months === count ? cents : months === 0 ? 0 : shareCents(cents, months, count));
  return until(to - first + 1) - until(from - first);
}

export const firstOfMonth = (date: string): string => `${date.slice(0, 8)}01`;
export const lastOfMonth = (date: string): string => addDays(addMonths(firstOfMonth(date), 1), -1);

const monthNumber = (date: string) => Number(date.slice(0, 4)) * 12 + Number(date.slice(5, 7));

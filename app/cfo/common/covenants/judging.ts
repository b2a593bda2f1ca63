// Whether a covenant is kept, by how much, and when it is tested.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { lastOfMonth } from '../budgets/budget-periods.ts';
import type { CovenantState, MeasuredStatus, Operator, TestFrequency } from './covenants.ts';

/** Ratios are floating-point numbers: one that equals its threshold may be off in the last digit. */
const tolerance = 1e-9;

export interface Judgement {
  passed: boolean | null;
  headroom: number | null;
  headroomPct: number | null;
  status: MeasuredStatus;
}

interface Condition {
  operator: Operator;
  threshold: number;
  warnMarginPct: number;
}

const isMinimum = (operator: Operator) => operator === '>=' || operator === '>';

/** Nothing to cover is covered without end; beside a loss, no debt is small enough. Either is a ratio without bounds. */
const boundless: readonly (CovenantState | null)[] = [
  'no_debt_service',
  'no_fixed_charges',
  'no_current_liabilities',
  'nonpositive_ebitda',
  'negative_equity',
];

export function evaluate(
  value: number | null,
  state: CovenantState | null,
  { operator, threshold, warnMarginPct }: Condition,
): Judgement {
  if (value === null) return { ...judgeWithoutValue(state, operator), headroom: null, headroomPct: null };
  const headroom = isMinimum(operator) ? value - threshold : threshold - value;
  const passed = operator.length === 2 ? headroom >= -tolerance : headroom > tolerance;
  const size = Math.abs(threshold);
  const headroomPct = size > tolerance ? (headroom / size) * 100 : null;
  const isNear = headroomPct === null ? Math.abs(headroom) < tolerance : headroomPct < warnMarginPct;
  return { passed, headroom, headroomPct, status: passed ? (isNear ? 'warning' : 'good') : 'breach' };
}

function judgeWithoutValue(state: CovenantState | null, operator: Operator): Pick<Judgement, 'passed' | 'status'> {
  if (!boundless.includes(state)) return { passed: null, status: 'no_value' };
  const passed = isMinimum(operator);
  return { passed, status: passed ? 'good' : 'breach' };
}

const monthsOf: Record<TestFrequency, number> = { monthly: 1, quarterly: 3, annually: 12 };

/** The last day of the test period that holds the day. Quarters and years are those of the fiscal year. */
export function periodEndContaining(date: string, frequency: TestFrequency, fiscalEndMonth: number): string {
  const months = monthsOf[frequency];
  const ahead = (((fiscalEndMonth - Number(date.slice(5, 7))) % months) + months) % months;
  return lastOfMonth(addMonths(`${date.slice(0, 8)}01`, ahead));
}

/** The day itself and the ends of the test periods before it, the oldest first. */
export function trendDates(asOf: string, frequency: TestFrequency, fiscalEndMonth: number, count: number): string[] {
  const dates = [asOf];
  while (dates.length < count) {
    const end = periodEndContaining(dates[0]!, frequency, fiscalEndMonth);
    dates.unshift(addDays(addMonths(`${end.slice(0, 8)}01`, 1 - monthsOf[frequency]), -1));
  }
  return dates;
}

// What a budget expects beyond what a forecast knows already.
import { addDays } from '../../../frame/common/dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { firstOfMonth, lastOfMonth } from '../budgets/budget-periods.ts';
import type { Bucket, ExpectedCash } from './projection.ts';

/** The plan of one calendar month in cents, both above 0. */
export interface MonthPlan {
  /** Its first day. */
  month: string;
  budgetId: number;
  budgetName: string;
  income: number;
  expenses: number;
}

const daysBetween = (from: string, to: string) => Temporal.PlainDate.from(from).until(to).days + 1;

/**
 * Each day has its share of the month's plan. Of the days that are left, it is added what other lines don't bring, spread over
 * all of them.
 */
export function restOfBudget(buckets: readonly Bucket[], plans: readonly MonthPlan[], today: string): ExpectedCash[] {
  const horizonEnd = buckets.at(-1)!.period_end;
  const known = buckets.flatMap(({ lines }) =>
    lines.map(({ cents, expected_date: date }) => ({ cents, date: date < today ? today : date })),
  );
  return plans.flatMap((plan) => {
    const [first, last] = [firstOfMonth(plan.month), lastOfMonth(plan.month)];
    const from = first < today ? today : first;
    const [to] = [last, horizonEnd].sort() as [string, string];
    if (from > to) return [];
    const share = (cents: number) => shareCents(cents, daysBetween(from, to), daysBetween(first, last));
    const inMonth = known.filter(({ date }) => from <= date && date <= to);
    const sum = (sign: 1 | -1) =>
      inMonth.reduce((total, { cents }) => (cents * sign > 0 ? total + cents * sign : total), 0);
    const lineOf = (cents: number, date: string, what: string): ExpectedCash => ({
      source: 'budget',
      source_id: plan.budgetId,
      label: `${plan.budgetName}: further ${what}`,
      committed: false,
      expected_date: date,
      cents,
    });
    const [income, expenses] = [share(plan.income) - sum(1), share(plan.expenses) - sum(-1)];
    return pieces(buckets, from, to).flatMap((piece) => [
      ...(income > 0 ? [lineOf(piece.of(income), piece.from, 'income')] : []),
      ...(expenses > 0 ? [lineOf(0 - piece.of(expenses), piece.from, 'expenses')] : []),
    ]);
  });
}

/** The days cut where periods begin, each with its part of an amount; the parts add up to it. */
function pieces(buckets: readonly Bucket[], from: string, to: string) {
  const starts = [from, ...buckets.map(({ period_start }) => period_start).filter((day) => from < day && day <= to)];
  const days = daysBetween(from, to);
  return starts.map((start, index) => {
    const end = starts[index + 1] ? addDays(starts[index + 1]!, -1) : to;
    const until = (count: number, cents: number) => (count === 0 ? 0 : shareCents(cents, count, days));
    const [before, after] = [daysBetween(from, start) - 1, daysBetween(from, end)];
    return { from: start, of: (cents: number) => until(after, cents) - until(before, cents) };
  });
}

// From expected receipts and payments to the cash at the end of each period. Amounts are cents.
import { centsToNumber, multiplyCents } from '../../../frame/common/money.ts';
import type { ForecastLine, ForecastPeriod, Scenario } from './forecast.ts';
import type { PeriodDays } from './forecast-periods.ts';

/** A receipt, or below 0 a payment. */
export interface ExpectedCash extends Omit<ForecastLine, 'amount' | 'scenario_amount'> {
  cents: number;
}

export interface Bucket extends PeriodDays {
  lines: ExpectedCash[];
}

/** What is overdue is due now; what lies behind the last period is in none. */
export function bucketFor<Period extends PeriodDays>(periods: readonly Period[], date: string): Period | undefined {
  // Takes the first period that hasn't ended before the date, so the periods must run from the
  // oldest to the newest. The start isn't looked at: 16 December lands in the week of 5 January if
  // that one is first.
  return periods.find((period) => date <= period.period_end);
}

export function fillBuckets(periods: readonly PeriodDays[], expected: readonly ExpectedCash[]): Bucket[] {
  // New buckets with lists of their own leave the caller's periods unchanged.
  const buckets = periods.map((period): Bucket => ({ ...period, lines: [] }));
  for (const line of expected) if (line.cents !== 0) bucketFor(buckets, line.expected_date)?.lines.push(line);
  return buckets;
}

type Multipliers = Pick<Scenario, 'inflow_multiplier' | 'outflow_multiplier'>;

export function projectPeriods(
  buckets: readonly Bucket[],
  openingCents: number,
  scenario: Multipliers | null,
  floorCents: number | null,
): ForecastPeriod[] {
  // The sign picks the multiplier, so payments must come in below 0. Without a scenario amounts
  // stay as they are.
  const scale = (cents: number) => {
    if (!scenario) return cents;
    return multiplyCents(cents, cents > 0 ? scenario.inflow_multiplier : scenario.outflow_multiplier);
  };
  // Carried from bucket to bucket: each one opens with the closing balance of the one before, so
  // their order matters.
  let cash = openingCents;
  return buckets.map(({ lines, ...days }, index) => {
    // With either sign the sum is 0 or more: payments are added up as positive amounts.
    const sum = (isCommitted: boolean, sign: 1 | -1) =>
      lines.reduce((total, { cents, committed }) => {
        return committed === isCommitted && cents * sign > 0 ? total + cents * sign : total;
      }, 0);
    const committed = { in: sum(true, 1), out: sum(true, -1) };
    // The total is scaled, not each line, so the rounded `scenario_amount` of the lines may not
    // add up to it exactly. Payments are turned negative for `scale` and back again; subtracting
    // from 0 keeps an empty sum from becoming -0.
    const projected = { in: scale(sum(false, 1)), out: 0 - scale(0 - sum(false, -1)) };
    const opening = cash;
    const [inflow, outflow] = [committed.in + projected.in, committed.out + projected.out];
    cash = opening + inflow - outflow;
    return {
      index,
      ...days,
      opening_balance: centsToNumber(opening),
      projected_inflow: centsToNumber(inflow),
      projected_outflow: centsToNumber(outflow),
      projected_closing: centsToNumber(cash),
      net_change: centsToNumber(inflow - outflow),
      is_negative: cash < 0,
      below_floor: floorCents !== null && cash < floorCents,
      committed_inflow: centsToNumber(committed.in),
      projected_only_inflow: centsToNumber(projected.in),
      committed_outflow: centsToNumber(committed.out),
      projected_only_outflow: centsToNumber(projected.out),
      line_count: lines.length,
      lines: lines
        .toSorted((one, other) =>
          one.expected_date < other.expected_date ? -1 : Number(one.expected_date > other.expected_date),
        )
        .map(({ cents, ...line }) => ({
          ...line,
          amount: centsToNumber(cents),
          scenario_amount: centsToNumber(line.committed ? cents : scale(cents)),
        })),
    };
  });
}

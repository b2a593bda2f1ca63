// The periods of a forecast, and the days on which something repeats.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import type { HorizonType } from './forecast.ts';

export interface PeriodDays {
  label: string;
  period_start: string;
  period_end: string;
}

const mostPeriods = 104;
const usualPeriods = 13;
const monthNames = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

/** 13 where there is no number, and never more than two years of weeks. */
export function countPeriods(horizonPeriods: unknown, usual: number = usualPeriods): number {
  const count = Math.trunc(Number(horizonPeriods)) || usual;
  return Math.min(mostPeriods, Math.max(1, count));
}

/**
 * Begins with the period that holds today, where the start has passed. Months are counted from the start: one on the 31st
 * doesn't settle on the 28th for good.
 */
export function buildPeriods(
  startDate: string,
  horizonType: HorizonType,
  horizonPeriods: number,
  today: string,
): PeriodDays[] {
  const isWeekly = horizonType === 'weekly';
  const startOf = (index: number) => (isWeekly ? addDays(startDate, 7 * index) : addMonths(startDate, index));
  const passed = Temporal.PlainDate.from(startDate).until(today, { largestUnit: isWeekly ? 'weeks' : 'months' });
  let first = Math.max(0, isWeekly ? passed.weeks : passed.months);
  // Months of different lengths are counted from either end, which may be one off.
  while (startOf(first + 1) <= today) first += 1;
  return Array.from({ length: countPeriods(horizonPeriods) }, (_, index) => {
    const period_start = startOf(first + index);
    const month = `${monthNames[Number(period_start.slice(5, 7)) - 1]} ${period_start.slice(0, 4)}`;
    return {
      label: isWeekly ? `Week ${index + 1}` : month,
      period_start,
      period_end: addDays(startOf(first + index + 1), -1),
    };
  });
}

/** How often something repeats that people enter themselves. */
export const adjustmentFrequencies = {
  daily: 'Daily',
  weekly: 'Weekly',
  biweekly: 'Every two weeks',
  semimonthly: 'Every 15 days',
  monthly: 'Monthly',
  quarterly: 'Quarterly',
  semiannual: 'Every six months',
  annual: 'Yearly',
} as const;

const steps: Record<string, { days: number } | { months: number }> = {
  daily: { days: 1 },
  weekly: { days: 7 },
  biweekly: { days: 14 },
  every2weeks: { days: 14 },
  semimonthly: { days: 15 },
  monthly: { months: 1 },
  quarterly: { months: 3 },
  semiannual: { months: 6 },
  semiannually: { months: 6 },
  annual: { months: 12 },
  annually: { months: 12 },
  yearly: { months: 12 },
};

/** Null for what doesn't repeat. A day that a month doesn't have becomes its last one, and stays there. */
export function advanceByFrequency(date: string, frequency: string | null): string | null {
  const name = (frequency ?? '').toLowerCase().replaceAll('-', '');
  if (!Object.hasOwn(steps, name)) return null;
  const step = steps[name]!;
  return 'days' in step ? addDays(date, step.days) : addMonths(date, step.months);
}

const mostOccurrences = 500;

/** The days on which it happens from one day to another. What lies before them has happened already. */
export function expandOccurrences(
  firstDate: string,
  next: (date: string) => string | null,
  until: string | null,
  { from, to }: { from: string; to: string },
): string[] {
  const last = until !== null && until < to ? until : to;
  const dates: string[] = [];
  for (let date: string | null = firstDate; date !== null && date <= last && dates.length < mostOccurrences; ) {
    if (date >= from) dates.push(date);
    const following = next(date);
    date = following !== null && following > date ? following : null;
  }
  return dates;
}

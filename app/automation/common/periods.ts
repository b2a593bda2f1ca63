// How often an accrual or a loan payment comes, and on which days.
import { addDays, addMonths } from '../../frame/common/dates.ts';

const lengths = {
  weekly: { days: 7, inYear: 52 },
  'bi-weekly': { days: 14, inYear: 26 },
  monthly: { months: 1, inYear: 12 },
  quarterly: { months: 3, inYear: 4 },
  'semi-annually': { months: 6, inYear: 2 },
  annually: { months: 12, inYear: 1 },
} as const;

export type Frequency = keyof typeof lengths;

export const frequencies = Object.keys(lengths) as Frequency[];

export const frequencyNames: Record<Frequency, string> = {
  weekly: 'Weekly',
  'bi-weekly': 'Every two weeks',
  monthly: 'Monthly',
  quarterly: 'Quarterly',
  'semi-annually': 'Twice a year',
  annually: 'Yearly',
};

export function isFrequency(value: unknown): value is Frequency {
  return typeof value === 'string' && Object.hasOwn(lengths, value);
}

export const periodsInYear = (frequency: Frequency): number => lengths[frequency].inYear;

/**
 * The day that many periods after the first one. Counted from there each time: what begins on the 31st goes back to it after
 * shorter months.
 */
export function dayOfPeriod(firstDay: string, frequency: Frequency, periods: number): string {
  const length = lengths[frequency];
  return 'days' in length ? addDays(firstDay, periods * length.days) : addMonths(firstDay, periods * length.months);
}

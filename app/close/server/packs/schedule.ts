// On which days packs run by themselves, and which period each run covers. Local times, whatever the clocks do.
import { addMonths, dayInMonth } from '../../../frame/common/dates.ts';
import { Temporal } from '../../../frame/common/temporal.ts';
import { lastOfMonth } from '../../common/month-end.ts';
import { fiscalEndMonth, type PackSettings } from '../../common/packs.ts';

export type Schedule = Pick<
  PackSettings,
  'schedule_enabled' | 'period_type' | 'frequency' | 'run_day' | 'run_time' | 'period_offset'
>;

const isSchedulable = ({ schedule_enabled, period_type }: Schedule) => schedule_enabled && period_type !== 'custom';

/** 'YYYY-MM-DD HH:MM:SS' in local time. */
export function localStamp(moment: Date): string {
  const { year, month, day, hour, minute, second } = local(moment);
  const [date, time] = [
    [year, month, day],
    [hour, minute, second],
  ].map((parts) => parts.map((part) => String(part).padStart(2, '0')));
  return `${date!.join('-')} ${time!.join(':')}`;
}

const local = (moment: Date) =>
  Temporal.Instant.fromEpochMilliseconds(moment.getTime()).toZonedDateTimeISO(Temporal.Now.timeZoneId());

/** All occurrences from the month before to 13 months after or before, in order. */
function occurrences(schedule: Schedule, fiscalYearEnd: string | null, around: Date, way: 1 | -1): Date[] {
  if (!isSchedulable(schedule)) return [];
  const today = local(around).toPlainDate();
  const days =
    schedule.frequency === 'weekly'
      ? Array.from({ length: 9 }, (_, count) => today.add({ days: count * way })).filter(
          (day) => day.dayOfWeek === schedule.run_day,
        )
      : Array.from({ length: 14 }, (_, count) => today.with({ day: 1 }).add({ months: count * way }))
          .filter(({ month }) => isRunMonth(schedule.frequency, month, fiscalEndMonth(fiscalYearEnd)))
          .map(({ year, month }) => Temporal.PlainDate.from(dayInMonth(year, month, schedule.run_day)));
  // A time that the clocks jump over comes later by the length of the jump, one that comes twice counts the first time.
  return days.map((day) => {
    const moment = day.toZonedDateTime({ timeZone: Temporal.Now.timeZoneId(), plainTime: schedule.run_time });
    return new Date(moment.epochMilliseconds);
  });
}

function isRunMonth(frequency: Schedule['frequency'], month: number, fiscalEnd: number): boolean {
  if (frequency === 'monthly') return true;
  const afterYearEnd = (month - fiscalEnd + 23) % 12;
  return frequency === 'yearly' ? afterYearEnd === 0 : afterYearEnd % 3 === 0;
}

/** The first one after the moment. */
export const computeNextRun = (schedule: Schedule, fiscalYearEnd: string | null, after: Date): Date | null =>
  occurrences(schedule, fiscalYearEnd, after, 1).find((each) => each > after) ?? null;

/** The latest one by the moment. */
export const previousRun = (schedule: Schedule, fiscalYearEnd: string | null, by: Date): Date | null =>
  occurrences(schedule, fiscalYearEnd, by, -1).find((each) => each <= by) ?? null;

/** After the settings have changed: what is due already stays so while they have an occurrence since. */
export function nextRunOf(
  pack: Schedule & { next_run_at: Date | null },
  fiscalYearEnd: string | null,
  now: Date,
): Date | null {
  const latest = previousRun(pack, fiscalYearEnd, now);
  const isDue = pack.next_run_at !== null && pack.next_run_at <= now;
  return isDue && latest && latest >= pack.next_run_at! ? pack.next_run_at : computeNextRun(pack, fiscalYearEnd, now);
}

export interface TargetPeriod {
  start: string;
  end: string;
  asOf: string;
}

/** What a run on that day covers: the period to date, or the one that many before it. */
export function targetPeriod(
  { period_type, period_offset }: Pick<Schedule, 'period_type' | 'period_offset'>,
  fiscalYearEnd: string | null,
  day: string,
): TargetPeriod | null {
  if (period_type === 'custom') return null;
  const months = { month: 1, quarter: 3, year: 12 }[period_type];
  const month = Number(day.slice(5, 7));
  const untilEnd = (fiscalEndMonth(fiscalYearEnd) - month + 24) % months;
  const lastMonth = addMonths(`${day.slice(0, 8)}01`, untilEnd - period_offset * months);
  const start = addMonths(lastMonth, 1 - months);
  if (period_offset === 0) return { start, end: day, asOf: day };
  const end = lastOfMonth(lastMonth);
  return { start, end, asOf: end };
}

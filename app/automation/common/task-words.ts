// Reminders in words, as list, form, history and dashboard write them.
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { todayLocal, toLocalDateStr } from '../../frame/common/local-dates.ts';
import { findTaskKind } from './tasks.ts';

/**
 * Indexed from 0 for Sunday, the same count as schedule_day and getUTCDay.
 */
export const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

export const getTaskTypeLabel = (type: string): string => findTaskKind(type)?.label ?? type;

export function getScheduleDescription(scheduleType: string, day: number): string {
  const dayOfMonth = `on the ${withOrdinalSuffix(day)}`;
  // A day above 6 is no weekday: weekly then reads 'Every week', and biweekly names Monday, the
  // day that calculateNextDueDate falls back to.
  const descriptions = new Map([
    ['weekly', `Every ${weekdays[day] ?? 'week'}`],
    ['biweekly', `Every 2 weeks on ${weekdays[day] ?? 'Monday'}`],
    ['monthly', `Monthly ${dayOfMonth}`],
    ['bimonthly', `Every 2 months ${dayOfMonth}`],
    ['quarterly', `Quarterly ${dayOfMonth}`],
    ['yearly', `Yearly ${dayOfMonth}`],
  ]);
  return descriptions.get(scheduleType) ?? scheduleType;
}

/**
 * The plural rules know the exceptions: 22 is 'two' and gets 'nd', while 11 to 13 are 'other' and
 * get 'th'.
 */
const ordinals = new Intl.PluralRules('en', { type: 'ordinal' });
const suffixes: Partial<Record<Intl.LDMLPluralRule, string>> = { one: 'st', two: 'nd', few: 'rd' };

/** '22nd'. */
export const withOrdinalSuffix = (day: number): string => `${day}${suffixes[ordinals.select(day)] ?? 'th'}`;

/** How far a day or a moment is from today, by the reader's calendar; beyond a week ahead its date. */
export function formatTaskDate(value: string | null, today = todayLocal()): string {
  const date = toLocalDateStr(value);
  if (!date) return '-';
  // Both are parsed as midnight UTC, so a change of the clocks can't shorten a day and the
  // difference comes out whole.
  const days = Math.round((Date.parse(date) - Date.parse(today)) / 86_400_000);
  if (days < 0) return days === -1 ? '1 day ago' : `${-days} days ago`;
  if (days < 2) return days === 0 ? 'Today' : 'Tomorrow';
  if (days <= 7) return `In ${days} days`;
  const written = formatDateOnPaper(date);
  // Within the current year, 'Mar 9, 2027' is cut at the comma to 'Mar 9'.
  return date.slice(0, 4) === today.slice(0, 4) ? written.split(',', 1)[0]! : written;
}

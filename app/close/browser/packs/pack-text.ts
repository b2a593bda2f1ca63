// How the screen words periods and schedules. It knows the company's fiscal year, which the printed pack doesn't.
import { formatDateDisplay, localDateStr, todayLocal } from '../../../frame/browser/local-dates.ts';
import { state } from '../../../frame/browser/state.ts';
import { addMonths } from '../../../frame/common/dates.ts';
import { periodLabel as printedLabel } from '../../../reports/common/board-packs/table-text.ts';
import { lastOfMonth } from '../../common/month-end.ts';
import { fiscalEndMonth, type Pack, type PackSettings } from '../../common/packs.ts';

/** 'September 2026', 'Q2 2026', 'Quarter ended 01/31/2026', 'Year ended 06/30/2026', or both days. */
export function periodLabel(start?: string | null, end?: string | null): string {
  // With either end missing the answer is an empty string, not half a range.
  if (!start || !end) return '';
  if (start.endsWith('-01') && end === lastOfMonth(end)) {
    // Months are numbered through the years, so a span may cross New Year: 2025-11-01 to
    // 2026-01-31 gives 24313 − 24311 + 1 = 3.
    const monthOf = (date: string) => Number(date.slice(0, 4)) * 12 + Number(date.slice(5, 7));
    const months = monthOf(end) - monthOf(start) + 1;
    const printed = printedLabel(start, end);
    // The printed wording is taken only in its short forms. Other spans of 3 or 12 whole months
    // are named by their last day; one of 2 months falls through to both dates.
    if (/^(Q\d|Year|[A-Z][a-z]+) \d{4}$/.test(printed)) return printed;
    if (months === 3) return `Quarter ended ${formatDateDisplay(end)}`;
    if (months === 12) return `Year ended ${formatDateDisplay(end)}`;
  }
  return `${formatDateDisplay(start)} – ${formatDateDisplay(end)}`;
}

export interface PeriodDays {
  start: string;
  end: string;
}

const monthsOf = { month: 1, quarter: 3, year: 12, custom: 1 };

/** The last one of the pack's kind that is over, by the fiscal year. Null for a pack with days of its own that has none. */
export function defaultPeriod(
  { period_type, custom_start, custom_end }: Pick<PackSettings, 'period_type' | 'custom_start' | 'custom_end'>,
  today = todayLocal(),
  fiscalEnd = fiscalEndMonth(state.company?.fiscal_year_end),
): PeriodDays | null {
  if (period_type === 'custom') return custom_start && custom_end ? { start: custom_start, end: custom_end } : null;
  const span = monthsOf[period_type];
  // Starts at the month before today's, the latest that is over, and walks back until its distance
  // from the fiscal year end divides by the span. On 2026-08-15, with a June year end and
  // quarters, July leaves 13 % 3 = 1 and June 12 % 3 = 0, so the period is 2026-04-01 to
  // 2026-06-30.
  let last = addMonths(`${today.slice(0, 8)}01`, -1);
  while ((Number(last.slice(5, 7)) - fiscalEnd + 12) % span !== 0) last = addMonths(last, -1);
  return { start: addMonths(last, 1 - span), end: lastOfMonth(last) };
}

type Schedule = Pick<
  PackSettings,
  'schedule_enabled' | 'period_type' | 'frequency' | 'run_day' | 'run_time' | 'period_offset'
>;

const nounOf = (type: PackSettings['period_type']) => (type === 'custom' ? 'period' : type);

function coversText({ period_type, period_offset }: Pick<Schedule, 'period_type' | 'period_offset'>): string {
  if (period_type === 'custom') return 'covers the pack’s custom dates';
  const noun = nounOf(period_type);
  if (period_offset === 0) return `covers the ${noun} to date`;
  return period_offset === 1 ? `covers the ${noun} just ended` : `covers the ${noun} ${period_offset} ${noun}s back`;
}

export const weekdays = 'Monday Tuesday Wednesday Thursday Friday Saturday Sunday'.split(' ');

export function ordinal(day: number): string {
  // 11, 12 and 13 take 'th' despite their last digit, while 21 gives 'st'. Last digits 4 to 9 lie
  // past the list and fall back to 'th'.
  const ending = day % 100 > 10 && day % 100 < 14 ? 'th' : (['th', 'st', 'nd', 'rd'][day % 10] ?? 'th');
  return `${day}${ending}`;
}

function timeText(time: string): string {
  const [hour, minute] = time.split(':') as [string, string];
  // Hours 0 and 12 both leave 0, which becomes 12: '00:30' is 12:30 AM, '12:05' is 12:05 PM,
  // '14:05' is 2:05 PM.
  return `${Number(hour) % 12 || 12}:${minute} ${Number(hour) < 12 ? 'AM' : 'PM'}`;
}

export function scheduleText(pack: Schedule): string {
  const { schedule_enabled, period_type, frequency, run_day: day, run_time } = pack;
  if (!schedule_enabled || period_type === 'custom') return 'Manual · generated when you choose';
  const [time, covers] = [timeText(run_time || '08:00'), coversText(pack)];
  // A weekly run_day counts from Monday as 1, so 7 is Sunday. For the other frequencies it is a
  // day of the month.
  if (frequency === 'weekly') return `Weekly · ${weekdays[(day - 1) % 7]}s at ${time} · ${covers}`;
  if (frequency === 'quarterly')
    return `Quarterly · ${ordinal(day)} of the month after each quarter at ${time} · ${covers}`;
  if (frequency === 'yearly') return `Yearly · ${ordinal(day)} of the month after year end at ${time} · ${covers}`;
  return `Monthly · ${ordinal(day)} at ${time} · ${covers}`;
}

/** The server's stamps are local times already. */
const stampText = (stamp: string) => `${formatDateDisplay(stamp.slice(0, 10))} ${timeText(stamp.slice(11, 16))}`;

/**
 * Empty for a pack without a schedule, and for one with neither a next nor a last run. The tab
 * relies on that to show scheduleText instead.
 */
export function runInfo({ schedule_enabled, period_type, ...pack }: Pack): string {
  if (!schedule_enabled || period_type === 'custom') return '';
  const { next_run_at: next, last_run_at: last, last_run_status: status, last_run_error: error } = pack;
  const lastRun =
    last &&
    {
      failed: `Last run failed ${stampText(last)}${error ? `: ${error}` : ''}`,
      skipped: `Last run ${stampText(last)}: that edition already existed`,
      success: `Last run ${stampText(last)}`,
    }[status ?? 'success'];
  return [next && `Next run: ${stampText(next)}`, lastRun].filter(Boolean).join(' · ');
}

/**
 * Turns a moment into the local day first, unlike stampText, which cuts the day out of the text as
 * it stands.
 */
export const dayOfMoment = (moment: string): string => formatDateDisplay(localDateStr(new Date(moment)));

// Which days a period of a subscription covers.
import { addDays, addMonths, dayInMonth } from '../../../frame/common/dates.ts';

const monthsOf: Record<string, number> = { monthly: 1, quarterly: 3, yearly: 12 };
const daysOf: Record<string, number> = { weekly: 7, daily: 1 };

/**
 * One interval later. Months keep to the anchor day, which a short month replaces by its last: without it, what began on the
 * 31st would move to the 28th for ever. An unknown interval leaves the date as it is.
 */
export function addBillingInterval(date: string, interval: string | null, anchorDay?: number | null): string {
  const months = monthsOf[interval ?? ''];
  if (!months) return addDays(date, daysOf[interval ?? ''] ?? 0);
  const [year, month, day] = addMonths(date, months).split('-').map(Number) as [number, number, number];
  return dayInMonth(year, month, anchorDay ?? day);
}

export interface Billed {
  current_period_end: string;
  billing_interval: string | null;
  anchor_day: number | null;
}

/** A period ends on the day on which the next one begins. */
export function nextSubscriptionPeriod(subscription: Billed): { nextPeriodStart: string; nextPeriodEnd: string } {
  const { current_period_end: nextPeriodStart, billing_interval, anchor_day } = subscription;
  return { nextPeriodStart, nextPeriodEnd: addBillingInterval(nextPeriodStart, billing_interval, anchor_day) };
}

// What every statement over bookings works out the same way, and the months by which screens ask for them.
import { dayInMonth, isCalendarDate } from '../../frame/common/dates.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { usualAgentPercent } from '../common/shares.ts';

export const percentSql = `COALESCE(booking.agent_commission_percent, ${usualAgentPercent})`;

/** So much percent of the commission of the row `booking`. */
export const shareSql = (percent: string): string => `round(booking.commission_amount * ${percent} / 100, 2)`;

export const agentShareSql = shareSql(percentSql);

export const houseKeepSql = `round(booking.commission_amount - booking.commission_amount * ${percentSql} / 100, 2)`;

/** A trip counts in the month in which it begins, whenever its commission is due. */
export const reportDateSql = 'COALESCE(booking.travel_start, booking.travel_end, booking.commission_period)';

/** The names of whoever the row `booking` refers to. */
export const bookingNamesSql = {
  joins: `LEFT JOIN tracking_dimension_values supplier ON supplier.id = booking.supplier_value_id
    LEFT JOIN sales_reps agent ON agent.id = booking.sales_rep_id
    LEFT JOIN customers guest ON guest.id = booking.customer_id`,
  columns: `supplier.name AS supplier_name, agent.name AS agent_name, agent.initials AS agent_initials,
    guest.customer_name AS guest_name`,
};

/** The first or the last day of a month such as '2026-05'. A whole date stands for itself. */
export function expandMonthBound(value: string | null | undefined, isEnd: boolean): string | null {
  const text = value?.trim();
  if (!text) return null;
  if (isCalendarDate(text)) return text;
  const [, year, month] = /^(\d{4})-(0[1-9]|1[0-2])$/.exec(text) ?? [];
  if (!month || year === '0000') throw badRequest('Months are written as 2026-05');
  return isEnd ? dayInMonth(Number(year), Number(month), 31) : `${text}-01`;
}

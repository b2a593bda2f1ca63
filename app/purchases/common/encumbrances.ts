// How much of an order's budget is reserved, on server and page alike.
import { shareCents, toCents } from '../../frame/common/money.ts';

export type EncumbranceStatus = 'not_encumbered' | 'encumbered' | 'partially_received' | 'cancelled';

interface ReservedLine {
  quantity: string;
  quantity_received: string;
  /** Its part of the order's total, in dollars. */
  encumbered_amount: string;
}

export const isOpenEncumbrance = (status: EncumbranceStatus): boolean =>
  status === 'encumbered' || status === 'partially_received';

export const statusInWords = (status: EncumbranceStatus): string => status.replaceAll('_', ' ');

/** Nothing more is expected of such an order, or its bill has spent what was reserved. */
const releasesAll = ['received', 'converted', 'cancelled'];

/** What is still reserved for a line, in cents: as much of it as has not arrived. */
export function _openEncumbranceForItem(line: ReservedLine): number {
  const [ordered, received] = [Number(line.quantity), Number(line.quantity_received)];
  const encumbered = toCents(line.encumbered_amount)!;
  if (received <= 0 || ordered <= 0) return encumbered;
  return encumbered - (received >= ordered ? encumbered : shareCents(encumbered, received, ordered));
}

/** What should be reserved for an order now, in cents. */
export function openEncumbrance(
  order: { status: string; encumbrance_status: EncumbranceStatus },
  lines: readonly ReservedLine[],
): number {
  if (!isOpenEncumbrance(order.encumbrance_status) || releasesAll.includes(order.status)) return 0;
  return lines.reduce((cents, line) => cents + _openEncumbranceForItem(line), 0);
}

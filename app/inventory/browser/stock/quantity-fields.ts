// Quantities and unit costs as they are typed and shown in the forms of the stock. Both have up to four decimals.
import { formatNumber } from '../../../frame/browser/format.ts';
import { parseFigure } from '../../../frame/common/money.ts';
import { quantityText } from '../../common/quantities.ts';

/** In ten-thousandths, with what is typed worked out: '3*12'. Null when there is nothing readable. */
export const readQuantity = (input: HTMLInputElement): number | null =>
  input.value.trim() === '' ? null : parseFigure(input.value);

/** A decimal with as many places as it needs: '2.5000' is '2.5'. */
export const writeQuantity = (quantity: number | string): string => quantityText(parseFigure(String(quantity)) ?? 0);

/** '+2.5' or '−1'. */
export function signedQuantity(quantity: string | number): string {
  const text = formatNumber(Math.abs(Number(quantity)), 4).replace(/\.?0+$/, '');
  return `${Number(quantity) < 0 ? '−' : '+'}${text}`;
}

/** Two decimals at least: '0.335', '4.50'. */
export function writeUnitCost(cost: string | number | null | undefined): string {
  const [whole, decimals = ''] = writeQuantity(cost ?? 0).split('.');
  return `${whole}.${decimals.padEnd(2, '0')}`;
}

import { formatNumber } from '../../../frame/browser/format.ts';

/** How stock changes: '+2.5' or '−1'. */
export function signedQuantity(quantity: string | number): string {
  const text = formatNumber(Math.abs(Number(quantity)), 4).replace(/\.?0+$/, '');
  return `${Number(quantity) < 0 ? '−' : '+'}${text}`;
}

import { centsToNumber, toCents } from '../../frame/common/money.ts';

/** The exact sum of amounts as they travel in answers. */
export const sumAmounts = (amounts: readonly number[]): number =>
  centsToNumber(amounts.reduce((sum, amount) => sum + toCents(amount)!, 0));

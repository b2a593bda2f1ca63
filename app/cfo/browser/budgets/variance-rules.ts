// Which variances are worth a word, and whether they are good news.
import { expenseTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import type { VarianceRow } from '../../common/budgets/budgets.ts';

export interface Threshold {
  pct: number;
  amount: number;
}

export const usualThreshold: Threshold = { pct: 10, amount: 500 };

/** Both have to be reached, above or below. Where nothing was budgeted there is no percentage, so the amount alone decides. */
export function isOverThreshold({ variance, variance_pct }: VarianceRow, { pct, amount }: Threshold): boolean {
  if (variance === 0 || Math.abs(variance) < amount) return false;
  return variance_pct === null || Math.abs(variance_pct) >= pct;
}

export const varianceGroups = [
  { title: 'Revenue', has: (row: VarianceRow) => incomeTypes.includes(row.account_type) },
  { title: 'Expenses', has: (row: VarianceRow) => expenseTypes.includes(row.account_type) },
  {
    title: 'Other budgeted accounts',
    has: ({ account_type: type }: VarianceRow) => !incomeTypes.includes(type) && !expenseTypes.includes(type),
  },
] as const;

/** More revenue is good, more expenses are bad, and accounts of the balance sheet are neither. */
export function toneOf(row: VarianceRow): string {
  const isIncome = incomeTypes.includes(row.account_type);
  if (row.variance === 0 || !(isIncome || expenseTypes.includes(row.account_type))) return '';
  return row.variance > 0 === isIncome ? 'text-success' : 'text-danger';
}

// What the budget tab shows. Choices stay while the page lives, and most of them beyond it.
import { formatCurrency } from '../../../frame/browser/format.ts';
import type { BudgetAgainstActual, VarianceComment } from '../../common/budgets/budgets.ts';
import type { VariancePreset } from '../../common/budgets/variance-periods.ts';
import { type Threshold, usualThreshold } from './variance-rules.ts';

export const cfoBva = {
  host: null as HTMLElement | null,
  data: null as BudgetAgainstActual | null,
  /** For which the data were read. */
  books: -1,
  budgetId: null as number | null,
  preset: 'ytd' as VariancePreset,
  from: null as string | null,
  to: null as string | null,
  threshold: { ...usualThreshold } as Threshold,
  onlyFlagged: false,
  /** The account whose comment is being written. */
  editing: null as number | null,
};

/** Comments on a class or a location have their place in other screens. */
export function commentOf({ comments }: BudgetAgainstActual, accountId: number): VarianceComment | undefined {
  return comments.find((each) => each.account_id === accountId && !each.class_id && !each.location_id);
}

export const signed = (amount: number): string => `${amount >= 0 ? '+' : ''}${formatCurrency(amount)}`;

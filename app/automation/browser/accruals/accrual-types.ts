// How the types of accruals are called and explained.
import type { AccrualType } from '../../common/accruals.ts';

/**
 * Holds the wording for each accrual type, which the form shows as options, hints and account
 * labels and the accruals view shows on cards, in the pending table and in the guide.
 */
interface TypeTexts {
  label: string;
  badge: string;
  help: string;
  /**
   * Heads the source account in the form, with its side in brackets: CR is credited, DR is
   * debited.
   */
  source: string;
  target: string;
  example: string;
}

/**
 * The Record type makes the compiler demand texts for a newly added accrual type. For both expense
 * types the source is credited and the target debited; for both revenue types it is the other way
 * round, so the two labels of a type must name opposite sides.
 */
export const typeTexts: Record<AccrualType, TypeTexts> = {
  prepaid_expense: {
    label: 'Prepaid Expense',
    badge: 'badge-accent',
    help: 'Amortize a prepaid asset into expense over time. Source = Prepaid Asset, Target = Expense Account.',
    source: 'Prepaid Asset Account (CR)',
    target: 'Expense Account (DR)',
    example: 'A year of insurance was paid in January. Each month takes a twelfth of it as its expense.',
  },
  deferred_revenue: {
    label: 'Deferred Revenue',
    badge: 'badge-success',
    help: 'Recognize deferred revenue as earned. Source = Deferred Revenue (liability), Target = Revenue Account.',
    source: 'Deferred Revenue Account (DR)',
    target: 'Revenue Account (CR)',
    example: 'A customer has paid for a year of maintenance. Each month earns a twelfth of it.',
  },
  accrued_expense: {
    label: 'Accrued Expense',
    badge: 'badge-danger',
    help: 'Record expenses incurred but not yet paid. Source = Accrued Liability, Target = Expense Account.',
    source: 'Accrued Liability Account (CR)',
    target: 'Expense Account (DR)',
    example: 'The audit is billed in spring. Each month of the year already carries its share.',
  },
  accrued_revenue: {
    label: 'Accrued Revenue',
    badge: 'badge-warning',
    help: 'Record revenue earned but not yet collected. Source = Accrued Receivable (asset), Target = Revenue Account.',
    source: 'Accrued Receivable Account (DR)',
    target: 'Revenue Account (CR)',
    example: 'Interest is paid out once a year. Each month shows what it has earned.',
  },
};

// What the account mappings of all shops ask for.
import type { AccountType } from '../../../frame/common/account-types.ts';
import { anyOf, type MappingToolkit } from '../mapping/mapping-module.ts';

export const income: readonly AccountType[] = ['Income', 'Other Income'];
export const costs: readonly AccountType[] = ['Expense', 'Cost of Goods Sold'];
/** To the tax office. */
export const owed: readonly AccountType[] = ['Other Current Liability', 'Accounts Payable'];

export const taxNames = [anyOf('sales tax'), anyOf('gst', 'hst', 'vat'), anyOf('tax payable')];
export const bankNames = [anyOf('checking', 'operating', 'current')];

/**
 * Returns nothing: the refusal is added to the toolkit's list of errors, where it can stand beside
 * those of other checks. It compares the two chosen accounts with each other and doesn't look at
 * their types.
 */
export function refuseTaxAsIncome({ errors, same }: MappingToolkit): void {
  if (same('sales_account_id', 'tax_payable_account_id'))
    errors.push('Sales tax must not point at a revenue account. Tax you collect is money you owe, not income.');
}

// What the forms for accounts suggest as detail type: usual ones, and those that the chart uses already.
import { draw, html } from '../../../frame/browser/draw.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import type { AccountType } from '../../../frame/common/account-types.ts';

/**
 * Offers detail types for one account type by joining a fixed table with what the loaded accounts
 * of that type already carry. The form calls in with the id of its datalist and the chosen type;
 * the merged, sorted names are then drawn as options. Nothing is kept between calls, so each call
 * reflects the account list as it stands.
 */
const suggestions: Partial<Record<AccountType, readonly string[]>> = {
  Bank: ['Cash on Hand', 'Checking', 'Money Market', 'Petty Cash', 'Savings', 'Trust Account'],
  'Other Current Asset': ['Employee Advances', 'Loans to Others', 'Short-Term Investments', 'Undeposited Funds'],
  Inventory: ['Finished Goods', 'Raw Materials', 'Work in Progress'],
  Prepayment: ['Prepaid Insurance', 'Prepaid Rent', 'Prepaid Taxes'],
  'Fixed Asset': [
    'Accumulated Depreciation',
    'Buildings',
    'Computers',
    'Furniture and Fixtures',
    'Land',
    'Leasehold Improvements',
    'Machinery and Equipment',
    'Vehicles',
  ],
  'Other Asset': ['Goodwill', 'Intangible Assets', 'Long-Term Investments', 'Security Deposits'],
  'Other Current Liability': [
    'Accrued Expenses',
    'Customer Deposits',
    'Payroll Taxes',
    'Sales Tax',
    'Unearned Revenue',
  ],
  'Long-Term Liability': ['Mortgage', 'Notes Payable', 'Shareholder Loans'],
  Equity: [
    'Common Stock',
    'Distributions',
    'Opening Balance',
    'Owner Contributions',
    'Partner Capital',
    'Retained Earnings',
  ],
  Income: ['Discounts Given', 'Product Sales', 'Rental Income', 'Service Revenue'],
  'Other Income': ['Dividends', 'Gain on Sale of Assets', 'Interest Earned'],
  'Cost of Goods Sold': ['Cost of Labor', 'Freight and Delivery', 'Materials', 'Subcontractors'],
  Expense: [
    'Advertising',
    'Bank Charges',
    'Insurance',
    'Legal and Professional Fees',
    'Meals and Entertainment',
    'Office Supplies',
    'Payroll',
    'Rent',
    'Repairs and Maintenance',
    'Travel',
    'Utilities',
  ],
  'Other Expense': ['Amortization', 'Depreciation', 'Interest Paid', 'Loss on Sale of Assets', 'Penalties'],
};

/** Fills a list of suggestions, by its id, with those for accounts of this type. */
export function fillAccountDetailTypeOptions(listId: string, accountType: string): void {
  // Without an element of that id nothing is drawn and no error is raised.
  const list = document.getElementById(listId);
  if (list)
    draw(
      list,
      detailTypesFor(accountType).map((type) => html`<option value=${type}></option>`),
    );
}

/**
 * For 'Inventory' with accounts that use 'Raw Materials' and 'Packaging', the result is Finished
 * Goods, Packaging, Raw Materials, Work in Progress.
 */
function detailTypesFor(accountType: string): string[] {
  // Reads the list as it is and doesn't load it; while it is empty, only the usual names come
  // back.
  const used = accountList
    .current()
    .filter((account) => account.account_type === accountType && account.detail_type)
    .map((account): string => account.detail_type);
  // The cast checks nothing: an empty choice or a type missing from the table falls back to an
  // empty list.
  const usual = suggestions[accountType as AccountType] ?? [];
  // The Set drops exact repeats only, so 'Checking' and 'checking' would both stay.
  return [...new Set([...usual, ...used])].sort(new Intl.Collator().compare);
}

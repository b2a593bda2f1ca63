/*
 * Offers a fixed list of account types as options for a select, in the order of the list, and
 * marks the given type; without one, or with a type not listed, none is marked.
 */
import { type Content, html } from '../../../frame/browser/draw.ts';

const accountTypes = [
  'Bank',
  'Accounts Receivable',
  'Inventory',
  'Other Current Asset',
  'Fixed Asset',
  'Other Asset',
  'Accounts Payable',
  'Credit Card',
  'Line of Credit',
  'Other Current Liability',
  'Loan',
  'Long-Term Liability',
  'Equity',
  'Income',
  'Other Income',
  'Expense',
  'Cost of Goods Sold',
  'Other Expense',
];

/** The types that accounts of other products become. */
export const generateAccountTypeOptions = (selected?: string): Content =>
  accountTypes.map((type) => html`<option value=${type} ?selected=${type === selected}>${type}</option>`);

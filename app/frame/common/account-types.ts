// The 19 kinds of accounts. Here and not in the ledger, since every picker of the page groups accounts by them.

/** In the order in which charts, lists and pickers show them. */
export const accountTypes = [
  'Bank',
  'Accounts Receivable',
  'Other Current Asset',
  'Inventory',
  'Prepayment',
  'Fixed Asset',
  'Other Asset',
  'Accounts Payable',
  'Credit Card',
  'Line of Credit',
  'Loan',
  'Other Current Liability',
  'Long-Term Liability',
  'Equity',
  'Income',
  'Other Income',
  'Cost of Goods Sold',
  'Expense',
  'Other Expense',
] as const;

export type AccountType = (typeof accountTypes)[number];

// The 19 kinds of accounts. Here and not in the ledger, since every picker of the page groups accounts by them.

/** By class, in the order in which charts, lists and pickers show them. */
export const accountTypesByClass = {
  assets: [
    'Bank',
    'Accounts Receivable',
    'Other Current Asset',
    'Inventory',
    'Prepayment',
    'Fixed Asset',
    'Other Asset',
  ],
  liabilities: [
    'Accounts Payable',
    'Credit Card',
    'Line of Credit',
    'Loan',
    'Other Current Liability',
    'Long-Term Liability',
  ],
  equity: ['Equity'],
  income: ['Income', 'Other Income'],
  expenses: ['Cost of Goods Sold', 'Expense', 'Other Expense'],
} as const;

export type AccountType = (typeof accountTypesByClass)[keyof typeof accountTypesByClass][number];

export const accountTypes: readonly AccountType[] = Object.values(accountTypesByClass).flat();

// Which section of which statement an account of a type stands in. Types that older versions and imports wrote in the
// plural count with their class.

export const incomeSections = {
  income: { label: 'Income', totalLabel: 'Total Income', types: ['Income'] },
  costOfGoodsSold: {
    label: 'Cost of Goods Sold',
    totalLabel: 'Total Cost of Goods Sold',
    types: ['Cost of Goods Sold'],
  },
  expenses: { label: 'Expenses', totalLabel: 'Total Expenses', types: ['Expense', 'Expenses'] },
  otherIncome: { label: 'Other Income', totalLabel: 'Total Other Income', types: ['Other Income'] },
  otherExpenses: { label: 'Other Expenses', totalLabel: 'Total Other Expenses', types: ['Other Expense'] },
} as const;

export const balanceSections = {
  currentAssets: {
    label: 'Current Assets',
    totalLabel: 'Total Current Assets',
    types: ['Bank', 'Accounts Receivable', 'Other Current Asset', 'Inventory', 'Prepayment', 'Current Assets'],
  },
  fixedAssets: { label: 'Fixed Assets', totalLabel: 'Total Fixed Assets', types: ['Fixed Asset', 'Fixed Assets'] },
  otherAssets: { label: 'Other Assets', totalLabel: 'Total Other Assets', types: ['Other Asset'] },
  currentLiabilities: {
    label: 'Current Liabilities',
    totalLabel: 'Total Current Liabilities',
    types: ['Accounts Payable', 'Credit Card', 'Line of Credit', 'Other Current Liability', 'Current Liabilities'],
  },
  longTermLiabilities: {
    label: 'Long-Term Liabilities',
    totalLabel: 'Total Long-Term Liabilities',
    types: ['Loan', 'Long-Term Liability', 'Long Term Liabilities', 'Long-term Liabilities'],
  },
  equity: { label: 'Equity', totalLabel: 'Total Equity', types: ['Equity'] },
} as const;

export type IncomeSection = keyof typeof incomeSections;
export type BalanceSection = keyof typeof balanceSections;

const sectionsByType = new Map<string, IncomeSection | BalanceSection>(
  [...Object.entries(incomeSections), ...Object.entries(balanceSections)].flatMap(([section, { types }]) =>
    types.map((type) => [type, section as IncomeSection | BalanceSection] as const),
  ),
);

/** Accounts of an unknown type, which the ledger counts as growing with credits, stand in equity: nothing may get lost. */
export function sectionOf(accountType: string): IncomeSection | BalanceSection {
  return sectionsByType.get(accountType) ?? 'equity';
}

export const isIncomeSection = (section: string): section is IncomeSection => section in incomeSections;

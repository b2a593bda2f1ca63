// What other programs, spreadsheets and people call the types of accounts.
import { type AccountType, accountTypes } from '../../frame/common/account-types.ts';

const typesByName: Readonly<Record<string, AccountType>> = {
  'accounts receivable (a/r)': 'Accounts Receivable',
  receivable: 'Accounts Receivable',
  receivables: 'Accounts Receivable',
  'accounts payable (a/p)': 'Accounts Payable',
  payable: 'Accounts Payable',
  payables: 'Accounts Payable',
  cash: 'Bank',
  checking: 'Bank',
  savings: 'Bank',
  'other current assets': 'Other Current Asset',
  'current asset': 'Other Current Asset',
  'current assets': 'Other Current Asset',
  'current liability': 'Other Current Liability',
  'current liabilities': 'Other Current Liability',
  'fixed assets': 'Fixed Asset',
  'other assets': 'Other Asset',
  'non-current asset': 'Other Asset',
  'other current liabilities': 'Other Current Liability',
  'long term liabilities': 'Long-Term Liability',
  'long term liability': 'Long-Term Liability',
  'long-term liabilities': 'Long-Term Liability',
  'non-current liability': 'Long-Term Liability',
  liability: 'Other Current Liability',
  liabilities: 'Other Current Liability',
  asset: 'Other Current Asset',
  assets: 'Other Current Asset',
  "owner's equity": 'Equity',
  expenses: 'Expense',
  overhead: 'Expense',
  'operating expense': 'Expense',
  'operating expenses': 'Expense',
  'other expenses': 'Other Expense',
  cogs: 'Cost of Goods Sold',
  'cost of sales': 'Cost of Goods Sold',
  'direct costs': 'Cost of Goods Sold',
  revenue: 'Income',
  revenues: 'Income',
  sales: 'Income',
  'other revenue': 'Other Income',
  prepayment: 'Prepayment',
};

/** Undefined for whatever names no type. */
export function accountTypeNamed(name: string): AccountType | undefined {
  const key = name.trim().toLowerCase();
  return accountTypes.find((known) => known.toLowerCase() === key) ?? typesByName[key];
}

/** What a spreadsheet calls current assets or liabilities has several types here, which the names of accounts tell. */
const typesWithin: Readonly<Partial<Record<AccountType, readonly (readonly [name: RegExp, type: AccountType])[]>>> = {
  'Other Current Asset': [
    [/^(accounts?|trade) receivables?$/i, 'Accounts Receivable'],
    [/^inventory\b/i, 'Inventory'],
    [/\b(cash|bank|checking|savings)\b/i, 'Bank'],
  ],
  'Other Current Liability': [
    [/^(accounts?|trade) payables?$/i, 'Accounts Payable'],
    [/\bcredit cards?\b/i, 'Credit Card'],
  ],
};

/** For a type that may only be a class. `name` is the account's own, without those above it. */
export function narrowedType(type: string, name: string): string {
  return typesWithin[type as AccountType]?.find(([names]) => names.test(name))?.[1] ?? type;
}

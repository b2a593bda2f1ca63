// How people get their data out of the other product, step by step.
type Source = 'quickbooks-desktop' | 'quickbooks-online' | 'xero' | 'manual';

/**
 * Order matters, since each string is one step to be followed in turn. The type is readonly
 * because the tables below are single shared objects, and a caller that sorted or extended one
 * would change it for everybody.
 */
type Steps = readonly string[];

/**
 * Record over Source makes the compiler demand steps for each source, so a new one can't be added
 * to the union without them. Only the desktop product is led to IIF, whose files detectFileFormat
 * knows by the ending .iif; the manual way accepts CSV or Excel, provided that the first row holds
 * the headings.
 */
export const listExports: Record<Source, Steps> = {
  'quickbooks-desktop': [
    'Open File → Utilities → Export → Lists to IIF Files.',
    'Tick one list, save it, and do the same for each list that you need: accounts, customers, vendors, items, classes, employees.',
    'Choose each file here. Lists that you leave out are not changed.',
  ],
  'quickbooks-online': [
    'Chart of accounts: Settings → Chart of accounts → Run report → Export to Excel.',
    'Customers, vendors, products and employees: open the list and choose Export to Excel above it.',
    'Choose each file here as it was saved.',
  ],
  xero: [
    'Chart of accounts: Accounting → Chart of accounts → Export.',
    'Customers and suppliers: Contacts → Customers or Suppliers → Export.',
    'Items: Business → Products and services → Export. Choose each file here.',
  ],
  manual: [
    'Download a template, copy your data into it and save it as CSV.',
    'Your own CSV or Excel files are fine too, if their first row names the columns.',
  ],
};

/**
 * Looked up by source, then by kind of report, and the type requires both kinds for each source.
 * All of them ask for figures as of the migration date, because historyExports begins one day
 * later: with December 31 as that date, the balances hold everything through December 31 and the
 * history starts on January 1. Move one of the two dates alone and a day is counted twice or lost.
 * Collapsed rows would show sums in place of the single accounts, hence the request to expand
 * them.
 */
export const balanceExports: Record<Source, Record<'trial-balance' | 'balance-sheet', Steps>> = {
  'quickbooks-desktop': {
    'trial-balance': [
      'Open Reports → Accountant & Taxes → Trial Balance.',
      'Set both dates to the migration date and choose the accrual basis.',
      'Choose Excel → Create New Worksheet and save it as Excel or CSV.',
    ],
    'balance-sheet': [
      'Open Reports → Company & Financial → Balance Sheet Standard.',
      'Set the date to the migration date and expand all rows.',
      'Choose Excel → Create New Worksheet and save it as Excel or CSV.',
    ],
  },
  'quickbooks-online': {
    'trial-balance': [
      'Open Reports → For my accountant → Trial Balance.',
      'End the period on the migration date and choose the accrual method.',
      'Choose Export → Export to Excel.',
    ],
    'balance-sheet': [
      'Open Reports → Business overview → Balance Sheet.',
      'End the period on the migration date and expand all rows.',
      'Choose Export → Export to Excel.',
    ],
  },
  xero: {
    'trial-balance': [
      'Open Accounting → Reports → Trial Balance.',
      'Set the date to the migration date and choose Update.',
      'Choose Export → Excel.',
    ],
    'balance-sheet': [
      'Open Accounting → Reports → Balance Sheet.',
      'Set the date to the migration date, compare it with no other period, and choose Update.',
      'Choose Export → Excel.',
    ],
  },
  manual: {
    'trial-balance': ['Download the template and write each account with its debit or credit on the migration date.'],
    'balance-sheet': ['Save the balance sheet of the migration date as Excel or CSV, with one account in each row.'],
  },
};

/**
 * Starts the day after the migration date, since the balances already contain that day. The
 * desktop columns are named one by one because the report can be set up without them;
 * analyzeLines, for example, works with account, split, name, memo and type. Xero is asked for
 * debit and credit as two columns where the desktop report has a single amount.
 */
export const historyExports: Record<Source, Steps> = {
  'quickbooks-desktop': [
    'Open Reports → Custom Reports → Transaction Detail.',
    'Begin the day after the migration date. Show the columns type, date, number, name, memo, account, split and amount.',
    'Choose Excel → Create New Worksheet and save it as CSV.',
  ],
  'quickbooks-online': [
    'Open Reports → For my accountant → Journal.',
    'Begin the day after the migration date and end today.',
    'Choose Export → Export to Excel.',
  ],
  xero: [
    'Open Accounting → Reports → Account Transactions and choose all accounts.',
    'Begin the day after the migration date and end today. Show the columns date, source, contact, description, reference, debit, credit and account.',
    'Choose Export → Excel.',
  ],
  manual: ['Download the template and write one row for each transaction after the migration date.'],
};

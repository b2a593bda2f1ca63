// The reports that there are in this room. Other rooms offer their own.
import type { ReportGroup } from '../../../frame/browser/entries.ts';

/**
 * Describes the reports without loading their code: titles and texts can be listed at once, and a
 * group's module is imported only when its `load` is called. The `key` identifies a report to
 * other code, for instance in `loadReport('stock-status')`, so changing one means changing those
 * who ask for it. Titles and texts are wording for the reader.
 */
export const reports: ReportGroup[] = [
  {
    title: 'Statements',
    // One module serves the whole group, so loading any statement brings the code of all of them.
    // `tracks` marks the reports that are split by a class or a location; the others in this group
    // go without it.
    load: () => import('./statements.ts'),
    reports: [
      { key: 'income-statement', title: 'Income Statement', text: 'What was earned and spent in a period' },
      { key: 'balance-sheet', title: 'Balance Sheet', text: 'What the company owns and owes on a day' },
      { key: 'cash-flow', title: 'Cash Flow Statement', text: 'Where the money in the bank came from and went' },
      {
        key: 'income-by-class',
        title: 'Profit & Loss by Class',
        text: 'The income statement with a column for each class',
        tracks: 'class',
      },
      {
        key: 'income-by-location',
        title: 'Profit & Loss by Location',
        text: 'The income statement with a column for each location',
        tracks: 'location',
      },
      {
        key: 'balance-sheet-by-location',
        title: 'Balance Sheet by Location',
        text: 'What each location owns and owes on a day',
        tracks: 'location',
      },
      {
        key: 'trend-analysis',
        title: 'Trend Analysis',
        text: 'How revenue, expenses and assets grew over periods of your own',
      },
    ],
  },
  {
    title: 'Ledgers',
    // These reports share a module as well. A new entry in this list therefore needs its code in
    // `ledgers.ts`, or a group with another `load`.
    load: () => import('./ledgers.ts'),
    reports: [
      { key: 'trial-balance', title: 'Trial Balance', text: 'Every account with its debit or credit balance' },
      { key: 'general-ledger', title: 'General Ledger', text: 'Every account with its entries in a period' },
      { key: 'journal', title: 'Journal', text: 'Every entry of a period with all its lines' },
      { key: 'account-detail', title: 'Transaction Detail by Account', text: 'What moved one account, line by line' },
      { key: 'chart-of-accounts', title: 'Chart of Accounts', text: 'All accounts with their type and balance' },
      { key: 'custom-report', title: 'Custom Report', text: 'The accounts, days and entries that you choose' },
    ],
  },
  {
    title: 'Customers',
    // The vendors below load the same module, which is evaluated only once however often it is
    // imported. As both groups meet there, their keys must differ: `ar-aging` is what customers
    // owe, `ap-aging` what vendors are owed.
    load: () => import('./parties.ts'),
    reports: [
      { key: 'customer-transactions', title: 'Customer Transactions', text: 'Every entry of one customer' },
      {
        key: 'ar-aging-with-payments',
        title: 'Receivables Aging with Payments',
        text: 'What each customer owes, and when they last paid',
      },
      {
        key: 'undeposited-funds',
        title: 'Undeposited Funds',
        text: 'Payments and cash sales that wait to be taken to the bank',
      },
      { key: 'progress-invoicing', title: 'Progress Invoicing', text: 'How far estimates are billed and paid' },
      { key: 'ar-aging', title: 'Receivables Aging', text: 'What each customer owes, by how late it is' },
      { key: 'ar-aging-detail', title: 'Receivables Aging Detail', text: 'Every open invoice by how late it is' },
      { key: 'open-invoices', title: 'Open Invoices', text: 'Invoices that are not paid in full, by due date' },
      { key: 'sales-by-customer', title: 'Sales by Customer', text: 'Who bought how much, and paid how much of it' },
      { key: 'payment-summary', title: 'Payments Received', text: 'What customers paid in a period, and how' },
    ],
  },
  {
    title: 'Vendors',
    // Mirrors much of the customers' group from the other side, with open bills in place of open
    // invoices. A change to `parties.ts` touches both groups.
    load: () => import('./parties.ts'),
    reports: [
      { key: 'vendor-transactions', title: 'Vendor Transactions', text: 'Every entry of one vendor' },
      { key: 'ap-aging', title: 'Payables Aging', text: 'What each vendor is owed, by how late it is' },
      { key: 'ap-aging-detail', title: 'Payables Aging Detail', text: 'Every open bill by how late it is' },
      { key: 'open-bills', title: 'Open Bills', text: 'Bills that are not paid in full, by due date' },
      {
        key: 'expenses-by-vendor',
        title: 'Expenses by Vendor',
        text: 'What was bought from whom, and how much of it is paid',
      },
    ],
  },
  {
    title: 'Taxes and Loans',
    // Sales tax is the one report listed here, although the title of the group is wider.
    load: () => import('./sales-tax.ts'),
    reports: [
      { key: 'sales-tax', title: 'Sales Tax Report', text: 'What was collected, and what is owed for the period' },
    ],
  },
  {
    title: 'Inventory',
    // The inventory workspace offers the same three reports and finds them by these keys, which
    // `reportTitles` in `inventory-reports.ts` repeats along with the titles. A key renamed in one
    // place only would leave that select asking for a report that this list no longer names.
    load: () => import('./stock.ts'),
    reports: [
      { key: 'inventory-activity', title: 'Inventory Activity', text: 'How adjustments changed the stock' },
      { key: 'inventory-valuation', title: 'Inventory Valuation', text: 'What the stock at each location is worth' },
      { key: 'stock-status', title: 'Stock Status', text: 'What is on hand, and what has to be ordered again' },
    ],
  },
];

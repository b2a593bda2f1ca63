// What a company's first month is closed by. From then on the list is its own.
import type { CheckKey } from '../../common/month-end.ts';

/**
 * The shape of one entry in the list below. Title, category and day_offset are required; a
 * description is given only where the title needs explaining.
 */
interface DefaultTask {
  title: string;
  description?: string;
  /**
   * Plain text, so the compiler won't notice a misspelt category; copy the spelling of its
   * neighbours exactly.
   */
  category: string;
  /**
   * Runs from 2 to 5 below and doesn't fall within a category, though it may between them: Banking
   * ends at 4, and the next category starts at 3.
   */
  day_offset: number;
  /**
   * Typed as CheckKey, so an unknown key fails to compile. Without a key the task has no result to
   * show, can't become not applicable, and is complete only once somebody signs it.
   */
  auto_check_key?: CheckKey;
}

/**
 * Sixteen tasks, thirteen of them with a check, and no check used twice. Entries of one category
 * stand together, and the lock comes last, after the work it seals. Keep both when adding a task.
 */
export const DEFAULT_TEMPLATE: readonly DefaultTask[] = [
  {
    title: 'Enter the last bills, receipts and sales of the month',
    description: 'Ask colleagues for what they still have. Anything later needs the month to be reopened.',
    category: 'Banking',
    day_offset: 2,
  },
  {
    title: 'Reconcile bank and credit card accounts',
    description: 'Each account against its statement, through the last day of the month.',
    category: 'Banking',
    day_offset: 3,
    auto_check_key: 'bank_reconciled',
  },
  {
    title: 'Deposit what customers have paid',
    category: 'Banking',
    day_offset: 3,
    auto_check_key: 'undeposited_funds',
  },
  {
    title: 'Clear suspense and uncategorized accounts',
    category: 'Banking',
    day_offset: 4,
    auto_check_key: 'suspense_clear',
  },
  {
    title: 'Finish drafts and approvals',
    category: 'Receivables and payables',
    day_offset: 3,
    auto_check_key: 'no_drafts',
  },
  {
    title: 'Review open customer invoices',
    description: 'Remind late customers, and write off what nobody will pay.',
    category: 'Receivables and payables',
    day_offset: 4,
    auto_check_key: 'ar_aging',
  },
  {
    title: 'Review unpaid bills',
    category: 'Receivables and payables',
    day_offset: 4,
    auto_check_key: 'ap_aging',
  },
  {
    title: 'Post depreciation',
    category: 'Assets and inventory',
    day_offset: 4,
    auto_check_key: 'depreciation_posted',
  },
  {
    title: 'Count the inventory',
    description: 'Adjust the books to what is really there.',
    category: 'Assets and inventory',
    day_offset: 4,
    auto_check_key: 'inventory_used',
  },
  {
    title: 'Review payroll liabilities',
    category: 'Payroll and taxes',
    day_offset: 4,
    auto_check_key: 'payroll_liabilities',
  },
  {
    title: 'Compare sales tax with the return',
    category: 'Payroll and taxes',
    day_offset: 5,
    auto_check_key: 'sales_tax_payable',
  },
  {
    title: 'Check that every entry balances',
    category: 'Review',
    day_offset: 5,
    auto_check_key: 'unbalanced_entries',
  },
  {
    title: 'Check the balance sheet',
    category: 'Review',
    day_offset: 5,
    auto_check_key: 'balance_sheet_balances',
  },
  {
    title: 'Book accruals and prepaid expenses',
    description: 'Costs of the month whose bills are still to come, and the month’s share of what was paid in advance.',
    category: 'Review',
    day_offset: 5,
  },
  {
    title: 'Compare the figures with last month’s',
    description: 'Explain what moved more than you would expect.',
    category: 'Review',
    day_offset: 5,
  },
  {
    title: 'Lock the month',
    category: 'Lock',
    day_offset: 5,
    auto_check_key: 'period_locked',
  },
];

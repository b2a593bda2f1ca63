// The chart of accounts that a new company starts with, unless it declines it or brings its own.
import type { AccountType } from '../../../frame/common/account-types.ts';
import type { Runner } from '../../../frame/server/database.ts';

/**
 * One account to insert. The place in the list matters only for income: without a mark, the first
 * entry of type Income becomes the default for sales.
 */
export interface ChartEntry {
  number: string;
  name: string;
  type: AccountType;
  /**
   * Left out here or in the next field, the key is missing from the JSON too, and the column
   * becomes NULL.
   */
  accountSubtype?: string;
  systemAccountType?: string;
  /** Takes what is sold without a word on its account. Otherwise the first account of income does. */
  isForSales?: true;
}

/** The templates for cash sales and expenses look for 'Cash', 'Sales Revenue' and 'Office Expenses'. */
const defaultChart: ChartEntry[] = [
  { number: '1000', name: 'Business Checking', type: 'Bank', accountSubtype: 'checking' },
  { number: '1010', name: 'Business Savings', type: 'Bank', accountSubtype: 'savings' },
  { number: '1050', name: 'Cash', type: 'Bank', accountSubtype: 'cash' },
  {
    number: '1200',
    name: 'Accounts Receivable',
    type: 'Accounts Receivable',
    systemAccountType: 'accounts_receivable',
  },
  { number: '1250', name: 'Undeposited Funds', type: 'Other Current Asset', systemAccountType: 'undeposited_funds' },
  { number: '1300', name: 'Inventory', type: 'Inventory' },
  { number: '1400', name: 'Prepaid Expenses', type: 'Prepayment' },
  { number: '1500', name: 'Furniture and Equipment', type: 'Fixed Asset' },
  { number: '1590', name: 'Accumulated Depreciation', type: 'Fixed Asset' },
  { number: '2000', name: 'Accounts Payable', type: 'Accounts Payable', systemAccountType: 'accounts_payable' },
  { number: '2100', name: 'Credit Card', type: 'Credit Card' },
  { number: '2200', name: 'Sales Tax Payable', type: 'Other Current Liability' },
  { number: '2300', name: 'Payroll Liabilities', type: 'Other Current Liability' },
  { number: '2700', name: 'Long-Term Loan', type: 'Long-Term Liability' },
  { number: '3000', name: "Owner's Equity", type: 'Equity', accountSubtype: 'owners_equity' },
  { number: '3050', name: 'Opening Balance Equity', type: 'Equity' },
  { number: '3900', name: 'Retained Earnings', type: 'Equity', accountSubtype: 'retained_earnings' },
  { number: '4000', name: 'Sales Revenue', type: 'Income' },
  { number: '4010', name: 'Services', type: 'Income' },
  { number: '4900', name: 'Interest Income', type: 'Other Income' },
  { number: '5000', name: 'Cost of Goods Sold', type: 'Cost of Goods Sold' },
  { number: '6000', name: 'Salaries and Wages', type: 'Expense' },
  { number: '6050', name: 'Payroll Taxes', type: 'Expense' },
  { number: '6100', name: 'Rent', type: 'Expense' },
  { number: '6150', name: 'Utilities', type: 'Expense' },
  { number: '6200', name: 'Office Expenses', type: 'Expense' },
  { number: '6300', name: 'Software and Subscriptions', type: 'Expense' },
  { number: '6400', name: 'Insurance', type: 'Expense' },
  { number: '6500', name: 'Travel', type: 'Expense' },
  { number: '6550', name: 'Meals', type: 'Expense' },
  { number: '6600', name: 'Marketing and Advertising', type: 'Expense' },
  { number: '6700', name: 'Professional Fees', type: 'Expense' },
  { number: '6800', name: 'Repairs and Maintenance', type: 'Expense' },
  { number: '6850', name: 'Bank Charges', type: 'Expense' },
  { number: '6900', name: 'Depreciation', type: 'Expense' },
  { number: '7000', name: 'Interest Expense', type: 'Other Expense' },
];

/**
 * The columns of the company that a choice may go by; either can be null.
 */
export interface ChartOwner {
  reporting_standard: string | null;
  fund_type: string | null;
}

/**
 * Gets the usual chart as well, so that it can build on it, and answers null to leave the company
 * to the next choice. The usual chart is the shared array itself, hence readonly.
 */
type ChartChoice = (company: ChartOwner, usual: readonly ChartEntry[]) => readonly ChartEntry[] | null;

/**
 * Filled while areas connect and kept for the life of the process. A Set goes through its entries
 * in the order they were added and holds the same function only once.
 */
const choices = new Set<ChartChoice>();

/** For an area's `connect`: the charts of companies that don't report as a business does. */
export function offerChart(choose: ChartChoice): void {
  choices.add(choose);
}

/**
 * Asks the choices in the order they were offered; the first chart wins and later choices aren't
 * asked.
 */
export function chartFor(company: ChartOwner): readonly ChartEntry[] {
  for (const choose of choices) {
    const chart = choose(company, defaultChart);
    // An empty array is truthy, so it counts as a chart and the company gets no accounts from it.
    // Only null passes the question on.
    if (chart) return chart;
  }
  return defaultChart;
}

/** For a company without accounts, in the transaction that creates it. */
export async function createDefaultChart(client: Runner, companyId: number): Promise<void> {
  // This has to go through the caller's client: the company's row isn't committed yet, so another
  // connection wouldn't see it.
  const { rows } = await client.query<ChartOwner>('SELECT reporting_standard, fund_type FROM companies WHERE id = $1', [
    companyId,
  ]);
  await insertChart(client, companyId, chartFor(rows[0]!));
}

/**
 * Inserts the chart in one statement, then points the company to its account for sales. It doesn't
 * look for accounts that are there already. An entry marked `isForSales` must have the type
 * Income, since the second statement looks for name and type together; with another type the
 * default stays empty. A default that the company has already is kept.
 */
export async function insertChart(client: Runner, companyId: number, chart: readonly ChartEntry[]): Promise<void> {
  // The quoted column names must match the keys of ChartEntry letter for letter, as unquoted ones
  // would be folded to lower case and read as NULL. `isForSales` isn't listed and so never reaches
  // the table. Entries of type Bank also get is_bank_account.
  await client.query(
    `INSERT INTO accounts
       (company_id, account_number, account_name, account_type, account_subtype, system_account_type, is_bank_account)
     SELECT $1, number, name, type, "accountSubtype", "systemAccountType", type = 'Bank'
     FROM jsonb_to_recordset($2) AS chart (number text, name text, type text, "accountSubtype" text, "systemAccountType" text)`,
    [companyId, JSON.stringify(chart)],
  );
  // What is sold without a word on its account is a sale, and not "uncategorized".
  await client.query(
    `UPDATE companies SET default_income_account_id = (
       SELECT id FROM accounts WHERE company_id = $1 AND account_name = $2 AND account_type = 'Income' LIMIT 1
     ) WHERE id = $1 AND default_income_account_id IS NULL`,
    [companyId, (chart.find((account) => account.isForSales) ?? chart.find(({ type }) => type === 'Income'))?.name],
  );
}

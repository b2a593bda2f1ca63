// The charts of accounts that non-profits and the funds of governments begin with.
import type { ChartEntry, ChartOwner } from '../../ledger/server/accounts/default-chart.ts';
import { govFundTypeInfo } from '../common/fund-types.ts';

/**
 * Spread into the entries for receivables, whose number and name differ by chart: 1100 for
 * customers in the proprietary one, 1200 in the other two. The type and the system role stay the
 * same in each, and the const assertion keeps both from widening to plain strings when they are
 * spread.
 */
const receivable = { type: 'Accounts Receivable', systemAccountType: 'accounts_receivable' } as const;
/**
 * A whole entry, number included, because the three fund charts place it alike at 2000. The
 * non-profit chart doesn't use it; chooseChart keeps whatever payable account the usual chart
 * brings.
 */
const payable = {
  number: '2000',
  name: 'Accounts Payable',
  type: 'Accounts Payable',
  systemAccountType: 'accounts_payable',
} as const;

/** Of funds that charge for what they do: full accrual, and a net position instead of a fund balance. */
export const GASB_PROPRIETARY_DEFAULT_ACCOUNTS: readonly ChartEntry[] = [
  { number: '1010', name: 'Cash and Investments', type: 'Bank' },
  { number: '1100', name: 'Customer Accounts Receivable', ...receivable },
  { number: '1300', name: 'Due from Other Funds', type: 'Other Current Asset' },
  { number: '1500', name: 'Inventory of Supplies', type: 'Inventory' },
  { number: '1600', name: 'Prepaid Items', type: 'Prepayment' },
  { number: '1700', name: 'Capital Assets', type: 'Fixed Asset' },
  { number: '1750', name: 'Accumulated Depreciation', type: 'Fixed Asset' },
  payable,
  { number: '2100', name: 'Salaries and Benefits Payable', type: 'Other Current Liability' },
  { number: '2200', name: 'Due to Other Funds', type: 'Other Current Liability' },
  { number: '2400', name: 'Customer Deposits', type: 'Other Current Liability' },
  { number: '2600', name: 'Revenue Bonds Payable', type: 'Long-Term Liability' },
  {
    number: '3000',
    name: 'Net Investment in Capital Assets',
    type: 'Equity',
    accountSubtype: 'net_position_capital_assets',
  },
  { number: '3100', name: 'Net Position - Restricted', type: 'Equity', accountSubtype: 'net_position_restricted' },
  { number: '3900', name: 'Net Position - Unrestricted', type: 'Equity', accountSubtype: 'net_position_unrestricted' },
  { number: '4000', name: 'Charges for Services', type: 'Income' },
  { number: '4100', name: 'Connection Fees', type: 'Income' },
  { number: '4600', name: 'Investment Earnings', type: 'Other Income' },
  { number: '4900', name: 'Miscellaneous Revenue', type: 'Other Income' },
  { number: '5000', name: 'Salaries and Benefits', type: 'Expense' },
  { number: '5100', name: 'Supplies and Materials', type: 'Expense' },
  { number: '5200', name: 'Utilities', type: 'Expense' },
  { number: '5300', name: 'Repairs and Maintenance', type: 'Expense' },
  { number: '5400', name: 'Contractual Services', type: 'Expense' },
  { number: '5500', name: 'Depreciation Expense', type: 'Expense' },
  { number: '5600', name: 'Interest Expense', type: 'Expense' },
];

/**
 * Equity here is fund balance, split by how firmly the money is bound. Four of those accounts are
 * built from their names, and the position of a name sets its number: Committed has index 2, so it
 * becomes 3200 with the subtype fund_balance_committed. A name put in before it would move it to
 * 3300, so new names belong at the end. Unassigned stands apart to keep 3900.
 */
const governmental: readonly ChartEntry[] = [
  { number: '1010', name: 'Cash and Investments', type: 'Bank' },
  { number: '1100', name: 'Taxes Receivable', type: 'Other Current Asset' },
  { number: '1200', name: 'Accounts Receivable', ...receivable },
  { number: '1300', name: 'Due from Other Funds', type: 'Other Current Asset' },
  { number: '1400', name: 'Due from Other Governments', type: 'Other Current Asset' },
  { number: '1500', name: 'Inventory of Supplies', type: 'Inventory' },
  { number: '1600', name: 'Prepaid Items', type: 'Prepayment' },
  { number: '1700', name: 'Capital Assets', type: 'Fixed Asset' },
  { number: '1750', name: 'Accumulated Depreciation', type: 'Fixed Asset' },
  payable,
  { number: '2100', name: 'Salaries and Benefits Payable', type: 'Other Current Liability' },
  { number: '2200', name: 'Due to Other Funds', type: 'Other Current Liability' },
  { number: '2300', name: 'Unearned Revenue', type: 'Other Current Liability' },
  { number: '2600', name: 'Bonds Payable', type: 'Long-Term Liability' },
  ...['Nonspendable', 'Restricted', 'Committed', 'Assigned'].map(
    (name, index): ChartEntry => ({
      number: String(3000 + index * 100),
      name: `Fund Balance - ${name}`,
      type: 'Equity',
      accountSubtype: `fund_balance_${name.toLowerCase()}`,
    }),
  ),
  { number: '3900', name: 'Fund Balance - Unassigned', type: 'Equity', accountSubtype: 'fund_balance_unassigned' },
  { number: '4000', name: 'Property Taxes', type: 'Income' },
  { number: '4050', name: 'Sales Taxes', type: 'Income' },
  { number: '4100', name: 'Intergovernmental Aid', type: 'Income' },
  { number: '4200', name: 'Licenses and Permits', type: 'Income' },
  { number: '4300', name: 'Charges for Services', type: 'Income', isForSales: true },
  { number: '4400', name: 'Fines and Forfeitures', type: 'Income' },
  { number: '4600', name: 'Investment Earnings', type: 'Other Income' },
  { number: '4800', name: 'Transfers In', type: 'Other Income' },
  { number: '4900', name: 'Miscellaneous Revenue', type: 'Other Income' },
  { number: '5000', name: 'General Government', type: 'Expense' },
  { number: '5100', name: 'Public Safety', type: 'Expense' },
  { number: '5200', name: 'Public Works', type: 'Expense' },
  { number: '5300', name: 'Health and Welfare', type: 'Expense' },
  { number: '5400', name: 'Parks and Recreation', type: 'Expense' },
  { number: '5500', name: 'Depreciation Expense', type: 'Expense' },
  { number: '5600', name: 'Interest on Long-Term Debt', type: 'Expense' },
  { number: '5800', name: 'Transfers Out', type: 'Other Expense' },
];

/** All of it belongs to others. */
const fiduciary: readonly ChartEntry[] = [
  { number: '1010', name: 'Cash and Investments', type: 'Bank' },
  { number: '1200', name: 'Accounts Receivable', ...receivable },
  payable,
  { number: '2200', name: 'Due to Other Funds', type: 'Other Current Liability' },
  { number: '2300', name: 'Due to Beneficiaries', type: 'Other Current Liability' },
  { number: '3100', name: 'Net Position - Restricted', type: 'Equity', accountSubtype: 'net_position_restricted' },
  { number: '4000', name: 'Contributions', type: 'Income' },
  { number: '4600', name: 'Investment Earnings', type: 'Other Income' },
  { number: '5000', name: 'Benefits and Distributions', type: 'Expense' },
  { number: '5100', name: 'Administrative Expenses', type: 'Expense' },
];

/**
 * Picks the chart by the category of the fund, not by its exact type: enterprise and
 * internal_service share the proprietary one. Null or an unknown type falls back to governmental,
 * because govFundTypeInfo answers that category for whatever it can't find.
 */
export function fundChart(fundType: string | null): readonly ChartEntry[] {
  const { category } = govFundTypeInfo(fundType);
  // The keys have to be spelled like the members of FundCategory, which is why the constants above
  // carry those names. What comes back is the shared constant itself, not a copy, so callers must
  // leave it unchanged.
  return { governmental, fiduciary, proprietary: GASB_PROPRIETARY_DEFAULT_ACCOUNTS }[category];
}

/** Owned by nobody, so all of it is net assets. */
const netAssets: readonly ChartEntry[] = [
  {
    number: '3000',
    name: 'Net Assets Without Donor Restrictions',
    type: 'Equity',
    accountSubtype: 'net_assets_without_donor_restrictions',
  },
  { number: '3050', name: 'Opening Balance Equity', type: 'Equity' },
  {
    number: '3100',
    name: 'Net Assets With Donor Restrictions',
    type: 'Equity',
    accountSubtype: 'net_assets_with_donor_restrictions_temporary',
  },
  {
    number: '3200',
    name: 'Net Assets With Permanent Donor Restrictions',
    type: 'Equity',
    accountSubtype: 'net_assets_with_donor_restrictions_permanent',
  },
];

/**
 * Kept apart from the net assets because it is income: chooseChart puts it at the very end,
 * whatever its number. The governmental chart uses 4050 for sales taxes, which doesn't clash,
 * since a company gets one chart or the other.
 */
const contributions: ChartEntry = { number: '4050', name: 'Contributions', type: 'Income' };

/**
 * Null means that no special chart applies to the company's standard. Under gasb the usual chart
 * is ignored altogether and the fund type decides. Under fasb_958 the usual chart stays, except
 * that its equity accounts give way to net assets and contributions are added.
 */
export function chooseChart(company: ChartOwner, usual: readonly ChartEntry[]): readonly ChartEntry[] | null {
  if (company.reporting_standard === 'gasb') return fundChart(company.fund_type);
  if (company.reporting_standard !== 'fasb_958') return null;
  // One test serves both to find the place and to drop the accounts; if the two differed, the
  // place would no longer fit the filtered list.
  const isEquity = ({ type }: ChartEntry) => type === 'Equity';
  // Taken from the unfiltered list, yet right for the filtered one, since nothing before the first
  // equity account is removed. It relies on the usual chart having such an account.
  const place = usual.findIndex(isEquity);
  // With bank, payable, equity, equity, income the place is 2. Filtering leaves bank, payable,
  // income; the four net asset accounts go in at 2, before income, and contributions follow last.
  // The usual chart itself isn't altered, as both filter and toSpliced make new arrays.
  return [...usual.filter((account) => !isEquity(account)).toSpliced(place, 0, ...netAssets), contributions];
}

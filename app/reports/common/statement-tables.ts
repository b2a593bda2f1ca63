// Statements as tables, for every way in which they leave the system.
import { toCents } from '../../frame/common/money.ts';
import { arrangeAccounts, isWorthARow, type TreeRow } from './account-tree.ts';
import {
  describeDay,
  describePeriod,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  type TableContext,
} from './report-table.ts';
import { balanceSections, incomeSections } from './sections.ts';
import type { BalanceSheet, ComparedSection, Comparison, IncomeStatement, StatementAccount } from './statements.ts';

const amount = (title: string): ReportColumn => ({ title, type: 'amount' });

/**
 * Lays out the sections in their fixed order, with sums between them. All totals come from the
 * report and aren't added up here, so they hold even where hideZeros drops accounts. Gross profit
 * and net income have rows even if the sections around them are left out.
 */
export function incomeStatementTable(report: IncomeStatement, context: TableContext): ReportTable {
  const { totals } = report;
  // One name picks both the labels and the accounts, so the keys of incomeSections must be the
  // same as those of the report.
  const section = (name: keyof typeof incomeSections, total: number) =>
    sectionRows(incomeSections[name], report[name], (account) => account.periodActivity, total, context);
  const rows = [
    ...section('income', totals.totalIncome),
    ...section('costOfGoodsSold', totals.totalCOGS),
    totalRow('Gross Profit', totals.grossProfit),
    ...section('expenses', totals.totalExpenses),
    ...section('otherIncome', totals.totalOtherIncome),
    ...section('otherExpenses', totals.totalOtherExpenses),
    { ...totalRow('Net Income', totals.netIncome), kind: 'grand' as const },
  ];
  return {
    title: 'Income Statement',
    period: describePeriod(report.dateFrom, report.dateTo),
    columns: [amount('Amount')],
    ...headOf(report, context),
    rows,
  };
}

/**
 * Works like the income statement, but with balances on one day instead of activity over a period.
 * It has two grand rows, total assets and total liabilities and equity, so that readers can hold
 * one against the other.
 */
export function balanceSheetTable(report: BalanceSheet, context: TableContext): ReportTable {
  const { totals } = report;
  const section = (name: keyof typeof balanceSections, total: number) =>
    sectionRows(balanceSections[name], report[name], (account) => account.balance, total, context);
  const rows = [
    ...section('currentAssets', totals.totalCurrentAssets),
    ...section('fixedAssets', totals.totalFixedAssets),
    ...section('otherAssets', totals.totalOtherAssets),
    { ...totalRow('Total Assets', totals.totalAssets), kind: 'grand' as const },
    ...section('currentLiabilities', totals.totalCurrentLiabilities),
    ...section('longTermLiabilities', totals.totalLongTermLiabilities),
    totalRow('Total Liabilities', totals.totalLiabilities),
    ...section('equity', totals.totalEquity),
    { ...totalRow('Total Liabilities and Equity', liabilitiesAndEquity(report)), kind: 'grand' as const },
  ];
  return {
    title: 'Balance Sheet',
    period: describeDay(report.asOfDate),
    columns: [amount('Balance')],
    ...headOf(report, context),
    rows,
  };
}

/**
 * Added in whole cents, because sums of decimals drift: 0.1 + 0.2 gives 0.30000000000000004, while
 * 10 + 20 cents give exactly 0.3.
 */
export function liabilitiesAndEquity({ totals }: Pick<BalanceSheet, 'totals'>): number {
  return (toCents(totals.totalLiabilities)! + toCents(totals.totalEquity)!) / 100;
}

/**
 * What all statements have in common. The filters are an empty list where the context has none,
 * since the table requires one.
 */
function headOf(
  { accountingMethod }: { accountingMethod: ReportTable['basis'] },
  { company, filters = [] }: TableContext,
) {
  return { company, basis: accountingMethod, filters, labelTitle: 'Account' };
}

const totalRow = (label: string, value: number): ReportRow => ({ kind: 'total', label, depth: 0, values: [value] });

/** Empty where there is nothing to see. */
function sectionRows<Account extends StatementAccount>(
  { label, totalLabel }: { label: string; totalLabel: string },
  accounts: readonly Account[],
  amountOf: (account: Account) => number,
  total: number,
  { hideZeros = false }: TableContext,
): ReportRow[] {
  // Gives heading, accounts and total of one section. The amounts are wrapped in a list because
  // arrangeAccounts works with one value for each column, and here there is a single column.
  const rows = arrangeAccounts(accounts, (account) => [amountOf(account)], { hideZeros, ownRows: true });
  // Left out only if no account has a row and the total isn't worth one either. Otherwise heading
  // and total stay, so an amount that counts in the sums further down can still be found.
  if (rows.length === 0 && !isWorthARow([toCents(total)!])) return [];
  return [
    { kind: 'section', label, depth: 0, values: [] },
    ...rows.map((row) => accountRow(row, row.values)),
    totalRow(totalLabel, total),
  ];
}

function accountRow(
  { id, accountName, accountNumber, depth, isParent, isOwn }: TreeRow,
  values: ReportRow['values'],
): ReportRow {
  // The row for what was posted to a parent itself goes without the number, which its parent row
  // already bears. Only a numeric id becomes an accountId, so other rows have no account to open.
  return {
    kind: 'account',
    label: accountName,
    number: isOwn ? null : accountNumber,
    depth,
    isParent,
    isOwn,
    values,
    ...(typeof id === 'number' ? { accountId: id } : {}),
  };
}

export interface ComparisonOptions extends TableContext {
  /** Both show only where there are two columns. */
  showAmountChange?: boolean;
  /**
   * Both options count as true when left out; only false hides the column.
   */
  showPercentChange?: boolean;
}

/** Sums over several sections stand below the last one of these, as in the statement of a single period. */
export const sumsBelow = new Map<string, string>([
  ['Gross Profit', incomeSections.costOfGoodsSold.label],
  ['Total Assets', balanceSections.otherAssets.label],
  ['Total Liabilities', balanceSections.longTermLiabilities.label],
]);

/**
 * Sets the periods side by side, one column each. Every row gets its values through withChanges,
 * which must append the changes under the same conditions and in the same order as the columns are
 * pushed here, or figures would stand under the wrong heads.
 */
export function comparisonTable(report: Comparison, options: ComparisonOptions): ReportTable {
  const { hideZeros = false, showAmountChange = true, showPercentChange = true } = options;
  // A change needs exactly two periods, the newer one first; with three or more it would be
  // unclear which two are meant.
  const hasChanges = report.periods.length === 2;
  const columns = report.periods.map((period) => amount(period.label));
  if (hasChanges && showAmountChange) columns.push(amount('$ Change'));
  if (hasChanges && showPercentChange) columns.push({ title: '% Change', type: 'change' });
  // With both changes shown, [120, 100] becomes [120, 100, 20, 20]: 20 dollars and 20 percent
  // more.
  const withChanges = (values: readonly number[]) => [
    ...values,
    ...(hasChanges && showAmountChange ? [amountChange(values)] : []),
    ...(hasChanges && showPercentChange ? [percentChange(values)] : []),
  ];
  // A section disappears only if it has neither rows nor a total worth showing in some period. If
  // just the total is left, a line without values explains why no accounts are listed.
  const rowsOf = (section: ComparedSection): ReportRow[] => {
    const rows = arrangeAccounts(section.rows, (row) => row.values, { hideZeros });
    if (rows.length === 0 && !isWorthARow(section.total.map((each) => toCents(each)!))) return [];
    return [
      { kind: 'section', label: section.label, depth: 0, values: [] },
      // Cents that are hidden one by one may add up.
      ...(rows.length > 0 ? [] : [{ kind: 'line' as const, label: 'No accounts with activity', depth: 0, values: [] }]),
      ...rows.map((row) => accountRow(row, withChanges(row.values))),
      { kind: 'total', label: section.totalLabel, depth: 0, values: withChanges(section.total) },
    ];
  };
  // Called with a section, it gives the sums that stand below it. Called without one, it gives
  // those that sumsBelow doesn't know, because undefined then equals undefined; they end the
  // table. The labels in the map must therefore match those of the report exactly.
  const sumsAfter = (section?: ComparedSection): ReportRow[] =>
    report.summary
      .filter(({ label }) => sumsBelow.get(label) === section?.label)
      .map(({ label, values, emphasis }) => {
        return { kind: emphasis ? 'grand' : 'total', label, depth: 0, values: withChanges(values) };
      });
  return {
    title: report.report === 'balance-sheet' ? 'Balance Sheet Comparison' : 'Income Statement Comparison',
    period: report.periods.map((period) => period.label).join('  |  '),
    columns,
    ...headOf(report, options),
    rows: [...report.sections.flatMap((section) => [...rowsOf(section), ...sumsAfter(section)]), ...sumsAfter()],
  };
}

/** How much more the first amount is than the second. */
export function amountChange([newer = 0, older = 0]: readonly number[]): number {
  // Counted in cents, so that no stray fractions appear. A missing amount counts as 0.
  return (toCents(newer)! - toCents(older)!) / 100;
}

/** The same in percent of what the older amount was, whatever its sign; null where that was nothing. */
export function percentChange(values: readonly number[]): number | null {
  // Divides by the size of the older amount, so that the sign tells the direction: from -200 to
  // -100 is 100 more, and 100 * 10,000 / 20,000 gives 50, not -50. The factor 10,000 turns dollars
  // into cents and the ratio into percent. A null is later written as a blank cell.
  const older = toCents(values[1] ?? 0)!;
  return older === 0 ? null : (amountChange(values) * 10_000) / Math.abs(older);
}

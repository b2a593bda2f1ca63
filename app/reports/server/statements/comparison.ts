// Income statements or balance sheets of several periods side by side. Each column has the figures of the single
// statement, since both come from the same functions.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  type CompareMode,
  cmpPeriodLabel,
  comparedPeriods,
  compareModes,
  isTwoColumnMode,
  mostComparedPeriods,
} from '../../common/comparison-periods.ts';
import { balanceSections, incomeSections } from '../../common/sections.ts';
import { liabilitiesAndEquity } from '../../common/statement-tables.ts';
import type {
  ComparedRow,
  ComparedSection,
  Comparison,
  StatementAccount,
  StatementRowId,
} from '../../common/statements.ts';
import { cachedReport } from '../engine/report-cache.ts';
import { type ReportCall, readPeriod, readReportCompany, readReportDate, readScope } from '../engine/report-scope.ts';
import { readBalanceSheets } from './balance-sheet.ts';
import { readIncomeStatements } from './income-statement.ts';

/**
 * Used when `comparePeriods` yields no number.
 */
const usualCount = 3;

/**
 * Takes `report` ('income-statement' or 'balance-sheet'), `compareMode`, `comparePeriods` and the parameters of the
 * statement itself.
 */
export function comparisonHandler(call: ReportCall): Promise<Comparison> {
  const { report, compareMode: mode = 'previous-period' } = call.query;
  if (report !== 'income-statement' && report !== 'balance-sheet')
    throw badRequest("report must be 'income-statement' or 'balance-sheet'");
  // `Object.hasOwn` looks at the table's own keys only, so an inherited name such as `toString` is
  // refused too. The cast to `CompareMode` below rests on this check.
  if (!Object.hasOwn(compareModes, mode)) throw badRequest('compareMode is none of those that are offered');
  // A mode of two columns fixes the count, and `comparePeriods` is then ignored.
  const count = isTwoColumnMode(mode) ? 2 : (readId(call.query.comparePeriods) ?? usualCount);
  // Each period is one more column to compute, so the count is bounded before anything is read.
  if (count > mostComparedPeriods) throw badRequest(`At most ${mostComparedPeriods} periods can be compared`);
  const isSheet = report === 'balance-sheet';
  const asOfDate = readReportDate(call, 'asOfDate');
  // A sheet has one date, but periods are counted from a span: 2025-09-10 becomes 2025-09-01 to
  // 2025-09-10.
  const period = isSheet ? monthOf(asOfDate ?? todayLocal()) : readPeriod(call);
  // With no date given, the periods hang on today, and the report gets no key.
  const isNamed = isSheet ? asOfDate !== null : readPeriod(call).isNamed;
  return cachedReport(call.companyId, `comparison-${report}`, async (client) => {
    const { basis, fiscalYearEnd } = await readReportCompany(client, call.companyId);
    const scope = readScope(call, basis);
    // The fiscal year's end matters to modes that step by years: for 06-30, a sheet of Sep 10,
    // 2025 in mode `years` stands beside Jun 30, 2025 and Jun 30, 2024.
    const periods = comparedPeriods(period, mode as CompareMode, count, fiscalYearEnd);
    // The key holds the first period, the mode and the count that was settled on, from which the
    // other periods follow. The kind of report is in the cache's name instead.
    return {
      key: isNamed ? `cmp1_${mode}_${count}_${period.from}_${period.to}_${scope.key}` : null,
      compute: async () => {
        // A balance sheet depends on the end of its period only.
        const dates = periods.map(({ to }) => to);
        const compared = isSheet
          ? compareSheets(await readBalanceSheets(client, scope, fiscalYearEnd, dates))
          : compareIncome(await readIncomeStatements(client, scope, periods));
        return {
          report,
          accountingMethod: scope.basis,
          periods: periods.map(({ from, to }) => {
            // For a sheet both arguments are the same day, so the label is one date, such as "Sep
            // 10, 2025".
            return { label: cmpPeriodLabel(isSheet ? to : from, to), dateFrom: from, dateTo: to };
          }),
          ...compared,
        };
      },
    };
  });
}

/** A balance sheet is compared with those of other months' ends, or of the same day in other months. */
const monthOf = (date: string) => ({ from: `${date.slice(0, 8)}01`, to: date });

/**
 * The part that doesn't depend on what the columns stand for, which lets the statements by class
 * and location use the same two functions.
 */
type Compared = Pick<Comparison, 'sections' | 'summary'>;

/**
 * Takes one statement for each column, in order. They may differ in period or in scope: nothing
 * here looks at their dates.
 */
export function compareIncome(statements: Awaited<ReturnType<typeof readIncomeStatements>>): Compared {
  const totals = statements.map((statement) => statement.totals);
  // Ties the name of a section to the name of its total, both checked against the types.
  // `periodActivity` is renamed to `amount`, so that `alignRows` serves sheets as well.
  const section = (name: keyof typeof incomeSections, total: keyof (typeof totals)[0]) =>
    alignRows(
      incomeSections[name],
      statements.map((statement) => statement[name].map((row) => ({ ...row, amount: row.periodActivity }))),
      totals.map((each) => each[total]),
    );
  return {
    sections: [
      section('income', 'totalIncome'),
      section('costOfGoodsSold', 'totalCOGS'),
      section('expenses', 'totalExpenses'),
      section('otherIncome', 'totalOtherIncome'),
      section('otherExpenses', 'totalOtherExpenses'),
    ],
    summary: [
      { label: 'Gross Profit', values: totals.map((each) => each.grossProfit), emphasis: false },
      { label: 'Net Income', values: totals.map((each) => each.netIncome), emphasis: true },
    ],
  };
}

/**
 * Works as `compareIncome` does, but an account's amount is its balance on the day. Total assets
 * and total liabilities and equity are taken from separate figures, so the two lines show whether
 * each column balances.
 */
export function compareSheets(sheets: Awaited<ReturnType<typeof readBalanceSheets>>): Compared {
  const totals = sheets.map((sheet) => sheet.totals);
  const section = (name: keyof typeof balanceSections, total: keyof (typeof totals)[0]) =>
    alignRows(
      balanceSections[name],
      sheets.map((sheet) => sheet[name].map((row) => ({ ...row, amount: row.balance }))),
      totals.map((each) => each[total]),
    );
  return {
    sections: [
      section('currentAssets', 'totalCurrentAssets'),
      section('fixedAssets', 'totalFixedAssets'),
      section('otherAssets', 'totalOtherAssets'),
      section('currentLiabilities', 'totalCurrentLiabilities'),
      section('longTermLiabilities', 'totalLongTermLiabilities'),
      section('equity', 'totalEquity'),
    ],
    summary: [
      { label: 'Total Assets', values: totals.map((each) => each.totalAssets), emphasis: true },
      { label: 'Total Liabilities', values: totals.map((each) => each.totalLiabilities), emphasis: false },
      { label: 'Total Liabilities and Equity', values: sheets.map(liabilitiesAndEquity), emphasis: true },
    ],
  };
}

/** Puts the amounts of each account beside each other. One that a period doesn't list did nothing then. */
function alignRows(
  { label, totalLabel }: { label: string; totalLabel: string },
  columns: readonly (StatementAccount & { amount: number })[][],
  total: number[],
): ComparedSection {
  // A map keeps the order in which ids first appear, so an account that only a later column lists
  // comes after those of the earlier ones.
  const rows = new Map<StatementRowId, ComparedRow>();
  columns.forEach((accounts, column) => {
    for (const { id, accountName, accountNumber, parentAccountId, amount } of accounts) {
      // The name and number come from the first column that lists the account. All values start at
      // 0: one listed only in the second of two columns with 5 ends as [0, 5].
      const row = rows.get(id) ?? {
        ...{ id, accountName, accountNumber, parentAccountId },
        values: columns.map(() => 0),
      };
      row.values[column] = amount;
      rows.set(id, row);
    }
  });
  // The totals are those of the statements, not sums of the rows made here.
  return { label, totalLabel, rows: [...rows.values()], total };
}

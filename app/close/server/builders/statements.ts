// The statements of a pack, with the periods that it compares them with. They are those of the report screens.

import type { Comparison } from '../../../cfo/common/profitability/profitability.ts';
import { figureFor } from '../../../cfo/server/board-reports/board-report.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { arrangeAccounts } from '../../../reports/common/account-tree.ts';
import { fmtDate, type TableModel, type TableRow } from '../../../reports/common/board-packs/table-model.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import {
  type CashActivity,
  type CashFlow,
  type CashSection,
  cashSections,
  describeFinancing,
} from '../../../reports/common/cash-flow.ts';
import { type ComparedPeriod, cmpAddMonths, comparedPeriods } from '../../../reports/common/comparison-periods.ts';
import { sumsBelow } from '../../../reports/common/statement-tables.ts';
import type { Comparison as ComparedStatement } from '../../../reports/common/statements.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { readBalanceSheets } from '../../../reports/server/statements/balance-sheet.ts';
import { compareIncome, compareSheets } from '../../../reports/server/statements/comparison.ts';
import { readIncomeStatements } from '../../../reports/server/statements/income-statement.ts';
import { type BuildPackReport, filterDescription, filterQuery, readPackScope } from './report-filters.ts';

/**
 * Translates the comparisons of a pack into the mode names that comparedPeriods takes.
 */
const modes = { prior_period: 'previous-period', prior_year: 'previous-year' } as const;

/** As many whole months before, or the same days of the year before. */
const comparePeriod = (period: ComparedPeriod, comparison: Comparison): ComparedPeriod =>
  comparedPeriods(period, modes[comparison], 2, null)[1]!;

/** With more columns a paper has no room for it. */
const mostColumnsWithChange = 4;

/** How much the first column differs from the first one that it is compared with. */
function withChange(model: TableModel, cmpIdx: number | null): TableModel {
  // Without a comparison, or with an index beyond the columns, the model goes back unchanged. The
  // limit counts the columns before the new one is added: four become five, while five stay five.
  const compared = cmpIdx === null ? undefined : model.columns[cmpIdx];
  if (!compared || model.columns.length > mostColumnsWithChange) return model;
  return {
    ...model,
    columns: [...model.columns, { label: 'Change', sub: `vs ${compared.label}`, highlightNegative: true }],
    rows: model.rows.map((row) => {
      // Headings have no values and must stay that way, or they would get a lone amount in the
      // last column.
      if (!row.values) return row;
      // The change is the first column less the compared one, in cents: 1,200 against 1,000 gives
      // 200, for costs as well as for income. If either side isn't a number the change is null,
      // since taking a blank for zero would show a change nobody can vouch for.
      const [current, before] = [row.values[0], row.values[cmpIdx!]];
      const isKnown = typeof current === 'number' && typeof before === 'number';
      const change = isKnown ? centsToNumber(toCents(current)! - toCents(before)!) : null;
      return { ...row, values: [...row.values, change] };
    }),
  };
}

/** Accounts with their own amounts below the name of their section, sums where the statement has them. */
function statementRows({ sections, summary }: Pick<ComparedStatement, 'sections' | 'summary'>): TableRow[] {
  // Finds the sums that stand below a given section. Called without a label, it finds those that
  // have no entry in sumsBelow, because get returns undefined for them; these close the statement.
  const sumsAfter = (label?: string): TableRow[] =>
    summary
      .filter((sum) => sumsBelow.get(sum.label) === label)
      .map((sum) => ({ kind: 'total', label: sum.label, values: sum.values }));
  // Goes through the sections in the order of the statement and puts each one's sums straight
  // after it.
  const rows = sections.flatMap(({ label, totalLabel, rows: accounts, total }): TableRow[] => {
    const lines = arrangeAccounts(accounts, ({ values }) => values, { ownAmounts: true }).map(
      ({ accountName, depth, values }): TableRow => ({ kind: 'line', label: accountName, indent: depth + 1, values }),
    );
    // A section without accounts loses its heading and total, but not the sums that belong below
    // it. Dropping those too would take a result such as a subtotal out of the statement.
    if (lines.length === 0) return sumsAfter(label);
    return [
      { kind: 'heading', label },
      ...lines,
      { kind: 'total', label: totalLabel, values: total },
      ...sumsAfter(label),
    ];
  });
  return [...rows, ...sumsAfter()];
}

/**
 * Everything is read in one snapshot, so all columns show the same state of the books. The
 * statements come back in the order of the periods, and each period needs its column at the same
 * index.
 */
export const buildProfitLoss: BuildPackReport = (env, filters = {}) =>
  reportSnapshot(async (client) => {
    const { companyId, periodStart: from, periodEnd: to, comparatives, reportLabel } = env;
    const { scope, fiscalYearEnd } = await readPackScope(client, companyId, filters);
    const current = { from, to };
    const periods = [current, ...comparatives.map((each) => comparePeriod(current, each))];
    const columns = periods.map((each) => ({ label: periodLabel(each.from, each.to), highlightNegative: true }));
    // Year to date is added last, to both lists at once. That keeps index 1 for the first
    // comparison, from which the change is reckoned. A month with one comparison and year to date
    // has three columns, and the change becomes the fourth.
    if (filters.include_ytd) {
      // The fiscal year is the one that contains the last day of the period, which matters if a
      // period runs across the end of a year.
      periods.push({ from: fiscalYearContaining(to, fiscalYearEnd).start, to });
      columns.push({ label: 'Year to date', highlightNegative: true });
    }
    const statements = await readIncomeStatements(client, scope, periods);
    const rows = statementRows(compareIncome(statements));
    const described = await filterDescription(client, companyId, filters);
    const model: TableModel = {
      title: reportLabel,
      subtitle: [periodLabel(from, to), `${scope.basis} basis`, ...described].join(' · '),
      labelHeader: 'Account',
      columns,
      rows,
      empty: rows.some(({ kind }) => kind === 'line') ? null : 'Nothing was earned or spent in this period.',
    };
    // The figures are those of the pack's own period alone, which is the first statement;
    // comparisons and year to date don't enter them.
    const figure = figureFor(env);
    const { totals } = statements[0]!;
    // The change is asked for only if there are comparatives. Without this test, year to date
    // could sit at index 1 and be taken for one.
    return {
      model: withChange(model, comparatives.length > 0 ? 1 : null),
      figures: [
        figure('revenue', 'Revenue', totals.totalIncome),
        figure('gross_profit', 'Gross profit', totals.grossProfit),
        figure('net_income', 'Net income', totals.netIncome),
      ],
      warnings: [],
    };
  });

export const buildBalanceSheet: BuildPackReport = (env, filters = {}) =>
  reportSnapshot(async (client) => {
    const { companyId, periodStart: from, periodEnd: to, asOf, comparatives, reportLabel } = env;
    const { scope, fiscalYearEnd } = await readPackScope(client, companyId, filters);
    // A balance sheet needs days, not spans. The year before is counted from asOf itself, twelve
    // months back; for the period before, it is the last day of that period.
    const dayOf = (comparison: Comparison) =>
      comparison === 'prior_year' ? cmpAddMonths(asOf, -12, true) : comparePeriod({ from, to }, comparison).to;
    // The pack's own day comes first. Columns, sheets and the figures below all rest on this
    // order.
    const days = [asOf, ...comparatives.map(dayOf)];
    const sheets = await readBalanceSheets(client, scope, fiscalYearEnd, days);
    const rows = statementRows(compareSheets(sheets));
    const described = await filterDescription(client, companyId, filters);
    const model: TableModel = {
      title: reportLabel,
      subtitle: [`As of ${fmtDate(asOf)}`, `${scope.basis} basis`, ...described].join(' · '),
      labelHeader: 'Account',
      columns: days.map((day) => ({ label: fmtDate(day), highlightNegative: true })),
      rows,
      empty: rows.some(({ kind }) => kind === 'line') ? null : 'No account has a balance on this day.',
    };
    const figure = figureFor(env);
    // Only the sheet of the pack's own day supplies the figures.
    const { totals } = sheets[0]!;
    return {
      model: withChange(model, comparatives.length > 0 ? 1 : null),
      figures: [
        figure('total_assets', 'Total assets', totals.totalAssets),
        figure('total_liabilities', 'Total liabilities', totals.totalLiabilities),
        figure('total_equity', 'Total equity', totals.totalEquity),
      ],
      warnings: [],
    };
  });

/**
 * Unlike the other two statements, this one gets its reports from the environment's sources, one
 * per period, and merges them into rows itself.
 */
export const buildCashFlow: BuildPackReport = async (env, filters = {}) => {
  const { companyId, periodStart: from, periodEnd: to, comparatives, reportLabel, sources } = env;
  const current = { from, to };
  const periods = [current, ...comparatives.map((each) => comparePeriod(current, each))];
  // The periods are asked for one after another, and the place of a report in this list is its
  // column in every row below.
  const reports: CashFlow[] = [];
  for (const period of periods)
    reports.push(await sources.cashFlow({ dateFrom: period.from, dateTo: period.to, ...filterQuery(filters) }));
  // One sum from each report, in the order of the periods. The amounts are taken as the reports
  // give them and not added up from the lines.
  const total = (label: string, key: keyof (typeof reports)[0]['totals']): TableRow => {
    return { kind: 'total', label, values: reports.map(({ totals }) => totals[key]) };
  };
  // The order of cashSections is the order on paper, and its total key names the sum that closes
  // each section.
  const rows = Object.entries(cashSections).flatMap(([name, { label, total: key }]): TableRow[] => {
    const section = name as CashSection;
    // Joins the same activity across periods by its id. A Map keeps the order of insertion, so the
    // activities of the current period come first, and those known only from a compared period
    // follow.
    const byAccount = new Map<CashActivity['id'], { label: string; values: number[] }>();
    for (const [column, report] of reports.entries())
      for (const activity of report[section]) {
        // The label is taken from the first report in which the activity occurs. Financing
        // activities are worded by describeFinancing, the others go by their account name.
        const text = section === 'financingActivities' ? describeFinancing(activity) : activity.accountName;
        // A new row starts with a zero for each period. An activity of 300 that occurs only in the
        // second of two periods thus ends as 0 and 300. The amount is set and not added, which
        // rests on an id occurring once in a section of a report.
        const row = byAccount.get(activity.id) ?? { label: text, values: reports.map(() => 0) };
        row.values[column] = activity.cashFlowImpact;
        byAccount.set(activity.id, row);
      }
    // An activity stays if it moved cash in at least one of the periods, even if the current one
    // shows zero.
    const lines = [...byAccount.values()].filter(({ values }) => values.some((each) => each !== 0));
    // Heading and total stay even if no line is left, so the sections are always there for the net
    // change to be followed from.
    return [
      { kind: 'heading', label },
      ...lines.map((row): TableRow => ({ kind: 'line', indent: 1, ...row })),
      total(`Net cash from ${label.toLowerCase()}`, key),
    ];
  });
  const described = await reportSnapshot((client) => filterDescription(client, companyId, filters));
  const model: TableModel = {
    title: reportLabel,
    subtitle: [periodLabel(from, to), ...described].join(' · '),
    labelHeader: 'Activity',
    columns: periods.map((each) => ({ label: periodLabel(each.from, each.to), highlightNegative: true })),
    rows: [
      ...rows,
      total('Net change in cash', 'netCashChange'),
      total('Cash at the beginning', 'beginningCash'),
      total('Cash at the end', 'endingCash'),
    ],
  };
  const figure = figureFor(env);
  // The first report is that of the pack's own period.
  const { totals } = reports[0]!;
  return {
    model: withChange(model, comparatives.length > 0 ? 1 : null),
    figures: [
      figure('net_operating', 'Cash from operations', totals.netOperating),
      figure('net_change', 'Net change in cash', totals.netCashChange),
    ],
    warnings: [],
  };
};

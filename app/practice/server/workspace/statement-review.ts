// A client's income beside that of the year before, and what is worth a look in it.
import { addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { readSnapshot } from '../../../frame/server/database.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { type IncomeSection, incomeSections } from '../../../reports/common/sections.ts';
import type { BalanceSheet, IncomeAccount, IncomeStatement } from '../../../reports/common/statements.ts';
import { readReportCompany, readScope } from '../../../reports/server/engine/report-scope.ts';
import { readBalanceSheets } from '../../../reports/server/statements/balance-sheet.ts';
import { readIncomeStatements } from '../../../reports/server/statements/income-statement.ts';
import type { StatementReview } from '../../common/workspace.ts';

/** The fiscal year so far, and the same days of the one before. */
export function reviewStatements(companyId: number): Promise<StatementReview> {
  // The statements and the balance sheet are read with the one client given here, so that the
  // ratios combine figures of the same state of the books.
  return readSnapshot(async (client) => {
    const { name, fiscalYearEnd, basis } = await readReportCompany(client, companyId);
    // An empty query and body: the accounting basis comes from the company's own setting, and
    // nothing from the request narrows the figures.
    const scope = readScope({ companyId, query: {}, body: null }, basis);
    const to = todayLocal();
    const current = { from: fiscalYearContaining(to, fiscalYearEnd).start, to };
    // With a fiscal year from January, 2024-05-15 compares 2024-01-01 to 2024-05-15 with
    // 2023-01-01 to 2023-05-15. Both ends move by 12 months, so that a part of a year is not held
    // against a whole one.
    const prior = { from: addMonths(current.from, -12), to: addMonths(to, -12) };
    // The statements come back in the order of the periods given; swapping these would swap the
    // years.
    const [now, before] = await readIncomeStatements(client, scope, [current, prior]);
    const [sheet] = await readBalanceSheets(client, scope, fiscalYearEnd, [to]);
    return {
      companyName: name,
      periods: { current, prior },
      sections: (Object.keys(incomeSections) as IncomeSection[]).flatMap((section) =>
        sectionOf(section, now!, before!),
      ),
      ratios: ratiosOf(now!, sheet!),
    };
  });
}

/** Both statements list the same accounts in the same order. Those that did nothing in either year are left out. */
function sectionOf(section: IncomeSection, now: IncomeStatement, before: IncomeStatement): StatementReview['sections'] {
  // Looks at both years by position, so an account with 0 now and 250 before stays in both lists,
  // and their rows keep matching.
  const isTelling = (_: unknown, index: number) =>
    now[section][index]!.periodActivity !== 0 || before[section][index]!.periodActivity !== 0;
  const itemOf = ({ accountName, periodActivity }: IncomeAccount) => ({
    account_name: accountName,
    balance: periodActivity,
  });
  const itemsOf = (statement: IncomeStatement) => statement[section].filter(isTelling).map(itemOf);
  const current = itemsOf(now);
  // Both lists pass the same test and are equally long, so looking at one is enough. An empty
  // array makes the section vanish in the flatMap of reviewStatements.
  return current.length > 0 ? [{ title: incomeSections[section].label, current, prior: itemsOf(before) }] : [];
}

/** A ratio to nothing, such as sales of 0, is none. */
function ratiosOf(
  { totals: income }: IncomeStatement,
  { currentAssets, totals }: BalanceSheet,
): StatementReview['ratios'] {
  // What can't be turned into cash quickly. Of current assets of 90,000 with 25,000 in stock and
  // 5,000 prepaid, 60,000 remain; against 40,000 of current liabilities the quick ratio is 1.5 and
  // the current ratio 2.25.
  const slow = currentAssets.filter(({ accountType }) => ['Inventory', 'Prepayment'].includes(accountType));
  const quickAssets = totals.totalCurrentAssets - slow.reduce((sum, account) => sum + account.balance, 0);
  // The factor is 1 for plain ratios and 100 for percentages, and the benchmark is in the same
  // unit as the result.
  const rows: [name: string, part: number, whole: number, factor: number, benchmark: number, description: string][] = [
    [
      'Current ratio',
      totals.totalCurrentAssets,
      totals.totalCurrentLiabilities,
      1,
      1.5,
      'Current assets for each dollar that is due within a year',
    ],
    ['Quick ratio', quickAssets, totals.totalCurrentLiabilities, 1, 1, 'The same without inventory and prepayments'],
    [
      'Gross margin %',
      income.grossProfit,
      income.totalIncome,
      100,
      30,
      'What is left of sales after the cost of goods',
    ],
    ['Net margin %', income.netIncome, income.totalIncome, 100, 10, 'What is left of sales after all costs'],
    ['Equity % of assets', totals.totalEquity, totals.totalAssets, 100, 30, 'What the owners have financed themselves'],
  ];
  // Filtered before dividing, so that no Infinity or NaN gets out; a negative whole is dropped
  // too, as its sign would turn the meaning round. Values are rounded to two decimals: 1 of 3 with
  // a factor of 100 gives 33.33.
  return rows
    .filter(([, , whole]) => whole > 0)
    .map(([name, part, whole, factor, benchmark, description]) => ({
      name,
      value: Math.round((part / whole) * factor * 100) / 100,
      benchmark,
      description,
    }));
}

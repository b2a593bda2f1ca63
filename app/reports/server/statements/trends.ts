// Trend analysis: how revenue, expenses and assets grew from one period to the next.

import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { percentChange } from '../../common/statement-tables.ts';
import type { TrendPeriod } from '../../common/trends.ts';
import { type ReportCall, readReportCompany, readReportDate, readScope } from '../engine/report-scope.ts';
import { reportSnapshot } from '../engine/report-snapshot.ts';
import { readBalanceSheets } from './balance-sheet.ts';
import { readIncomeStatements } from './income-statement.ts';

/**
 * Turns a list of periods into figures that can be compared: the handler has the periods checked
 * and sorted, reads an income statement and a balance sheet for each, sums those into metrics and
 * sets every period against the one before it. Periods, statements, sheets and metrics belong
 * together by index alone, so none of them may be reordered or filtered once the sorting is done.
 * Amounts are added up in cents and become plain numbers only in the metrics.
 */
const mostPeriods = 40;

/** Takes `periods`, each with `label`, `startDate` and `endDate`, and `accountType` for figures of that type alone. */
export async function trendsHandler(call: ReportCall): Promise<TrendPeriod[]> {
  const { companyId, body } = call;
  const periods = readPeriods(call);
  const accountType = typeof body?.accountType === 'string' && body.accountType ? body.accountType : null;
  return reportSnapshot(async (client) => {
    const { basis, fiscalYearEnd } = await readReportCompany(client, companyId);
    const scope = readScope({ ...call, query: {} }, basis);
    // Null means no filter, while an empty set lets nothing through: a type without accounts gives
    // zeros, not an error.
    const types = accountType ? await idsOfType(client, companyId, accountType) : null;
    const statements = await readIncomeStatements(client, scope, periods);
    const sheets = await readBalanceSheets(
      client,
      scope,
      fiscalYearEnd,
      periods.map((period) => period.to),
    );
    const metrics = periods.map((_, index) => {
      const { income, otherIncome, costOfGoodsSold, expenses, otherExpenses } = statements[index]!;
      // Rows without `periodActivity` count with their balance. Adding whole cents keeps fractions
      // from drifting, as 0.1 + 0.2 would.
      const sum = (rows: readonly { id: unknown; periodActivity?: number; balance: number }[]) =>
        rows
          .filter((row) => !types || types.has(row.id as number))
          .reduce((total, row) => total + toCents(row.periodActivity ?? row.balance)!, 0);
      const { currentAssets, fixedAssets, otherAssets } = sheets[index]!;
      const revenue = sum([...income, ...otherIncome]);
      const spent = sum([...costOfGoodsSold, ...expenses, ...otherExpenses]);
      // Revenue of 200.00 and spending of 150.00 give a margin of (20000 - 15000) * 100 / 20000 =
      // 25. Without revenue it is 0, which avoids a division by zero.
      return {
        revenue: centsToNumber(revenue),
        expenses: centsToNumber(spent),
        netIncome: centsToNumber(revenue - spent),
        profitMargin: revenue === 0 ? 0 : ((revenue - spent) * 100) / revenue,
        assets: centsToNumber(sum([...currentAssets, ...fixedAssets, ...otherAssets])),
      };
    });
    return periods.map(({ label, from, to }, index): TrendPeriod => {
      // For the first period index - 1 is -1, so `before` is undefined and the answer has no
      // `growth` at all. `growth` may be called only behind the check of `before`.
      const [now, before] = [metrics[index]!, metrics[index - 1]];
      const growth = (name: 'revenue' | 'expenses' | 'netIncome' | 'assets') =>
        percentChange([now[name], before![name]]);
      const grown = before && {
        revenueGrowth: growth('revenue'),
        expenseGrowth: growth('expenses'),
        netIncomeGrowth: growth('netIncome'),
        assetGrowth: growth('assets'),
      };
      return { label, startDate: from, endDate: to, metrics: now, ...(grown ? { growth: grown } : {}) };
    });
  });
}

/** By their ends, whatever order the rows of the form have: the latest one comes last. */
function readPeriods({ companyId, body }: ReportCall) {
  const sent: unknown = body?.periods;
  if (!Array.isArray(sent) || sent.length < 2) throw badRequest('Please add at least 2 periods to compare');
  if (sent.length > mostPeriods) throw badRequest(`At most ${mostPeriods} periods can be compared`);
  const periods = sent.map((period, index) => {
    // Each row poses as the body of a call, so that `readReportDate` finds the dates of this row.
    const dates = { companyId, query: {}, body: period };
    const [from, to] = [readReportDate(dates, 'startDate'), readReportDate(dates, 'endDate')];
    if (!from || !to) throw badRequest('Please fill in dates for at least 2 periods');
    if (from > to) throw badRequest(`Period ${index + 1} ends before it begins`);
    // The number is the row's place in the form, fixed before sorting, so an unnamed second row
    // stays "Period 2" wherever it ends up.
    return { label: String(period.label || `Period ${index + 1}`), from, to };
  });
  return periods.sort((a, b) => (a.to === b.to ? a.from.localeCompare(b.from) : a.to.localeCompare(b.to)));
}

async function idsOfType(
  client: Parameters<typeof readIncomeStatements>[0],
  companyId: number,
  accountType: string,
): Promise<Set<number>> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE company_id = $1 AND account_type = $2',
    [companyId, accountType],
  );
  return new Set(rows.map((account) => account.id));
}

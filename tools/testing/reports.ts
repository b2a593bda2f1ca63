// Reports as their handlers answer them, for tests of whatever they count.
import assert from 'node:assert/strict';
import '../../app/areas.ts'; // Their routes register the reports.
import { findReportHandler, runReportHandlerInternally } from '../../app/reports/server/engine/report-runner.ts';

/** Runs a report of `/api/reports/` for the company. */
export function runReport<Answer = any>(
  companyId: number,
  name: string,
  query: Record<string, string> = {},
): Promise<Answer> {
  const call = { companyId, query: {}, body: undefined };
  return runReportHandlerInternally<Answer>(findReportHandler(`/api/reports/${name}`), call, query);
}

interface Row {
  accountName: string;
  periodActivity?: number;
  balance: number;
}

/** The amounts of a statement other than 0, by account name, and its totals. Fails when a balance sheet is out of balance. */
export async function readStatement(
  companyId: number,
  name: 'income-statement' | 'balance-sheet',
  query: Record<string, string>,
): Promise<Record<string, number>> {
  const { totals, ...sections } = await runReport(companyId, name, query);
  if (name === 'balance-sheet')
    assert.equal(
      Math.round(totals.totalAssets * 100),
      Math.round((totals.totalLiabilities + totals.totalEquity) * 100),
      `The balance sheet balances: ${JSON.stringify(query)}`,
    );
  const rows = Object.values(sections)
    .filter((section): section is Row[] => Array.isArray(section))
    .flat();
  const amounts = rows.map((row) => [row.accountName, row.periodActivity ?? row.balance] as const);
  const total = name === 'income-statement' ? totals.netIncome : totals.totalAssets;
  return Object.fromEntries([...amounts.filter(([, amount]) => amount !== 0), ['Total', total]]);
}

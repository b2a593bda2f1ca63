// What reports answer. Those with a path below `/api/reports/` can also be run from within the server, see `report-runner.ts`.
import type { Route } from '../../frame/server/routes.ts';
import { invalidateReportCache } from '../../ledger/server/journal/balances.ts';
import type { ReportCall } from './engine/report-scope.ts';
import { generalLedgerHandler, ledgerLinesHandler } from './ledger/general-ledger.ts';
import { trialBalanceHandler } from './ledger/trial-balance.ts';
import { datePresetRoutes } from './report-dates.ts';
import { balanceSheetHandler } from './statements/balance-sheet.ts';
import { comparisonHandler } from './statements/comparison.ts';
import { incomeStatementHandler } from './statements/income-statement.ts';

/** By the last part of their path. They read nothing of a call but its company, query and body. */
const reports: Record<string, (call: ReportCall) => unknown> = {
  'income-statement': incomeStatementHandler,
  'balance-sheet': balanceSheetHandler,
  comparison: comparisonHandler,
  'trial-balance': trialBalanceHandler,
  'general-ledger': generalLedgerHandler,
  'general-ledger/lines': ledgerLinesHandler,
};

const base = '/api/reports/';

/** The handler of a report's path, for whoever runs it with `runReportHandlerInternally`. */
export function findReportHandler(path: string): (call: ReportCall) => unknown {
  const name = path.startsWith(base) ? path.slice(base.length) : '';
  if (!Object.hasOwn(reports, name)) throw new Error(`Report route ${path} is not registered`);
  return reports[name]!;
}

export const routes: Route[] = [
  ...datePresetRoutes,
  ...Object.entries(reports).map(([name, handle]): Route => ({ method: 'GET', path: base + name, handle })),
  {
    method: 'POST',
    path: `${base}invalidate-cache`,
    writes: 'viewersToo',
    handle: async ({ companyId }) => {
      await invalidateReportCache(companyId);
      return { message: 'Reports will be computed anew' };
    },
  },
];

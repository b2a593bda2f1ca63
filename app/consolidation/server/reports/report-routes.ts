/*
 * Turns a table of report handlers into POST routes for signed-in users, so the key
 * 'multi-company-comparison' is served at /api/reports/multi-company-comparison. A new entry in
 * the table becomes a route by itself, with the same access and failure text as the others.
 */
import type { Route, SignedInCall } from '../../../frame/server/routes.ts';
import {
  combineTrialBalances,
  compareCompanies,
  compareIncome,
  consolidateBalance,
  consolidateIncome,
  summarizeClients,
} from './consolidated-reports.ts';

const handlers: Record<string, (call: SignedInCall) => Promise<object>> = {
  'consolidated/trial-balance': combineTrialBalances,
  'consolidated/income-statement': consolidateIncome,
  'consolidated/balance-sheet': consolidateBalance,
  'consolidated/comparative-pl': compareIncome,
  'consolidated/client-summary': summarizeClients,
  'multi-company-comparison': compareCompanies,
};

export const reportRoutes: Route[] = Object.entries(handlers).map(([report, handle]) => ({
  method: 'POST',
  path: `/api/reports/${report}`,
  access: 'signedIn',
  failure: 'Failed to generate report',
  handle,
}));

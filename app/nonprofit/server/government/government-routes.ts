/*
 * Binds the addresses for funds and their reports to the functions that answer them. Funds are
 * listed, created, changed and removed under /api/funds, where an id in the path is read by readId
 * before the handler gets it. The reports share one shape, so they stand in a table that is
 * unfolded into GET routes at the end of the list. Each route also carries a failure text of its
 * own.
 */
import { type CompanyCall, created, type Route, readId } from '../../../frame/server/routes.ts';
import {
  listOpenEncumbrances,
  readAppropriations,
  readBudgetVsActual,
  readFundSheet,
  readOperatingStatement,
} from './fund-reports.ts';
import { changeFund, createFund, listOwnFunds, removeFund } from './funds.ts';
import { readGovernmentWideActivities, readReconciliation, readStatementOfNetPosition } from './government-wide.ts';
import { readBalanceSheetByFund, readCombinedStatement, readFundBalanceByClassification } from './group-statements.ts';

/**
 * The key is the last part of the address: "open-encumbrances" is served at
 * /api/reports/open-encumbrances. A new entry needs no further route.
 */
const reports: Record<string, [handle: (call: CompanyCall) => unknown, failure: string]> = {
  'balance-sheet-by-fund': [readBalanceSheetByFund, 'Failed to generate balance sheet by fund'],
  'statement-revenues-expenditures-changes-fund-balance': [readOperatingStatement, 'Failed to generate statement'],
  'combined-statement-all-funds': [readCombinedStatement, 'Failed to generate combined statement'],
  'fund-balance-by-classification': [
    readFundBalanceByClassification,
    'Failed to generate fund balance by classification',
  ],
  'budget-vs-actual': [readBudgetVsActual, 'Failed to generate budget vs actual report'],
  'open-encumbrances': [listOpenEncumbrances, 'Failed to generate open encumbrances report'],
  'appropriations-ledger': [readAppropriations, 'Failed to generate appropriations ledger'],
  'statement-of-net-position': [readStatementOfNetPosition, 'Failed to generate statement of net position'],
  'government-wide-activities': [readGovernmentWideActivities, 'Failed to generate statement of activities'],
  'fund-balance-net-position-reconciliation': [readReconciliation, 'Failed to generate reconciliation schedule'],
};

export const governmentRoutes: Route[] = [
  { method: 'GET', path: '/api/funds', failure: 'Failed to list funds', handle: listOwnFunds },
  {
    method: 'POST',
    path: '/api/funds',
    failure: 'Failed to create fund',
    // Awaited first, so a refusal by createFund is thrown before anything is wrapped as created.
    handle: async (call) => created(await createFund(call)),
  },
  {
    method: 'PATCH',
    path: '/api/funds/:id',
    failure: 'Failed to update fund',
    // An id that readId gives as null is passed on, and requireOwnFund refuses it as a fund not
    // found.
    handle: (call) => changeFund(call, readId(call.params.id)),
  },
  {
    method: 'DELETE',
    path: '/api/funds/:id',
    failure: 'Failed to delete fund',
    handle: (call) => removeFund(call, readId(call.params.id)),
  },
  {
    method: 'GET',
    path: '/api/funds/:id/balance-sheet',
    failure: 'Failed to generate fund balance sheet',
    // readFundSheet is given a number in any case, so a null from readId goes in as 0.
    handle: (call) => readFundSheet(call, readId(call.params.id) ?? 0),
  },
  ...Object.entries(reports).map(
    ([name, [handle, failure]]): Route => ({ method: 'GET', path: `/api/reports/${name}`, failure, handle }),
  ),
];

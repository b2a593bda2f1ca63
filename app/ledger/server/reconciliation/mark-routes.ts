/*
 * Connects three endpoints to the reconciliation marks: one reads a transaction's lock, two set
 * the mark of a transaction or a single line. The status goes on as received, since marks.ts reads
 * and clamps it.
 */
import { pathId, type Route } from '../../../frame/server/routes.ts';
import { markLine, markTransaction } from './marks.ts';
import { getReconciledLockInfo } from './reconciled-lock.ts';

export const markRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/transactions/:id/reconciled-lock',
    // Transaction first, company second, unlike the marking calls below.
    handle: (call) => getReconciledLockInfo(pathId(call, 'Transaction not found'), call.companyId),
  },
  {
    method: 'POST',
    path: '/api/transactions/:transactionId/reconciliation-status',
    handle: (call) =>
      markTransaction(call.companyId, pathId(call, 'Transaction not found', 'transactionId'), call.body.status),
  },
  {
    method: 'POST',
    path: '/api/transaction-entries/:entryId/reconciliation-status',
    handle: (call) => markLine(call.companyId, pathId(call, 'Journal line not found', 'entryId'), call.body.status),
  },
];

import { badRequest } from '../../../frame/server/refusal.ts';
import { pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { markLine, markTransaction, tickLines } from './marks.ts';
import { getReconciledLockInfo } from './reconciled-lock.ts';

export const markRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/transactions/:id/reconciled-lock',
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
  {
    method: 'POST',
    path: '/api/reconciliation/mark-transactions',
    handle: async ({ companyId, body }) => {
      const { transactionEntryIds, isReconciled, reconciliationBatchId } = body;
      if (!Array.isArray(transactionEntryIds) || transactionEntryIds.length === 0)
        throw badRequest('Transaction entry IDs array is required');
      const ids = transactionEntryIds.map(readId).filter((id) => id !== null);
      const ticked = await tickLines(companyId, ids, isReconciled === true, reconciliationBatchId ?? null);
      return { ...ticked, isReconciled, transactionEntryIds };
    },
  },
];

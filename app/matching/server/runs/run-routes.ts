/*
 * Opens matching to clients through four POST routes: a full run, the search for existing entries
 * alone, and matching again for one line or several. The handlers take the author or company and
 * the ids from the call and pass them on; the order of the stages is kept in the pipeline.
 */
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { pathId, type Route } from '../../../frame/server/routes.ts';
import { readLineIds } from '../accepting/line-ids.ts';
import { runExistingTransactionDetection } from './detection.ts';
import { rematchLine, rematchLines, runMatchingPipeline } from './matching-run.ts';

export const runRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/transaction-matching/run-matching',
    failure: 'Failed to run matching',
    handle: async (call) => {
      const { pending_transaction_ids: ids } = fieldsOf(call.body);
      // Missing or null ids mean all waiting lines.
      const stats = await runMatchingPipeline(authorOf(call), ids == null ? undefined : readLineIds(ids));
      return { success: true, stats };
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/detect-existing',
    failure: 'Failed to detect existing transactions',
    handle: async ({ companyId }) => ({ success: true, ...(await runExistingTransactionDetection(companyId)) }),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/rematch/:id',
    failure: 'Failed to re-match transaction',
    handle: (call) => rematchLine(authorOf(call), pathId(call, 'Transaction not found')),
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/rematch-batch',
    failure: 'Failed to batch re-match transactions',
    handle: async (call) => {
      const ids = readLineIds(fieldsOf(call.body).pending_transaction_ids);
      const stats = await rematchLines(authorOf(call), ids);
      // `total` is the number of ids asked for, not of lines cleared; the stats tell how many have
      // a match now.
      return { success: true, total: ids.length, ...stats, message: `Re-matched ${ids.length} transactions` };
    },
  },
];

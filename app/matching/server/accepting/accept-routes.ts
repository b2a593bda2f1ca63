/*
 * Maps HTTP calls about bank lines in review to the functions that accept, ignore, settle or undo
 * them. The handlers take the fields they need out of the body and pass on who acts, or just the
 * company where no author is needed. Where the body names an action, any but the two expected ones
 * is refused. Nothing is caught here, so a refusal thrown further down leaves the handler as it
 * is.
 */
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { readCorrection } from '../lines/assignments.ts';
import { acceptLines } from './accept-lines.ts';
import { readLineIds } from './line-ids.ts';
import { confirmExisting, ignoreLines, linkJournalEntry, readJournalSeed, rejectExisting } from './settled-lines.ts';
import { undoLine } from './undo-lines.ts';

const lineId = (call: CompanyCall) => pathId(call, 'Transaction not found');

export const acceptRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/transaction-matching/confirm',
    failure: 'Failed to accept transactions',
    handle: (call) => {
      const { pending_transaction_ids, action, accept_duplicate } = fieldsOf(call.body);
      const ids = readLineIds(pending_transaction_ids);
      if (action === 'ignore') return ignoreLines(call.companyId, ids);
      if (action !== 'accept') throw badRequest("action must be 'accept' or 'ignore'");
      // Only a literal true counts as consent. acceptLines passes it on just for a request with a
      // single id, so sending it with several lines accepts no doubtful one.
      return acceptLines(authorOf(call), ids, { acceptsDoubtful: accept_duplicate === true });
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/confirm-existing/:id',
    failure: 'Failed to process',
    handle: async (call) => {
      const { action } = fieldsOf(call.body);
      // A rejection leaves the rest of the body unread; the correction is read for a confirmation
      // alone, before confirmExisting starts.
      if (action === 'reject') await rejectExisting(call.companyId, lineId(call));
      else if (action === 'confirm')
        await confirmExisting(authorOf(call), lineId(call), await readCorrection(database, call.companyId, call.body));
      else throw badRequest("action must be 'confirm' or 'reject'");
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/link-journal/:id',
    failure: 'Failed to link journal entry',
    handle: async (call) => {
      const { transaction_id } = fieldsOf(call.body);
      if (isEmptyField(transaction_id)) throw badRequest('transaction_id is required');
      // An id in the path that readId makes nothing of goes on as 0.
      await linkJournalEntry(authorOf(call), readId(call.params.id) ?? 0, readId(transaction_id));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/transaction-matching/undo/:id',
    failure: 'Failed to undo',
    handle: async (call) => ({ success: true, reopenedYears: await undoLine(authorOf(call), lineId(call)) }),
  },
  {
    method: 'GET',
    path: '/api/transaction-matching/journal-seed/:id',
    handle: (call) => readJournalSeed(call.companyId, lineId(call)),
  },
];

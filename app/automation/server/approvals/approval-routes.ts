/*
 * Maps the approval requests to the functions that list entries, decide on them and keep the
 * company's rules. Both decision routes check the reviewer first, then pass through decide, which
 * gathers user, entry and notes for decideEntry. The lists are read through a journal chosen by
 * the user's role, and changing the rules takes a reviewer too.
 */
import { readText } from '../../../frame/common/body-columns.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { readApprovalRules } from '../../../ledger/server/transactions/entry-approval.ts';
import {
  type Decision,
  decideEntry,
  listDecidedEntries,
  listPendingEntries,
  requireReviewer,
  saveApprovalRules,
} from './approvals.ts';

export const approvalRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/approvals/pending',
    handle: ({ companyId, userRole }) => listPendingEntries(companyId, journalFor(userRole)),
  },
  {
    method: 'GET',
    path: '/api/approvals/history',
    handle: ({ companyId, userRole, query }) =>
      listDecidedEntries(companyId, journalFor(userRole), readId(query.limit) ?? 50),
  },
  {
    method: 'POST',
    path: '/api/approvals/:id/approve',
    handle: async (call) => {
      // Comes before the decision, so a user who may not review gets that refusal whatever the
      // state of the entry.
      await requireReviewer(call.companyId, call.userRole);
      await decide(call, 'approved', readText(call.body.notes));
      return { message: 'Transaction approved' };
    },
  },
  {
    method: 'POST',
    path: '/api/approvals/:id/reject',
    handle: async (call) => {
      await requireReviewer(call.companyId, call.userRole);
      const reason = readText(call.body.notes);
      // Notes are optional for an approval but required here. Text of blanks only counts as none.
      if (!reason) throw badRequest('Rejection reason is required');
      await decide(call, 'rejected', reason);
      return { message: 'Transaction rejected' };
    },
  },
  {
    method: 'GET',
    path: '/api/approval-settings',
    handle: ({ companyId }) => readApprovalRules(database, companyId),
  },
  {
    method: 'PUT',
    path: '/api/approval-settings',
    // Whoever waits for a reviewer could switch the review off otherwise.
    handle: async (call) => {
      const { companyId, body } = call;
      await requireReviewer(companyId, call.userRole);
      // Both rules are replaced together: a body without require_je_approval switches the review
      // off, and an empty role becomes manager.
      await saveApprovalRules(companyId, actorOf(call), {
        require_je_approval: Boolean(body.require_je_approval),
        je_approval_min_role: readText(body.je_approval_min_role) || 'manager',
      });
      return { message: 'Approval settings updated' };
    },
  },
];

function decide(call: CompanyCall, status: Decision['status'], notes: string | null): Promise<void> {
  const { companyId, localUserId, body } = call;
  const id = pathId(call, 'Transaction not found');
  // updated_at is the version the reviewer has seen. If the entry was edited since, the decision
  // is refused; without it nothing is compared.
  const decision = { status, notes: notes || null, updatedAt: body.updated_at };
  return decideEntry(companyId, actorOf(call), localUserId, id, decision);
}

// What the list of transactions does with all selected ones at once. Each operation is done as a whole or not at all.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Actor } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { answerOnce, type KeyedRequest } from '../../../frame/server/request-keys.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { copyTrackingAssignments } from '../dimensions/tracking-assignments.ts';
import { journalTransaction } from '../journal/balances.ts';
import { postEntry } from '../journal/journal.ts';
import { deleteEntries } from '../journal/journal-delete.ts';
import { auditPostings } from '../journal/posting-audit.ts';
import { headerOf, holdEntries, linesOf } from '../journal/stored-entries.ts';
import { localUserId } from '../year-end/period-lock.ts';
import { submitForApproval } from './entry-approval.ts';
import { hideCopiedPay, refuseHiddenPay } from './hidden-pay.ts';

export interface BulkResult {
  /** How many transactions were deleted, marked or copied. */
  count: number;
  /**
   * Empty after a review, which posts nothing. Duplicating strings together the years of each
   * copy.
   */
  reopenedYears: ReopenedYear[];
}

interface Submitter extends Actor {
  role: string;
}

type Operation = (client: Transaction, companyId: number, actor: Submitter, ids: number[]) => Promise<ReopenedYear[]>;

/**
 * The keys are the names that callers send, and a refusal lists them, so renaming one changes the
 * API.
 */
const operations: Record<string, Operation> = {
  'Delete Selected': deleteSelected,
  'Mark as Reviewed': markReviewed,
  'Duplicate Selected': duplicateSelected,
};

export async function runBulkOperation(
  companyId: number,
  actor: Submitter,
  name: string,
  transactionIds: readonly number[],
  request: KeyedRequest,
): Promise<BulkResult> {
  // Looks at own keys only; otherwise an inherited name such as 'toString' would pass as an
  // operation.
  const operation = Object.hasOwn(operations, name) ? operations[name] : undefined;
  if (!operation) throw badRequest(`Unknown operation. Choose one of: ${Object.keys(operations).join(', ')}`);
  // An id sent twice counts once: [7, 7, 9] becomes [7, 9]. Without this, markReviewed would
  // update two rows for three ids and refuse, and the count returned would be too high.
  const ids = [...new Set(transactionIds)];
  // The request key and the operation share the transaction's client, so what they write is
  // committed or rolled back together.
  return journalTransaction((client) =>
    answerOnce(client, request, async () => {
      const reopenedYears = await operation(client, companyId, actor, ids);
      return { count: ids.length, reopenedYears };
    }),
  );
}

async function deleteSelected(
  client: Transaction,
  companyId: number,
  actor: Submitter,
  ids: number[],
): Promise<ReopenedYear[]> {
  // Has to run before the deletion, while the entries are still there to be looked at.
  await refuseHiddenPay(client, companyId, actor.role, ids);
  const change = { type: 'transaction', ids, action: 'delete', summary: 'Transaction deleted' };
  // The deletion goes in as a callback, which leaves it to auditPostings when to run it.
  return auditPostings(client, companyId, actor, change, () => deleteEntries(client, companyId, ids));
}

async function markReviewed(client: Transaction, companyId: number, actor: Actor, ids: number[]): Promise<[]> {
  const { rowCount } = await client.query(
    `UPDATE transactions SET review_status = 'reviewed', reviewed_by = $3, reviewed_at = now()
     WHERE id = ANY ($1) AND company_id = $2`,
    [ids, companyId, localUserId(actor.id)],
  );
  // Ids that don't exist or belong to another company show only as a shortfall: two rows for three
  // ids. Throwing undoes the marks already set, and the comparison relies on the ids being
  // distinct.
  if (rowCount < ids.length) throw notFound('Transaction not found');
  return [];
}

/** The copies are dated today and carry no reference, since that names the one document or check of the original. */
async function duplicateSelected(
  client: Transaction,
  companyId: number,
  actor: Submitter,
  ids: number[],
): Promise<ReopenedYear[]> {
  const reopenedYears: ReopenedYear[] = [];
  const copyIds: number[] = [];
  await refuseHiddenPay(client, companyId, actor.role, ids);
  for (const entry of await holdEntries(client, companyId, ids)) {
    // The date comes after the spread, so that today replaces the original's date.
    const header = { ...headerOf(entry), transaction_date: todayLocal() };
    const lines = await linesOf(client, entry);
    const copy = await postEntry(client, { companyId, userId: actor.id, header, lines });
    // This step and the next need the id of the copy, so they can only follow its posting.
    await hideCopiedPay(client, entry, copy.id);
    await copyTrackingAssignments(client, companyId, 'transaction', entry.id, 'transaction', copy.id);
    reopenedYears.push(...copy.reopenedYears);
    copyIds.push(copy.id);
  }
  // Called once for all copies. Where approval is required and the role may not decide, copies
  // without a bank line become pending.
  await submitForApproval(client, companyId, actor.role, copyIds);
  return reopenedYears;
}

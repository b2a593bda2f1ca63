// Decisions on journal entries that wait for a reviewer. They are a record and change nothing in the books.
import type { Actor } from '../../../frame/server/audit.ts';
import { auditChange } from '../../../frame/server/audit.ts';
import { database, readSnapshot, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import { type ApprovalRules, mayDecide, rankedRoles } from '../../../ledger/common/approval-rules.ts';
import type { JournalView } from '../../../ledger/server/journal/journal-view.ts';
import { readApprovalRules } from '../../../ledger/server/transactions/entry-approval.ts';
import type { DecidedEntry, PendingEntry, SubmittedEntry, SubmittedLine } from '../../common/approvals.ts';

/** The newest first. */
export function listPendingEntries(companyId: number, journal: JournalView): Promise<PendingEntry[]> {
  // Both queries run on one snapshot, so the lines fit the entries even when a journal entry is
  // saved between the two reads.
  return readSnapshot(async (client) => {
    // The author is joined with LEFT JOIN, so an entry whose created_by matches no user is still
    // listed, with a null name. Voided entries are left out even when their status is still
    // pending. The id settles the order of entries created at the same instant.
    const { rows: entries } = await client.query<SubmittedEntry>(
      `SELECT entry.*, author.username AS created_by_name
       FROM ${journal.entries} entry LEFT JOIN users author ON author.id = entry.created_by
       WHERE company_id = $1 AND approval_status = 'pending' AND NOT is_voided
       ORDER BY entry.created_at DESC, entry.id DESC`,
      [companyId],
    );
    // One query fetches the lines of the whole list instead of one query per entry. With no
    // pending entries the array is empty and no line matches. transaction_id is selected only to
    // group by.
    const { rows: lines } = await client.query<SubmittedLine & { transaction_id: number }>(
      `SELECT line.id, transaction_id, account_id, account_name, debit, credit, memo
       FROM ${journal.lines} line JOIN accounts account ON account.id = account_id
       WHERE transaction_id = ANY ($1) ORDER BY line.id`,
      [entries.map(({ id }) => id)],
    );
    const byEntry = Map.groupBy(lines, (line) => line.transaction_id);
    // The entries keep the order of the first query. transaction_id is dropped from the lines
    // again, since the entry around them already tells it. An entry without lines gets null, not
    // an empty list.
    return entries.map((entry) => ({
      ...entry,
      entries: byEntry.get(entry.id)?.map(({ transaction_id, ...line }) => line) ?? null,
    }));
  });
}

/** By their status: of a remote accountant's decision there is no user to be found by. */
export async function listDecidedEntries(
  companyId: number,
  journal: JournalView,
  limit: number,
): Promise<DecidedEntry[]> {
  // approved_by and approved_at are filled for rejections too, so both outcomes sort together by
  // the time of the decision. The reviewer's name is null where approved_by is null.
  const { rows } = await database.query<DecidedEntry>(
    `SELECT entry.*, author.username AS created_by_name, reviewer.username AS approved_by_name
     FROM ${journal.entries} entry
       LEFT JOIN users author ON author.id = entry.created_by LEFT JOIN users reviewer ON reviewer.id = approved_by
     WHERE company_id = $1 AND approval_status IN ('approved', 'rejected')
     ORDER BY approved_at DESC, entry.id DESC LIMIT $2`,
    [companyId, limit],
  );
  return rows;
}

export interface Decision {
  status: 'approved' | 'rejected';
  notes: string | null;
  /** Of the entry as the reviewer saw it: what was changed since has to be looked at again. */
  updatedAt: unknown;
}

/** The first decision stands, and a second one is refused. */
export function decideEntry(
  companyId: number,
  actor: Actor,
  userId: number | null,
  transactionId: number,
  { status, notes, updatedAt }: Decision,
): Promise<void> {
  // Check, update and audit record share one transaction, so a refusal or a failed statement
  // leaves no half-recorded decision.
  return transaction(async (client) => {
    const missing = 'Transaction not found';
    // updatedAt is handed to holdRecord together with the company, so the comparison with what the
    // reviewer saw comes before the status is looked at.
    const entry = await holdRecord<{ approval_status: string | null; description: string | null; updated_at: Date }>(
      client,
      'transactions',
      companyId,
      transactionId,
      updatedAt,
      missing,
    );
    // Anything but pending is refused, which covers a null status as well as approved and
    // rejected. This is what keeps the first decision.
    if (entry.approval_status !== 'pending') throw badRequest('Transaction is not pending approval');
    // The id alone is enough here, because the row was already looked up under this company above.
    // userId may be null, and the new status still marks the entry as decided.
    await client.query(
      `UPDATE transactions SET approval_status = $2, approved_by = $3, approved_at = now(), approval_notes = $4
       WHERE id = $1`,
      [transactionId, status, userId, notes],
    );
    // Only a null description falls back to the number: entry 12 without one gives "Journal entry
    // approved: #12".
    const summary = `Journal entry ${status}: ${entry.description ?? `#${transactionId}`}`;
    auditChange(client, companyId, actor, 'transaction', transactionId, status, summary, notes ? { notes } : {});
  });
}

/** Refuses whoever may not decide, with a sentence that leaves them signed in. */
export async function requireReviewer(companyId: number, role: string): Promise<void> {
  // The rules are read anew on each call, so a changed minimum role counts from the next request
  // on.
  const rules = await readApprovalRules(database, companyId);
  if (mayDecide(role, rules)) return;
  const requiredRole = rules.je_approval_min_role;
  // The required role travels with the refusal, so the caller can tell which role would have been
  // enough.
  throw forbidden('Insufficient permissions for this action', { requiredRole, permissionDenied: true });
}

export async function saveApprovalRules(companyId: number, actor: Actor, rules: ApprovalRules): Promise<void> {
  const { require_je_approval: isRequired, je_approval_min_role: leastRole } = rules;
  // The role is checked even when approval is switched off, because it is stored either way. The
  // check comes before the transaction, so an unknown role changes nothing.
  if (!rankedRoles.includes(leastRole)) throw badRequest(`The role must be one of: ${rankedRoles.join(', ')}`);
  await transaction(async (client) => {
    await client.query('UPDATE companies SET require_je_approval = $2, je_approval_min_role = $3 WHERE id = $1', [
      companyId,
      isRequired,
      leastRole,
    ]);
    // The role is named only while approval is required. Without it the stored role has no effect
    // worth telling in the audit record.
    const summary = isRequired
      ? `Journal entries wait for approval by the role ${leastRole} or higher`
      : 'Journal entries need no approval';
    auditChange(client, companyId, actor, 'company', companyId, 'update', summary);
  });
}

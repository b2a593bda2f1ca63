// The way back into review. Taking a line back deletes the entry that was written for it, and never another one.
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { removeBillPayment } from '../../../purchases/server/payments/bill-payments.ts';
import { voidCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import { releaseLostMatches } from '../runs/detection.ts';
import { distinctYears } from './accept-lines.ts';
import { takeReviewTurn } from './lines-in-hand.ts';

/**
 * Puts an accepted or ignored line back into review. The entry that accepting posted is deleted, and with it goes every other
 * line that was tied to it, such as a transfer's other side: that is in review again, too.
 */
export function undoLine(author: Author, lineId: number): Promise<ReopenedYear[]> {
  const { companyId } = author;
  return journalTransaction(async (client) => {
    await takeReviewTurn(client, companyId);
    const { rows } = await client.query<{ status: string; entry_id: number | null; owns_entry: boolean }>(
      `SELECT status, imported_transaction_id AS entry_id, owns_entry FROM pending_transactions
       WHERE id = $1 AND company_id = $2`,
      [lineId, companyId],
    );
    if (!rows[0]) throw notFound('Transaction not found');
    const { status, entry_id, owns_entry } = rows[0];
    if (status !== 'imported' && status !== 'ignored') throw badRequest('This line is neither accepted nor ignored');
    const entryId = owns_entry ? entry_id : null;
    const tied = entryId ? await findTied(client, entryId) : [];
    const reopenedYears = entryId ? await removeEntry(client, author, entryId) : [];
    await returnToReview(client, companyId, lineId, tied);
    await releaseLostMatches(client, companyId);
    return distinctYears(reopenedYears);
  });
}

async function findTied(client: Transaction, entryId: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    "SELECT id FROM pending_transactions WHERE imported_transaction_id = $1 AND status = 'imported'",
    [entryId],
  );
  return rows.map((line) => line.id);
}

/** Payments go through their cores, so that documents are owed again. */
async function removeEntry(client: Transaction, author: Author, entryId: number): Promise<ReopenedYear[]> {
  const { companyId, actor } = author;
  const { rows } = await client.query<{ owner_type: string | null; owner_id: number; is_voided: boolean }>(
    'SELECT owner_type, owner_id, is_voided FROM transactions WHERE id = $1',
    [entryId],
  );
  if (!rows[0]) return [];
  const { owner_type, owner_id, is_voided } = rows[0];
  if (owner_type === 'payment')
    return is_voided ? [] : (await voidCustomerPayment(client, author, owner_id)).reopenedYears;
  const released =
    owner_type === 'bill payment' ? await removeBillPayment(client, author, { transactionId: entryId }) : null;
  const { rowCount } = await client.query('SELECT FROM transactions WHERE id = $1', [entryId]);
  if (rowCount === 0) return released?.reopenedYears ?? [];
  const change = { type: 'transaction', ids: [entryId], action: 'delete', summary: 'Accepted bank line taken back' };
  const reopened = await auditPostings(client, companyId, actor, change, () =>
    deleteEntries(client, companyId, [entryId]),
  );
  return [...(released?.reopenedYears ?? []), ...reopened];
}

/** From now on no run touches an accepted line, or a rule would accept it again at once. */
async function returnToReview(
  client: Transaction,
  companyId: number,
  lineId: number,
  tied: readonly number[],
): Promise<void> {
  await client.query(
    `UPDATE pending_transactions SET status = 'pending', imported_transaction_id = NULL, owns_entry = FALSE,
       confirmed_at = NULL, confirmed_by = NULL, updated_at = now(),
       is_assigned_by_hand = is_assigned_by_hand OR id = $2 AND status = 'imported'
     WHERE company_id = $1 AND id = ANY ($3) AND status IN ('imported', 'ignored')`,
    [companyId, lineId, [lineId, ...tied]],
  );
}

// The other ways in which a line leaves review, and the way back. A line is tied to an entry that is there already, or to one
// that was written for it; taking it back deletes only the latter.
import type { DocumentCaller } from '../../../documents/server/document-writer.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { deleteEntries } from '../../../ledger/server/journal/journal-delete.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { removeBillPayment } from '../../../purchases/server/payments/bill-payments.ts';
import { voidCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import type { ConfirmAnswer, JournalSeed } from '../../common/bank-review.ts';
import { type Assignment, assignLines } from '../lines/assignments.ts';
import { releaseLostMatches } from '../runs/detection.ts';
import {
  handledElsewhere,
  type LineInHand,
  readLineInHand,
  readPendingLine,
  takeReviewTurn,
  unmappedSentence,
} from './lines-in-hand.ts';

/** Sets lines aside; nothing is posted. */
export async function ignoreLines(companyId: number, lineIds: readonly number[]): Promise<ConfirmAnswer> {
  const { rows } = await database.query<{ id: number }>(
    `UPDATE pending_transactions SET status = 'ignored', updated_at = now()
     WHERE company_id = $1 AND id = ANY ($2) AND status = 'pending' RETURNING id`,
    [companyId, lineIds],
  );
  const ignored = new Set(rows.map((line) => line.id));
  return {
    confirmed: ignored.size,
    lines: [...ignored].map((id) => ({ id, transaction_id: null })),
    errors: [...new Set(lineIds)]
      .filter((id) => !ignored.has(id))
      .map((id) => ({ id, error: handledElsewhere().message, refresh: true as const })),
    reopenedYears: [],
  };
}

/** The line is the entry that was found for it. What the user has corrected on it changes the line, never the entry. */
export function confirmExisting(
  { companyId, userId }: DocumentCaller,
  lineId: number,
  correction: Assignment,
): Promise<void> {
  return settleFound(companyId, lineId, async (client, line) => {
    if (!(await isStillFree(client, line))) {
      await dropMatch(client, lineId, []);
      return false;
    }
    if (Object.keys(correction).length > 0) await assignLines(client, companyId, [lineId], correction);
    await client.query(
      `UPDATE pending_transactions SET status = 'imported', imported_transaction_id = matched_transaction_id,
         owns_entry = FALSE, confirmed_at = now(), confirmed_by = $2, updated_at = now()
       WHERE id = $1`,
      [lineId, userId],
    );
    return true;
  });
}

/** The line is a transaction of its own. The same entry is not proposed for it again. */
export function rejectExisting(companyId: number, lineId: number): Promise<void> {
  return settleFound(companyId, lineId, async (client, line) => {
    await dropMatch(client, lineId, line.matched_transaction_id ? [line.matched_transaction_id] : []);
    return true;
  });
}

/** `settle` answers false when the list of the page is out of date. What it has changed by then stays. */
async function settleFound(
  companyId: number,
  lineId: number,
  settle: (client: Transaction, line: LineInHand) => Promise<boolean>,
): Promise<void> {
  const isSettled = await journalTransaction(async (client) => {
    await takeReviewTurn(client, companyId);
    const line = await holdLine(client, companyId, lineId);
    return line.status === 'pending' && line.match_stage === 'matches_existing' && settle(client, line);
  });
  if (!isSettled) throw handledElsewhere('This bank line has changed meanwhile — refreshing your list.');
}

/** The entry that was found is locked before the line, as by whoever deletes it. */
async function holdLine(client: Transaction, companyId: number, id: number): Promise<LineInHand> {
  await client.query(
    `SELECT FROM transactions WHERE id = (
       SELECT matched_transaction_id FROM pending_transactions WHERE id = $1 AND company_id = $2
     ) FOR KEY SHARE`,
    [id, companyId],
  );
  await client.query('SELECT FROM pending_transactions WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE', [
    id,
    companyId,
  ]);
  return readLineInHand(client, companyId, id);
}

/** Whether the entry still stands, with a journal line for this bank line that no accepted one has taken. */
async function isStillFree(client: Transaction, line: LineInHand): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id AND NOT is_voided
     WHERE transaction_id = $1 AND account_id = $2 AND debit - credit = $3
     HAVING count(*) > (
       SELECT count(*) FROM pending_transactions
       WHERE imported_transaction_id = $1 AND bank_account_id = $2 AND source_amount = $3
     )`,
    [line.matched_transaction_id, line.bank_account_id, centsToDecimal(line.cents)],
  );
  return rowCount > 0;
}

async function dropMatch(client: Transaction, lineId: number, rejectedIds: readonly number[]): Promise<void> {
  await client.query(
    `UPDATE pending_transactions SET match_stage = 'needs_review', match_type = NULL, match_confidence = NULL,
       is_duplicate = FALSE, matched_existing_transaction = NULL, matched_transaction_id = NULL,
       rejected_transaction_ids = rejected_transaction_ids || $2::integer[], updated_at = now()
     WHERE id = $1`,
    [lineId, rejectedIds],
  );
}

/** Accepts a line by an entry that the user has just written for it. */
export function linkJournalEntry(
  { companyId, userId }: DocumentCaller,
  lineId: number,
  transactionId: number | null,
): Promise<void> {
  return journalTransaction(async (client) => {
    await takeReviewTurn(client, companyId);
    const { rowCount } = await client.query(
      'SELECT FROM transactions WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
      [transactionId, companyId],
    );
    if (rowCount === 0) throw notFound('Journal entry not found');
    const { rowCount: linked } = await client.query(
      // An entry that is older than the line, or tied to another one, was not written for this one.
      `UPDATE pending_transactions line SET status = 'imported', imported_transaction_id = entry.id, confirmed_at = now(),
         confirmed_by = $4, updated_at = now(), owns_entry = entry.created_at >= line.created_at AND NOT EXISTS (
           SELECT FROM pending_transactions other WHERE other.imported_transaction_id = entry.id
         )
       FROM transactions entry
       WHERE line.id = $1 AND line.company_id = $2 AND status = 'pending' AND entry.id = $3`,
      [lineId, companyId, transactionId, userId],
    );
    if (linked === 0) throw handledElsewhere();
  });
}

/**
 * Puts an accepted or ignored line back into review. The entry that accepting posted is deleted, and with it goes every other
 * line that was tied to it, such as a transfer's other side: that is in review again, too.
 */
export function undoLine(caller: DocumentCaller, lineId: number): Promise<ReopenedYear[]> {
  const { companyId } = caller;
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
    const reopenedYears = entryId ? await removeEntry(client, caller, entryId) : [];
    await returnToReview(client, companyId, lineId, tied);
    await releaseLostMatches(client, companyId);
    return reopenedYears;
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
async function removeEntry(client: Transaction, caller: DocumentCaller, entryId: number): Promise<ReopenedYear[]> {
  const { companyId, actor } = caller;
  const { rows } = await client.query<{ owner_type: string | null; owner_id: number; is_voided: boolean }>(
    'SELECT owner_type, owner_id, is_voided FROM transactions WHERE id = $1',
    [entryId],
  );
  if (!rows[0]) return [];
  const { owner_type, owner_id, is_voided } = rows[0];
  if (owner_type === 'payment')
    return is_voided ? [] : (await voidCustomerPayment(client, caller, owner_id)).reopenedYears;
  const released =
    owner_type === 'bill payment' ? await removeBillPayment(client, caller, { transactionId: entryId }) : null;
  const { rowCount } = await client.query('SELECT FROM transactions WHERE id = $1', [entryId]);
  if (rowCount === 0) return released?.reopenedYears ?? [];
  const change = { type: 'transaction', ids: [entryId], action: 'delete', summary: 'Accepted bank line taken back' };
  const reopened = await auditPostings(client, companyId, actor, change, () =>
    deleteEntries(client, companyId, [entryId]),
  );
  return [...(released?.reopenedYears ?? []), ...reopened];
}

/** From now on no run touches the line, or a rule would accept it again at once. */
async function returnToReview(
  client: Transaction,
  companyId: number,
  lineId: number,
  tied: readonly number[],
): Promise<void> {
  await client.query(
    `UPDATE pending_transactions SET status = 'pending', imported_transaction_id = NULL, owns_entry = FALSE,
       confirmed_at = NULL, confirmed_by = NULL, updated_at = now(),
       is_assigned_by_hand = is_assigned_by_hand OR id = $2
     WHERE company_id = $1 AND id = ANY ($3) AND status IN ('imported', 'ignored')`,
    [companyId, lineId, [lineId, ...tied]],
  );
}

/** What the general journal form begins with for a line that needs several accounts. */
export async function readJournalSeed(companyId: number, lineId: number): Promise<JournalSeed> {
  const line = await readPendingLine(database, companyId, lineId);
  if (line.bank_account_id === null) throw badRequest(unmappedSentence);
  const [entity_type, entity_id] = line.assigned_vendor_id
    ? (['vendor', line.assigned_vendor_id] as const)
    : (['customer', line.assigned_customer_id] as const);
  return {
    date: line.date,
    description: line.title,
    reference: line.reference,
    ...(entity_id && { entity_type, entity_id }),
    bank_account_id: line.bank_account_id,
    bank_account_name: line.bank_account_name!,
    bank_side: line.cents < 0 ? 'credit' : 'debit',
    amount: Math.abs(line.cents) / 100,
  };
}

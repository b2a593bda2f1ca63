// The other ways in which a line leaves review: it is tied to an entry that is there already, or to one that somebody has
// written for it, or it is set aside.
import { isJointDepositFree } from '../../../banking/server/joint-deposits.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { ConfirmAnswer, JournalSeed } from '../../common/bank-review.ts';
import { type Assignment, assignLines } from '../lines/assignments.ts';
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
export function confirmExisting({ companyId, userId }: Author, lineId: number, correction: Assignment): Promise<void> {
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
  const { matched_transaction_id: entryId, bank_account_id: accountId, cents } = line;
  const { rowCount } = await client.query(
    `SELECT FROM transaction_entries line JOIN transactions entry ON entry.id = transaction_id AND NOT is_voided
     WHERE transaction_id = $1 AND account_id = $2 AND debit - credit = $3
     HAVING count(*) > (
       SELECT count(*) FROM pending_transactions
       WHERE imported_transaction_id = $1 AND bank_account_id = $2 AND source_amount = $3
     )`,
    [entryId, accountId, centsToDecimal(cents)],
  );
  return rowCount > 0 || isJointDepositFree(client, entryId!, accountId!, cents);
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
  { companyId, userId }: Author,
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

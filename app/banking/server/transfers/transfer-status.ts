// What became of transfers: they are listed, and the bank is asked about those that are still under way.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { type BankTransfer, finalStatuses, type TransferStatus } from '../../common/bank-transfers.ts';
import { bookTransfer, holdTransfer } from './book-transfer.ts';
import { ownerOf, type StoredTransfer } from './transfer-owners.ts';

export async function listTransfers(
  companyId: number,
  { status, vendor_id: vendor, id, limit }: Record<string, string | undefined>,
): Promise<BankTransfer[]> {
  // A filter that is null switches its condition off. The left joins keep transfers that have no
  // vendor or no bill, and the id settles the order of rows created at the same moment.
  const { rows } = await query<BankTransfer>(
    `SELECT transfer.*, vendor_name, bill_number
     FROM bank_transfers transfer
       LEFT JOIN vendors vendor ON vendor.id = transfer.vendor_id
       LEFT JOIN bills bill ON bill.id = bill_id
     WHERE transfer.company_id = $1 AND ($2::text IS NULL OR transfer.status = $2)
       AND ($3::integer IS NULL OR transfer.vendor_id = $3) AND ($4::integer IS NULL OR transfer.id = $4)
     ORDER BY transfer.created_at DESC, transfer.id DESC LIMIT $5`,
    [companyId, status || null, idOf(vendor), idOf(id), readId(limit) ?? 50],
  );
  return rows;
}

/** What can be nobody's id finds nothing. */
const idOf = (value: string | undefined) => (value ? (readId(value) ?? 0) : null);

/** Of transfers that aren't booked: these have sent no money, as far as anybody knows. */
const unsentStatuses = ['unclear', 'failed', 'returned'];

/**
 * Booking comes before the bank is asked, because followStatus books nothing itself: it moves the
 * status on and, after a failure, has the owner take the entry back.
 */
export async function checkTransfer(author: Author, id: number): Promise<TransferStatus> {
  const { rows } = await query<StoredTransfer>('SELECT * FROM bank_transfers WHERE id = $1 AND company_id = $2', [
    id,
    author.companyId,
  ]);
  const [stored] = rows;
  if (!stored) throw notFound('Transfer not found');
  const { status, status_detail: detail } = stored;
  // The server may have stopped between sending and booking. Some transfers arrive at once, so a completed one counts too.
  if (!stored.is_booked && !unsentStatuses.includes(status)) await bookTransfer(author, id);
  // A final status doesn't change any more, so the cloud is not called.
  if (finalStatuses.includes(status)) return { id, status, ...(detail && { status_detail: detail }) };
  const answer = await askCloud(stored);
  return answer ? followStatus(author, stored, answer) : { id, status };
}

/** Null when nobody can tell. That is not the user's error. */
async function askCloud({ teller_transfer_id: id, teller_account_id }: StoredTransfer) {
  // An unclear transfer often has no id from the bank, and then there is nothing to ask by.
  if (!id || !(await isKnownToCloud())) return null;
  const path = `/api/bank/transfer/${encodeURIComponent(id)}?${new URLSearchParams({ teller_account_id })}`;
  try {
    // Asking moves no money, so one retry after a second is allowed here, unlike in send.
    const { ok, status, body } = await callCloud(path, { retries: 1, timeoutMs: 15_000, pauseMs: () => 1000 });
    if (ok) return fieldsOf(body);
    console.warn(`The status of a transfer could not be read: the cloud service answered ${status}`);
  } catch (error) {
    console.warn('The status of a transfer could not be read:', (error as Error).message);
  }
  return null;
}

function followStatus(
  author: Author,
  { id }: StoredTransfer,
  answer: Record<string, unknown>,
): Promise<TransferStatus> {
  // The row is read anew inside the transaction, since the copy that checkTransfer read is older
  // than the call to the cloud, which may take many seconds.
  return journalTransaction(async (client) => {
    const transfer = await holdTransfer(client, author.companyId, id);
    if (!transfer) throw notFound('Transfer not found');
    const detail = readText(answer.status_detail);
    const told = { ...(detail && { status_detail: detail }) };
    // An answer without a status counts as no change.
    const status = readText(answer.status) ?? transfer.status;
    // Somebody else may have asked at the same moment.
    if (status === transfer.status || finalStatuses.includes(transfer.status))
      return { id, status: transfer.status, ...told };
    const isFailed = status === 'failed' || status === 'returned';
    // Shares the transaction with the update below: if taking back throws, the old status stays
    // and the next check tries again.
    const reopenedYears = isFailed ? await ownerOf(transfer).takeBack(client, author, transfer, status) : [];
    // A CASE without ELSE gives null, so the times and the reason are set just for the status they
    // belong to. A failure without a reason is stored with an empty one.
    await client.query(
      `UPDATE bank_transfers SET status = $2, updated_at = now(),
         completed_at = CASE WHEN $2 = 'completed' THEN now() END,
         failed_at = CASE WHEN $3 THEN now() END, failure_reason = CASE WHEN $3 THEN $4 END
       WHERE id = $1`,
      [id, status, isFailed, readText(answer.failure_reason) ?? ''],
    );
    return { id, status, ...told, ...(isFailed && { reopenedYears }) };
  });
}

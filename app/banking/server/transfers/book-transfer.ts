// What transfers do to the books: each is written down once it is sent, and what comes back is taken out again.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, actAs, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { setEntryOwner } from '../../../ledger/server/journal/entry-owner.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { headerOf, linesOf } from '../../../ledger/server/journal/stored-entries.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import { deleteAllocations, holdPayment } from '../../../purchases/server/payments/bill-payments.ts';
import { holdPaymentEntry } from '../../../purchases/server/payments/payment-entry.ts';
import { ownerOf, type StoredTransfer } from './transfer-owners.ts';

/** Books a transfer that was sent, once. */
export async function bookTransfer(author: Author, id: number): Promise<ReopenedYear[]> {
  const { id: userId, ip } = author.actor;
  // It is too late for questions, even if a fiscal year was closed while the money was sent.
  const attempt = (isRefused: boolean) =>
    actAs({ id: userId, ip }, () =>
      journalTransaction(async (client) => {
        const transfer = await holdTransfer(client, author.companyId, id);
        return transfer && !transfer.is_booked ? record(client, author, transfer, isRefused) : [];
      }),
    );
  try {
    return await attempt(false);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    // Somebody has paid or changed it meanwhile.
    return attempt(true);
  }
}

export async function holdTransfer(client: Transaction, companyId: number, id: number): Promise<StoredTransfer | null> {
  const place = [id, companyId];
  const { rows: found } = await client.query<Pick<StoredTransfer, 'owner_type' | 'owner_id'>>(
    'SELECT owner_type, owner_id FROM bank_transfers WHERE id = $1 AND company_id = $2',
    place,
  );
  if (found[0]?.owner_id) await ownerOf(found[0]).holdPaid?.(client, companyId, found[0].owner_id);
  const { rows } = await client.query<StoredTransfer>(
    'SELECT * FROM bank_transfers WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    place,
  );
  return rows[0] ?? null;
}

async function record(
  client: Transaction,
  author: Author,
  transfer: StoredTransfer,
  isRefused: boolean,
): Promise<ReopenedYear[]> {
  const { date: payment_date, note } = await openPostingDate(author.companyId, transfer.payment.payment_date, client);
  const notes = [transfer.payment.notes, note].filter(Boolean).join('. ') || null;
  const dated = { ...transfer, payment: { ...transfer.payment, payment_date, notes } };
  const { transaction_id, reopenedYears } = await ownerOf(transfer).book(client, author, dated, isRefused);
  await client.query('UPDATE bank_transfers SET is_booked = TRUE, transaction_id = $2 WHERE id = $1', [
    transfer.id,
    transaction_id,
  ]);
  return reopenedYears;
}

/**
 * Takes the entry of a transfer back that failed or came back, and off the bills that it paid. The entry stays, since the bank
 * may show it, and another one takes it back: on the same day when no money ever left, else today.
 */
export async function takeEntryBack(
  client: Transaction,
  author: Author,
  { id, transaction_id: transactionId }: StoredTransfer,
  status: string,
): Promise<ReopenedYear[]> {
  if (transactionId === null) return [];
  const { companyId, userId, actor } = author;
  const entry = await holdPaymentEntry(client, companyId, transactionId);
  const { rowCount } = await client.query('SELECT FROM bill_payments WHERE transaction_id = $1 LIMIT 1', [entry.id]);
  if (rowCount > 0) {
    const { allocations } = await holdPayment(client, companyId, { transactionId });
    await deleteAllocations(client, companyId, allocations);
  }
  if (entry.is_voided) return [];
  const owner = { type: 'bank transfer', id };
  await setEntryOwner(client, entry.id, owner);
  const { date: transaction_date, note } = await openPostingDate(
    companyId,
    status === 'failed' ? entry.transaction_date : todayLocal(),
    client,
  );
  const description = [`Transfer ${status}: ${entry.description ?? ''}`, note].filter(Boolean).join('. ');
  const lines = (await linesOf(client, entry)).map((line) => ({ ...line, debit: line.credit, credit: line.debit }));
  const reversal = await postEntry(client, {
    companyId,
    userId,
    header: { ...headerOf(entry), transaction_date, description, reference_number: entry.reference_number, owner },
    lines,
    takesInactiveAccounts: true,
  });
  await client.query('UPDATE bank_transfers SET reversal_transaction_id = $2 WHERE id = $1', [id, reversal.id]);
  auditChange(client, companyId, actor, 'bank_transfer', id, 'update', `Transfer ${status}`);
  return reversal.reopenedYears;
}

// How the payment of a request gets into the books, once: whoever pays or records it holds the request first.
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { PostedEntry } from '../../../ledger/server/journal/posting.ts';
import type { PaymentRequest } from '../../common/requests.ts';
import { logActivity } from '../requests/activity.ts';
import { tellSoon } from '../requests/notices.ts';
import { type HeldRequest, plain } from '../requests/requests.ts';

export interface PaymentEntry {
  date: string;
  description: string | null;
  /** What was paid for. */
  debitAccountId: number;
  /** Where the money came from. */
  creditAccountId: number;
  /** As the request's column has it. */
  amount: string;
}

/** A plain entry, so that the bank's line finds it like every other. */
export function postPayment(
  client: Transaction,
  { companyId, userId }: Author,
  request: Pick<PaymentRequest, 'title' | 'request_number' | 'pay_to_vendor_id' | 'vendor_id'>,
  { date, description, debitAccountId, creditAccountId, amount }: PaymentEntry,
): Promise<PostedEntry> {
  const vendorId = request.pay_to_vendor_id ?? request.vendor_id;
  // On the line, too: what is paid on the payable lowers what this vendor is owed.
  const party = vendorId ? { entity_type: 'vendor', entity_id: vendorId } : {};
  const text = description ?? describe(request);
  return postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: date,
      description: text,
      transaction_type: 'Expense',
      ...party,
    },
    lines: [
      { account_id: debitAccountId, debit: amount, credit: 0, memo: text, ...party },
      { account_id: creditAccountId, debit: 0, credit: amount, memo: text },
    ],
  });
}

export const describe = ({ title, request_number: number }: Pick<PaymentRequest, 'title' | 'request_number'>) =>
  `${title} (${number})`;

export interface Settlement {
  /** The entry, where there is one. */
  transactionId: number | null;
  /** What was paid, which may be less than was asked for. */
  amount: string;
  action: string;
  details: string;
}

/** The request is paid. Whom that concerns is told, unless it was paid before. */
export async function settleRequest(
  client: Transaction,
  author: Author,
  request: HeldRequest,
  { transactionId, amount, action, details }: Settlement,
): Promise<void> {
  await client.query(
    `UPDATE tamrix_requests SET status = 'paid', transaction_id = COALESCE($2, transaction_id), updated_at = now()
     WHERE id = $1`,
    [request.id, transactionId],
  );
  await logActivity(client, author, request.id, { action, details });
  const summary = `Payment request ${request.request_number} over ${formatMoney(toCents(request.amount)!)}: ${details}`;
  auditChange(client, author.companyId, author.actor, 'payment request', request.id, 'update', summary);
  if (request.status !== 'paid') client.afterCommit(() => tellSoon({ ...plain(request), amount }, 'paid'));
}

/** What is voided pays nothing any more, so that the payment can be recorded again. */
export async function releaseRequests(client: Transaction, { entryIds }: EntriesThatGo): Promise<ReopenedYear[]> {
  await client.query('UPDATE tamrix_requests SET transaction_id = NULL WHERE transaction_id = ANY ($1)', [entryIds]);
  return [];
}

// The only correction of a posting: all of it is taken back on its own day, so that past days stay right, and stays on record
// with the reason.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { formatMoney, sumCents, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { noteTrustMove } from '../../../ledger/server/journal/balances.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import { refuseIfReconciled } from '../../../ledger/server/reconciliation/reconciled-lock.ts';
import { voidCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import type { TrustEntry } from '../../common/trust.ts';
import { releaseRecovery } from '../settlements/release.ts';
import { readLowest } from './clients-money.ts';
import { holdClientMoney, trustOwner } from './posting.ts';

export interface VoidedPosting {
  /**
   * The first entry of the posting, which needn't be the one the caller named: naming the second
   * half of a split payment answers with the id of the first.
   */
  id: number;
  /**
   * Null when the posting had no transaction in the general ledger, as with an adjustment.
   */
  reversal_transaction_id: number | null;
  reopenedYears: ReopenedYear[];
}

/**
 * The check for an overdraft comes last, after the changes it judges, so this must run in a
 * transaction that is rolled back when it throws.
 */
export async function voidTrustPosting(client: Transaction, author: Author, body: unknown): Promise<VoidedPosting> {
  const fields = fieldsOf(body);
  const reason = readText(fields.reason);
  if (!reason) throw badRequest('A reason is required: it is kept in the trust ledger');
  const { companyId, userId, actor } = author;
  const entries = await holdPosting(client, companyId, readId(fields.entry_id));
  const entry = entries[0]!;
  // Looking at one entry is enough, because the update below marks all entries of a posting
  // together.
  if (entry.voided) throw new Refusal(409, 'This entry was voided already');
  const taken = await takePaymentBack(client, author, entry.posting_id);
  await releaseRecovery(client, entry.posting_id);
  const reversal = await reverse(client, author, entry);
  await client.query(
    `UPDATE trust_ledger_entries SET voided = TRUE, voided_at = now(), voided_by = $2, void_reason = $3
     WHERE posting_id = $1`,
    [entry.posting_id, userId, reason],
  );
  // Must follow the update, so that the balances are read as they stand without this posting.
  await refuseOverdraft(client, entries);
  // A payment of 650 taken as 500 and 150 has the signed amounts -500 and -150; the summary gives
  // their sum without the sign.
  const sum = formatMoney(Math.abs(sumCents(entries.map(({ signed_amount }) => signed_amount))));
  const summary = `Trust ${entry.entry_type.replaceAll('_', ' ')} of ${sum} voided: ${reason}`;
  auditChange(client, companyId, actor, 'trust_ledger_entry', entry.id, 'void', summary);
  return {
    id: entry.id,
    reversal_transaction_id: reversal?.reversalId ?? null,
    reopenedYears: [...taken, ...(reversal?.reopenedYears ?? [])],
  };
}

/** All entries that were posted together with this one, once nobody else moves the client's money. */
async function holdPosting(client: Transaction, companyId: number, entryId: number | null): Promise<TrustEntry[]> {
  // This first read only tells which account and client to hold, and that the entry is the
  // company's own. A missing id is passed as null, which equals no row, so it ends as not found.
  const { rows: named } = await client.query<TrustEntry>(
    'SELECT * FROM trust_ledger_entries WHERE id = $1 AND company_id = $2',
    [entryId, companyId],
  );
  if (!named[0]) throw notFound('Trust entry not found');
  const { posting_id, trust_account_id: trustAccountId, customer_id: customerId } = named[0];
  await holdClientMoney(client, { trustAccountId, customerId });
  // Read again after the hold: another call may have voided the posting while this one waited, and
  // the check of `voided` must see that.
  const { rows } = await client.query<TrustEntry>(
    'SELECT * FROM trust_ledger_entries WHERE posting_id = $1 ORDER BY id',
    [posting_id],
  );
  return rows;
}

/** The invoice that the money has paid is owed again. */
async function takePaymentBack(client: Transaction, author: Author, postingId: number): Promise<ReopenedYear[]> {
  const { rows } = await client.query<{ id: number; transaction_id: number }>(
    'SELECT id, transaction_id FROM customer_payments WHERE trust_posting_id = $1 AND voided_at IS NULL',
    [postingId],
  );
  const [payment] = rows;
  // Deposits, refunds and the like have paid no invoice, so there is nothing to take back.
  if (!payment) return [];
  await refuseIfReconciled(client, author.companyId, payment.transaction_id, refused);
  // The posting's id goes along to show that the trust side is asking; deleting such a payment
  // from the receivables side is refused.
  return (await voidCustomerPayment(client, author, payment.id, postingId)).reopenedYears;
}

const refused = 'Cannot void this entry';

/**
 * Takes back the transaction in the general ledger, if the posting has one. A reconciled line
 * stops it before anything is noted or reversed.
 */
async function reverse(client: Transaction, { companyId, userId }: Author, entry: TrustEntry) {
  const { related_transaction_id: transactionId, trust_account_id: accountId, posting_id } = entry;
  if (transactionId === null) return null;
  await refuseIfReconciled(client, companyId, transactionId, refused);
  const { rows } = await client.query<{ moved: string }>(
    'SELECT sum(debit - credit) AS moved FROM transaction_entries WHERE transaction_id = $1 AND account_id = $2',
    [transactionId, accountId],
  );
  // Notes the opposite of what the transaction did to the trust account: 650 paid out were moved
  // as -650, so the reversal is noted as +650.
  noteTrustMove(client, accountId, -toCents(rows[0]!.moved)!);
  return voidEntry(client, companyId, userId, transactionId, trustOwner(posting_id));
}

/** What came in may have been paid out since. */
async function refuseOverdraft(client: Transaction, entries: readonly TrustEntry[]): Promise<void> {
  // If every entry took money out, voiding only gives it back, and no balance can fall below zero.
  if (entries.every((entry) => toCents(entry.signed_amount)! < 0)) return;
  const { trust_account_id: trustAccountId, customer_id: customerId, entry_date } = entries[0]!;
  // Looks from the posting's own day onwards, since the money is taken back on that day and a
  // later payment may have relied on it.
  const places = await readLowest(client, { trustAccountId, customerId }, entry_date);
  if (places.some((place) => place.cents < 0))
    throw new Refusal(
      422,
      "This money was used since: without it, the client's trust balance would go below zero. Void what was paid from it first.",
    );
}

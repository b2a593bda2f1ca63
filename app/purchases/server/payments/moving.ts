// Putting money that was paid on the right bill. The journal entry stays as it is, and so does the check at the bank: only what
// it pays changes.
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { unappliedOfEntrySql } from '../../../parties/server/unapplied-payments.ts';
import type { ChangedBill, UnappliedPayment } from '../../common/bill-payments.ts';
import { type HeldBill, holdBills, isForeign, type PaymentHeader, priceAllocations } from './allocations.ts';
import {
  allocate,
  centsOf,
  deleteAllocations,
  type HeldPayment,
  holdPayment,
  type StoredAllocation,
} from './bill-payments.ts';
import { adjustBillPaid } from './paid-amounts.ts';
import { holdPaymentEntry, settleOwner } from './payment-entry.ts';

/**
 * Three operations here change which bill a payment pays, each within the caller's transaction.
 * They first hold the entry with its allocations and bills, then check the request, and only then
 * change rows of `bill_payments` together with the paid amount of the bill. A release deletes the
 * row; a move takes cents off one row and puts them on another; applying spends what the entry
 * still has left for the vendor. Moving and applying meet in `putOn`, and each operation ends with
 * an audit record.
 */
export interface ReleasedPayment {
  unapplied_amount: number;
  transaction_id: number;
  bill: ChangedBill;
}

/** Takes a payment off its bill. The money waits as the vendor's. */
export async function releasePayment(
  client: Transaction,
  author: Author,
  allocationId: number,
): Promise<ReleasedPayment> {
  const { companyId } = author;
  const payment = await holdPayment(client, companyId, { allocationId });
  // The second argument completes the sentence "so it cannot be …" in the refusal of `movable`,
  // which adds the full stop.
  const { allocation, bill, transactionId } = movable(payment, 'left unapplied. Use Remove instead');
  const [changed] = await deleteAllocations(client, companyId, [allocation]);
  // Has to follow the deletion, because it looks at the rows that are left: with none, the entry
  // stops being owned by the payment; with others, it stays so.
  await settleOwner(client, companyId, transactionId);
  // Older entries may name nobody: the money must not be lost with the bill.
  const named = await client.query(
    `UPDATE transactions SET entity_type = 'vendor', entity_id = $2, updated_at = now()
     WHERE id = $1 AND entity_type IS NULL
       AND NOT EXISTS (SELECT FROM transaction_entries WHERE transaction_id = $1 AND entity_type = 'vendor')`,
    [transactionId, bill.vendor_id],
  );
  // The update matches only an entry whose header names nobody and which has no vendor on its
  // lines. In other cases it changes no row, and the cached reports need no reset on its account.
  if (named.rowCount > 0) await invalidateReportCache(companyId, client);
  audit(client, author, transactionId, `${formatMoney(centsOf(allocation))} taken off bill ${bill.bill_number}`);
  return { unapplied_amount: centsToNumber(centsOf(allocation)), transaction_id: transactionId, bill: changed! };
}

/** Puts all or a part of what a payment pays on one bill on another bill of the vendor. */
export async function movePayment(
  client: Transaction,
  author: Author,
  allocationId: number,
  targetBillId: number,
  cents: number,
): Promise<{ transaction_id: number; bills: ChangedBill[] }> {
  const { companyId } = author;
  // The target is held along with the payment's own bills, so that the lookup in `payment.bills`
  // below finds it.
  const payment = await holdPayment(client, companyId, { allocationId }, [targetBillId]);
  const { allocation, bill, transactionId } = movable(payment, 'moved');
  const target = payment.bills.get(targetBillId)!;
  // On the same bill a full move would delete the row, and `putOn` could then find it in the list
  // read earlier and add to a row that is gone.
  if (target.id === bill.id) throw badRequest('Choose the bill to move the payment to');
  requireVendor(target, bill.vendor_id);
  // The full amount passes and empties the row. Of an allocation of $100.00, 10000 cents may move,
  // but 10001 are refused.
  if (cents > centsOf(allocation))
    throw badRequest(`Enter an amount between $0.01 and ${formatMoney(centsOf(allocation))}`);
  // Moving 3000 of 10000 cents leaves 7000 on the old bill and adds 3000 to the target, so the
  // payment pays the same sum as before. The old allocation serves as header for a new row.
  const left = await takeOff(client, companyId, allocation, cents);
  const paid = await putOn(client, companyId, transactionId, payment.allocations, allocation, target, cents);
  audit(
    client,
    author,
    transactionId,
    `${formatMoney(cents)} moved from bill ${bill.bill_number} to ${target.bill_number}`,
  );
  return { transaction_id: transactionId, bills: [left, paid] };
}

/** Lets money that waits as the vendor's pay a bill. */
export async function applyUnappliedPayment(
  client: Transaction,
  author: Author,
  billId: number,
  transactionId: number,
  cents: number,
): Promise<{ transaction_id: number; bill: ChangedBill }> {
  const { companyId } = author;
  // The entry is locked before its remainder is read, so two requests for the same payment can't
  // both spend it: the second waits and then sees what the first one left.
  const entry = await holdPaymentEntry(client, companyId, transactionId);
  const { rows: allocations } = await client.query<StoredAllocation>(
    'SELECT * FROM bill_payments WHERE transaction_id = $1 AND company_id = $2 ORDER BY id FOR UPDATE',
    [transactionId, companyId],
  );
  const bill = (await holdBills(client, companyId, [billId])).get(billId)!;
  const { rows: unapplied } = await client.query<UnappliedPayment>(unappliedOfEntrySql, [companyId, transactionId]);
  // A vendor for whom the entry has nothing waiting counts as 0 left, so any positive amount is
  // refused.
  const left = toCents(unapplied.find((each) => each.vendor_id === bill.vendor_id)?.unapplied) ?? 0;
  if (cents > left) throw badRequest(`Only ${formatMoney(left)} of this payment is left for the vendor of the bill`);
  // Needed only when the payment has no allocation yet. Otherwise the first one, by id, is the
  // header.
  const header = {
    payment_date: entry.transaction_date,
    payment_account_id: await findPaidFrom(client, transactionId),
    payment_method: entry.transaction_type === 'Check' ? 'Check' : null,
    reference_number: entry.reference_number,
    notes: null,
  };
  const changed = await putOn(client, companyId, transactionId, allocations, allocations[0] ?? header, bill, cents);
  audit(client, author, transactionId, `${formatMoney(cents)} applied to bill ${bill.bill_number}`);
  return { transaction_id: transactionId, bill: changed };
}

/**
 * Shared check of release and move. Both ask for a single allocation, hence the first of `asked`;
 * the entry's id is returned only once the entry is known to exist.
 */
function movable({ entry, asked, bills }: HeldPayment, what: string) {
  const allocation = asked[0]!;
  const bill = bills.get(allocation.bill_id)!;
  if (!entry) throw badRequest(`This payment has no entry in the ledger, so it cannot be ${what}.`);
  // In dollars it is worth what its own bill was booked at.
  if (isForeign(bill))
    throw badRequest(`A payment in ${bill.currency} stays with its bill. Remove it and enter it again instead.`);
  return { allocation, bill, transactionId: entry.id };
}

/**
 * The payable lines of an entry name the vendor and aren't rewritten by a move, so the money has
 * to stay with that vendor.
 */
function requireVendor(bill: HeldBill, vendorId: number): void {
  if (bill.vendor_id !== vendorId) throw badRequest(`Bill ${bill.bill_number} belongs to another vendor`);
}

async function takeOff(
  client: Transaction,
  companyId: number,
  allocation: StoredAllocation,
  cents: number,
): Promise<ChangedBill> {
  // Taking everything deletes the row instead of leaving one of zero; a smaller part goes through
  // `addTo` with a minus sign.
  if (cents === centsOf(allocation)) return (await deleteAllocations(client, companyId, [allocation]))[0]!;
  return addTo(client, companyId, allocation, -cents);
}

/** Joins what the same payment pays on the bill already. */
async function putOn(
  client: Transaction,
  companyId: number,
  transactionId: number,
  allocations: readonly StoredAllocation[],
  header: PaymentHeader,
  bill: HeldBill,
  cents: number,
): Promise<ChangedBill> {
  if (isForeign(bill))
    throw badRequest(`Bill ${bill.bill_number} is in ${bill.currency} and needs a payment of its own`);
  // Runs before the two cases part, so whatever it refuses also stops an addition to an existing
  // row, although only a new row uses its result.
  const priced = priceAllocations(new Map([[bill.id, bill]]), [{ bill_id: bill.id, cents }]);
  const known = allocations.find((each) => each.bill_id === bill.id);
  if (known) return addTo(client, companyId, known, cents);
  return (await allocate(client, companyId, transactionId, header, priced))[0]!;
}

/**
 * The row and the bill's paid amount must move by the same signed cents: -3000 lowers both by
 * $30.00. The bill's status is worked out again in the second step.
 */
async function addTo(
  client: Transaction,
  companyId: number,
  { id, bill_id }: StoredAllocation,
  cents: number,
): Promise<ChangedBill> {
  await client.query('UPDATE bill_payments SET amount = amount + $2 WHERE id = $1', [id, centsToDecimal(cents)]);
  return (await adjustBillPaid(client, companyId, bill_id, cents))!;
}

/** The account that an entry took the money from: the largest credit. */
async function findPaidFrom(client: Transaction, transactionId: number): Promise<number | null> {
  // Of equal credits the lowest id wins, which keeps the answer stable. An entry without a credit
  // line gives null.
  const { rows } = await client.query<{ account_id: number }>(
    `SELECT account_id FROM transaction_entries WHERE transaction_id = $1 AND credit > 0 ORDER BY credit DESC, id LIMIT 1`,
    [transactionId],
  );
  return rows[0]?.account_id ?? null;
}

/**
 * Recorded under the entry's id, since an allocation row may be gone after the change.
 */
function audit(client: Transaction, { companyId, actor }: Author, transactionId: number, what: string): void {
  auditChange(client, companyId, actor, 'bill_payment', transactionId, 'update', `Payment to a vendor: ${what}`);
}

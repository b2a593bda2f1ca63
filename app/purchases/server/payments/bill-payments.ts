// Paying bills, on the caller's client: forms, bank lines, transfers and payment requests all come through here. A payment is
// a journal entry and its allocations to bills, and those come and go: what pays no bill waits as the vendor's. Locks are
// taken in the order of the whole house: credits, the payment's entry, bills by id, then the journal's end.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import type { StoredEntry } from '../../../ledger/server/journal/stored-entries.ts';
import type { ChangedBill } from '../../common/bill-payments.ts';
import {
  type Allocation,
  dollarsByVendor,
  type HeldBill,
  holdBills,
  insertAllocations,
  isForeign,
  type PaymentHeader,
  type PricedAllocation,
  priceAllocations,
} from './allocations.ts';
import { adjustBillsPaid } from './paid-amounts.ts';
import { changePaymentEntry, holdPaymentEntry, postPayment, settleOwner } from './payment-entry.ts';

export interface BillPayment extends PaymentHeader {
  payment_account_id: number;
  /** A check that gets its number when it is printed. */
  print_later?: boolean;
  allocations: readonly Allocation[];
  /** What a vendor gets beyond that: it waits for the next bill. */
  rest?: { vendor_id: number; cents: number };
  /** What else the same money paid, such as a fee: debits on other accounts. */
  others?: readonly EntryLine[];
}

export interface PostedPayment {
  transactionId: number;
  reopenedYears: ReopenedYear[];
}

/** Pays bills of one or several vendors with one entry. Bills in another currency are paid alone and without a rest. */
export async function payBills(
  client: Transaction,
  { companyId, userId, actor }: Author,
  payment: BillPayment,
): Promise<PostedPayment> {
  const { allocations, rest } = payment;
  const ids = allocations.map((each) => each.bill_id);
  const bills = await holdBills(client, companyId, ids);
  const priced = priceAllocations(bills, allocations);
  const currencies = new Set([...bills.values()].map((bill) => bill.currency));
  if (currencies.size > 1) throw badRequest('One payment pays bills of one currency');
  if (rest?.cents && [...bills.values()].some(isForeign))
    throw badRequest(`A payment in ${[...currencies][0]} must be used up by its bills`);
  const vendors = dollarsByVendor(priced);
  if (rest?.cents) vendors.set(rest.vendor_id, (vendors.get(rest.vendor_id) ?? 0) + rest.cents);
  const numbers = [...bills.values()].map((bill) => bill.bill_number);
  const reference_number = payment.print_later ? null : payment.reference_number;
  const header = {
    transaction_date: payment.payment_date,
    reference_number,
    description: payment.notes ?? describeBills(numbers),
    print_later: payment.print_later ?? false,
  };
  const { payment_account_id, others } = payment;
  const entry = await postPayment(client, companyId, userId, header, payment_account_id, vendors, others);
  await allocate(client, companyId, entry.id, { ...payment, reference_number }, priced);
  const total = [...vendors.values()].reduce((sum, cents) => sum + cents, 0);
  const summary = `Payment of ${formatMoney(total)} to vendors recorded: ${header.description}`;
  auditChange(client, companyId, actor, 'bill_payment', entry.id, 'create', summary);
  return { transactionId: entry.id, reopenedYears: entry.reopenedYears };
}

function describeBills(numbers: readonly string[]): string {
  if (numbers.length === 0) return 'Payment on account';
  const named = numbers.slice(0, 3).join(', ');
  return `Payment of ${named}${numbers.length > 3 ? ` and ${numbers.length - 3} more` : ''}`;
}

/** Lets an entry pay these bills. */
export async function allocate(
  client: Transaction,
  companyId: number,
  transactionId: number,
  header: PaymentHeader,
  allocations: readonly PricedAllocation[],
): Promise<ChangedBill[]> {
  if (allocations.length === 0) return [];
  await insertAllocations(client, companyId, transactionId, header, allocations);
  await settleOwner(client, companyId, transactionId);
  return adjustBillsPaid(client, companyId, new Map(allocations.map((each) => [each.bill_id, each.cents])));
}

/** A row of `bill_payments`, locked. */
export interface StoredAllocation extends PaymentHeader {
  id: number;
  bill_id: number;
  amount: string;
  base_amount: string | null;
}

export const centsOf = (stored: StoredAllocation): number => toCents(stored.amount)!;
const dollarsOf = (stored: StoredAllocation) => toCents(stored.base_amount ?? stored.amount)!;

/** A whole payment, by its journal entry, or what it pays on one bill. */
export type PaymentPart = { transactionId: number } | { allocationId: number };

export interface HeldPayment {
  /** Older payments have no entry. */
  entry: StoredEntry | null;
  /** All of the payment. */
  allocations: StoredAllocation[];
  /** Those that were asked for. */
  asked: StoredAllocation[];
  bills: Map<number, HeldBill>;
}

/** Locks a payment with its bills, and further ones that it is to pay. */
export async function holdPayment(
  client: Transaction,
  companyId: number,
  part: PaymentPart,
  furtherBillIds: readonly number[] = [],
): Promise<HeldPayment> {
  const transactionId = 'transactionId' in part ? part.transactionId : await findEntry(client, companyId, part);
  const entry = transactionId && (await holdPaymentEntry(client, companyId, transactionId));
  const { rows: allocations } = await client.query<StoredAllocation>(
    `SELECT * FROM bill_payments WHERE company_id = $1 AND (transaction_id = $2 OR (id = $3 AND $2 IS NULL))
     ORDER BY id FOR UPDATE`,
    [companyId, transactionId, 'allocationId' in part ? part.allocationId : null],
  );
  const asked = allocations.filter((each) => !('allocationId' in part) || each.id === part.allocationId);
  if (asked.length === 0) throw notFound('Payment not found');
  const bills = await holdBills(client, companyId, [...allocations.map((each) => each.bill_id), ...furtherBillIds]);
  return { entry: entry || null, allocations, asked, bills };
}

async function findEntry(
  client: Transaction,
  companyId: number,
  { allocationId }: { allocationId: number },
): Promise<number | null> {
  const { rows } = await client.query<{ transaction_id: number | null }>(
    'SELECT transaction_id FROM bill_payments WHERE id = $1 AND company_id = $2',
    [allocationId, companyId],
  );
  return rows[0]?.transaction_id ?? null;
}

export interface PaymentChange extends PaymentHeader {
  payment_account_id: number;
  /** New amounts by allocation; the others stay. */
  amounts: ReadonlyMap<number, number>;
}

/**
 * Changes a payment: amounts by allocation, and the header for all of it. What its entry holds beside the bills stays, and so
 * do reconciliation marks.
 */
export async function changeBillPayment(
  client: Transaction,
  author: Author,
  part: PaymentPart,
  change: PaymentChange,
): Promise<ReopenedYear[]> {
  const payment = await holdPayment(client, author.companyId, part);
  const { entry, allocations, bills } = payment;
  await requireOwn(client, author.companyId, { accounts: [change.payment_account_id] });
  if (change.amounts.keys().some((id) => !allocations.some((each) => each.id === id)))
    throw notFound('Payment not found');
  const changed = allocations.filter((each) => (change.amounts.get(each.id) ?? centsOf(each)) !== centsOf(each));
  const priced = changed.map((stored) => reprice(bills.get(stored.bill_id)!, stored, change.amounts.get(stored.id)!));
  return audited(client, author, payment, 'update', 'changed', async () => {
    const vendors = dollarsByVendor(
      priced.map((each, index) => ({ ...each, dollarCents: each.dollarCents - dollarsOf(changed[index]!) })),
    );
    const fromAccountId = allocations[0]!.payment_account_id;
    await storeAmounts(client, author.companyId, changed, priced);
    await storeHeader(client, allocations, change);
    const header = {
      transaction_date: change.payment_date,
      reference_number: change.reference_number,
      // A check that was numbered by hand waits for no print any more.
      ...(change.reference_number && { print_later: false }),
      ...(change.notes && { description: change.notes }),
    };
    const isSame =
      change.payment_account_id === fromAccountId &&
      vendors.values().every((cents) => cents === 0) &&
      Object.entries(header).every(([name, value]) => entry?.[name as keyof StoredEntry] === value);
    // Which bill got how much may be corrected in a locked period too: no account moves.
    if (!entry || isSame) return [];
    return changePaymentEntry(client, entry, {
      header,
      vendors,
      fromAccountId,
      toAccountId: change.payment_account_id,
    });
  });
}

async function storeHeader(
  client: Transaction,
  allocations: readonly StoredAllocation[],
  { payment_date, payment_method, reference_number, payment_account_id, notes }: PaymentHeader,
): Promise<void> {
  await client.query(
    `UPDATE bill_payments SET payment_date = $2, payment_method = $3, reference_number = $4, payment_account_id = $5,
       notes = $6
     WHERE id = ANY ($1)`,
    [allocations.map((each) => each.id), payment_date, payment_method, reference_number, payment_account_id, notes],
  );
}

/** The allocation with another amount. A bill that got too much already may get less, whatever else pays it. */
function reprice(bill: HeldBill, stored: StoredAllocation, cents: number): PricedAllocation {
  const others = {
    ...bill,
    appliedCents: bill.appliedCents - centsOf(stored),
    appliedDollarCents: bill.appliedDollarCents - dollarsOf(stored),
  };
  const isLess = cents <= centsOf(stored);
  const room = isLess
    ? { ...others, status: 'unpaid', totalCents: Math.max(bill.totalCents, others.appliedCents + cents) }
    : others;
  return priceAllocations(new Map([[bill.id, room]]), [{ bill_id: bill.id, cents }])[0]!;
}

async function storeAmounts(
  client: Transaction,
  companyId: number,
  changed: readonly StoredAllocation[],
  priced: readonly PricedAllocation[],
): Promise<void> {
  if (changed.length === 0) return;
  await client.query(
    `UPDATE bill_payments SET amount = given.amount, base_amount = NULLIF(given.dollars, given.amount)
     FROM unnest($1::integer[], $2::numeric[], $3::numeric[]) AS given (id, amount, dollars)
     WHERE bill_payments.id = given.id`,
    [
      changed.map((each) => each.id),
      priced.map((each) => centsToDecimal(each.cents)),
      priced.map((each) => centsToDecimal(each.dollarCents)),
    ],
  );
  await adjustBillsPaid(
    client,
    companyId,
    sumByBill(changed, (stored, index) => priced[index]!.cents - centsOf(stored)),
  );
}

function sumByBill(
  allocations: readonly StoredAllocation[],
  centsFor: (stored: StoredAllocation, index: number) => number,
): Map<number, number> {
  const sums = new Map<number, number>();
  for (const [index, stored] of allocations.entries())
    sums.set(stored.bill_id, (sums.get(stored.bill_id) ?? 0) + centsFor(stored, index));
  return sums;
}

export interface RemovedPayment {
  allocationsDeleted: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Takes a payment back, whole or only what it pays on one bill. Its entry goes when nothing else of it is left: other bills,
 * money that waits and lines of other accounts keep their part.
 */
export async function removeBillPayment(
  client: Transaction,
  author: Author,
  part: PaymentPart,
): Promise<RemovedPayment> {
  const payment = await holdPayment(client, author.companyId, part);
  const { entry, asked, bills } = payment;
  return audited(client, author, payment, 'delete', 'removed', async () => {
    await deleteAllocations(client, author.companyId, asked);
    const removed = { allocationsDeleted: asked.length, reopenedYears: [] };
    // A voided entry has paid nothing: only what the bills thought they got is taken back.
    if (!entry || entry.is_voided) return removed;
    const vendors = dollarsByVendor(
      asked.map((stored) => ({
        bill_id: stored.bill_id,
        vendor_id: bills.get(stored.bill_id)!.vendor_id,
        cents: -centsOf(stored),
        dollarCents: -dollarsOf(stored),
      })),
    );
    const accountId = asked[0]!.payment_account_id;
    const change = { header: {}, vendors, fromAccountId: accountId, toAccountId: accountId };
    const reopenedYears = await changePaymentEntry(client, entry, change);
    await settleOwner(client, author.companyId, entry.id);
    return { ...removed, reopenedYears };
  });
}

export async function deleteAllocations(
  client: Transaction,
  companyId: number,
  allocations: readonly StoredAllocation[],
): Promise<ChangedBill[]> {
  await client.query('DELETE FROM bill_payments WHERE id = ANY ($1)', [allocations.map((each) => each.id)]);
  return adjustBillsPaid(
    client,
    companyId,
    sumByBill(allocations, (stored) => -centsOf(stored)),
  );
}

/** Records a change of a payment with its entry before and after it. */
function audited<T>(
  client: Transaction,
  { companyId, actor }: Author,
  { entry, asked }: HeldPayment,
  action: string,
  done: string,
  work: () => Promise<T>,
): Promise<T> {
  const summary = `Payment to vendors ${done}`;
  if (entry)
    return auditPostings(client, companyId, actor, { type: 'bill payment', ids: [entry.id], action, summary }, work);
  auditChange(client, companyId, actor, 'bill_payment', asked[0]!.id, action, summary);
  return work();
}

/** What the form of a payment says of it. */
export function readPaymentHeader(body: unknown): PaymentHeader {
  const fields = fieldsOf(body);
  const payment_date = readDate(fields.payment_date);
  if (!payment_date) throw badRequest('A valid payment date is required');
  return {
    payment_date,
    payment_account_id: readId(fields.payment_account_id),
    payment_method: readText(fields.payment_method),
    reference_number: readText(fields.reference_number),
    notes: readText(fields.notes),
  };
}

export function paidFrom({ payment_account_id }: PaymentHeader): number {
  if (payment_account_id === null) throw badRequest('Please choose the account that the money comes from');
  return payment_account_id;
}

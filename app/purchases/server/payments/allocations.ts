// Which bills a payment pays. A bill is paid in its own currency, while the payable falls by dollars, as the books are kept.
// Both are worked out here, with the bills locked, so that nobody pays what is paid already.
import { dollarCents } from '../../../documents/common/totals.ts';
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { isPayable } from '../bills/bill-kind.ts';
import { readApplied } from './paid-amounts.ts';

/** A part of a bill, in the bill's currency. */
export interface Allocation {
  bill_id: number;
  cents: number;
}

export interface PricedAllocation extends Allocation {
  vendor_id: number;
  /** By so much the payable falls. */
  dollarCents: number;
}

export interface HeldBill {
  id: number;
  vendor_id: number;
  bill_number: string;
  status: string;
  currency: string;
  exchange_rate: string | null;
  totalCents: number;
  totalDollarCents: number;
  /** What payments and credits come to. */
  appliedCents: number;
  appliedDollarCents: number;
}

/** The list `allocations` of a body. Bills that get nothing are passed over: forms send a line for each. */
export function readAllocations(value: unknown): Allocation[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest('allocations must be an array');
  const allocations = value.map(fieldsOf).flatMap(({ bill_id, amount }) => {
    if (toCents(amount as string) === 0) return [];
    const [id, cents] = [readId(bill_id), readAmount(amount)];
    if (id === null) throw badRequest('An allocation names no bill');
    if (cents === null) throw badRequest('The amount paid on a bill must be above 0');
    return [{ bill_id: id, cents }];
  });
  if (new Set(allocations.map((each) => each.bill_id)).size < allocations.length)
    throw badRequest('A bill is named twice');
  return allocations;
}

/** Locks bills of the company by id, as everybody does who pays several. Refuses when one is missing. */
export async function holdBills(
  client: Transaction,
  companyId: number,
  ids: readonly number[],
): Promise<Map<number, HeldBill>> {
  if (ids.length === 0) return new Map();
  const { rows } = await client.query(
    `SELECT id, vendor_id, bill_number, status, COALESCE(currency, 'USD') AS currency, exchange_rate, total_amount,
       base_currency_total
     FROM bills WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids],
  );
  if (rows.length < new Set(ids).size) throw notFound('Bill not found');
  const applied = await readApplied(client, companyId, ids);
  const bills = rows.map(({ total_amount, base_currency_total, ...bill }): HeldBill => {
    const totalCents = toCents(total_amount)!;
    const { cents: appliedCents = 0, dollarCents: appliedDollarCents = 0 } = applied.get(bill.id) ?? {};
    const totalDollarCents = toCents(base_currency_total) ?? dollarCents(totalCents, bill.exchange_rate);
    return { ...bill, totalCents, totalDollarCents, appliedCents, appliedDollarCents };
  });
  return new Map(bills.map((bill) => [bill.id, bill]));
}

export const isForeign = (bill: HeldBill): boolean => bill.currency !== 'USD';

/** What may still be paid on a bill, in its currency. */
export const roomOf = (bill: HeldBill): number => Math.max(bill.totalCents - bill.appliedCents, 0);

/** Refuses bills that take no payment and more than a bill still owes, and says what each allocation is in dollars. */
export function priceAllocations(
  bills: ReadonlyMap<number, HeldBill>,
  allocations: readonly Allocation[],
): PricedAllocation[] {
  return allocations.map(({ bill_id, cents }) => {
    const bill = bills.get(bill_id)!;
    if (!isPayable(bill.status)) throw badRequest(`Bill ${bill.bill_number} is ${bill.status} and takes no payment`);
    const room = roomOf(bill);
    if (cents > room)
      throw badRequest(
        `${bill.bill_number} has only ${formatMoney(room, '')} left to apply, not ${formatMoney(cents, '')}`,
      );
    return { bill_id, cents, vendor_id: bill.vendor_id, dollarCents: dollarsFor(bill, cents) };
  });
}

/** The last payment of a bill takes the cents that converting the others has left. */
function dollarsFor(bill: HeldBill, cents: number): number {
  if (!isForeign(bill)) return cents;
  if (cents === roomOf(bill)) return bill.totalDollarCents - bill.appliedDollarCents;
  return dollarCents(cents, bill.exchange_rate);
}

/** What each vendor gets of these, in dollars. */
export function dollarsByVendor(allocations: readonly PricedAllocation[]): Map<number, number> {
  const dollars = new Map<number, number>();
  for (const { vendor_id, dollarCents } of allocations)
    dollars.set(vendor_id, (dollars.get(vendor_id) ?? 0) + dollarCents);
  return dollars;
}

/** What all allocations of a payment repeat of it. */
export interface PaymentHeader {
  payment_date: string;
  payment_account_id: number | null;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
}

export async function insertAllocations(
  client: Transaction,
  companyId: number,
  transactionId: number,
  header: PaymentHeader,
  allocations: readonly PricedAllocation[],
): Promise<void> {
  await client.query(
    `INSERT INTO bill_payments (
       company_id, transaction_id, payment_date, payment_account_id, payment_method, reference_number, notes,
       bill_id, amount, base_amount
     )
     SELECT $1, $2, $3, $4, $5, $6, $7, bill_id, amount, NULLIF(dollars, amount)
     FROM unnest($8::integer[], $9::numeric[], $10::numeric[]) AS given (bill_id, amount, dollars)`,
    [
      companyId,
      transactionId,
      header.payment_date,
      header.payment_account_id,
      header.payment_method,
      header.reference_number,
      header.notes,
      allocations.map((each) => each.bill_id),
      allocations.map((each) => centsToDecimal(each.cents)),
      allocations.map((each) => centsToDecimal(each.dollarCents)),
    ],
  );
}

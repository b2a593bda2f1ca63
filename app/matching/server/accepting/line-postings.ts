// What an accepted bank line puts into the books: a payment of the documents that it is linked to, or a plain entry between
// its bank account and the accounts that it was assigned. Plain entries have no owner, so that registers can correct them.

import { checkNumberOf } from '../../../banking/common/bank-descriptions.ts';
import { centsToDecimal, formatMoney, shareCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { Posting } from '../../../ledger/server/journal/posting.ts';
import { payBills } from '../../../purchases/server/payments/bill-payments.ts';
import { receiveCustomerPayment } from '../../../receivables/server/payments/customer-payments.ts';
import type { LineInHand, ReadyLine } from './lines-in-hand.ts';

/**
 * Both ways of posting are brought to this shape: the id of the entry that was written, and the
 * fiscal years that the writing reopened.
 */
export interface LinePosting {
  transactionId: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Without allocations the line becomes a plain entry; otherwise the sign of its amount decides
 * between a customer's payment and a payment of bills. The whole runs in the caller's transaction.
 * The currency check comes after the payment has been written, so its refusal has to roll that
 * transaction back: a caller that caught the error and committed would keep the payment.
 */
export async function postLine(client: Transaction, author: Author, line: ReadyLine): Promise<LinePosting> {
  if (line.allocations.length === 0) {
    const { id, reopenedYears } = await postEntry(client, plainPosting(author, line));
    return { transactionId: id, reopenedYears };
  }
  // Zero would otherwise fall through to the bills, because only amounts above 0 count as a
  // deposit. The plain way above makes the same check inside `plainPosting`, which can also be
  // called without this function.
  refuseEmpty(line);
  const posting = line.cents > 0 ? await payInvoices(client, author, line) : await payLinkedBills(client, author, line);
  await refuseForeign(client, line);
  return posting;
}

function refuseEmpty(line: ReadyLine): void {
  if (line.cents === 0) throw badRequest('This line moves no money. Please ignore it.');
}

/** The entry of a line that pays no documents. */
export function plainPosting({ companyId, userId }: Author, line: ReadyLine): Posting {
  refuseEmpty(line);
  const party = partyOf(line);
  // A check number wins as the reference; without one the bank's reference is cut to 100
  // characters. The party stands on the header and is repeated on both sides of the entry.
  const header = {
    transaction_date: line.date,
    description: line.title,
    reference_number: checkNumberOf(line) ?? line.reference?.slice(0, 100),
    transaction_type: typeOf(line),
    ...party,
  };
  // The bank account takes the amount with its own sign, the other side the negated one, so the
  // entry balances. A line of -12500 cents credits the bank account with 125 dollars and debits
  // the assigned accounts with the same.
  const bankLine = { ...sided(line.bank_account_id, line.cents), memo: line.assigned_memo, ...party };
  const lines = [bankLine, ...otherSide(line, -line.cents)];
  return { companyId, userId, header, lines };
}

/**
 * The transfer is asked for first, so that it keeps its type in both directions. A check number
 * counts only for money that goes out.
 */
function typeOf(line: LineInHand): string {
  if (line.is_transfer) return 'Transfer';
  if (line.cents > 0) return 'Deposit';
  return checkNumberOf(line) ? 'Check' : 'Expense';
}

/**
 * A vendor wins over a customer if both are assigned. Without either the empty object adds no keys
 * where it is spread.
 */
function partyOf(line: LineInHand): Pick<EntryLine, 'entity_type' | 'entity_id'> {
  if (line.assigned_vendor_id) return { entity_type: 'vendor', entity_id: line.assigned_vendor_id };
  if (line.assigned_customer_id) return { entity_type: 'customer', entity_id: line.assigned_customer_id };
  return {};
}

/** The lines on the assigned accounts, which together come to that: debits above 0. The last share takes the odd cent. */
function otherSide(line: LineInHand, cents: number): EntryLine[] {
  // Splits take precedence over the assigned account. Without splits, that account becomes a
  // single share of 100 %; it may be null, which the next check refuses.
  const shares = line.splits.length > 0 ? line.splits : [{ account_id: line.assigned_account_id, percentage: 100 }];
  if (shares.some((share) => !share.account_id)) throw badRequest('Choose an account for this line first');
  if (shares.some((share) => share.account_id === line.bank_account_id))
    throw badRequest('A bank line cannot be posted to its own bank account');
  // Percentages may miss 100 by a hundredth, with a little room for floating point: three shares
  // of 33.33 make 99.99 and pass, three of 33.3 make 99.9 and are refused.
  if (Math.abs(shares.reduce((sum, share) => sum + share.percentage, 0) - 100) > 0.0101)
    throw badRequest('The split of this line must come to 100 %');
  let left = cents;
  return shares.map(({ account_id, percentage, memo }: (typeof shares)[number] & { memo?: string | null }, index) => {
    // Taking what is left for the last share makes the shares add up to `cents` exactly, whatever
    // the rounding. 10000 cents in three shares of 33.33 % give 3333, 3333 and 3334.
    const share = index === shares.length - 1 ? left : shareCents(cents, percentage, 100);
    left -= share;
    return { ...sided(account_id!, share), memo: memo || line.assigned_memo, ...partyOf(line) };
  });
}

/**
 * Turns a signed amount into one side of an entry: 2500 cents become a debit, -2500 a credit of
 * 2500, and the opposite side is 0.
 */
const sided = (account_id: number, cents: number): EntryLine => ({
  account_id,
  debit: centsToDecimal(Math.max(cents, 0)),
  credit: centsToDecimal(Math.max(-cents, 0)),
});

/** A deposit for invoices of one customer, which have to use all of it. */
async function payInvoices(client: Transaction, author: Author, line: ReadyLine): Promise<LinePosting> {
  const customers = new Set(line.allocations.map((each) => each.party_id));
  const [customerId] = customers;
  // A single party that is null is refused here as well, since the payment needs a customer.
  if (customers.size > 1 || !customerId) throw badRequest('Cannot link across multiple customers');
  // Both sides are whole cents, so they can be compared exactly.
  if (allocatedCents(line) !== line.cents) throw badRequest('Deposit must be fully allocated');
  const { transaction_id, reopenedYears } = await receiveCustomerPayment(client, author, customerId, {
    payment_date: line.date,
    payment_amount: centsToDecimal(line.cents),
    reference_number: line.reference,
    deposit_to_account_id: line.bank_account_id,
    memo: line.assigned_memo ?? line.title,
    applications: line.allocations.map(({ invoice_id, cents }) => ({
      invoice_id,
      amount_applied: centsToDecimal(cents),
    })),
  });
  return { transactionId: transaction_id, reopenedYears };
}

/** What the bills leave over goes to the line's account, if it has one; else it waits as the vendor's. */
async function payLinkedBills(client: Transaction, author: Author, line: ReadyLine): Promise<LinePosting> {
  const vendors = [...new Set(line.allocations.map((each) => each.party_id))];
  // The amount of a payment is negative, hence the sign: a line of -50000 cents with 45000
  // allocated to bills leaves a rest of 5000. Below 0 the bills would get more than the bank has
  // paid.
  const rest = -line.cents - allocatedCents(line);
  if (rest < 0)
    throw badRequest(`Bills get ${formatMoney(allocatedCents(line))}, more than the ${formatMoney(-line.cents)} paid`);
  // A rest that waits as a vendor's needs one vendor to belong to. The check also holds for lines
  // with an account.
  if (rest > 0 && vendors.length > 1) throw badRequest('A payment to several vendors must be used up by their bills');
  const hasAccount = line.assigned_account_id !== null || line.splits.length > 0;
  // With a rest of 0 the last spread adds nothing. Otherwise the positive rest goes through
  // `otherSide`, which makes debits of it and applies the splits to the rest alone, not to the
  // whole payment.
  return payBills(client, author, {
    payment_date: line.date,
    payment_account_id: line.bank_account_id,
    payment_method: null,
    reference_number: checkNumberOf(line) ?? line.reference?.slice(0, 100) ?? null,
    notes: line.assigned_memo,
    allocations: line.allocations.map((each) => ({ bill_id: each.bill_id!, cents: each.cents })),
    ...(rest > 0 &&
      (hasAccount ? { others: otherSide(line, rest) } : { rest: { vendor_id: vendors[0]!, cents: rest } })),
  });
}

export const allocatedCents = ({ allocations }: Pick<LineInHand, 'allocations'>): number =>
  allocations.reduce((sum, each) => sum + each.cents, 0);

/** Bank lines are booked as they stand, which the payment of a document in another currency is not. */
async function refuseForeign(client: Transaction, { allocations }: LineInHand): Promise<void> {
  // Allocations without an invoice or without a bill drop out of the respective array, and an
  // empty array matches no row. A document without a currency counts as one in US dollars.
  const { rowCount } = await client.query(
    `SELECT FROM invoices WHERE id = ANY ($1) AND COALESCE(currency, 'USD') <> 'USD'
     UNION ALL SELECT FROM bills WHERE id = ANY ($2) AND COALESCE(currency, 'USD') <> 'USD'`,
    [allocations.flatMap((each) => each.invoice_id ?? []), allocations.flatMap((each) => each.bill_id ?? [])],
  );
  if (rowCount > 0) throw badRequest('Only documents in US dollars can be paid by a bank line');
}

// The journal entry of a payment: the deposit account gets the money, the customer's receivable falls by it.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { receivableAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { shareRestriction } from '../../../ledger/server/dimensions/restriction-tags.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { editEntry } from '../../../ledger/server/journal/journal-edit.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryHeader, EntryOwner, PostedEntry } from '../../../ledger/server/journal/posting.ts';
import { receivableOfInvoice } from '../../../sales/server/receivable-accounts.ts';
import { dollarsOf, type HeldInvoice, type PricedApplication } from './applications.ts';

/** A row of `customer_payments`. */
export interface PaymentRow {
  id: number;
  company_id: number;
  customer_id: number | null;
  payment_number: string;
  payment_date: string;
  payment_amount: string;
  currency: string;
  /**
   * The entry is built from this amount, not from payment_amount. It is text, as the other amounts
   * here are, and goes through toCents before any sum.
   */
  base_currency_amount: string;
  unapplied_amount: string;
  deposited_amount: string;
  withdrawn_amount: string;
  payment_method: string | null;
  reference_number: string | null;
  deposit_to_account_id: number | null;
  bank_deposit_id: number | null;
  memo: string | null;
  status: string;
  gateway_provider: string | null;
  gateway_transaction_id: string | null;
  gateway_status: string | null;
  gateway_fee: string;
  fee_account_id: number | null;
  /**
   * Null as long as the payment has no entry. postPayment fills it in, and repostPayment leaves a
   * payment without it alone.
   */
  transaction_id: number | null;
  /** The line of somebody else's entry for which an imported payment stands. */
  journal_line_id: number | null;
  /** Set when a customer's own money, held in trust, has paid: the posting takes the payment back, nobody else. */
  trust_posting_id: number | null;
  voided_at: Date | null;
  updated_at: Date;
}

/**
 * Posting and editing name the owner through this one function, so both give the journal the same
 * type and id.
 */
export const paymentOwner = (id: number): EntryOwner => ({ type: 'payment', id });

/**
 * Builds the lines, posts them under the payment's ownership and links the row to the new entry.
 * It all runs on the caller's transaction, so entry and link are kept or rolled back together. The
 * `payment` object handed in is not changed: its transaction_id still has the old value
 * afterwards, and the new one is in the returned entry.
 */
export async function postPayment(
  client: Transaction,
  userId: number | null,
  payment: PaymentRow,
  applications: readonly PricedApplication[],
  invoices: Map<number, HeldInvoice>,
): Promise<PostedEntry> {
  const lines = await linesOfPayment(client, payment, applications, invoices);
  const header = { ...headerOfPayment(payment), owner: paymentOwner(payment.id) };
  const entry = await postEntry(client, { companyId: payment.company_id, userId, header, lines });
  // Later corrections find the entry through this link. Without it repostPayment would take the
  // payment for one without an entry and change nothing.
  await client.query('UPDATE customer_payments SET transaction_id = $2 WHERE id = $1', [payment.id, entry.id]);
  // Needs the id of the entry, so it has to follow the posting.
  await shareRestriction(client, payment.company_id, 'invoice', idsOf(applications), entry.id);
  return entry;
}

/** Brings the entry in line. Imported payments may have come without one. */
export async function repostPayment(
  client: Transaction,
  payment: PaymentRow,
  applications: readonly PricedApplication[],
  invoices: Map<number, HeldInvoice>,
): Promise<ReopenedYear[]> {
  // Nothing was posted, so there is nothing to correct and no year to reopen.
  if (payment.transaction_id === null) return [];
  const lines = await linesOfPayment(client, payment, applications, invoices);
  const header = headerOfPayment(payment);
  await shareRestriction(client, payment.company_id, 'invoice', idsOf(applications), payment.transaction_id);
  return editEntry(client, payment.company_id, payment.transaction_id, header, lines, paymentOwner(payment.id));
}

const idsOf = (applications: readonly PricedApplication[]) => applications.map((each) => each.invoice_id);

/**
 * Leaves the owner out because the two callers hand it over differently: postPayment merges it
 * into the header, repostPayment gives it to editEntry as an argument of its own. An empty memo
 * counts as none. The description is then made of the parts that are there, such as "Payment Check
 * 1042", or just "Payment" when method and reference are missing.
 */
function headerOfPayment(payment: PaymentRow): Omit<EntryHeader, 'owner'> {
  return {
    transaction_date: payment.payment_date,
    description:
      payment.memo || ['Payment', payment.payment_method, payment.reference_number].filter(Boolean).join(' '),
    reference_number: payment.payment_number,
    transaction_type: 'Customer Payment',
    entity_type: 'customer',
    entity_id: payment.customer_id,
  };
}

/**
 * The signed cents of the lines add up to zero: deposited, less total, plus (total - deposited).
 * With 120.00 received and 116.22 deposited, the bank is debited 116.22, the receivables are
 * credited 120.00 and the fee account is debited 3.78. This holds only while receivablesOf hands
 * out exactly `total`.
 */
async function linesOfPayment(
  client: Transaction,
  payment: PaymentRow,
  applications: readonly PricedApplication[],
  invoices: Map<number, HeldInvoice>,
): Promise<EntryLine[]> {
  // Whole cents keep the sums and the comparison with `deposited` exact, which fractions of a
  // dollar would not.
  const total = toCents(payment.base_currency_amount)!;
  /** What the gateway paid out. The customer may have paid its fee on top, and then it costs nothing. */
  const deposited = toCents(payment.deposited_amount)! + toCents(payment.withdrawn_amount)!;
  const receivables = await receivablesOf(client, payment.company_id, applications, invoices, total);
  // Turns one signed amount into two columns: 11622 becomes a debit of 116.22, -12000 a credit of
  // 120.00, and the other column is zero. The assertion on the account checks nothing at run time,
  // so an account must be set for each line that is built.
  const line = (account_id: number | null, cents: number, memo: string | null = null): EntryLine => ({
    account_id: account_id!,
    debit: centsToDecimal(Math.max(cents, 0)),
    credit: centsToDecimal(Math.max(-cents, 0)),
    memo,
    entity_type: 'customer',
    entity_id: payment.customer_id,
  });
  const lines = [line(payment.deposit_to_account_id, deposited)];
  for (const [accountId, cents] of receivables) lines.push(line(accountId, -cents));
  // The sign decides the side here too: a shortfall is debited as a cost, a surplus over the total
  // would be credited. When both amounts agree there is no such line, and fee_account_id may be
  // null.
  if (deposited !== total) lines.push(line(payment.fee_account_id, total - deposited, 'Processing fee'));
  return lines;
}

/** Each invoice's part goes to the account that the invoice was posted to, the rest to the company's usual one. */
async function receivablesOf(
  client: Transaction,
  companyId: number,
  applications: readonly PricedApplication[],
  invoices: Map<number, HeldInvoice>,
  total: number,
): Promise<Map<number, number>> {
  const accounts = new Map<number, number>();
  // Adds to what is there instead of replacing it, because several groups, or a group and the
  // rest, can end at the same account. That account then gets one line with the sum.
  const add = (accountId: number, cents: number) => accounts.set(accountId, (accounts.get(accountId) ?? 0) + cents);
  // Grouping by the invoice's own account, null included, asks for the account once per group.
  // Each applied invoice must be in `invoices`, or the lookup throws.
  const byOwn = Map.groupBy(applications, ({ invoice_id }) => invoices.get(invoice_id)!.ar_account_id);
  for (const [ar_account_id, paid] of byOwn)
    add(await receivableOfInvoice(client, companyId, { ar_account_id }), dollarsOf(paid));
  // What the applications leave over, in dollars: 130.00 received with 100.00 applied puts 30.00
  // on the usual account. Taking it as a difference makes the parts add up to `total` whatever the
  // rounding of the applications was.
  const rest = total - dollarsOf(applications);
  if (rest !== 0) add(await receivableAccount(client, companyId), rest);
  return accounts;
}

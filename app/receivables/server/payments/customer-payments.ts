// Money that customers pay: recorded once, applied to their invoices and posted, all on the caller's client or not at all.
// Locks are taken in the order of the whole house: number series, payment, invoices by id, then the journal's end.
import { holdSeries, takeNumber } from '../../../documents/server/numbers.ts';
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { emitWebhook } from '../../../frame/server/webhooks.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import { lockDateCovering } from '../../../ledger/server/year-end/period-lock.ts';
import { DEAD_REFUND_STATUSES } from '../refunds/refund-source.ts';
import {
  type Application,
  currencyOf,
  dollarsOf,
  type HeldInvoice,
  holdInvoices,
  isOwed,
  openCents,
  type PricedApplication,
  priceApplications,
  readApplications,
  readLiveApplications,
  requirePayable,
  reverseApplications,
  storeApplications,
} from './applications.ts';
import { type Charge, chargeColumns } from './charges.ts';
import { type PaymentRow, paymentOwner, postPayment, repostPayment } from './payment-entry.ts';

export const paymentNumbering = {
  type: 'payment',
  table: 'customer_payments',
  number: { column: 'payment_number', prefix: 'PMT-' },
};

export interface ChangedPayment {
  id: number;
  payment_number: string;
  /** Empty for an imported payment that came without an entry. */
  transaction_id: number | null;
  reopenedYears: ReopenedYear[];
}

export interface SavedPayment extends ChangedPayment {
  transaction_id: number;
}

/**
 * Records a payment from the body that the payment form sends. What was charged through a gateway before comes as
 * `charge`.
 */
export async function receiveCustomerPayment(
  client: Transaction,
  author: Author,
  customerId: number,
  body: unknown,
  charge?: Charge,
): Promise<SavedPayment> {
  const fields = fieldsOf(body);
  const money = readMoney(fields);
  const applications = readApplications(fields.applications);
  const { companyId } = author;
  await requireOwn(client, companyId, { customers: [customerId], accounts: [money.deposit_to_account_id] });
  const number = await takePaymentNumber(client, companyId);
  const invoices = await holdInvoices(
    client,
    companyId,
    applications.map((each) => each.invoice_id),
  );
  requirePayable(invoices, customerId, applications);
  const priced = await priceApplications(client, invoices, applications);
  const dollars = dollarsReceived(money, priced, invoices);
  return insertPayment(client, author, {
    money: { ...money, customer_id: customerId },
    number,
    dollars,
    applications: priced,
    invoices,
    charge,
  });
}

/** The same for one invoice: what it no longer owes stays with the customer. */
export async function receiveInvoicePayment(
  client: Transaction,
  author: Author,
  invoiceId: number,
  body: unknown,
): Promise<SavedPayment> {
  const { amount, deposit_account_id, notes, ...fields } = fieldsOf(body);
  await holdSeries(client, author.companyId, paymentNumbering);
  const invoice = (await holdInvoices(client, author.companyId, [invoiceId])).get(invoiceId);
  if (!invoice?.customer_id) throw notFound(invoice ? 'This invoice has no customer' : 'Invoice not found');
  if (!isOwed(invoice))
    throw badRequest(`Invoice ${invoice.invoice_number} is ${invoice.status} and cannot take a payment`);
  const applied = Math.min(readAmount(amount) ?? 0, openCents(invoice));
  return receiveCustomerPayment(client, author, invoice.customer_id, {
    ...fields,
    payment_amount: amount,
    currency: currencyOf(invoice),
    deposit_to_account_id: deposit_account_id,
    memo: notes,
    applications: applied > 0 ? [{ invoice_id: invoiceId, amount_applied: centsToDecimal(applied) }] : [],
  });
}

export function takePaymentNumber(client: Transaction, companyId: number): Promise<string> {
  return takeNumber(client, companyId, paymentNumbering, null);
}

/** What a payment says of itself. */
export interface PaymentMoney {
  payment_date: string;
  /** In `currency`. */
  cents: number;
  currency: string;
  payment_method: string | null;
  reference_number: string | null;
  deposit_to_account_id: number;
  memo: string | null;
}

export interface CheckedPayment {
  money: PaymentMoney & { customer_id: number | null };
  number: string;
  /** What the payment is worth in the books, in cents. */
  dollars: number;
  applications: readonly PricedApplication[];
  /** Those that it pays, locked. */
  invoices: Map<number, HeldInvoice>;
  charge?: Charge;
}

/** Writes a payment that was checked and priced, with all that follows from it. */
export async function insertPayment(
  client: Transaction,
  { companyId, userId, actor }: Author,
  { money: { cents, ...money }, number, dollars, applications, invoices, charge }: CheckedPayment,
): Promise<SavedPayment> {
  const payment = await insertRow<PaymentRow>(client, 'customer_payments', companyId, {
    ...money,
    payment_number: number,
    payment_amount: centsToDecimal(cents),
    ...stateOf(dollars, dollarsOf(applications), 0),
    deposited_amount: centsToDecimal(dollars + (charge?.surchargeCents ?? 0) - (charge?.feeCents ?? 0)),
    created_by: userId,
    ...(charge && (await chargeColumns(client, companyId, charge))),
  });
  await storeApplications(
    client,
    companyId,
    { column: 'payment_id', id: payment.id },
    applications,
    money.payment_date,
  );
  const entry = await postPayment(client, userId, payment, applications, invoices);
  const summary = `Payment ${number} of ${formatMoney(dollars)} received`;
  auditChange(client, companyId, actor, 'payment', payment.id, 'create', summary);
  const { id, payment_number, payment_date, customer_id, payment_amount, currency, status } = payment;
  client.afterCommit(() =>
    emitWebhook(companyId, 'payment.received', {
      id,
      payment_number,
      payment_date,
      customer_id,
      payment_amount,
      currency,
      status,
    }),
  );
  return { id, payment_number, transaction_id: entry.id, reopenedYears: entry.reopenedYears };
}

/**
 * Changes a payment, or applies more of it. `updated_at` tells which version the form has read. What the body leaves out
 * stays.
 */
export async function changeCustomerPayment(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<ChangedPayment> {
  const fields = fieldsOf(body);
  const { companyId } = author;
  const stored = await holdRecord<PaymentRow>(client, 'customer_payments', companyId, id, fields.updated_at);
  if (stored.voided_at) throw badRequest('This payment was deleted and cannot be changed');
  const money = readMoney({ ...stored, ...fields });
  const customer_id = fields.customer_id === undefined ? stored.customer_id : (readId(fields.customer_id) ?? 0);
  await requireOwn(client, companyId, { customers: [customer_id], accounts: [money.deposit_to_account_id] });
  const summary = `Payment ${stored.payment_number} changed`;
  return auditPostings(client, companyId, author.actor, changeOf(id, 'update', summary), async () => {
    const { applications, invoices, dollars, state } = await reapply(client, stored, money, customer_id, fields);
    const isMoved = hasMoved(stored, money, customer_id) || dollars !== toCents(stored.base_currency_amount);
    if (isMoved) refuseIfFixed(stored);
    const { cents, ...columns } = money;
    const payment = (await updateRow<PaymentRow>(client, 'customer_payments', companyId, id, {
      ...columns,
      customer_id,
      payment_amount: centsToDecimal(cents),
      ...state,
      // Whatever a gateway kept stays as it is: its payments keep their amount.
      ...(isMoved && (await depositOf(client, id, money.deposit_to_account_id, dollars))),
      updated_at: new Date(),
    }))!;
    // What old money pays may change in a locked period too: neither the customer's balance nor the bank's moves.
    const isLocked = !isMoved && (await lockDateCovering(companyId, payment.payment_date, client));
    const reopenedYears = isLocked ? [] : await repostPayment(client, payment, applications, invoices);
    return { id, payment_number: payment.payment_number, transaction_id: payment.transaction_id, reopenedYears };
  });
}

/** Makes the payment pay what the body says. Applications that stay the same keep their row. */
async function reapply(
  client: Transaction,
  stored: PaymentRow,
  money: PaymentMoney,
  customerId: number | null,
  fields: Record<string, unknown>,
) {
  const payer = { column: 'payment_id', id: stored.id } as const;
  const live = await readLiveApplications(client, payer);
  const asked: readonly Application[] =
    fields.applications === undefined ? live : readApplications(fields.applications);
  const isSame = (one: Application) => (other: Application) =>
    customerId === stored.customer_id && one.invoice_id === other.invoice_id && one.cents === other.cents;
  const kept = live.filter((each) => asked.some(isSame(each)));
  const dropped = live.filter((each) => !kept.includes(each));
  const added = asked.filter((each) => !kept.some(isSame(each)));
  if (dropped.length > 0) refuseIfFromTrust(stored);
  if (dropped.length > 0 && (stored.gateway_status || (await isRefunded(client, stored.id))))
    throw badRequest('Part of this payment was refunded, so it stays with the invoices that it paid');
  const ids = [...live, ...added].map((each) => each.invoice_id);
  const invoices = await holdInvoices(client, stored.company_id, ids);
  await reverseApplications(client, stored.company_id, payer, invoices, dropped);
  requirePayable(invoices, customerId, added);
  const priced = await priceApplications(client, invoices, added);
  const applications = [...kept, ...priced];
  const dollars = dollarsReceived(money, applications, invoices);
  const before = toCents(stored.base_currency_amount)! - toCents(stored.unapplied_amount)! - dollarsOf(live);
  if (before > 0 && customerId !== stored.customer_id)
    throw badRequest('Part of this payment was paid back to its customer, so it stays theirs');
  const state = stateOf(dollars, dollarsOf(applications), before);
  await storeApplications(client, stored.company_id, payer, priced, money.payment_date);
  return { applications, invoices, dollars, state };
}

/** What of it lies on its account: less what was paid back out of there since. */
async function depositOf(client: Transaction, id: number, accountId: number, dollars: number) {
  const { rows } = await client.query<{ withdrawn: string }>(
    `SELECT COALESCE(sum(refund_amount), 0) AS withdrawn FROM customer_refunds
     WHERE payment_id = $1 AND refund_from_account_id = $2`,
    [id, accountId],
  );
  const withdrawn = toCents(rows[0]!.withdrawn)!;
  return { deposited_amount: centsToDecimal(dollars - withdrawn), withdrawn_amount: centsToDecimal(withdrawn) };
}

/** Also while the gateway's answer is awaited: the invoice will be owed again by what comes back. */
async function isRefunded(client: Transaction, paymentId: number): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM payment_refunds WHERE payment_id = $1 AND lower(COALESCE(gateway_status, '')) <> ALL ($2) LIMIT 1`,
    [paymentId, DEAD_REFUND_STATUSES],
  );
  return rowCount > 0;
}

/**
 * Takes a payment back: its invoices are owed again and its entry is reversed, but both stay on record. One that was made
 * from trust goes with the posting there, which names itself.
 */
export async function voidCustomerPayment(
  client: Transaction,
  author: Author,
  id: number,
  trustPostingId: number | null = null,
): Promise<ChangedPayment> {
  const { companyId, userId, actor } = author;
  const payment = await holdRecord<PaymentRow>(client, 'customer_payments', companyId, id);
  if (payment.voided_at) throw badRequest('This payment was deleted already');
  refuseIfFixed(payment, trustPostingId);
  const payer = { column: 'payment_id', id } as const;
  const live = await readLiveApplications(client, payer);
  if (toCents(payment.base_currency_amount)! > toCents(payment.unapplied_amount)! + dollarsOf(live))
    throw badRequest(
      `Part of payment ${payment.payment_number} was paid back to the customer, so it cannot be deleted`,
    );
  const summary = `Payment ${payment.payment_number} deleted`;
  return auditPostings(client, companyId, actor, changeOf(id, 'delete', summary), async () => {
    const ids = live.map((each) => each.invoice_id);
    const invoices = await holdInvoices(client, companyId, ids);
    await reverseApplications(client, companyId, payer, invoices, live);
    await client.query(
      `UPDATE customer_payments SET voided_at = now(), updated_at = now(), status = 'unapplied', unapplied_amount = 0
       WHERE id = $1`,
      [id],
    );
    const { payment_number, transaction_id } = payment;
    const voided = transaction_id && (await voidEntry(client, companyId, userId, transaction_id, paymentOwner(id)));
    return { id, payment_number, transaction_id, reopenedYears: voided ? voided.reopenedYears : [] };
  });
}

const changeOf = (id: number, action: string, summary: string) => ({
  type: 'payment',
  ids: [id],
  action,
  summary,
});

function readMoney(fields: Record<string, unknown>): PaymentMoney {
  const payment_date = readDate(fields.payment_date);
  if (!payment_date) throw badRequest('A valid payment date is required');
  const cents = readAmount(fields.payment_amount);
  if (cents === null) throw badRequest('The payment amount must be above 0');
  const deposit_to_account_id = readId(fields.deposit_to_account_id);
  if (deposit_to_account_id === null) throw badRequest('Please choose the account that the money went to');
  const currency = (readText(fields.currency) ?? 'USD').toUpperCase();
  if (!/^[A-Z]{3}$/.test(currency)) throw badRequest('A currency has three letters, such as USD');
  return {
    payment_date,
    cents,
    currency,
    payment_method: readText(fields.payment_method),
    reference_number: readText(fields.reference_number),
    deposit_to_account_id,
    memo: readText(fields.memo),
  };
}

/**
 * What a payment is worth in the books. One in another currency is worth what its invoices were booked at, and so has to
 * be applied in full: there is no account for what exchange rates have changed since.
 */
function dollarsReceived(
  { cents, currency }: PaymentMoney,
  applications: readonly PricedApplication[],
  invoices: Map<number, HeldInvoice>,
): number {
  const dollars = dollarsOf(applications);
  if (currency === 'USD') {
    if (dollars > cents)
      throw badRequest(`${formatMoney(dollars)} are applied to invoices, more than the ${formatMoney(cents)} received`);
    return cents;
  }
  const isForeign = applications.some(({ invoice_id }) => currencyOf(invoices.get(invoice_id)!) !== currency);
  const applied = applications.reduce((sum, each) => sum + each.cents, 0);
  if (isForeign || applied !== cents)
    throw badRequest(`A payment in ${currency} must be applied in full, to invoices in ${currency}`);
  return dollars;
}

/** The columns that say how much of a payment is used. */
function stateOf(dollars: number, applied: number, paidBack: number) {
  const rest = dollars - applied - paidBack;
  if (rest < 0) throw badRequest('Part of this payment was paid back to the customer: less of it is left');
  return {
    base_currency_amount: centsToDecimal(dollars),
    unapplied_amount: centsToDecimal(rest),
    status: applied === 0 ? 'unapplied' : rest > 0 ? 'partial' : 'applied',
  };
}

function hasMoved(stored: PaymentRow, money: PaymentMoney, customerId: number | null): boolean {
  return (
    stored.customer_id !== customerId ||
    stored.payment_date !== money.payment_date ||
    stored.currency !== money.currency ||
    toCents(stored.payment_amount) !== money.cents ||
    stored.deposit_to_account_id !== money.deposit_to_account_id
  );
}

/** Money that a gateway took, that came from trust or that lies at the bank stays as it came. */
function refuseIfFixed(payment: PaymentRow, trustPostingId: number | null = null): void {
  const { payment_number: number, gateway_provider, bank_deposit_id, journal_line_id } = payment;
  if (trustPostingId === null || trustPostingId !== payment.trust_posting_id) refuseIfFromTrust(payment);
  if (gateway_provider)
    throw badRequest(
      `Payment ${number} was taken by ${gateway_provider === 'paypal' ? 'PayPal' : 'Stripe'}. Refund it instead: only its memo and what it pays can change.`,
    );
  if (journal_line_id)
    throw badRequest(
      `Payment ${number} stands for a line of an imported journal entry. Change that entry instead: here only its memo and what it pays can change.`,
    );
  if (bank_deposit_id)
    throw badRequest(
      `Payment ${number} is part of a bank deposit. Take it out there first: until then only its memo and what it pays can change.`,
    );
}

function refuseIfFromTrust({ payment_number: number, trust_posting_id }: PaymentRow): void {
  if (trust_posting_id !== null)
    throw badRequest(
      `Payment ${number} came from the client's money in trust. Void it in the client's ledger, on the Trust Account tab of Law Firm or the Escrow & Deposits tab of Real Estate.`,
    );
}

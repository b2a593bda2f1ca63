// Refunds of what customers paid through a gateway. A refund is checked and noted before the gateway is asked, under a key of
// its own, so that a lost answer neither repeats nor hides it.
import type Stripe from 'stripe';
import { dollarCents } from '../../../documents/common/totals.ts';
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, actAs, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { requestKeyLock } from '../../../frame/server/request-keys.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryHeader, PostedEntry } from '../../../ledger/server/journal/posting.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import { applyInvoicePaymentDelta } from '../../../sales/server/invoices/paid-state.ts';
import type { GatewayProvider, GatewayRefund } from '../../common/gateways.ts';
import { tryOut } from '../gateways/bookings.ts';
import { readChargeKey } from '../gateways/charge-store.ts';
import type { GatewayRow } from '../gateways/gateway-row.ts';
import { providerNames } from '../gateways/gateway-settings.ts';
import { fromMinorUnits, toMinorUnits } from '../gateways/minor-units.ts';
import { isPaypalRefusal, paypalRefusal, refundCapture } from '../gateways/paypal-client.ts';
import { getStripeInstance, isStripeRefusal, stripeRefusal } from '../gateways/stripe-client.ts';
import { currencyOf, type HeldInvoice, holdInvoices } from '../payments/applications.ts';
import { findRefundSource, isLiveRefundStatus, refundLines } from './refund-source.ts';

/**
 * Stripe has a word of its own for the first three only; the other two are kept in the row and not
 * sent to it.
 */
const reasons = ['customer_request', 'duplicate', 'fraudulent', 'order_canceled', 'other'];

/** A row of `payment_refunds`. */
interface RefundRow extends Omit<GatewayRefund, 'refunded_by_username' | 'refunded_at'> {
  company_id: number;
  /**
   * The refund in dollars, as it goes into the books; refund_amount is in the invoice's currency.
   */
  base_currency_amount: string;
  /**
   * One key for each attempt of the form: sending it again finds this row instead of making
   * another.
   */
  request_key: string;
  refunded_by: number | null;
  refunded_at: Date;
}

/** While nobody knows whether the gateway has got the request. */
const asked = 'requested';

export interface RefundAnswer {
  success: true;
  refund_id: number;
  /** Null when the gateway moved no money. */
  transaction_id: number | null;
  status: string | null;
  balance_due: number;
  payment_status: string;
}

/**
 * Four steps: the refund is noted and committed, its entry is tried out, the gateway is asked, and
 * the answer is booked. No database transaction stays open while the gateway is asked, so the
 * noted row is what holds the amount meanwhile.
 */
export async function refundInvoice(author: Author, invoiceId: number, body: unknown): Promise<RefundAnswer> {
  const refund = await noteRefund(author, invoiceId, fieldsOf(body));
  // The key is known and its refund already answered, so the stored result is returned. A row that
  // is still 'requested' goes on and is sent again under the same gateway key.
  if (refund.transaction_id !== null || refund.gateway_status !== asked) return answerOf(refund);
  try {
    await tryOut((client) => postRefund(client, author, refund));
  } catch (error) {
    await forget(refund);
    throw error;
  }
  return sendRefund(author, refund);
}

/** Reserves the amount, so that two refunds at once never pay back more than came in. */
function noteRefund(author: Author, invoiceId: number, fields: Record<string, unknown>): Promise<RefundRow> {
  const { companyId, userId } = author;
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('The refund must be above 0');
  const provider = fields.gatewayProvider;
  const gatewayPaymentId = readText(fields.gatewayPaymentId);
  if ((provider !== 'stripe' && provider !== 'paypal') || !gatewayPaymentId)
    throw badRequest('This invoice has no payment that a gateway could refund');
  const reason = readText(fields.reason);
  if (reason && !reasons.includes(reason)) throw badRequest('The reason is none of those that are offered');
  const request_key = readChargeKey(fields.request_key);
  return transaction(async (client) => {
    // Two sends of the same form wait for each other here until the first has committed; the
    // second then finds the row below. Without the lock both could find nothing and insert.
    await client.query(`SELECT pg_advisory_xact_lock(${requestKeyLock('$1', '$2')})`, [companyId, request_key]);
    const { rows: known } = await client.query<RefundRow>(
      'SELECT * FROM payment_refunds WHERE company_id = $1 AND request_key = $2',
      [companyId, request_key],
    );
    if (known[0]) return known[0];
    // Payment before invoice, the order that enterRefund keeps too; the opposite order could
    // deadlock with it. The locks last until the new row is committed, so another refund of this
    // payment counts it in readLeft.
    const payment = await holdGatewayPayment(client, companyId, invoiceId, gatewayPaymentId);
    const invoice = (await holdInvoices(client, companyId, [invoiceId])).get(invoiceId);
    if (!invoice) throw notFound('Invoice not found');
    if (!payment) throw badRequest(`This payment does not belong to invoice ${invoice.invoice_number}`);
    const left = await readLeft(client, invoice, payment, gatewayPaymentId);
    if (cents > left.cents)
      throw badRequest(
        `${formatMoney(left.cents, '')} of this payment are left to refund on ${invoice.invoice_number}`,
      );
    // The last refund takes the cents that converting the others has left.
    const dollars = cents === left.cents ? left.dollars : dollarCents(cents, invoice.exchange_rate);
    // The row is committed as 'requested' before the gateway hears of it. If the process dies
    // after that, settleOpenRefunds can still find the refund.
    const { rows } = await client.query<RefundRow>(
      `INSERT INTO payment_refunds (company_id, invoice_id, payment_id, gateway_provider, gateway_payment_id, refund_amount,
         base_currency_amount, refund_reason, refund_notes, refunded_by, gateway_status, request_key)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12) RETURNING *`,
      [
        companyId,
        invoiceId,
        payment.payment_id,
        provider,
        gatewayPaymentId,
        centsToDecimal(cents),
        centsToDecimal(dollars),
        reason,
        readText(fields.notes),
        userId,
        asked,
        request_key,
      ],
    );
    return rows[0]!;
  });
}

interface PaidPart {
  /**
   * Null when the invoice's money has no row in customer_payments behind it.
   */
  payment_id: number | null;
  /** What the invoice got of it. */
  amount: string;
  dollars: string;
}

/** The payment, locked, if it paid this invoice: a refund must not reach anybody else's. */
async function holdGatewayPayment(
  client: Transaction,
  companyId: number,
  invoiceId: number,
  gatewayPaymentId: string,
): Promise<PaidPart | null> {
  // Finds which payment is meant; its amount is used only when there is no payment row to lock.
  // Otherwise the applications are summed again after the lock, since they may have changed while
  // it was waited for.
  const { rows: found } = await client.query<{ payment_id: number | null; amount: string }>(
    `SELECT payment_id, sum(amount) AS amount FROM invoice_payment_rows
     WHERE company_id = $1 AND invoice_id = $2 AND gateway_payment_id = $3 GROUP BY payment_id LIMIT 1`,
    [companyId, invoiceId, gatewayPaymentId],
  );
  const [part] = found;
  if (!part) return null;
  if (part.payment_id === null) return { ...part, dollars: part.amount };
  await holdPayment(client, part.payment_id);
  // A sum without GROUP BY returns one row even when nothing matches, so an application that was
  // reversed meanwhile gives 0 and the refund is turned down.
  const { rows } = await client.query<PaidPart>(
    `SELECT $1::integer AS payment_id, COALESCE(sum(amount_applied), 0) AS amount,
       COALESCE(sum(base_currency_amount), 0) AS dollars
     FROM customer_payment_applications WHERE payment_id = $1 AND invoice_id = $2 AND NOT is_reversed`,
    [part.payment_id, invoiceId],
  );
  return rows[0]!;
}

async function readLeft(
  client: Transaction,
  invoice: HeldInvoice,
  payment: PaidPart,
  gatewayPaymentId: string,
): Promise<{ cents: number; dollars: number }> {
  // Failed and cancelled refunds hold nothing back. The lower call is needed for PayPal's capital
  // letters, and COALESCE keeps a row without a status in the sums, where a null would drop out of
  // the comparison.
  const { rows } = await client.query<{ refunded: string; dollars: string; waiting: string }>(
    `SELECT COALESCE(sum(refund_amount) FILTER (WHERE gateway_payment_id = $2), 0) AS refunded,
       COALESCE(sum(base_currency_amount) FILTER (WHERE gateway_payment_id = $2), 0) AS dollars,
       COALESCE(sum(refund_amount) FILTER (WHERE gateway_status = $3), 0) AS waiting
     FROM payment_refunds WHERE invoice_id = $1 AND lower(COALESCE(gateway_status, '')) <> ALL ($4)`,
    [invoice.id, gatewayPaymentId, asked, ['failed', 'canceled', 'cancelled', 'declined']],
  );
  const { refunded, dollars, waiting } = rows[0]!;
  const ofPayment = toCents(payment.amount)! - toCents(refunded)!;
  // Answered refunds have lowered amount_paid already, so only those still waiting are taken off
  // it. With 100.00 from this payment, 30.00 refunded and booked and 20.00 requested, the payment
  // has 50.00 left, and the invoice 70.00 - 20.00 = 50.00.
  const ofInvoice = toCents(invoice.amount_paid)! - toCents(waiting)!;
  // The dollars are what remains of the payment's own, which the last refund takes as a whole.
  // After two refunds of 36.11 out of 108.33 it gets 36.11, even if its own conversion would round
  // to 36.12.
  return { cents: Math.max(Math.min(ofPayment, ofInvoice), 0), dollars: toCents(payment.dollars)! - toCents(dollars)! };
}

async function forget({ id }: RefundRow): Promise<void> {
  await database.query('DELETE FROM payment_refunds WHERE id = $1', [id]);
}

/** What a gateway says of a refund. */
interface GatewayAnswer {
  id: string | null;
  status: string | null;
  /** What it gave back of its own fee. */
  feeCents: number;
  raw: unknown;
}

async function sendRefund(author: Author, refund: RefundRow): Promise<RefundAnswer> {
  let answer: GatewayAnswer;
  try {
    const gateway = await readGateway(refund.company_id, refund.gateway_provider);
    answer = refund.gateway_provider === 'stripe' ? await askStripe(gateway, refund) : await askPaypal(gateway, refund);
  } catch (error) {
    // A Refusal other than 502 is a clear no, so the row goes. After 502 or an unexpected error
    // the money may have moved: the row stays 'requested', and the next send uses the same key.
    if (error instanceof Refusal && error.status !== 502) await forget(refund);
    throw error;
  }
  // Stays outside the try: the gateway has answered by now, and a failure in booking must not
  // delete the only record of the refund.
  return answerOf(await bookGatewayRefund(author, refund, answer));
}

/**
 * An active gateway comes first, but a switched-off one serves too as long as its key is kept, so
 * payments from before can still be refunded.
 */
async function readGateway(companyId: number, provider: GatewayProvider): Promise<GatewayRow> {
  const { rows } = await database.query<GatewayRow>(
    `SELECT * FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = $2 AND api_key_secret <> '' ORDER BY is_active DESC, id LIMIT 1`,
    [companyId, provider],
  );
  if (!rows[0]) throw badRequest(`${providerNames[provider]} is not set up any more, so it cannot refund this payment`);
  return rows[0];
}

/**
 * The status 502 is a signal as well as an answer: sendRefund keeps the row because of it.
 */
const unanswered = (provider: GatewayProvider) =>
  new Refusal(
    502,
    `${providerNames[provider]} did not answer in time, so the refund may be under way. Sending it again is safe: it is paid once only. If it was made, it appears here by itself within half an hour.`,
  );

async function askStripe(gateway: GatewayRow, refund: RefundRow): Promise<GatewayAnswer> {
  const client = await getStripeInstance(gateway.api_key_secret!);
  const { gateway_payment_id: paid, refund_reason: reason } = refund;
  try {
    const place = paid.startsWith('pi_') ? { payment_intent: paid } : { charge: paid };
    const { currency } = await (paid.startsWith('pi_')
      ? client.paymentIntents.retrieve(paid)
      : client.charges.retrieve(paid));
    const made = await client.refunds.create(
      {
        ...place,
        amount: toMinorUnits(await centsIn(refund, currency), currency),
        reason: stripeReasons[reason ?? ''],
        expand: ['balance_transaction'],
      },
      { idempotencyKey: keyOf(refund) },
    );
    const balance = made.balance_transaction as Stripe.BalanceTransaction | string | null;
    // A fee given back is negative at Stripe: in dollars, -59 becomes 59 cents, while a further
    // charge of 20 becomes -20 and is cut to 0.
    const fee = balance && typeof balance !== 'string' ? fromMinorUnits(-balance.fee, balance.currency) : 0;
    return { id: made.id, status: made.status, feeCents: Math.max(fee, 0), raw: made };
  } catch (error) {
    // centsIn refuses with a Refusal of its own. It must pass unchanged, since unanswered would
    // keep a row for a refund that was never requested.
    if (error instanceof Refusal) throw error;
    throw isStripeRefusal(error) ? stripeRefusal(error) : unanswered('stripe');
  }
}

/**
 * A reason that isn't here, or none, gives undefined, and the refund is sent without one.
 */
const stripeReasons: Record<string, Stripe.RefundCreateParams.Reason | undefined> = {
  customer_request: 'requested_by_customer',
  duplicate: 'duplicate',
  fraudulent: 'fraudulent',
};

async function askPaypal(gateway: GatewayRow, refund: RefundRow): Promise<GatewayAnswer> {
  const currency = await readCurrency(refund);
  try {
    const { gateway_payment_id: capture, refund_amount: amount, refund_notes: note } = refund;
    const made = await refundCapture(gateway, capture, amount, currency, note, keyOf(refund));
    const fee = toCents(made.seller_payable_breakdown?.paypal_fee?.value) ?? 0;
    return { id: made.id, status: made.status, feeCents: fee, raw: made };
  } catch (error) {
    throw isPaypalRefusal(error) ? paypalRefusal(error, 'PayPal refused the refund') : unanswered('paypal');
  }
}

/** A refused refund is forgotten, so that the same form gets a new key for its next attempt. */
const keyOf = ({ request_key, id }: RefundRow) => `${request_key}-${id}`;

/** Cards may have been charged in dollars for an invoice in another currency. */
async function centsIn(refund: RefundRow, currency: string): Promise<number> {
  const paidIn = currency.toUpperCase();
  if (paidIn === (await readCurrency(refund))) return toCents(refund.refund_amount)!;
  // An invoice of 100.00 EUR charged to the card as 108.33 USD is refunded by its dollar amount,
  // 10833 cents.
  if (paidIn === 'USD') return toCents(refund.base_currency_amount)!;
  throw badRequest(`This payment was taken in ${paidIn}: refund it at Stripe`);
}

async function readCurrency({ invoice_id }: RefundRow): Promise<string> {
  const { rows } = await database.query<HeldInvoice>('SELECT currency FROM invoices WHERE id = $1', [invoice_id]);
  return currencyOf(rows[0]!);
}

/**
 * Records what the gateway answered. Where the books refuse the entry, the refund is kept without one and the invoice is
 * owed again: whoever mends the cause posts the entry alone.
 */
async function bookGatewayRefund(author: Author, refund: RefundRow, answer: GatewayAnswer): Promise<RefundRow> {
  // Answer, entry and invoice change commit together or not at all, so when the books refuse, the
  // row is 'requested' again.
  const attempt = () =>
    journalTransaction(async (client) => {
      await holdPayment(client, refund.payment_id);
      const stored = await keepAnswer(client, refund, answer);
      // Either somebody else recorded the answer, or the gateway moved no money: nothing is posted
      // here and the invoice is left as it is.
      if (!stored || !isLiveRefundStatus(answer.status)) return stored;
      return postRefund(client, author, stored);
    });
  try {
    return (await attempt()) ?? (await readRow(refund.id));
  } catch (error) {
    console.error(`Refund ${answer.id} was made, but not booked:`, (error as Error).message);
    // The first attempt was rolled back, its stored answer included, so the answer is kept anew.
    // Only the entry is left out: transaction_id stays null, which is how postLostRefund
    // recognises the row.
    return transaction(async (client) => {
      await holdPayment(client, refund.payment_id);
      const stored = await keepAnswer(client, refund, answer);
      if (!stored) return readRow(refund.id);
      await reopenInvoice(client, stored);
      return stored;
    });
  }
}

/** Null when somebody else has recorded it meanwhile. */
async function keepAnswer(client: Transaction, { id }: RefundRow, answer: GatewayAnswer): Promise<RefundRow | null> {
  // The condition on 'requested' lets one caller through: the status changes with the update, so a
  // later one matches no row. This keeps the refund from being booked twice when the form and
  // settleOpenRefunds get the same answer.
  const { rows } = await client.query<RefundRow>(
    `UPDATE payment_refunds SET gateway_refund_id = $2, gateway_status = $3, gateway_response = $4, merchant_fee_refunded = $5
     WHERE id = $1 AND gateway_status = $6 RETURNING *`,
    [id, answer.id, answer.status, JSON.stringify(answer.raw ?? null), centsToDecimal(answer.feeCents), asked],
  );
  return rows[0] ?? null;
}

async function readRow(id: number): Promise<RefundRow> {
  const { rows } = await database.query<RefundRow>('SELECT * FROM payment_refunds WHERE id = $1', [id]);
  return rows[0]!;
}

/**
 * Before the refund's own row, as everywhere. Whoever takes the payment to the bank at this moment is waited for: its money
 * lies elsewhere then.
 */
async function holdPayment(client: Transaction, paymentId: number | null): Promise<void> {
  // This lock still lets rows that reference the payment be inserted, which FOR UPDATE would
  // block. A null id matches nothing and locks nothing.
  await client.query('SELECT FROM customer_payments WHERE id = $1 FOR NO KEY UPDATE', [paymentId]);
}

const refundOwner = (id: number) => ({ type: 'gateway refund', id });

/**
 * Serves the trial before the gateway is asked and the real booking after it. Reopening the
 * invoice is a step apart from enterRefund, so that postLostRefund can leave it out.
 */
async function postRefund(client: Transaction, author: Author, refund: RefundRow): Promise<RefundRow> {
  const { id } = await enterRefund(client, author, refund, null);
  await reopenInvoice(client, refund);
  return { ...refund, transaction_id: id };
}

/** What the entry of a refund is called. */
type RefundName = Required<Pick<EntryHeader, 'description' | 'reference_number'>>;

/**
 * Posts a refund that was made while the books refused its entry: its invoice is owed again already. It is dated on the
 * day of the refund, or on the first open one after it.
 */
export async function postLostRefund(
  client: Transaction,
  author: Author,
  id: number,
  name: RefundName,
): Promise<PostedEntry> {
  // The condition transaction_id IS NULL keeps a refund from being posted twice; a wrong id or
  // another company's refund ends in the same message.
  const { rows } = await client.query<RefundRow & { day: string; exchange_rate: string | null }>(
    `SELECT refund.*, refunded_at::date AS day, exchange_rate
     FROM payment_refunds refund JOIN invoices ON invoices.id = invoice_id
     WHERE refund.id = $1 AND refund.company_id = $2 AND refund.transaction_id IS NULL`,
    [id, author.companyId],
  );
  const [refund] = rows;
  if (!refund) throw badRequest('This refund is in the books already');
  // Refunds of older versions say nothing of dollars.
  refund.base_currency_amount ??= centsToDecimal(dollarCents(toCents(refund.refund_amount)!, refund.exchange_rate));
  return enterRefund(client, author, refund, refund.day, name);
}

async function enterRefund(
  client: Transaction,
  { userId, actor }: Author,
  refund: RefundRow,
  day: string | null,
  name?: RefundName,
): Promise<PostedEntry> {
  const { company_id: companyId, invoice_id, payment_id, gateway_provider: provider } = refund;
  await holdPayment(client, payment_id);
  const invoice = (await holdInvoices(client, companyId, [invoice_id])).get(invoice_id)!;
  const source = await findRefundSource(client, companyId, invoice_id, refund.gateway_payment_id, provider);
  const refundLabel = refund.gateway_refund_id ? `(${refund.gateway_refund_id})` : '';
  const lines = await refundLines(client, companyId, {
    invoice,
    dollarCents: toCents(refund.base_currency_amount)!,
    depositAccountId: source.depositAccountId,
    provider,
    refundLabel,
  });
  const feeCents = toCents(refund.merchant_fee_refunded)!;
  // The fee comes back to the deposit account and lowers the expense. Refunding 100.00 dollars
  // with 3.00 of fee returned costs that account 97.00, the figure notePaidBack gets below.
  if (feeCents > 0) {
    const fees = await findOrCreateAccount(client, companyId, { name: 'Merchant Fees', type: 'Expense' });
    const memo = 'Processing fee given back';
    const amount = centsToDecimal(feeCents);
    lines.push(
      { account_id: source.depositAccountId!, debit: amount, memo },
      { account_id: fees, credit: amount, memo },
    );
  }
  const { date, note } = await openPostingDate(companyId, day, client);
  const usual = `${providerNames[provider]} refund ${refundLabel} — invoice ${invoice.invoice_number}`;
  // On trial there is no gateway id yet, so the empty label leaves two spaces in a row, which are
  // drawn together.
  const description = name?.description ?? usual.replace(/\s+/g, ' ');
  const reference = name?.reference_number ?? refund.gateway_refund_id ?? `REFUND-${invoice.invoice_number}`;
  const header = {
    transaction_date: date,
    description: [description, note].filter(Boolean).join('. '),
    reference_number: reference.slice(0, 100),
    transaction_type: 'Customer Refund',
    entity_type: 'customer',
    entity_id: invoice.customer_id,
    owner: refundOwner(refund.id),
  };
  const entry = await postEntry(client, { companyId, userId, header, lines });
  // Must come before notePaidBack, which counts refunds that have a transaction_id: otherwise the
  // last refund would miss itself and leave the payment 'partially_refunded'.
  await client.query('UPDATE payment_refunds SET transaction_id = $2 WHERE id = $1', [refund.id, entry.id]);
  if (payment_id !== null) await notePaidBack(client, payment_id, toCents(refund.base_currency_amount)! - feeCents);
  const summary = `${formatMoney(toCents(refund.refund_amount)!, '')} refunded through ${providerNames[provider]}`;
  auditChange(client, companyId, actor, 'invoice', invoice_id, 'refund', summary);
  return entry;
}

async function reopenInvoice(client: Transaction, refund: RefundRow): Promise<void> {
  // A refund of 25.00 passes '-25.00', in the invoice's currency and not in dollars.
  await applyInvoicePaymentDelta(client, refund.company_id, refund.invoice_id, `-${refund.refund_amount}`);
}

/** A payment that still waits for the bank brings less there. */
async function notePaidBack(client: Transaction, paymentId: number, dollars: number): Promise<void> {
  // Once the payment is in a bank deposit its amounts stay, and only the status changes. For a
  // payment of 100.00 dollars, a booked refund of 40.00 gives 'partially_refunded', and a further
  // 60.00 makes 100.00 <= 100.00, so 'refunded'.
  await client.query(
    `UPDATE customer_payments SET updated_at = now(),
       deposited_amount = deposited_amount - CASE WHEN bank_deposit_id IS NULL THEN $2::numeric ELSE 0 END,
       withdrawn_amount = withdrawn_amount + CASE WHEN bank_deposit_id IS NULL THEN $2::numeric ELSE 0 END,
       gateway_status = CASE WHEN base_currency_amount <= (
         SELECT sum(base_currency_amount) FROM payment_refunds WHERE payment_id = $1 AND transaction_id IS NOT NULL
       ) THEN 'refunded' ELSE 'partially_refunded' END
     WHERE id = $1`,
    [paymentId, centsToDecimal(dollars)],
  );
}

/**
 * Reads the invoice anew, after the refund's own transactions have ended, so the balance includes
 * what has just been committed.
 */
async function answerOf(refund: RefundRow): Promise<RefundAnswer> {
  const { rows } = await database.query<{ balance_due: string; payment_status: string }>(
    'SELECT balance_due, payment_status FROM invoices WHERE id = $1',
    [refund.invoice_id],
  );
  const { balance_due, payment_status } = rows[0]!;
  return {
    success: true,
    refund_id: refund.id,
    transaction_id: refund.transaction_id,
    status: refund.gateway_status,
    balance_due: centsToNumber(toCents(balance_due)!),
    payment_status,
  };
}

/** Gateways remember a request for a day; after that nobody may send it again. */
const memory = "interval '20 hours'";

/** Asks again for refunds whose answer was lost. The same key gets the first answer, or makes the refund now. */
export async function settleOpenRefunds(): Promise<void> {
  // Covers every company. The two minutes leave requests alone that are probably still under way;
  // rows past the upper limit are no longer sent.
  const { rows } = await database.query<RefundRow>(
    `SELECT * FROM payment_refunds
     WHERE gateway_status = $1 AND refunded_at < now() - interval '2 minutes' AND refunded_at > now() - ${memory} ORDER BY id`,
    [asked],
  );
  for (const refund of rows) {
    // The refund is booked in the name of whoever asked for it; 0 stands for nobody in the actor,
    // while userId stays null.
    const actor = { id: refund.refunded_by ?? 0, ip: '' };
    const author = { companyId: refund.company_id, userId: refund.refunded_by, actor };
    // Each refund has its own try, so one that fails doesn't stop the rest. Unless it was refused,
    // it is tried again on the next call within the limit.
    try {
      await actAs(actor, () => sendRefund(author, refund));
    } catch (error) {
      console.warn(`[Gateway] refund ${refund.id}: ${(error as Error).message}`);
    }
  }
}

/**
 * The outer join keeps refunds without a known user; their username is null.
 */
const listSql = `SELECT refund.*, username AS refunded_by_username, invoice_number, currency
  FROM payment_refunds refund LEFT JOIN users ON users.id = refunded_by JOIN invoices ON invoices.id = refund.invoice_id`;

export async function listInvoiceRefunds(companyId: number, invoiceId: number): Promise<GatewayRefund[]> {
  const { rows } = await database.query<GatewayRefund>(
    `${listSql} WHERE refund.company_id = $1 AND refund.invoice_id = $2 ORDER BY refunded_at DESC, refund.id DESC`,
    [companyId, invoiceId],
  );
  return rows;
}

export async function readGatewayRefund(companyId: number, id: number): Promise<GatewayRefund> {
  const { rows } = await database.query<GatewayRefund>(`${listSql} WHERE refund.company_id = $1 AND refund.id = $2`, [
    companyId,
    id,
  ]);
  if (!rows[0]) throw notFound('Refund not found');
  return rows[0];
}

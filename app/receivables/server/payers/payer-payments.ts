// Customers pay an invoice by themselves, in portals and on public pages, where nobody of the company is at work. The caller has
// found out which invoice they may pay.

import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, actAs } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { authorOutside } from '../company-author.ts';
import { BooksRefusal, bookingOfInvoice } from '../gateways/bookings.ts';
import { chargeCard } from '../gateways/card-charges.ts';
import { findCharge, readUnbookedCents } from '../gateways/charge-store.ts';
import type { GatewayRow } from '../gateways/gateway-row.ts';
import { isPaidByLink } from '../gateways/pay-link-payments.ts';
import { createOrder, invoiceTag, type PaypalOrder } from '../gateways/paypal-client.ts';
import { captureFor, findPayableOrder, paypalKey } from '../gateways/paypal-payments.ts';
import { getCompanyStripeGateway } from '../gateways/stripe-client.ts';
import { currencyOf, type HeldInvoice, openCents, readPayableInvoice } from '../payments/applications.ts';
import { sendReceipt } from '../payments/receipts.ts';

export interface Payer {
  companyId: number;
  invoiceId: number;
  /** What the audit log calls them. */
  label: string;
  ip: string;
  /** What the payment says of itself. */
  memo: string;
}

/** How an invoice stands for its payer, in its currency: what was taken counts as paid, also while it waits to be booked. */
export interface PayableState {
  balance_due: string;
  payment_status: 'paid' | 'partial' | 'unpaid';
}

export async function readPayableState(companyId: number, invoiceId: number): Promise<PayableState> {
  const invoice = await readPayableInvoice(companyId, invoiceId);
  const balance = Math.max(openCents(invoice) - (await readUnbookedCents(database, companyId, invoiceId)), 0);
  const isTouched = toCents(invoice.amount_paid)! > 0 || balance < openCents(invoice);
  return {
    balance_due: centsToDecimal(balance),
    payment_status: isTouched ? (balance > 0 ? 'partial' : 'paid') : 'unpaid',
  };
}

export interface CardPayment {
  cents: number;
  paymentMethodId: string;
  /** Unique in the company: whoever knows a key gets the answer of its payment. */
  requestKey: string;
}

/**
 * Charges the card and books the payment. A refusal with `client_secret` asks the page to have the payment confirmed by the
 * card's owner, and to send the same again; one with `declined` comes from the card's bank.
 */
export async function payByCard(
  payer: Payer,
  { cents, paymentMethodId, requestKey }: CardPayment,
): Promise<PayableState> {
  const stripe = await getCompanyStripeGateway(payer.companyId);
  if (!stripe) throw badRequest('Payment gateway not configured');
  const invoice = await readPayableInvoice(payer.companyId, payer.invoiceId);
  return pay(payer, stripe.gateway, invoice, requestKey, async (author, booking) => {
    const { alreadyRecorded } = await chargeCard(author, stripe, {
      requestKey,
      paymentMethodId,
      cents,
      currency: currencyOf(invoice),
      description: `Invoice ${invoice.invoice_number}`,
      receiptEmail: null,
      booking,
      isPayerPresent: true,
    });
    return !alreadyRecorded;
  });
}

/** Whether a card payment was begun with this key, so that the request is a repeated one. */
export async function isBegun(companyId: number, requestKey: string): Promise<boolean> {
  return (await findCharge(companyId, requestKey)) !== null;
}

export async function findPaypalGateway(companyId: number): Promise<GatewayRow | null> {
  const { rows } = await database.query<GatewayRow>(
    `SELECT * FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = 'paypal' AND is_active ORDER BY id LIMIT 1`,
    [companyId],
  );
  return rows[0] ?? null;
}

/**
 * Begins a payment that the payer approves in PayPal's window. An earlier one whose answer got lost is paid instead, or booked
 * if its money was taken.
 */
export async function orderFromPaypal(
  { companyId, label, ip }: Payer,
  gateway: GatewayRow,
  invoice: HeldInvoice,
  cents: number,
): Promise<PaypalOrder> {
  const author = await authorOutside(companyId, label, ip);
  const currency = currencyOf(invoice);
  const earlier = await actAs(author.actor, () =>
    findPayableOrder(author, gateway, invoice, { cents, currency }),
  ).catch((error: unknown) => {
    throw forPayers(error);
  });
  const tag = invoiceTag(companyId, invoice.id);
  return earlier ?? createOrder(gateway, centsToDecimal(cents), currency, `Invoice ${invoice.invoice_number}`, tag);
}

/** Takes the money of an approved order and books it. */
export async function payByPaypal(payer: Payer, orderId: string): Promise<PayableState> {
  const gateway = await findPaypalGateway(payer.companyId);
  if (!gateway) throw badRequest('PayPal gateway not configured');
  const invoice = await readPayableInvoice(payer.companyId, payer.invoiceId);
  return pay(payer, gateway, invoice, paypalKey(orderId), async (author, booking) => {
    const { already_recorded } = await captureFor(author, gateway, invoice, orderId, booking);
    return !already_recorded;
  });
}

type PaymentBooking = Awaited<ReturnType<typeof bookingOfInvoice>>;

/** `take` answers whether the payment is new in the books. */
async function pay(
  { companyId, invoiceId, label, ip, memo }: Payer,
  gateway: GatewayRow,
  invoice: HeldInvoice,
  requestKey: string,
  take: (author: Author, booking: PaymentBooking) => Promise<boolean>,
): Promise<PayableState> {
  const author = await authorOutside(companyId, label, ip);
  if (!(await isBegun(companyId, requestKey))) await refusePaidByLink(author, invoice);
  try {
    const booking = await bookingOfInvoice(gateway, invoice, { payment_date: todayLocal(), memo });
    const isNew = await actAs(author.actor, () => take(author, booking));
    // Nobody waits for the mail server.
    if (isNew) void sendReceipt(companyId, invoiceId);
  } catch (error) {
    if (!wasTaken(error)) throw forPayers(error);
  }
  return readPayableState(companyId, invoiceId);
}

async function refusePaidByLink({ companyId, userId }: Author, { id, invoice_number }: HeldInvoice): Promise<void> {
  const isPaid = await isPaidByLink(companyId, id, userId).catch((error: Error) => {
    console.warn(`Nobody knows whether invoice ${invoice_number} was paid by a link: ${error.message}`);
    return false;
  });
  if (isPaid)
    throw new Refusal(
      409,
      'Nothing was charged: this invoice was paid through the link in its e-mail. A bank payment takes some days to arrive.',
      { success: false },
    );
}

/** Money that was taken is a success for who has paid it, whatever the books say: it is listed, and booked later. */
const wasTaken = (error: unknown) =>
  error instanceof Refusal && (error.flags.charged === true || error.flags.savedRecord !== undefined);

/** What the books refuse is nothing that a customer could mend, and may tell of the company's accounts. */
function forPayers(error: unknown): unknown {
  if (error instanceof Refusal && error.status === 502) return new Refusal(502, mayBeTaken, { success: false });
  if (!(error instanceof BooksRefusal)) return error;
  console.warn(`A customer could not pay, as the books would refuse it: ${error.message}`);
  const sentence = 'Nothing was charged: the company cannot take this payment at the moment. Please tell them.';
  return new Refusal(409, sentence, { success: false });
}

const mayBeTaken =
  'The payment service did not answer in time, so the money may have been taken. Paying again is safe: it is taken only once.';

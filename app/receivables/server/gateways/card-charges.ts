// Cards that a member of the company enters for a customer. Everything is checked first, then the card is charged, then the
// payment is booked; whatever is lost on that way is found again by the charge's id.
import { isDeepStrictEqual } from 'node:util';
import type Stripe from 'stripe';
import { readDocument } from '../../../documents/server/document-reads.ts';
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, validateEmail } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { PaymentDetails } from '../../common/payments.ts';
import { type HeldInvoice, openCents } from '../payments/applications.ts';
import { readPayment } from '../payments/payment-reads.ts';
import { receiptKind } from '../receipts/receipt-kind.ts';
import { type Booked, type Booking, book, type ReceivedMoney, rehearse } from './bookings.ts';
import {
  dropCharge,
  findCharge,
  isAbandoned,
  type KeptCharge,
  keepCharge,
  readChargeKey,
  settleCharge,
} from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import { requireGateway } from './gateway-settings.ts';
import { fromMinorUnits, toMinorUnits } from './minor-units.ts';
import {
  feeCentsOf,
  getCompanyStripeGateway,
  getStripeInstance,
  isStripeRefusal,
  type StripeGateway,
  stripeRefusal,
} from './stripe-client.ts';

interface CardCharge {
  requestKey: string;
  /** The card as Stripe's own field on the page has read it. */
  paymentMethodId: string;
  cents: number;
  currency: string;
  description: string;
  receiptEmail: string | null;
  booking: Booking;
}

/** Records a payment from the payment form, whose amount is charged to the customer's card. */
export async function receiveCardPayment(
  author: Author,
  customerId: number,
  body: unknown,
): Promise<PaymentDetails & { reopenedYears: ReopenedYear[] }> {
  const { process_gateway: _, gateway_id, payment_method_id, request_key, ...payment } = fieldsOf(body);
  const gateway = await requireGateway(author.companyId, 'stripe', readId(gateway_id));
  const cents = readAmount(payment.payment_amount);
  if (cents === null) throw badRequest('The payment amount must be above 0');
  const booked = await chargeCard(author, await openGateway(gateway), {
    requestKey: readChargeKey(request_key),
    paymentMethodId: readCard(payment_method_id),
    cents,
    currency: (readText(payment.currency) ?? 'USD').toUpperCase(),
    description: readText(payment.memo) ?? 'Payment',
    receiptEmail: null,
    booking: { type: 'payment', customerId, body: payment },
  });
  const { reopenedYears } = booked;
  return { ...(await readPayment(database, author.companyId, booked.id)), reopenedYears };
}

/** Charges a card at the counter: for a customer, for one of their invoices, or for somebody who walked in. */
export async function chargeAtTerminal(author: Author, body: unknown) {
  const { companyId } = author;
  const fields = fieldsOf(body);
  const gateway = await getCompanyStripeGateway(companyId);
  if (!gateway) throw badRequest('This company has no active Stripe gateway');
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('The amount must be above 0');
  const email = readText(fields.email);
  if (email && !validateEmail(email)) throw badRequest('The email address for the receipt is not valid');
  const booking = await terminalBooking(companyId, cents, fields);
  const booked = await chargeCard(author, gateway, {
    requestKey: readChargeKey(fields.request_key),
    paymentMethodId: readCard(fields.payment_method_id),
    cents,
    currency: 'USD',
    description: readText(fields.description) ?? 'Card payment',
    receiptEmail: email,
    booking,
  });
  const { type, id, number, reopenedYears } = booked;
  const record =
    type === 'payment' ? await readPayment(database, companyId, id) : await readDocument(receiptKind, companyId, id);
  return { success: true, type, id, number, amount: centsToDecimal(cents), reopenedYears, [type]: record };
}

async function terminalBooking(companyId: number, cents: number, fields: Record<string, unknown>): Promise<Booking> {
  const [customerId, invoice_id] = [readId(fields.customer_id), readId(fields.invoice_id)];
  const amount = centsToDecimal(cents);
  const words = readText(fields.description) ?? 'Card payment';
  const deposit = { deposit_account_id: readId(fields.deposit_account_id) };
  if (customerId === null) {
    if (invoice_id !== null) throw badRequest('Choose the customer whose invoice this pays');
    const items = [{ description: words, unit_price: amount, tax_rate: 0 }];
    return { type: 'receipt', body: { receipt_date: todayLocal(), items, ...deposit } };
  }
  return {
    type: 'payment',
    customerId,
    body: {
      payment_date: todayLocal(),
      payment_amount: amount,
      deposit_to_account_id: deposit.deposit_account_id,
      memo: words,
      invoice_id,
      applications: await terminalApplications(companyId, cents, invoice_id),
    },
  };
}

/** What the invoice doesn't owe any more stays with the customer. */
async function terminalApplications(companyId: number, cents: number, invoiceId: number | null) {
  if (invoiceId === null) return [];
  const { rows } = await database.query<HeldInvoice>('SELECT * FROM invoices WHERE id = $1 AND company_id = $2', [
    invoiceId,
    companyId,
  ]);
  if (!rows[0]) throw notFound('Invoice not found');
  if ((rows[0].currency ?? 'USD') !== 'USD') throw badRequest('Cards are charged in US dollars here');
  const applied = Math.min(cents, openCents(rows[0]));
  return applied > 0 ? [{ invoice_id: invoiceId, amount_applied: centsToDecimal(applied) }] : [];
}

function readCard(value: unknown): string {
  if (typeof value !== 'string' || !value) throw badRequest('Enter the card first');
  return value;
}

/** Sent again, the same request finds its charge: the card pays once, however often the answer gets lost. */
async function chargeCard(author: Author, stripe: StripeGateway, asked: CardCharge): Promise<Booked> {
  const { companyId, userId } = author;
  const known = await findCharge(companyId, asked.requestKey);
  const earlier = known && (await readIntent(stripe.client, known.gateway_charge_id));
  if (earlier?.status === 'succeeded') return answerAgain(author, stripe.gateway, asked, known!, earlier);
  await rehearse(author, asked.booking, moneyOf(stripe.gateway, asked));
  const intent = await prepareIntent(stripe.client, asked, earlier);
  const charge = await keepCharge({
    company_id: companyId,
    request_key: asked.requestKey,
    gateway_provider: 'stripe',
    gateway_charge_id: intent.id,
    booking: asked.booking,
    user_id: userId,
  });
  const paid = await confirmIntent(stripe.client, intent, asked.paymentMethodId);
  return bookIntent(author, stripe.gateway, charge, paid);
}

/** The first answer got lost. A form that was changed since is told so, as everywhere. */
async function answerAgain(
  author: Author,
  gateway: GatewayRow,
  asked: CardCharge,
  charge: KeptCharge,
  intent: Stripe.PaymentIntent,
): Promise<Booked> {
  const booked = await bookIntent(author, gateway, charge, intent);
  if (isDeepStrictEqual(choicesOf(charge.booking), choicesOf(JSON.parse(JSON.stringify(asked.booking))))) return booked;
  const sentence = 'The card was charged already, before your last changes. Open the saved record to change it.';
  throw new Refusal(409, sentence, { savedRecord: { id: booked.id } });
}

/** How much of an invoice was open is nobody's choice, and has changed with the first payment. */
function choicesOf(booking: Booking): object {
  if (booking.type !== 'payment' || !booking.body.invoice_id) return booking;
  return { ...booking, body: { ...booking.body, applications: null } };
}

/** No money moves yet. */
async function prepareIntent(
  client: Stripe,
  { requestKey, cents, currency, description, receiptEmail }: CardCharge,
  earlier: Stripe.PaymentIntent | null,
): Promise<Stripe.PaymentIntent> {
  const amount = toMinorUnits(cents, currency);
  const sum = {
    amount,
    currency: currency.toLowerCase(),
    description,
    ...(receiptEmail && { receipt_email: receiptEmail }),
  };
  try {
    if (earlier && earlier.status !== 'canceled') return await client.paymentIntents.update(earlier.id, sum);
    return await client.paymentIntents.create(
      // Taken at once, so that the fee is known when the payment is booked.
      { ...sum, allowed_payment_method_types: ['card'], capture_method: 'automatic' },
      { idempotencyKey: `${requestKey}-${amount}-${currency}${earlier ? `-${earlier.id}` : ''}` },
    );
  } catch (error) {
    throw stripeRefusal(error);
  }
}

const withFee = { expand: ['latest_charge.balance_transaction'] };

function readIntent(client: Stripe, id: string): Promise<Stripe.PaymentIntent> {
  return client.paymentIntents.retrieve(id, withFee).catch((error: unknown) => {
    throw stripeRefusal(error);
  });
}

async function confirmIntent(
  client: Stripe,
  { id }: Stripe.PaymentIntent,
  payment_method: string,
): Promise<Stripe.PaymentIntent> {
  let intent: Stripe.PaymentIntent;
  try {
    intent = await client.paymentIntents.confirm(id, { payment_method, error_on_requires_action: true, ...withFee });
  } catch (error) {
    // Two requests at once: the other one has charged the card.
    if (!isStripeRefusal(error) || error.code !== 'payment_intent_unexpected_state') throw chargeRefusal(error);
    intent = await readIntent(client, id);
  }
  if (intent.status === 'succeeded') return intent;
  throw chargeRefusal(new Error(`The charge is ${intent.status}`));
}

function chargeRefusal(error: unknown): Refusal {
  if (!isStripeRefusal(error)) {
    console.error('Stripe left open whether a card was charged:', (error as Error).message);
    return new Refusal(
      502,
      'Stripe did not answer in time, so the card may have been charged. Saving again is safe: it is charged only once. If it was charged, the payment appears here by itself within half an hour.',
    );
  }
  const declined = { declined: true };
  if (error.code === 'authentication_required')
    return badRequest(
      "The card was not charged: the customer's bank wants them to confirm the payment themselves. Send them a pay link instead.",
      declined,
    );
  return badRequest(error.message, declined);
}

async function bookIntent(
  author: Author,
  gateway: GatewayRow,
  charge: KeptCharge,
  intent: Stripe.PaymentIntent,
): Promise<Booked> {
  const currency = intent.currency.toUpperCase();
  const money = {
    ...moneyOf(gateway, { cents: fromMinorUnits(intent.amount_received, currency), currency }),
    transactionId: intent.id,
    reference: intent.id,
    feeCents: feeCentsOf(intent.latest_charge),
  };
  return book(author, charge.booking, money, 'card').finally(() => settleCharge(charge, intent.id));
}

function moneyOf(gateway: GatewayRow, { cents, currency }: Pick<CardCharge, 'cents' | 'currency'>): ReceivedMoney {
  return {
    provider: 'stripe',
    transactionId: 'to come',
    reference: 'to come',
    method: 'Credit Card',
    cents,
    currency,
    feeCents: 0,
    feeAccountId: gateway.fee_expense_account_id,
  };
}

async function openGateway(gateway: GatewayRow): Promise<StripeGateway> {
  if (!gateway.api_key_secret) throw badRequest('The Stripe gateway has no secret key');
  return { gateway, client: await getStripeInstance(gateway.api_key_secret) };
}

/** Finds out what became of a card whose request has ended without an answer. */
export async function settleCardCharge(author: Author, charge: KeptCharge): Promise<void> {
  const stripe = await getCompanyStripeGateway(charge.company_id);
  if (!stripe) return;
  const intent = await readIntent(stripe.client, charge.gateway_charge_id);
  if (intent.status === 'succeeded') {
    await bookIntent(author, stripe.gateway, charge, intent);
  } else if (isAbandoned(charge) && intent.status !== 'processing') {
    if (intent.status !== 'canceled') await stripe.client.paymentIntents.cancel(intent.id);
    await dropCharge(charge);
  }
}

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
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { PaymentDetails } from '../../common/payments.ts';
import { currencyOf, openCents, readPayableInvoice } from '../payments/applications.ts';
import { readPayment } from '../payments/payment-reads.ts';
import { receiptKind } from '../receipts/receipt-kind.ts';
import { type Booked, type Booking, rehearse } from './bookings.ts';
import {
  bookIntent,
  type CardCharge,
  cancelIntent,
  cardMoney,
  confirmationNeeded,
  confirmIntent,
  prepareIntent,
  readIntent,
} from './card-intents.ts';
import { findCharge, type KeptCharge, readChargeKey } from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import { requireGateway } from './gateway-settings.ts';
import { claimInvoices } from './open-charges.ts';
import { getCompanyStripeGateway, getStripeInstance, type StripeGateway } from './stripe-client.ts';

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
  const { type, id, number, reopenedYears, isRepeated } = booked;
  const record =
    type === 'payment' ? await readPayment(database, companyId, id) : await readDocument(receiptKind, companyId, id);
  return { success: true, type, id, number, amount: centsToDecimal(cents), isRepeated, reopenedYears, [type]: record };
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
  const invoice = await readPayableInvoice(companyId, invoiceId);
  if (currencyOf(invoice) !== 'USD') throw badRequest('Cards are charged in US dollars here');
  const applied = Math.min(cents, openCents(invoice));
  return applied > 0 ? [{ invoice_id: invoiceId, amount_applied: centsToDecimal(applied) }] : [];
}

function readCard(value: unknown): string {
  if (typeof value !== 'string' || !value) throw badRequest('Enter the card first');
  return value;
}

/**
 * Charges a card, for members and for payers outside alike. Sent again, the same request finds its charge: the card pays once,
 * however often the answer gets lost.
 */
export async function chargeCard(author: Author, stripe: StripeGateway, asked: CardCharge): Promise<Booked> {
  const { companyId, userId } = author;
  const { gateway, client } = stripe;
  const known = await findCharge(companyId, asked.requestKey);
  const earlier = known && (await resume(client, asked, known));
  if (earlier?.status === 'succeeded') return answerAgain(author, gateway, asked, known!, earlier);
  await rehearse(author, asked.booking, cardMoney(gateway, asked));
  const intent = await prepareIntent(client, asked, earlier);
  const charge = await claimInvoices({
    company_id: companyId,
    request_key: asked.requestKey,
    gateway_provider: 'stripe',
    gateway_charge_id: intent.id,
    booking: asked.booking,
    user_id: userId,
    cents: asked.cents,
    check: asked.check,
  }).catch(async (refusal: unknown) => {
    // The same request, sent twice at once, has paid meanwhile.
    if ((await readIntent(client, intent.id)).status !== 'succeeded') throw refusal;
    return (await findCharge(companyId, asked.requestKey))!;
  });
  return bookIntent(author, gateway, charge, await confirmIntent(client, charge, asked));
}

/** What became of the earlier attempt. Another card can't take over what the first card's owner is asked to confirm. */
async function resume(
  client: StripeGateway['client'],
  { paymentMethodId }: CardCharge,
  known: KeptCharge,
): Promise<Stripe.PaymentIntent> {
  const intent = await readIntent(client, known.gateway_charge_id);
  if (intent.status !== 'requires_action') return intent;
  if (intent.payment_method === paymentMethodId) throw confirmationNeeded(intent);
  return cancelIntent(client, intent);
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
  if (isDeepStrictEqual(choicesOf(charge.booking), choicesOf(JSON.parse(JSON.stringify(asked.booking)))))
    return { ...booked, isRepeated: true };
  const sentence = 'The card was charged already, before your last changes. Open the saved record to change it.';
  throw new Refusal(409, sentence, { savedRecord: { id: booked.id } });
}

/** How much of an invoice was open is nobody's choice, and has changed with the first payment. */
function choicesOf(booking: Booking): object {
  if (booking.type !== 'payment' || !booking.body.invoice_id) return booking;
  return { ...booking, body: { ...booking.body, applications: null } };
}

async function openGateway(gateway: GatewayRow): Promise<StripeGateway> {
  if (!gateway.api_key_secret) throw badRequest('The Stripe gateway has no secret key');
  return { gateway, client: await getStripeInstance(gateway.api_key_secret) };
}

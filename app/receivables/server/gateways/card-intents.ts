// What is asked of Stripe for a card: an intent to take an amount, its confirmation, and the payment that comes of it.
import type Stripe from 'stripe';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { type Booked, type Booking, book, type ReceivedMoney } from './bookings.ts';
import { dropCharge, isAbandoned, isLeft, type KeptCharge, settleCharge } from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import { fromMinorUnits, toMinorUnits } from './minor-units.ts';
import { feeCentsOf, getCompanyStripeGateway, isStripeRefusal, stripeRefusal } from './stripe-client.ts';

export interface CardCharge {
  requestKey: string;
  /** The card as Stripe's own field on the page has read it. */
  paymentMethodId: string;
  cents: number;
  currency: string;
  description: string;
  receiptEmail: string | null;
  booking: Booking;
  /**
   * The owner of the card can confirm the payment at their bank: a refusal with `client_secret` asks for that, and the same
   * request is sent again afterwards.
   */
  isPayerPresent?: boolean;
  /** Called in the transaction that keeps the charge, before money moves: refuses when what it pays has changed since. */
  check?: (client: Transaction) => Promise<void>;
  /** For a card that was kept to be charged later: the customer at Stripe to whom it belongs. */
  cardOwnerId?: string;
}

/** No money moves yet. */
export async function prepareIntent(
  client: Stripe,
  { requestKey, cents, currency, description, receiptEmail, cardOwnerId }: CardCharge,
  earlier: Stripe.PaymentIntent | null,
): Promise<Stripe.PaymentIntent> {
  const amount = toMinorUnits(cents, currency);
  const sum = {
    amount,
    currency: currency.toLowerCase(),
    description,
    ...(receiptEmail && { receipt_email: receiptEmail }),
    ...(cardOwnerId && { customer: cardOwnerId }),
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

export function readIntent(client: Stripe, id: string): Promise<Stripe.PaymentIntent> {
  return client.paymentIntents.retrieve(id, withFee).catch((error: unknown) => {
    throw stripeRefusal(error);
  });
}

/** Answers the intent as it is then: its money may have been taken at the last moment. */
export async function cancelIntent(client: Stripe, intent: Stripe.PaymentIntent): Promise<Stripe.PaymentIntent> {
  if (intent.status === 'canceled') return intent;
  try {
    return await client.paymentIntents.cancel(intent.id);
  } catch (error) {
    if (!hasMovedOn(error)) throw stripeRefusal(error);
    return readIntent(client, intent.id);
  }
}

const hasMovedOn = (error: unknown) => isStripeRefusal(error) && error.code === 'payment_intent_unexpected_state';

/** Takes the money. When the card is declined, the charge is given up and what it was to pay is open again. */
export async function confirmIntent(
  client: Stripe,
  charge: KeptCharge,
  { paymentMethodId: payment_method, isPayerPresent, cardOwnerId }: CardCharge,
): Promise<Stripe.PaymentIntent> {
  const alone = cardOwnerId ? { off_session: true } : { error_on_requires_action: true };
  const ways = isPayerPresent ? { use_stripe_sdk: true } : alone;
  let intent: Stripe.PaymentIntent;
  try {
    intent = await client.paymentIntents.confirm(charge.gateway_charge_id, { payment_method, ...ways, ...withFee });
  } catch (error) {
    // Two requests at once: the other one has charged the card, or given up the charge.
    if (!hasMovedOn(error)) throw await chargeRefusal(charge, error);
    intent = await readIntent(client, charge.gateway_charge_id);
  }
  if (intent.status === 'succeeded') return intent;
  if (intent.status === 'requires_action') throw confirmationNeeded(intent);
  if (intent.status !== 'canceled') throw await chargeRefusal(charge, new Error(`The charge is ${intent.status}`));
  await dropCharge(charge);
  throw new Refusal(409, 'The card was not charged: somebody else was paying at the same moment. Please try again.');
}

export function confirmationNeeded({ client_secret }: Stripe.PaymentIntent): Refusal {
  return new Refusal(402, 'The bank of this card wants its owner to confirm the payment.', { client_secret });
}

async function chargeRefusal(charge: KeptCharge, error: unknown): Promise<Refusal> {
  if (!isStripeRefusal(error)) {
    console.error('Stripe left open whether a card was charged:', (error as Error).message);
    return new Refusal(
      502,
      'Stripe did not answer in time, so the card may have been charged. Saving again is safe: it is charged only once. If it was charged, the payment appears here by itself within half an hour.',
    );
  }
  await dropCharge(charge);
  const declined = { declined: true };
  if (error.code === 'authentication_required')
    return badRequest(
      "The card was not charged: the customer's bank wants them to confirm the payment themselves. Send them a pay link instead.",
      declined,
    );
  return badRequest(error.message, declined);
}

export async function bookIntent(
  author: Author,
  gateway: GatewayRow,
  charge: KeptCharge,
  intent: Stripe.PaymentIntent,
): Promise<Booked> {
  const currency = intent.currency.toUpperCase();
  const money = {
    ...cardMoney(gateway, { cents: fromMinorUnits(intent.amount_received, currency), currency }),
    transactionId: intent.id,
    reference: intent.id,
    feeCents: feeCentsOf(intent.latest_charge),
  };
  return book(author, charge.booking, money, 'card').finally(() => settleCharge(charge, intent.id));
}

/** As it will be, before the card is charged. */
export function cardMoney(
  gateway: GatewayRow,
  { cents, currency }: Pick<CardCharge, 'cents' | 'currency'>,
): ReceivedMoney {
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

/**
 * Finds out what became of a card whose request has ended without an answer. One that is `inTheWay` of somebody who wants to
 * pay the same is given up when it only waits for its owner.
 */
export async function settleCardCharge(author: Author, charge: KeptCharge, isInTheWay = false): Promise<void> {
  const stripe = await getCompanyStripeGateway(charge.company_id, true);
  if (!stripe) return;
  const intent = await readIntent(stripe.client, charge.gateway_charge_id);
  const waits = intent.status === 'requires_action' || intent.last_payment_error || isLeft(charge);
  const isOver = intent.status !== 'processing' && (isInTheWay ? waits : isAbandoned(charge));
  const ended = intent.status === 'succeeded' || !isOver ? intent : await cancelIntent(stripe.client, intent);
  if (ended.status === 'succeeded') await bookIntent(author, stripe.gateway, charge, ended);
  else if (ended.status === 'canceled') await dropCharge(charge);
}

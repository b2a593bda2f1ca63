// The one way to Stripe: a client for each company's key, and what is read of charges.

import type Stripe from 'stripe';
import { centsToNumber, shareCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { decryptOrPlain } from '../../../frame/server/encryption.ts';
import { countPaymentClientsWith } from '../../../frame/server/health/memory-monitor.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { numberSetting } from '../../../frame/server/settings.ts';
import type { GatewayRow } from './gateway-row.ts';
import { fromMinorUnits } from './minor-units.ts';

export const gatewayTimeoutMs = () => numberSetting('GATEWAY_TIMEOUT_MS', 20_000);

/** Marks what these books record themselves, so that no import of Stripe's sales records it again. */
export const chargeStamp = { corvanta: '1' };

/** By the stored form of their key: a changed key gets a new client. */
const clients = new Map<string, Stripe>();

/** The client for a key as `payment_gateway_settings` stores it. */
export async function getStripeInstance(storedKey: string): Promise<Stripe> {
  const known = clients.get(storedKey);
  if (known) return known;
  const client = await createStripeClient(decryptOrPlain(storedKey)!);
  clients.set(storedKey, client);
  countPaymentClientsWith(() => clients.size);
  return client;
}

export async function createStripeClient(secretKey: string): Promise<Stripe> {
  refuseInDemo('A payment service');
  // Loaded by the first who takes cards: it would be a good part of what the server loads at its start.
  const { default: Stripe } = await import('stripe');
  const { protocol, hostname: host, port } = new URL(paymentServices.stripe.apiUrl());
  return tagStripeCharges(
    new Stripe(secretKey, {
      host,
      port: port || undefined,
      protocol: protocol === 'http:' ? 'http' : 'https',
      timeout: gatewayTimeoutMs(),
      maxNetworkRetries: 2,
    }),
  );
}

/** Sees to it that every charge that the client makes carries the stamp, whoever asks for it. */
export function tagStripeCharges(client: Stripe): Stripe {
  try {
    const { paymentIntents, checkout } = client;
    const createIntent = paymentIntents.create.bind(paymentIntents);
    paymentIntents.create = (params, options) => createIntent(isRecord(params) ? stamped(params) : params, options);
    const createSession = checkout.sessions.create.bind(checkout.sessions);
    checkout.sessions.create = ((params?: Stripe.Checkout.SessionCreateParams, options?: Stripe.RequestOptions) =>
      createSession(stampSession(params ?? {}), options)) as typeof checkout.sessions.create;
  } catch (error) {
    console.warn('Could not install Stripe metadata stamp:', (error as Error).message);
  }
  return client;
}

function stampSession(params: Stripe.Checkout.SessionCreateParams): Stripe.Checkout.SessionCreateParams {
  const session = stamped(params);
  // Stripe takes this only where the session itself makes a payment.
  if (params.mode && params.mode !== 'payment') return session;
  return { ...session, payment_intent_data: stamped(params.payment_intent_data ?? {}) };
}

function stamped<Params extends { metadata?: unknown }>(params: Params): Params {
  return { ...params, metadata: { ...(isRecord(params.metadata) ? params.metadata : {}), ...chargeStamp } };
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

export interface StripeGateway {
  gateway: GatewayRow;
  client: Stripe;
}

/**
 * The company's active Stripe account, or null when it has none or no key for it. One that was switched off takes no payments,
 * but what it has begun to collect goes on there: `isAlsoClosed` answers it, too.
 */
export async function getCompanyStripeGateway(companyId: number, isAlsoClosed = false): Promise<StripeGateway | null> {
  const { rows } = await database.query<GatewayRow>(
    `SELECT * FROM payment_gateway_settings
     WHERE company_id = $1 AND gateway_provider = 'stripe' AND (is_active OR $2) ORDER BY is_active DESC, id LIMIT 1`,
    [companyId, isAlsoClosed],
  );
  const [gateway] = rows;
  return gateway?.api_key_secret ? { gateway, client: await getStripeInstance(gateway.api_key_secret) } : null;
}

/** What Stripe kept of a payment, as a number in the payment's currency; 0 when that can't be read. */
export async function stripePaymentIntentFee(client: Stripe, id: string): Promise<number> {
  try {
    const intent = await client.paymentIntents.retrieve(id, { expand: ['latest_charge.balance_transaction'] });
    return centsToNumber(feeCentsOf(intent.latest_charge));
  } catch (error) {
    console.warn(`[Gateway] could not read the Stripe fee for ${id}: ${(error as Error).message}`);
    return 0;
  }
}

/** The same for the payments of an invoice that Stripe wrote itself. */
export async function stripeInvoiceFee(client: Stripe, id: string): Promise<number> {
  try {
    const { data } = await client.invoicePayments.list({
      invoice: id,
      status: 'paid',
      limit: 5,
      expand: ['data.payment.payment_intent'],
    });
    let cents = 0;
    for (const { payment } of data) {
      const intent = payment.payment_intent;
      const charge = isRecord(intent) ? (intent as Stripe.PaymentIntent).latest_charge : null;
      const chargeId = typeof charge === 'string' ? charge : charge?.id;
      // The balance transaction lies too deep to come with the list.
      if (chargeId) cents += feeCentsOf(await client.charges.retrieve(chargeId, { expand: ['balance_transaction'] }));
    }
    return centsToNumber(cents);
  } catch (error) {
    console.warn(`[Subscriptions] could not read the Stripe fee for ${id}: ${(error as Error).message}`);
    return 0;
  }
}

/** In the charge's currency, although Stripe takes it in that of the company's account there. */
export function feeCentsOf(charge: string | Stripe.Charge | null | undefined): number {
  const balance = isRecord(charge) ? (charge as Stripe.Charge).balance_transaction : null;
  if (!balance || typeof balance === 'string') return 0;
  const cents = fromMinorUnits(balance.fee ?? 0, balance.currency ?? 'usd');
  const rate = balance.exchange_rate;
  return rate ? shareCents(cents, 1, rate) : cents;
}

/** Stripe refused, so nothing was done. Without an answer, or with the same request still under way there, nobody knows. */
export function isStripeRefusal(error: unknown): error is Stripe.errors.StripeError {
  if (!isStripeError(error) || error.statusCode === undefined) return false;
  return error.statusCode < 500 && error.statusCode !== 409;
}

/** By a field that all of them have: their class is loaded with the first client only. */
const isStripeError = (error: unknown): error is Stripe.errors.StripeError =>
  error instanceof Error && 'rawType' in error;

/** For people: Stripe's own sentence, or that it didn't answer. */
export function stripeRefusal(error: unknown): Refusal {
  if (isStripeRefusal(error)) return badRequest(error.message);
  console.error('Stripe did not answer:', (error as Error).message);
  return new Refusal(502, 'Stripe did not answer. Please try again in a moment.');
}

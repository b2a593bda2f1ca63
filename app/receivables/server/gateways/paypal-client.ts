// The one way to PayPal: orders that customers approve, their captures, and refunds of these.

import { hash } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { decryptOrPlain } from '../../../frame/server/encryption.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { GatewayRow } from './gateway-row.ts';
import { gatewayTimeoutMs } from './stripe-client.ts';

/**
 * Only these columns are needed, so a caller needn't load the whole row. The public key is
 * PayPal's client ID; the secret may be stored encrypted or plain.
 */
export type PaypalGateway = Pick<GatewayRow, 'api_key_public' | 'api_key_secret' | 'is_live_mode'>;

/**
 * Functions rather than strings, so the address is looked up at each call and not fixed when the
 * module loads.
 */
export const HOSTS = {
  live: () => paymentServices.paypal.apiUrl(true),
  sandbox: () => paymentServices.paypal.apiUrl(false),
};

/** `status` is PayPal's own, 0 without an answer; `issue` its word for what is wrong. */
export class PayPalError extends Error {
  readonly status: number;
  readonly details: unknown;
  readonly issue: string | null;

  /**
   * Errors raised without an HTTP answer keep status 0, which is how `isPaypalRefusal` tells an
   * unknown outcome from a refusal.
   */
  constructor(message: string, status = 0, details: unknown = null) {
    super(message);
    this.name = 'PayPalError';
    this.status = status;
    this.details = details;
    const issue = firstDetail(details).issue;
    this.issue = typeof issue === 'string' ? issue : null;
  }
}

/** PayPal refused, so nothing was done. Without an answer nobody knows. */
export function isPaypalRefusal(error: unknown): error is PayPalError {
  // Only 4xx counts. After a 5xx or a timeout the money may have moved, so callers mustn't treat
  // these as undone. The errors thrown here before anything is sent, such as for a zero amount,
  // carry 400 to count as refusals too.
  return error instanceof PayPalError && error.status >= 400 && error.status < 500;
}

/**
 * A refusal reaches the user in PayPal's words, and `otherwise` serves only when the message is
 * empty. Everything else is logged and becomes a 502 that doesn't claim the payment failed.
 */
export function paypalRefusal(error: unknown, otherwise: string): Refusal {
  if (isPaypalRefusal(error)) return badRequest(error.message || otherwise, { success: false });
  console.error('PayPal did not answer:', (error as Error).message);
  return new Refusal(502, 'PayPal did not answer. Please try again in a moment.', { success: false });
}

/** What the client reads of PayPal's orders; whatever else they have is left alone. */
export interface PaypalOrder {
  id: string;
  status: string;
  links?: { href: string; rel: string }[];
  payer?: { email_address?: string };
  /**
   * Orders are created with a single unit, and `summarizeOrder` reads only the first unit and its
   * first capture.
   */
  purchase_units?: {
    custom_id?: string;
    amount?: PaypalAmount;
    payments?: { captures?: PaypalCapture[] };
  }[];
}

interface PaypalAmount {
  currency_code: string;
  value: string;
}

interface PaypalCapture {
  id: string;
  status: string;
  status_details?: { reason?: string };
  custom_id?: string;
  amount?: PaypalAmount;
  seller_receivable_breakdown?: { paypal_fee?: PaypalAmount };
}

export interface PaypalRefund {
  id: string;
  status: string;
  seller_payable_breakdown?: { paypal_fee?: PaypalAmount };
}

/** Binds an order to one invoice: a capture is booked only on the invoice that its tag names. */
export const invoiceTag = (companyId: number, invoiceId: number): string => `cvp:${companyId}:${invoiceId}`;

export async function createOrder(
  gateway: PaypalGateway,
  amount: number | string,
  currency?: string | null,
  description?: string | null,
  customId?: string | null,
  requestId?: string,
): Promise<PaypalOrder> {
  // An amount that can't be read becomes 0 and is rejected before any request is made.
  const cents = toCents(amount) ?? 0;
  if (cents <= 0) throw new PayPalError('Payment amount must be greater than zero', 400);
  const unit = {
    amount: amountOf(cents, currency),
    description: (description || 'Invoice payment').slice(0, 127),
    ...(customId && { custom_id: customId.slice(0, 127) }),
  };
  const order = { intent: 'CAPTURE', purchase_units: [unit] };
  // Without a `requestId` a repeated call creates another order.
  return (await call(gateway, 'POST', '/v2/checkout/orders', order, requestId)) as PaypalOrder;
}

export async function getOrder(gateway: PaypalGateway, orderId: string): Promise<PaypalOrder> {
  return (await call(gateway, 'GET', `/v2/checkout/orders/${encodeURIComponent(orderId)}`)) as PaypalOrder;
}

/** Takes the money that the payer has approved. Doing it again takes none. */
export async function captureOrder(gateway: PaypalGateway, orderId: string): Promise<PaypalOrder> {
  const path = `/v2/checkout/orders/${encodeURIComponent(orderId)}/capture`;
  try {
    // The request id is derived from the order, so a retry after a lost answer gets the first
    // capture's answer instead of an error.
    return (await call(gateway, 'POST', path, {}, `cvp-capture-${orderId}`)) as PaypalOrder;
  } catch (error) {
    // The money was taken by an earlier call. Reading the order gives the caller that capture, in
    // the same shape as a fresh one.
    if (error instanceof PayPalError && error.issue === 'ORDER_ALREADY_CAPTURED') return getOrder(gateway, orderId);
    throw error;
  }
}

/**
 * The request id comes from the caller, unlike in `captureOrder`: one capture can be refunded in
 * several parts, and an id fixed per capture would answer the second part with the first refund.
 */
export async function refundCapture(
  gateway: PaypalGateway,
  captureId: string,
  amount: number | string,
  currency?: string | null,
  note?: string | null,
  requestId?: string,
): Promise<PaypalRefund> {
  const body = {
    amount: amountOf(toCents(amount) ?? 0, currency),
    ...(note && { note_to_payer: note.slice(0, 255) }),
  };
  const path = `/v2/payments/captures/${encodeURIComponent(captureId)}/refund`;
  return (await call(gateway, 'POST', path, body, requestId)) as PaypalRefund;
}

/** What a booking needs to know of an order. */
export interface OrderSummary {
  orderId: string;
  orderStatus: string;
  customId: string | null;
  /**
   * What the order asks for, known before any capture; `amount` is what the capture took and stays
   * null until there is one.
   */
  orderAmount: number | null;
  captureId: string | null;
  captureStatus: string | null;
  captureStatusReason: string | null;
  amount: number | null;
  currency: string;
  /** What PayPal kept. */
  fee: number;
  payerEmail: string | null;
  /** The money has arrived; a pending capture still may. */
  completed: boolean;
}

/**
 * Both statuses have to be COMPLETED for `completed`: an order can be COMPLETED while its capture
 * is still PENDING, and then nothing has arrived. A missing fee counts as 0, but a missing amount
 * stays null so that it can't pass for a payment of nothing.
 */
export function summarizeOrder(order: PaypalOrder): OrderSummary {
  const unit = order?.purchase_units?.[0];
  const capture = unit?.payments?.captures?.[0];
  return {
    orderId: order?.id,
    orderStatus: order?.status,
    customId: unit?.custom_id ?? capture?.custom_id ?? null,
    orderAmount: numberOf(unit?.amount),
    captureId: capture?.id ?? null,
    captureStatus: capture?.status ?? null,
    captureStatusReason: capture?.status_details?.reason ?? null,
    amount: numberOf(capture?.amount),
    currency: capture?.amount?.currency_code ?? unit?.amount?.currency_code ?? 'USD',
    fee: numberOf(capture?.seller_receivable_breakdown?.paypal_fee) ?? 0,
    payerEmail: order?.payer?.email_address ?? null,
    completed: order?.status === 'COMPLETED' && capture?.status === 'COMPLETED',
  };
}

function numberOf(amount: PaypalAmount | undefined): number | null {
  // NaN stands in for a missing value because `Number(null)` would give 0.
  const value = Number(amount?.value ?? Number.NaN);
  return Number.isFinite(value) ? value : null;
}

/** Currencies whose amounts PayPal takes without decimals. */
const wholeCurrencies = new Set(['HUF', 'JPY', 'TWD']);

/**
 * Takes hundredths in every currency: 12345 gives "123.45" in USD, while 500000 gives "5000" in
 * JPY. An empty currency means USD.
 */
function amountOf(cents: number, currency: string | null | undefined): PaypalAmount {
  const code = (currency || 'USD').toUpperCase();
  return {
    currency_code: code,
    value: wholeCurrencies.has(code) ? String(Math.round(cents / 100)) : centsToDecimal(cents),
  };
}

interface AccessToken {
  value: string;
  expiresAtMs: number;
}

/** By host, client id and a digest of the secret. */
const tokens = new Map<string, AccessToken>();
/**
 * A token with a minute or less left isn't reused, so it doesn't run out while a request is under
 * way.
 */
const marginMs = 60_000;

async function accessToken(gateway: PaypalGateway, host: string): Promise<string> {
  const clientId = gateway.api_key_public;
  const secret = decryptOrPlain(gateway.api_key_secret);
  if (!clientId || !secret) throw new PayPalError('The PayPal gateway has no client ID or client secret saved.', 400);
  // With the secret's digest in the key, a changed secret gets a new token at once, and the secret
  // itself isn't kept in the map.
  const place = [host, clientId, hash('sha256', secret, 'hex')].join('|');
  const known = tokens.get(place);
  if (known && known.expiresAtMs - Date.now() > marginMs) return known.value;
  const { status, answer } = await send(`${host}/v1/oauth2/token`, {
    method: 'POST',
    headers: {
      Authorization: `Basic ${Buffer.from(`${clientId}:${secret}`).toString('base64')}`,
      'Content-Type': 'application/x-www-form-urlencoded',
      Accept: 'application/json',
    },
    body: 'grant_type=client_credentials',
  });
  const { access_token, expires_in } = fieldsOf(answer);
  // Tested before the general failure below, which would also catch a 401 but without the hint at
  // the wrong mode.
  if (status === 401)
    throw new PayPalError(
      "PayPal rejected the gateway's client ID / secret (check live vs sandbox mode).",
      status,
      answer,
    );
  if (!isSuccess(status) || typeof access_token !== 'string')
    throw new PayPalError(describe(answer, status), status, answer);
  // Without a stated lifetime the token is taken to last 300 seconds, of which the margin leaves
  // 240 for reuse.
  const seconds = typeof expires_in === 'number' ? expires_in : 300;
  tokens.set(place, { value: access_token, expiresAtMs: Date.now() + seconds * 1000 });
  return access_token;
}

/**
 * Every request except the one for a token goes through here. The token is obtained while the
 * headers are built, so a failure there stops the call before its own request is sent, and the two
 * requests each have their own timeout.
 */
async function call(
  gateway: PaypalGateway,
  method: 'GET' | 'POST',
  path: string,
  body?: object,
  requestId?: string,
): Promise<unknown> {
  const host = (gateway.is_live_mode ? HOSTS.live() : HOSTS.sandbox()).replace(/\/+$/, '');
  const { status, answer } = await send(host + path, {
    method,
    headers: {
      Authorization: `Bearer ${await accessToken(gateway, host)}`,
      'Content-Type': 'application/json',
      Accept: 'application/json',
      Prefer: 'return=representation',
      // A repeated request gets the answer of the first.
      ...(requestId && { 'PayPal-Request-Id': requestId.slice(0, 108) }),
    },
    body: body && JSON.stringify(body),
  });
  // Drops the tokens of all gateways, which costs the others only a new token. This call still
  // fails; the next one starts with a fresh token.
  if (status === 401) tokens.clear();
  if (!isSuccess(status)) throw new PayPalError(describe(answer, status), status, answer);
  return answer;
}

async function send(address: string, request: RequestInit): Promise<{ status: number; answer: unknown }> {
  // Stands outside the `try`, so what it throws reaches the caller unchanged and isn't turned into
  // a `PayPalError`.
  refuseInDemo('A payment service');
  try {
    const response = await fetch(address, { ...request, signal: AbortSignal.timeout(gatewayTimeoutMs()) });
    // An HTTP error is returned, not thrown, so callers must check the status. A body that isn't
    // JSON becomes null and the status still counts.
    return { status: response.status, answer: await response.json().catch(() => null) };
  } catch (error) {
    throw new PayPalError((error as Error).message);
  }
}

const isSuccess = (status: number) => status >= 200 && status < 300;

function firstDetail(answer: unknown): Record<string, unknown> {
  const { details } = fieldsOf(answer);
  return Array.isArray(details) ? fieldsOf(details[0]) : {};
}

/** PayPal's own words, as far as it gave any. */
function describe(answer: unknown, status: number): string {
  const { name, message, error_description } = fieldsOf(answer);
  const { issue, description } = firstDetail(answer);
  // An issue "A" with the description "B" reads "A: B". It goes first because it is more specific
  // than the general message; `error_description` is the field that OAuth errors use.
  if (issue || description) return `${issue || name || 'PayPal error'}: ${description ?? ''}`.trim();
  return String(message || error_description || name || `PayPal returned HTTP ${status}`);
}

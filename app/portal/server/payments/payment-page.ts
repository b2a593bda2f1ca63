// What the page behind a payment link shows and does. The link is the only credential: it names company and invoice, and nothing
// that the caller sends does.
import { randomUUID } from 'node:crypto';
import { limitRequests } from '../../../admin/server/attempts.ts';
import { isInvoicePaymentBlockRenderable } from '../../../documents/common/paper/payment-block.ts';
import { portalBranding } from '../../../documents/server/paper/branding-store.ts';
import { loadInvoicePaymentBlock } from '../../../documents/server/paper/payment-block-store.ts';
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, hasLength } from '../../../frame/common/field-rules.ts';
import { toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { paymentServices } from '../../../frame/server/payment-services.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { Call } from '../../../frame/server/routes.ts';
import type { GatewayRow } from '../../../receivables/server/gateways/gateway-row.ts';
import { findPayLink } from '../../../receivables/server/gateways/pay-links.ts';
import {
  type CardPayment,
  findPaypalGateway,
  isBegun,
  orderFromPaypal,
  type PayableState,
  type Payer,
  payByCard,
  payByPaypal,
  readPayableState,
} from '../../../receivables/server/payers/payer-payments.ts';
import { readPublicInvoice } from '../../../receivables/server/payers/public-invoice.ts';
import { resolveInvoicePaymentOptions } from '../../../receivables/server/payment-options.ts';
import { type HeldInvoice, readPayableInvoice } from '../../../receivables/server/payments/applications.ts';
import type { PaymentPage, PaymentTaken } from '../../common/payment-page.ts';
import { limitsOf } from '../limits.ts';
import { findPaymentLink, type PaymentLink, tryCard } from './payment-links.ts';

/**
 * The two columns are added by the cast in `readLinkedInvoice`, which checks nothing at run time.
 * The query behind `readPayableInvoice` has to select them, or the restriction is lost silently.
 */
interface LinkedInvoice extends HeldInvoice {
  restrict_payment_methods: string | null;
  pass_processing_fee_to_customer: boolean | null;
}

export async function readPaymentPage(call: Call): Promise<PaymentPage> {
  // Comes first because company and invoice are known from the link alone. An unknown or expired
  // token ends the request here with 404.
  const { company_id: companyId, invoice_id: invoiceId } = await findPaymentLink(call.params.token);
  // These reads do not depend on each other, so they run at once, and the first to fail fails the
  // page. Of the gateways only the public key is selected, which keeps the secret ones out of the
  // answer.
  const [invoice, stored, gateways, orgBranding, block] = await Promise.all([
    readPublicInvoice(companyId, invoiceId),
    readLinkedInvoice(companyId, invoiceId),
    query<Pick<GatewayRow, 'gateway_provider' | 'api_key_public'>>(
      `SELECT gateway_provider, api_key_public FROM payment_gateway_settings WHERE company_id = $1 AND is_active ORDER BY id`,
      [companyId],
    ),
    portalBranding(companyId),
    loadInvoicePaymentBlock(companyId),
  ]);
  // The value stored on the invoice is not the last word, so the resolved one replaces it in the
  // answer below. The page thus shows the same restriction that the payments are checked against.
  const restriction = await findRestriction(companyId, stored);
  // Gives the row, not the key. With several active gateways of one provider, the one with the
  // lowest id wins.
  const keyOf = (provider: string) => gateways.rows.find((row) => row.gateway_provider === provider);
  const [stripe, paypal] = [keyOf('stripe'), keyOf('paypal')];
  // A gateway that cannot be used is left out altogether, since spreading `undefined` adds no
  // field. PayPal needs a public key and an invoice that allows it; Stripe is listed whatever the
  // restriction is.
  return {
    success: true,
    invoice: { ...invoice, restrict_payment_methods: restriction },
    paymentGateways: {
      ...(stripe && {
        stripe: { publicKey: stripe.api_key_public, scriptUrl: paymentServices.stripe.scriptUrl() },
      }),
      ...(paypal?.api_key_public &&
        takesPaypal(restriction) && {
          paypal: { clientId: paypal.api_key_public, scriptUrl: paymentServices.paypal.scriptUrl() },
        }),
    },
    orgBranding,
    alternativePaymentBlock: isInvoicePaymentBlockRenderable(block) ? block : null,
  };
}

const readLinkedInvoice = async (companyId: number, invoiceId: number) =>
  (await readPayableInvoice(companyId, invoiceId)) as LinkedInvoice;

/**
 * The one place where the restriction is worked out, for the page as well as for card and PayPal
 * payments. Reading the column directly instead would let page and payment disagree.
 */
async function findRestriction(companyId: number, invoice: LinkedInvoice) {
  const { customer_id, restrict_payment_methods: restriction, pass_processing_fee_to_customer: passFee } = invoice;
  return (await resolveInvoicePaymentOptions(companyId, customer_id, restriction, passFee)).restrict;
}

/**
 * Any restriction other than 'all' rules PayPal out, not just 'ach_only'. Cards are treated
 * differently: `readCardPayment` refuses them for 'ach_only' alone.
 */
const takesPaypal = (restriction: string | null) => restriction === null || restriction === 'all';

/** Charges a card. A request with the `request_key` of an earlier one of this link gets that one's answer. */
export async function payWithCard(call: Call): Promise<PaymentTaken> {
  const link = await findPaymentLink(call.params.token);
  const { amount, stripePaymentMethodId: paymentMethodId, request_key: key } = fieldsOf(call.body);
  const asked = { amount, paymentMethodId, key, payer: `payment link ${link.id}` };
  // Runs before `limitPayments`, so a request refused for its amount or a missing card does not
  // use up any of the link's attempts.
  const payment = await readCardPayment(link.company_id, link.invoice_id, asked);
  await limitPayments(call, link);
  // `tryCard` has to wrap the charge itself, because it counts the declined cards of the link and
  // stops at 20.
  return answer(await tryCard(link, () => payByCard(payerOf(call, link), payment)));
}

/**
 * The first three fields come from the request body as they are, hence `unknown`;
 * `readCardPayment` checks them before use.
 */
interface AskedCardPayment {
  amount: unknown;
  paymentMethodId: unknown;
  key: unknown;
  /** Keeps the payers' keys apart: whoever guesses that of somebody else's payment must not get its answer. */
  payer: string;
}

/** What is to be charged for an invoice, once nothing speaks against it. */
export async function readCardPayment(
  companyId: number,
  invoiceId: number,
  { amount, paymentMethodId, key, payer }: AskedCardPayment,
): Promise<CardPayment> {
  const invoice = await readLinkedInvoice(companyId, invoiceId);
  if ((await findRestriction(companyId, invoice)) === 'ach_only')
    throw badRequest('This invoice cannot be paid by card. Please pay from your bank account.');
  const cents = readAmountAbove0(amount);
  // A key of 8 to 100 characters is kept behind the payer's name, for example 'payment link 7
  // somebodys-key'. Without a fitting one a random key is used, so such a request never counts as
  // a repetition.
  const requestKey = `${payer} ${hasLength(key, 8, 100) ? (key as string) : randomUUID()}`;
  // A repeated request skips this check. Say 100 of 100 were paid and the answer got lost: the
  // balance is 0 now, and the repetition would be refused as a surplus instead of getting the
  // answer of the first.
  if (!(await isBegun(companyId, requestKey))) await refuseSurplus(companyId, invoiceId, cents);
  const card = readText(paymentMethodId);
  if (!card) throw badRequest('Please enter the card first');
  return { cents, paymentMethodId: card, requestKey };
}

/** Begins a payment that the customer approves in PayPal's window. */
export async function orderAtPaypal(call: Call): Promise<{ success: true; order_id: string; status: string }> {
  const link = await findPaymentLink(call.params.token);
  const invoice = await readLinkedInvoice(link.company_id, link.invoice_id);
  if (!takesPaypal(await findRestriction(link.company_id, invoice)))
    throw badRequest('This invoice cannot be paid with PayPal.');
  const cents = readAmountAbove0(fieldsOf(call.body).amount);
  // Checked before PayPal hears of it, so that the customer is not asked to approve more than is
  // owed.
  await refuseSurplus(link.company_id, link.invoice_id, cents);
  const gateway = await findPaypalGateway(link.company_id);
  if (!gateway) throw badRequest('PayPal gateway not configured');
  // The last step before the call to PayPal. Requests refused above are not counted.
  await limitPayments(call, link);
  try {
    const { id, status } = await orderFromPaypal(payerOf(call, link), gateway, invoice, cents);
    return { success: true, order_id: id, status };
  } catch (error) {
    // Refusals already carry their status and text for the customer. Other errors, such as a
    // failed connection, are logged and become a 400.
    if (error instanceof Refusal) throw error;
    const { message } = error as Error;
    console.error('Payment link PayPal order error:', message);
    throw badRequest(`Could not start the PayPal payment: ${message}`);
  }
}

/** Takes the money that the customer has approved. */
export async function captureAtPaypal(call: Call): Promise<PaymentTaken> {
  const link = await findPaymentLink(call.params.token);
  // The order id is all that is taken from the body. An amount sent along is ignored, as it was
  // settled when the order was made.
  const orderId = readText(fieldsOf(call.body).order_id);
  if (!orderId) throw badRequest('order_id is required');
  await limitPayments(call, link);
  // Company and invoice are passed on with the order id, again from the link. Capturing the same
  // order twice gives the same answer, so a customer may repeat it after a lost one.
  return answer(await payByPaypal(payerOf(call, link), orderId));
}

/** Where the customer pays from their bank account: a page of Stripe's, which takes days until the money has arrived. */
export async function findBankPayment(call: Call): Promise<{ success: true; url: string }> {
  const link = await findPaymentLink(call.params.token);
  await limitPayments(call, link);
  const url = await findPayLink(link.company_id, link.invoice_id);
  // No address means that there is nothing to pay from a bank account now, as with a draft or a
  // paid invoice. That is a conflict with the invoice's state, hence 409 and not 404.
  if (!url)
    throw new Refusal(
      409,
      'This invoice cannot be paid from a bank account at the moment: it is paid, or a payment of it is on its way.',
    );
  return { success: true, url };
}

/**
 * An amount that cannot be read counts as 0, so missing, zero and negative amounts all end in the
 * same refusal.
 */
function readAmountAbove0(value: unknown): number {
  const cents = readCents(value) ?? 0;
  if (cents <= 0) throw badRequest('Payment amount must be greater than zero');
  return cents;
}

/**
 * Compares whole cents, which avoids errors of fractions. Paying exactly what is owed is allowed:
 * with 50.00 due, 5000 cents pass and 5001 do not.
 */
async function refuseSurplus(companyId: number, invoiceId: number, cents: number): Promise<void> {
  const { balance_due } = await readPayableState(companyId, invoiceId);
  if (cents > toCents(balance_due)!) throw badRequest('Payment amount exceeds balance due');
}

/**
 * Counts a request twice: up to 60 for the caller's address and up to 40 for the link. Cards,
 * PayPal and bank share these counters, so one PayPal payment uses up two, its order and its
 * capture.
 */
function limitPayments({ ip }: Call, { id }: PaymentLink): Promise<void> {
  return limitRequests(limitsOf(ip, 'payments', 60, { key: `payments of link ${id}`, most: 40 }));
}

/**
 * Company and invoice are taken from the link, so nothing in a request can direct a payment to
 * another invoice.
 */
function payerOf({ ip }: Call, { company_id: companyId, invoice_id: invoiceId }: PaymentLink): Payer {
  return {
    companyId,
    invoiceId,
    ip,
    label: 'Customer with a payment link',
    memo: 'Paid online through a payment link',
  };
}

/**
 * Picks two fields instead of passing the state on, so whatever else it holds stays inside.
 */
const answer = ({ balance_due: new_balance, payment_status }: PayableState): PaymentTaken => ({
  success: true,
  payment: { new_balance, payment_status },
});

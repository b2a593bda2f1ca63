// PayPal payments of one invoice: an order for it, which the customer approves in PayPal's window, and its capture. The
// order says which invoice it is for, and everything is checked before the money is taken.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { currencyOf, type HeldInvoice, isOwed } from '../payments/applications.ts';
import { type Booking, book, type ReceivedMoney, rehearse } from './bookings.ts';
import {
  dropCharge,
  findInvoiceCharges,
  isAbandoned,
  type KeptCharge,
  keepCharge,
  settleCharge,
} from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import { requireGateway, subscriptionDepositAccountId } from './gateway-settings.ts';
import {
  captureOrder,
  createOrder,
  getOrder,
  invoiceTag,
  isPaypalRefusal,
  type OrderSummary,
  type PaypalOrder,
  paypalRefusal,
  summarizeOrder,
} from './paypal-client.ts';

const refuse = (sentence: string): Refusal => badRequest(sentence, { success: false });

export async function createInvoiceOrder(author: Author, body: unknown) {
  const { companyId } = author;
  const { gateway_id, invoice_id, amount, currency, description, request_key } = fieldsOf(body);
  if ([gateway_id, invoice_id, amount].some(isEmptyField))
    throw badRequest('Missing required fields: gateway_id, amount, invoice_id (PayPal pays one invoice at a time)');
  const cents = toCents(amount as string | number) ?? 0;
  if (cents <= 0) throw badRequest('Payment amount must be greater than zero');
  const gateway = await requireGateway(companyId, 'paypal', readId(gateway_id));
  const invoice = await readInvoice(companyId, readId(invoice_id));
  requireOpen(invoice, cents);
  const asked = (readText(currency) ?? currencyOf(invoice)).toUpperCase();
  if (asked !== currencyOf(invoice)) throw badRequest(`Invoice ${invoice.invoice_number} is in ${currencyOf(invoice)}`);
  const earlier = await findPayableOrder(author, gateway, invoice, { cents, currency: asked });
  if (earlier) return answerOrder(earlier);
  try {
    const order = await createOrder(
      gateway,
      centsToDecimal(cents),
      asked,
      readText(description) ?? `Invoice ${invoice.invoice_number}`,
      invoiceTag(companyId, invoice.id),
      readText(request_key) ?? undefined,
    );
    return answerOrder(order);
  } catch (error) {
    throw paypalRefusal(error, 'Failed to create PayPal order');
  }
}

const answerOrder = ({ id, status, links }: PaypalOrder) => ({ success: true, order_id: id, status, links });

const payableStatuses = ['CREATED', 'APPROVED', 'PAYER_ACTION_REQUIRED'];

/**
 * The order of an earlier attempt whose answer got lost, if it can still be paid. Where its money was taken after all, the
 * customer must not pay a second one.
 */
async function findPayableOrder(
  author: Author,
  gateway: GatewayRow,
  { id, invoice_number }: HeldInvoice,
  asked: { cents: number; currency: string },
): Promise<PaypalOrder | null> {
  for (const charge of await findInvoiceCharges(author.companyId, 'paypal', id)) {
    const order = await ask(() => readOrder(gateway, charge));
    if (!order) continue;
    const found = summarizeOrder(order);
    if (found.completed) {
      const { payment_number } = await bookCapture(author, gateway, charge, found);
      const sentence = `PayPal has taken the payment of invoice ${invoice_number} already. It is recorded as ${payment_number}.`;
      throw new Refusal(409, sentence, { success: false, payment_number });
    }
    if (found.captureStatus === 'PENDING') throw refuse(reasonOf(found));
    const isSame = toCents(found.orderAmount) === asked.cents && found.currency === asked.currency;
    if (isSame && payableStatuses.includes(found.orderStatus)) return order;
  }
  return null;
}

/** Null for an order that PayPal has forgotten: it can't be paid any more. */
async function readOrder(gateway: GatewayRow, charge: KeptCharge): Promise<PaypalOrder | null> {
  try {
    return await getOrder(gateway, charge.gateway_charge_id);
  } catch (error) {
    if (!isPaypalRefusal(error) || error.status !== 404) throw error;
    await dropCharge(charge);
    return null;
  }
}

/** Takes the money of an order that the customer has approved, and books it. */
export async function captureInvoiceOrder(author: Author, body: unknown) {
  const { companyId, userId } = author;
  const fields = fieldsOf(body);
  const orderId = readText(fields.order_id);
  if ([fields.gateway_id, fields.invoice_id].some(isEmptyField) || !orderId)
    throw badRequest('Missing required fields: gateway_id, order_id, invoice_id');
  const gateway = await requireGateway(companyId, 'paypal', readId(fields.gateway_id));
  const invoice = await readInvoice(companyId, readId(fields.invoice_id));
  const order = summarizeOrder(await ask(() => getOrder(gateway, orderId)));
  if (order.customId !== invoiceTag(companyId, invoice.id))
    throw refuse(`This PayPal order does not belong to invoice ${invoice.invoice_number}`);
  const booking = await bookingOf(companyId, gateway, invoice.id, fields);
  if (!order.captureId) {
    requireOpen(invoice, toCents(order.orderAmount) ?? 0);
    await rehearse(author, booking, { ...moneyOf(gateway, order), transactionId: `order ${orderId}` });
  }
  const charge = await keepCharge({
    company_id: companyId,
    request_key: `paypal-${orderId}`,
    gateway_provider: 'paypal',
    gateway_charge_id: orderId,
    booking,
    user_id: userId,
  });
  const captured = order.captureId ? order : await capture(gateway, charge);
  if (!captured.completed) throw refuse(reasonOf(captured));
  return bookCapture(author, gateway, charge, captured);
}

async function capture(gateway: GatewayRow, charge: KeptCharge): Promise<OrderSummary> {
  try {
    return summarizeOrder(await captureOrder(gateway, charge.gateway_charge_id));
  } catch (error) {
    if (isPaypalRefusal(error)) {
      await dropCharge(charge);
      throw paypalRefusal(error, 'PayPal did not take the payment');
    }
    console.error('PayPal left open whether a payment was taken:', (error as Error).message);
    throw new Refusal(
      502,
      'PayPal did not answer in time, so the payment may have been taken. Trying again is safe: it is taken only once. If it was taken, it appears here by itself within half an hour.',
      { success: false },
    );
  }
}

async function ask<T>(question: () => Promise<T>): Promise<T> {
  try {
    return await question();
  } catch (error) {
    throw paypalRefusal(error, 'PayPal did not answer');
  }
}

function reasonOf({ captureStatus, captureStatusReason, orderStatus }: OrderSummary): string {
  const status = captureStatus ?? orderStatus ?? 'unknown';
  const reason = captureStatusReason ? ` (${captureStatusReason})` : '';
  const sentence = `The money has not arrived yet: PayPal says that the payment is ${status}${reason}.`;
  return status === 'PENDING' ? `${sentence} It is recorded by itself once it has.` : sentence;
}

async function bookCapture(author: Author, gateway: GatewayRow, charge: KeptCharge, order: OrderSummary) {
  const money = moneyOf(gateway, order);
  const booked = await book(author, charge.booking, money, 'paypal').finally(() =>
    settleCharge(charge, money.transactionId),
  );
  return {
    success: true,
    payment_id: booked.id,
    payment_number: booked.number,
    amount: centsToNumber(money.cents),
    merchant_fee: centsToNumber(money.feeCents),
  };
}

async function bookingOf(
  companyId: number,
  gateway: GatewayRow,
  invoiceId: number,
  fields: Record<string, unknown>,
): Promise<Booking> {
  const chosen = readId(fields.deposit_to_account_id);
  await requireOwn(database, companyId, { accounts: [chosen] });
  const deposit_account_id = chosen ?? (await subscriptionDepositAccountId(database, companyId, gateway));
  if (deposit_account_id === null)
    throw refuse('Choose a deposit account for the PayPal gateway first: there is no Undeposited Funds account either');
  const body = { payment_date: readDate(fields.payment_date), deposit_account_id, memo: readText(fields.memo) };
  return { type: 'invoice', invoiceId, body };
}

function moneyOf(gateway: GatewayRow, order: OrderSummary): ReceivedMoney {
  return {
    provider: 'paypal',
    transactionId: order.captureId ?? '',
    reference: order.captureId ?? '',
    method: 'PayPal',
    cents: toCents(order.amount ?? order.orderAmount) ?? 0,
    currency: order.currency,
    feeCents: toCents(order.fee) ?? 0,
    feeAccountId: gateway.fee_expense_account_id,
  };
}

async function readInvoice(companyId: number, id: number | null): Promise<HeldInvoice> {
  const { rows } = await database.query<HeldInvoice>('SELECT * FROM invoices WHERE id = $1 AND company_id = $2', [
    id,
    companyId,
  ]);
  if (!rows[0]) throw notFound('Invoice not found');
  return rows[0];
}

function requireOpen(invoice: HeldInvoice, cents: number): void {
  const { invoice_number: number, status, total_amount, amount_paid } = invoice;
  if (!isOwed(invoice)) throw badRequest(`Invoice ${number} is ${status} and cannot take a payment`);
  const open = toCents(total_amount)! - toCents(amount_paid)!;
  if (cents > open)
    throw badRequest(`Payment amount exceeds the ${centsToDecimal(open)} still owed on invoice ${number}`);
}

/** Looks again at an order whose money was pending, or whose answer got lost. */
export async function settlePaypalCharge(author: Author, charge: KeptCharge): Promise<void> {
  const { rows } = await database.query<GatewayRow>(
    `SELECT * FROM payment_gateway_settings WHERE company_id = $1 AND gateway_provider = 'paypal' ORDER BY id LIMIT 1`,
    [charge.company_id],
  );
  const [gateway] = rows;
  if (!gateway) return;
  const found = await readOrder(gateway, charge);
  if (!found) return;
  const order = summarizeOrder(found);
  if (order.completed) await bookCapture(author, gateway, charge, order);
  // A check in clearing may take days; an order that nobody captured is over after one.
  else if (isAbandoned(charge) && order.captureStatus !== 'PENDING') await dropCharge(charge);
}

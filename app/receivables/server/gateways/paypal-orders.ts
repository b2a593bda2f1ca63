// What became of PayPal's orders: the customer has approved them, their money is taken, and the payment is booked.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { book, type ReceivedMoney } from './bookings.ts';
import { dropCharge, isAbandoned, isLeft, type KeptCharge, settleCharge } from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import {
  captureOrder,
  getOrder,
  isPaypalRefusal,
  type OrderSummary,
  type PaypalOrder,
  paypalRefusal,
  summarizeOrder,
} from './paypal-client.ts';

export async function ask<T>(question: () => Promise<T>): Promise<T> {
  try {
    return await question();
  } catch (error) {
    throw paypalRefusal(error, 'PayPal did not answer');
  }
}

/** Null for an order that PayPal has forgotten: it can't be paid any more. */
export async function readOrder(gateway: GatewayRow, charge: KeptCharge): Promise<PaypalOrder | null> {
  try {
    return await getOrder(gateway, charge.gateway_charge_id);
  } catch (error) {
    if (!isPaypalRefusal(error) || error.status !== 404) throw error;
    await dropCharge(charge);
    return null;
  }
}

/** When PayPal refuses, what the order was to pay is open again. */
export async function capture(gateway: GatewayRow, charge: KeptCharge): Promise<OrderSummary> {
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

export function reasonOf({ captureStatus, captureStatusReason, orderStatus }: OrderSummary): string {
  const status = captureStatus ?? orderStatus ?? 'unknown';
  const reason = captureStatusReason ? ` (${captureStatusReason})` : '';
  const sentence = `The money has not arrived yet: PayPal says that the payment is ${status}${reason}.`;
  return status === 'PENDING' ? `${sentence} It is recorded by itself once it has.` : sentence;
}

export async function bookCapture(author: Author, gateway: GatewayRow, charge: KeptCharge, order: OrderSummary) {
  const money = orderMoney(gateway, order);
  const booked = await book(author, charge.booking, money, 'paypal').finally(() =>
    settleCharge(charge, money.transactionId),
  );
  return {
    success: true,
    payment_id: booked.id,
    payment_number: booked.number,
    already_recorded: booked.alreadyRecorded,
    amount: centsToNumber(money.cents),
    merchant_fee: centsToNumber(money.feeCents),
  };
}

export function orderMoney(gateway: GatewayRow, order: OrderSummary): ReceivedMoney {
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

/** Looks again at an order whose money was pending, or whose answer got lost. `isInTheWay` as for cards. */
export async function settlePaypalCharge(author: Author, charge: KeptCharge, isInTheWay = false): Promise<void> {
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
  else if ((isInTheWay ? isLeft(charge) : isAbandoned(charge)) && order.captureStatus !== 'PENDING')
    await dropCharge(charge);
}

// PayPal payments of one invoice: an order for it, which the customer approves in PayPal's window, and its capture. The
// order says which invoice it is for, and everything is checked before the money is taken.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { currencyOf, type HeldInvoice, isOwed, readPayableInvoice } from '../payments/applications.ts';
import { type Booking, bookingOfInvoice, rehearse } from './bookings.ts';
import { findCharge, findInvoiceCharges } from './charge-store.ts';
import type { GatewayRow } from './gateway-row.ts';
import { requireGateway } from './gateway-settings.ts';
import { claimInvoices } from './open-charges.ts';
import { createOrder, getOrder, invoiceTag, type PaypalOrder, paypalRefusal, summarizeOrder } from './paypal-client.ts';
import { ask, bookCapture, capture, orderMoney, readOrder, reasonOf } from './paypal-orders.ts';

/**
 * Opens a PayPal order for one invoice and later turns the approved order into a booked payment.
 * Creating an order checks the amount against what is owed, then looks for an earlier order before
 * PayPal is asked for a new one. The tag of company and invoice that goes into the order is what
 * the capture compares, so no order pays an invoice it was not made for. A capture runs in a fixed
 * order: read the order, rehearse the booking, claim the invoice, take the money, book it. The
 * amount booked comes from PayPal's answer, not from the request body.
 */
const refuse = (sentence: string): Refusal => badRequest(sentence, { success: false });

export async function createInvoiceOrder(author: Author, body: unknown) {
  const { companyId } = author;
  const { gateway_id, invoice_id, amount, currency, description, request_key } = fieldsOf(body);
  if ([gateway_id, invoice_id, amount].some(isEmptyField))
    throw badRequest('Missing required fields: gateway_id, amount, invoice_id (PayPal pays one invoice at a time)');
  // An amount that can't be read becomes 0 and is refused by the next line together with zero and
  // negative ones.
  const cents = toCents(amount as string | number) ?? 0;
  if (cents <= 0) throw badRequest('Payment amount must be greater than zero');
  const gateway = await requireGateway(companyId, 'paypal', readId(gateway_id));
  const invoice = await readPayableInvoice(companyId, readId(invoice_id));
  // This goes by the books alone. Money that PayPal has taken but that isn't booked yet still
  // counts as open here; findPayableOrder catches that case.
  requireOpen(invoice, cents);
  // Without a currency in the request the invoice's own is meant. Upper case comes first, so 'eur'
  // passes for an invoice in EUR.
  const asked = (readText(currency) ?? currencyOf(invoice)).toUpperCase();
  if (asked !== currencyOf(invoice)) throw badRequest(`Invoice ${invoice.invoice_number} is in ${currencyOf(invoice)}`);
  // Must come before createOrder: a second order beside one that is already paid or pending would
  // let the customer pay twice.
  const earlier = await findPayableOrder(author, gateway, invoice, { cents, currency: asked });
  if (earlier) return answerOrder(earlier);
  try {
    // Only the call to PayPal stands inside the try, so the refusals of the checks above keep
    // their own sentences. The tag given here is the one that captureFor demands later.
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

/**
 * A new order and a reused one get the same answer, so the caller handles both alike.
 */
const answerOrder = ({ id, status, links }: PaypalOrder) => ({ success: true, order_id: id, status, links });

/**
 * An order in another status, such as VOIDED, is passed over, and the search goes on.
 */
const payableStatuses = ['CREATED', 'APPROVED', 'PAYER_ACTION_REQUIRED'];

/**
 * The order of an earlier attempt whose answer got lost, if it can still be paid. Where its money was taken after all, the
 * customer must not pay a second one.
 */
export async function findPayableOrder(
  author: Author,
  gateway: GatewayRow,
  { id, invoice_number }: HeldInvoice,
  asked: { cents: number; currency: string },
): Promise<PaypalOrder | null> {
  // Creating an order claims no charge; captureFor does so just before it takes the money. What
  // turns up here are therefore orders whose capture was at least begun.
  for (const charge of await findInvoiceCharges(author.companyId, 'paypal', id)) {
    // A forgotten order comes back as null, its charge already dropped, and the next one is tried.
    // Any other failure ends the whole request, because a new order must not be made while the
    // fate of this one is unknown.
    const order = await ask(() => readOrder(gateway, charge));
    if (!order) continue;
    const found = summarizeOrder(order);
    if (found.completed) {
      // The lost payment is booked first and the request refused afterwards, so the refusal can
      // name the payment's number. If the booking fails, its error leaves from here and no new
      // order is made either.
      const { payment_number } = await bookCapture(author, gateway, charge, found);
      const sentence = `PayPal has taken the payment of invoice ${invoice_number} already. It is recorded as ${payment_number}.`;
      throw new Refusal(409, sentence, { success: false, payment_number });
    }
    // The customer has paid and PayPal still holds the money back. The charge stays open, so that
    // settlePaypalCharge can book it later.
    if (found.captureStatus === 'PENDING') throw refuse(reasonOf(found));
    // Compared in cents, so that the notation doesn't matter: an order over "100.00" fits a
    // request for 100, both being 10000 cents. One over "80.00" doesn't fit and is left as it is.
    const isSame = toCents(found.orderAmount) === asked.cents && found.currency === asked.currency;
    if (isSame && payableStatuses.includes(found.orderStatus)) return order;
  }
  return null;
}

/** Takes the money of an order that the customer has approved, and books it. */
export async function captureInvoiceOrder(author: Author, body: unknown) {
  const { companyId } = author;
  const fields = fieldsOf(body);
  // Taken from the request as it comes. Whether the order belongs to this invoice is found out in
  // captureFor, from what PayPal says about it.
  const orderId = readText(fields.order_id);
  if ([fields.gateway_id, fields.invoice_id].some(isEmptyField) || !orderId)
    throw badRequest('Missing required fields: gateway_id, order_id, invoice_id');
  const gateway = await requireGateway(companyId, 'paypal', readId(fields.gateway_id));
  const invoice = await readPayableInvoice(companyId, readId(fields.invoice_id));
  const depositAccountId = readId(fields.deposit_to_account_id);
  // The account's id comes from the request body, so it has to be checked against the company
  // before it gets into the booking.
  await requireOwn(database, companyId, { accounts: [depositAccountId] });
  // Date and memo are all that the form says about the payment. Its amount, currency and fee are
  // read from the order by orderMoney.
  const paid = { payment_date: readDate(fields.payment_date), memo: readText(fields.memo) };
  const booking = await bookingOfInvoice(gateway, invoice, paid, depositAccountId);
  return captureFor(author, gateway, invoice, orderId, booking);
}

/** Under which the capture of an order is kept. */
export const paypalKey = (orderId: string): string => `paypal-${orderId}`;

/** The same for whoever pays. Sent again, it finds the money taken and answers what was booked. */
export async function captureFor(
  author: Author,
  gateway: GatewayRow,
  invoice: HeldInvoice,
  orderId: string,
  booking: Booking,
) {
  const { companyId, userId } = author;
  // A function and not a value, because the order is read again when the claim fails: by then
  // another request may have captured it.
  const readSummary = async () => summarizeOrder(await ask(() => getOrder(gateway, orderId)));
  const order = await readSummary();
  // Comes before everything that changes something. An order without a tag, or with that of
  // another invoice or company, ends here with no money taken.
  if (order.customId !== invoiceTag(companyId, invoice.id))
    throw refuse(`This PayPal order does not belong to invoice ${invoice.invoice_number}`);
  const cents = toCents(order.orderAmount) ?? 0;
  // Made from the order's id alone, so a repeated request arrives at the same key, and
  // gateway_charges holds one row for each key of a company.
  const requestKey = paypalKey(orderId);
  const claim = async () => {
    // Once there is a capture, the money has left the customer. The checks are then skipped, since
    // a refusal would only keep the payment out of the books.
    if (!order.captureId) {
      // Asked again although createInvoiceOrder has asked: between order and approval the invoice
      // may have been paid in another way.
      requireOpen(invoice, cents);
      // Tries the booking while a refusal still costs nothing. There is no capture id yet, and
      // orderMoney would give an empty transaction id, so the order's id fills in; it must follow
      // the spread to win over it.
      await rehearse(author, booking, { ...orderMoney(gateway, order), transactionId: `order ${orderId}` });
    }
    // The last step before the money is taken, so that the charge is on record even if PayPal's
    // answer gets lost.
    return claimInvoices({
      company_id: companyId,
      request_key: requestKey,
      gateway_provider: 'paypal',
      gateway_charge_id: orderId,
      booking,
      user_id: userId,
      cents,
      isTaken: order.captureId !== null,
    });
  };
  const charge = await claim().catch(async (refusal: unknown) => {
    // The same request, sent twice at once, has paid meanwhile.
    const known = await findCharge(companyId, requestKey);
    // The other request counts only if its charge is known and PayPal, asked afresh, shows a
    // capture. Otherwise the first refusal goes out unchanged. If both hold, this request goes on
    // with the other's charge.
    if (!known || !(await readSummary()).captureId) throw refusal;
    return known;
  });
  // An order that had a capture when it was first read goes straight to the booking. If PayPal
  // refuses the capture, the charge is dropped and the invoice is free for another attempt.
  const captured = order.captureId ? order : await capture(gateway, charge);
  // A pending capture ends here with an explanation. Its charge is neither dropped nor settled,
  // which is what allows a later look to book it.
  if (!captured.completed) throw refuse(reasonOf(captured));
  return bookCapture(author, gateway, charge, captured);
}

/**
 * Paying exactly what is open is allowed, paying more is not: with a total of 500.00 and 200.00
 * paid, open is 30000 cents, so 30000 passes and 30001 is refused. The status is judged first, so
 * an invoice that isn't owed gets that reason and not one about the amount.
 */
function requireOpen(invoice: HeldInvoice, cents: number): void {
  const { invoice_number: number, status, total_amount, amount_paid } = invoice;
  if (!isOwed(invoice)) throw badRequest(`Invoice ${number} is ${status} and cannot take a payment`);
  const open = toCents(total_amount)! - toCents(amount_paid)!;
  if (cents > open)
    throw badRequest(`Payment amount exceeds the ${centsToDecimal(open)} still owed on invoice ${number}`);
}

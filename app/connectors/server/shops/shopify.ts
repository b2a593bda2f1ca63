// Orders and refunds of a Shopify store, which collects all payments and settles in payouts. Its events carry the whole order.
import { readText } from '../../../frame/common/body-columns.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import {
  type BuildOptions,
  type BuildResult,
  type Connector,
  type ConnectorLine,
  type Fields,
  finish,
  nothingToPost,
  type PayoutItem,
  refuse,
} from '../runtime/connector.ts';
import { accountOf, centsOf, foreignCurrency, listOf, payoutEntries, sumOf, taxLines, unmapped } from './sale-lines.ts';
import { shopifyMapping } from './shopify-mapping.ts';
import { findPayouts } from './shopify-payouts.ts';

/** Shipping as the store charged it, before its discounts. */
export function sumShipping(order: Fields): number {
  const lines = listOf(order.shipping_lines);
  // Lines count first, and the order's total is read just when there are none, so shipping isn't
  // added twice. An order with neither has zero.
  if (lines.length > 0) return sumOf<Fields>(lines, (line) => centsOf(line.price));
  return centsOf(order.total_shipping_price_set?.shop_money?.amount);
}

export function sumTips(order: Fields): number {
  const lines = listOf(order.tip_lines);
  return lines.length > 0 ? sumOf<Fields>(lines, (line) => centsOf(line.price)) : centsOf(order.total_tip_received);
}

export function sumDuties(order: Fields): number {
  // The current figure wins even when it is zero, since `??` passes over nothing but null and
  // undefined.
  const duties = order.current_total_duties_set?.shop_money ?? order.total_duties_set?.shop_money;
  return centsOf(duties?.amount);
}

/** Only these orders, and their refunds, know each other by this name: Shopify keeps those of payments to itself. */
const paymentOf = (orderId: unknown) => `shopify order ${orderId}`;

/** Moments are written in the store's own time. */
const dayOf = ({ processed_at, created_at }: Fields): string | null =>
  readText(processed_at ?? created_at)?.slice(0, 10) ?? null;

const sumTaxes = (lines: readonly Fields[]) =>
  sumOf<Fields>(
    lines.flatMap((line) => listOf(line.tax_lines)),
    (tax) => centsOf(tax.price),
  );

/** An order that was paid and has its refunds by now: the notice of the payment, or of a refund, may have got lost. */
export function buildOrderEntries(order: Fields, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const sale = buildOrderEntry(order, mapping, options);
  // A sale that is refused or not yet paid takes its refunds with it, so none is posted from here
  // without the sale it reverses.
  if (!sale.ok || sale.entries.length === 0) return sale;
  // A refund inside an order may lack `order_id`, from which `paymentOf` makes the name it shares
  // with its sale. The refund's own value wins where it has one.
  const refunds = listOf(order.refunds).map((refund) =>
    buildRefundEntry({ order_id: order.id, ...refund }, mapping, options),
  );
  // A refused refund doesn't hold back the sale or the other refunds: it is handed on in `skipped`
  // with its reason.
  return {
    ok: true,
    entries: [...sale.entries, ...refunds.flatMap((refund) => (refund.ok ? refund.entries : []))],
    skipped: refunds.filter((refund) => !refund.ok),
  };
}

function isPaid({ financial_status: status, total_outstanding }: Fields): boolean {
  // Refunds replace the status "paid", so what is still owed has to tell whether the order was
  // ever paid in full. A part payment that was partly refunded leaves something outstanding and
  // isn't posted.
  const isRefunded = status === 'partially_refunded' || status === 'refunded';
  return status === 'paid' || (isRefunded && centsOf(total_outstanding) === 0);
}

/**
 * Checks come first, and what can't be booked correctly is refused as a whole with a message for
 * the user. After them the total goes to clearing and is split among sales, shipping and tax.
 */
export function buildOrderEntry(order: Fields, mapping: AccountMapping, options: BuildOptions): BuildResult {
  if (!isPaid(order)) return nothingToPost;
  const name = `Order ${readText(order.name) ?? order.id}`;
  const foreign = foreignCurrency(name, String(order.currency ?? 'USD').toUpperCase(), options.base_currency);
  if (foreign) return foreign;
  // `flat` lets a list, a single name and a missing field pass through the same test.
  if ([order.payment_gateway_names].flat().includes('gift_card'))
    return refuse(
      'gift_card',
      `${name} was paid with a gift card, which is no sale of that day. Enter this order yourself.`,
    );
  if (sumTips(order) !== 0)
    return refuse('tips', `${name} has a tip, for which there is no account. Enter this order yourself.`);
  if (sumDuties(order) !== 0)
    return refuse('duties', `${name} has duties, for which there is no account. Enter this order yourself.`);
  const [gross, tax, discounts] = [order.total_price, order.total_tax, order.total_discounts].map(centsOf) as [
    number,
    number,
    number,
  ];
  const taxAccount = accountOf(mapping, 'tax_payable_account_id');
  // The tax line is left out below when no account is chosen, which is right just because tax must
  // be zero by then.
  if (tax !== 0 && taxAccount === null) return unmapped(`${name} has sales tax`, 'Sales tax collected');
  const lines = listOf(order.shipping_lines);
  // The order's total of discounts includes those on shipping. They are taken off the shipping
  // income here and must not count again as discounts on goods.
  const offShipping = sumOf<Fields>(
    lines.flatMap((line) => listOf(line.discount_allocations)),
    (discount) => centsOf(discount.amount),
  );
  // Where prices include tax, so do those of goods and shipping.
  const included = order.taxes_included === true;
  // Take goods of 110.00 and shipping of 11.00, both with 10% tax inside. Tax is 11.00, of which
  // 1.00 is for shipping. Shipping becomes 10.00, goods 110.00 - 10.00 = 100.00, and 100.00 +
  // 10.00 + 11.00 gives the 121.00 paid.
  const shippingTax = included ? sumTaxes(lines) : 0;
  const shipping = sumShipping(order) - offShipping - shippingTax;
  const goods = centsOf(order.subtotal_price) - (included ? tax - shippingTax : 0);
  // Compared to the cent. This keeps the entry balanced and catches parts of a total that nothing
  // above knows of.
  if (goods + shipping + tax !== gross)
    return refuse(
      'parts_do_not_add_up',
      `The items, shipping and tax of ${name} do not add up to what was paid, so something else is part of it. Enter this order yourself.`,
    );
  const sales = accountOf(mapping, 'sales_account_id')!;
  const clearing = accountOf(mapping, 'clearing_account_id')!;
  const discountAccount = accountOf(mapping, 'discount_account_id');
  // With an account for discounts, sales show the price before them: goods sold for 90.00 after
  // 10.00 off credit 100.00 to sales and debit 10.00 to discounts. Without one, sales get the
  // 90.00.
  const discount = discountAccount === null ? 0 : discounts - offShipping;
  // Money received is positive and income negative, so the lines sum to zero. The discount is in
  // two of them with opposite signs.
  return finish({
    external_type: 'order',
    external_id: String(order.id),
    date: dayOf(order),
    memo: `Shopify order ${readText(order.name) ?? order.id}`,
    reference: readText(order.name) ?? String(order.id),
    transaction_type: 'Sale',
    movement: 'sale',
    isItemized: true,
    payments: [{ names: [paymentOf(order.id)], accountId: clearing, cents: gross }],
    lines: [
      { account_id: clearing, cents: gross, isMoney: true },
      { account_id: sales, cents: -(goods + discount) },
      ...(discountAccount === null ? [] : [{ account_id: discountAccount, cents: discount, memo: 'Discounts' }]),
      { account_id: accountOf(mapping, 'shipping_income_account_id') ?? sales, cents: -shipping, memo: 'Shipping' },
      ...(taxAccount === null ? [] : taxLines(taxAccount, tax, readTaxes(order.tax_lines))),
    ],
  });
}

/**
 * Rates come as fractions and leave as percentages with up to three decimals: 0.08875 becomes
 * 8.875. A rate that is missing or zero becomes null. Refunds pass -1 as `sign`.
 */
const readTaxes = (lines: unknown, sign = 1) =>
  listOf(lines).map((tax) => ({
    label: readText(tax.title) ?? '',
    rate: Number(tax.rate) ? Math.round(Number(tax.rate) * 1e5) / 1e3 : null,
    cents: sign * centsOf(tax.price),
  }));

export function buildRefundEntry(refund: Fields, mapping: AccountMapping, options: BuildOptions): BuildResult {
  // What counts is the money that went back. Attempts that failed or are still pending have
  // another status and are left out.
  const paid = listOf(refund.transactions).filter(({ kind, status }) => kind === 'refund' && status === 'success');
  const amount = sumOf<Fields>(paid, (transaction) => centsOf(transaction.amount));
  // Goods may come back for nothing.
  if (amount === 0) return nothingToPost;
  const name = `Refund ${refund.id}`;
  // An amount other than zero means that there is at least one transaction, so the first one
  // exists.
  const foreign = foreignCurrency(name, String(paid[0]!.currency ?? 'USD').toUpperCase(), options.base_currency);
  if (foreign) return foreign;
  const adjustments = listOf(refund.order_adjustments);
  const items = listOf(refund.refund_line_items);
  // Adjustments carry negative amounts, hence the minus here and for shipping. Items with 1.60 of
  // tax and a shipping adjustment of -5.00 with tax of -0.40 give 2.00 of tax and 5.00 of
  // shipping.
  const tax =
    sumOf<Fields>(items, (item) => centsOf(item.total_tax)) -
    sumOf<Fields>(adjustments, (adjustment) => centsOf(adjustment.tax_amount));
  const shipping = -sumOf<Fields>(
    adjustments.filter((adjustment) => adjustment.kind === 'shipping_refund'),
    (adjustment) => centsOf(adjustment.amount),
  );
  const taxAccount = accountOf(mapping, 'tax_payable_account_id');
  if (tax !== 0 && taxAccount === null) return unmapped(`${name} has sales tax`, 'Sales tax collected');
  const sales = accountOf(mapping, 'sales_account_id')!;
  const clearing = accountOf(mapping, 'clearing_account_id')!;
  const taxes = items.flatMap((item) => {
    const [bought, returned] = [Number(item.line_item?.quantity), Number(item.quantity)];
    // The tax lines belong to the whole quantity bought, so they fit just when all of it came
    // back. Otherwise no breakdown is given, and `tax` still holds the full sum.
    return bought === returned ? readTaxes(item.line_item?.tax_lines, -1) : [];
  });
  const lines: ConnectorLine[] = [
    { account_id: clearing, cents: -amount, isMoney: true },
    { account_id: sales, cents: amount - tax - shipping },
    { account_id: accountOf(mapping, 'shipping_income_account_id') ?? sales, cents: shipping, memo: 'Shipping' },
    ...(taxAccount === null ? [] : taxLines(taxAccount, -tax, taxes)),
  ];
  return finish({
    external_type: 'refund',
    external_id: String(refund.id),
    date: dayOf(refund),
    memo: `Shopify refund ${refund.id}`,
    reference: String(refund.id),
    transaction_type: 'Refund',
    movement: 'refund',
    // Over an amount alone: its tax is the share that its sale has.
    isItemized: items.length > 0 || adjustments.length > 0,
    payments: [{ names: [paymentOf(refund.order_id)], accountId: clearing, cents: amount }],
    lines,
  });
}

/** The payout as its reader has stored it, with the `transactions` that it consists of. */
export function buildPayoutEntry(payout: Fields, mapping: AccountMapping, options: BuildOptions): BuildResult {
  if (payout.status !== 'paid') return nothingToPost;
  const name = `Shopify payout ${payout.id}`;
  const foreign = foreignCurrency(name, String(payout.currency ?? 'USD').toUpperCase(), options.base_currency);
  if (foreign) return foreign;
  // The list also holds the payout's own line, with the amount negative. Left in, it would bring
  // the sum to zero instead of the net amount.
  const items = listOf(payout.transactions)
    .filter(({ type }) => type !== 'payout')
    .map(readItem);
  const netCents = centsOf(payout.amount);
  // A transaction that is absent or counted twice shows up here, before anything reaches the bank
  // account.
  if (sumOf<PayoutItem>(items, (item) => item.grossCents - item.feeCents) !== netCents)
    return refuse('unbalanced', `The parts of ${name} do not add up to what was paid out.`);
  const id = String(payout.id);
  const named = { external_id: id, date: readText(payout.date), reference: id, memo: name };
  const sent = {
    label: 'Shopify',
    bankAccountId: accountOf(mapping, 'deposit_account_id')!,
    clearingAccountId: accountOf(mapping, 'clearing_account_id')!,
    feeAccountId: accountOf(mapping, 'fee_expense_account_id')!,
    netCents,
    items,
  };
  return { ok: true, entries: payoutEntries(named, sent, false) };
}

function readItem({ type, amount, fee, source_order_id }: Fields): PayoutItem {
  const kind = type === 'charge' ? 'sale' : type === 'refund' ? 'refund' : 'other';
  // Charges and refunds get the name under which `buildOrderEntry` and `buildRefundEntry` recorded
  // the payment. Other lines have no such counterpart and are told apart by their type, written
  // with spaces.
  const names = kind !== 'other' && source_order_id ? [paymentOf(source_order_id)] : [];
  const description = kind === 'other' ? String(type).replaceAll('_', ' ') : '';
  return { kind, names, grossCents: centsOf(amount), feeCents: centsOf(fee), description };
}

const asItIs = (payload: Fields) => (readText(payload.id) ? payload : null);
/**
 * The three order events share one builder: an order that is created unpaid gives nothing to post,
 * and a later event brings it again once it is paid.
 */
const order = { type: 'order', normalize: asItIs, build: buildOrderEntries };

export const shopify: Connector = {
  slug: 'shopify',
  label: 'Shopify',
  emoji: '🛍️',
  mapping: shopifyMapping,
  isHydrated: false,
  handlers: {
    'orders/create': order,
    'orders/paid': order,
    'orders/updated': order,
    'refunds/create': { type: 'refund', normalize: asItIs, build: buildRefundEntry },
    'payouts/paid': { type: 'payout', normalize: asItIs, build: buildPayoutEntry },
  },
  externalIdOf: (payload) => readText(payload.id),
  findMore: findPayouts,
};

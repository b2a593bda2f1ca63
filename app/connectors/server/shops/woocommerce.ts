// Orders and refunds of a WooCommerce shop. It knows what was sold and which gateway took the money, and nothing of fees and
// payouts: these come from the gateway.
import { readText } from '../../../frame/common/body-columns.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { toLocalDateStr } from '../../../frame/common/local-dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import { mappingIncomplete } from '../mapping/mapping-store.ts';
import {
  type BuildOptions,
  type BuildResult,
  type Connector,
  type ConnectorLine,
  type Fields,
  finish,
  nothingToPost,
  type PaymentPart,
  refuse,
} from '../runtime/connector.ts';
import {
  accountOf,
  centsOf,
  foreignCurrency,
  listOf,
  shareOfTaxes,
  sumOf,
  type TaxPart,
  taxLines,
  unmapped,
} from './sale-lines.ts';
import { DIRECT_GATEWAYS, woocommerceMapping } from './woocommerce-mapping.ts';

/** The money has been collected, or is being collected. */
export const PAID_STATUSES: ReadonlySet<string> = new Set(['processing', 'completed']);
/** Nothing more becomes of these. */
export const DEAD_STATUSES: ReadonlySet<string> = new Set(['cancelled', 'failed']);

/**
 * An order as the builders need it: amounts in cents, status and method in lower case, and null
 * for what the shop left out.
 */
export interface WooOrder {
  id: string;
  number: string;
  status: string;
  currency: string;
  date: string | null;
  payment_method: string;
  payment_method_title: string | null;
  transaction_id: string | null;
  customer_id: string | null;
  /**
   * What the buyer paid, with tax, shipping and fees in it. buildOrderEntry subtracts those to
   * find the goods.
   */
  total: number;
  total_tax: number;
  shipping_total: number;
  /** Extra charges such as gift wrapping; never the gateway's fee. */
  fees: number;
  /**
   * Sum of the item lines without tax. It is only used to check the goods worked out from the
   * total and is not posted itself.
   */
  items_goods: number;
  /**
   * Number of lines, not of pieces sold; it sets how many cents of rounding buildOrderEntry
   * accepts.
   */
  item_count: number;
  taxes: (TaxPart & { id: string })[];
}

export interface WooRefund {
  id: string;
  order_id: string | null;
  /**
   * Amounts of a refund are held as positive numbers, whatever sign the shop gave them.
   * buildRefundEntry sets the signs.
   */
  amount: number;
  date: string | null;
  /** Without their taxes. */
  items_goods: number;
  shipping: number;
  fees: number;
  tax: number;
  /**
   * Lines for goods, shipping and fees together, as each may be a cent off in partsOf.
   */
  line_count: number;
  /** By the ids of the order's taxes. */
  taxes: ReadonlyMap<string, number>;
  order: WooOrder | null;
}

/**
 * Null without an id. The day of payment goes before the day of creation, so an order placed on
 * Monday and paid on Wednesday is dated Wednesday. Each tax joins its part on the goods with its
 * part on shipping, and a rate that is zero or unreadable becomes null.
 */
export const normalizeOrder = (given: unknown): WooOrder | null => {
  const order = fieldsOf(given) as Fields;
  const id = readText(order.id);
  if (!id) return null;
  const items = listOf(order.line_items);
  return {
    id,
    number: readText(order.number) ?? id,
    status: String(order.status ?? '').toLowerCase(),
    currency: String(order.currency || 'USD').toUpperCase(),
    date: dayOf(order.date_paid, order.date_paid_gmt) ?? dayOf(order.date_created, order.date_created_gmt),
    payment_method: String(order.payment_method ?? '').toLowerCase(),
    payment_method_title: readText(order.payment_method_title),
    transaction_id: readText(order.transaction_id),
    customer_id: readId(order.customer_id) === null ? null : String(order.customer_id),
    total: centsOf(order.total),
    total_tax: centsOf(order.total_tax),
    shipping_total: centsOf(order.shipping_total),
    fees: sumOf<Fields>(order.fee_lines, (line) => centsOf(line.total)),
    items_goods: sumOf<Fields>(items, (line) => centsOf(line.total)),
    item_count: items.length,
    taxes: listOf(order.tax_lines).map((line) => ({
      id: String(line.rate_id ?? ''),
      label: readText(line.label) ?? '',
      rate: Number(line.rate_percent) || null,
      cents: centsOf(line.tax_total) + centsOf(line.shipping_tax_total),
    })),
  };
};

/** The shop's own day: by Greenwich, the evening of December 31 would be in the next year. */
function dayOf(local: unknown, greenwich: unknown): string | null {
  // Only used when the local day can't be read. Taking off a Z and adding one makes
  // "2026-01-01T03:00:00" and the same text with a Z the same moment; without it, JavaScript would
  // read the first as local time. The check by readDay comes first, so no invalid text reaches the
  // conversion.
  const moment = readDay(greenwich) && toLocalDateStr(`${String(greenwich).replace(/Z$/, '')}Z`);
  return readDay(local) ?? (moment || null);
}

/** WordPress writes a day that it doesn't know as zeros. */
function readDay(moment: unknown): string | null {
  // Only the first ten characters count: "2026-12-31T22:15:00" gives "2026-12-31", while
  // "0000-00-00T00:00:00" gives a day that no calendar has, and so null.
  const day = typeof moment === 'string' ? moment.slice(0, 10) : null;
  return isCalendarDate(day) ? day : null;
}

/**
 * Reads a refund together with its order. A missing order doesn't stop it here; buildRefundEntry
 * refuses it with a reason.
 */
export function normalizeRefund(given: unknown, parent: unknown): WooRefund | null {
  const refund = fieldsOf(given) as Fields;
  const id = readText(refund.id);
  if (!id) return null;
  const order = normalizeOrder(parent);
  // The order of these three matters, since the sums below are taken apart by position into goods,
  // shipping and fees.
  const lines = [refund.line_items, refund.shipping_lines, refund.fee_lines].map((kind) => listOf(kind));
  const [items_goods, shipping, fees] = lines.map((kind) =>
    sumOf<Fields>(kind, (line) => Math.abs(centsOf(line.total))),
  );
  const taxes = new Map<string, number>();
  for (const tax of lines.flat().flatMap((line) => listOf(line.taxes))) {
    const key = String(tax.id ?? '');
    // The same tax can be on several lines, so its amounts add up under one id: -160 on an item
    // and -40 on shipping give 200. The key is text because the tax ids of the order are text as
    // well.
    taxes.set(key, (taxes.get(key) ?? 0) + Math.abs(centsOf(tax.total)));
  }
  return {
    id,
    order_id: readText(refund.order_id) ?? readText(refund.parent_id) ?? order?.id ?? null,
    amount: Math.abs(centsOf(refund.amount)),
    date: readDay(refund.date_created_gmt) ?? readDay(refund.date_created),
    items_goods: items_goods!,
    shipping: shipping!,
    fees: fees!,
    tax: sumOf<Fields>(lines.flat(), (line) => Math.abs(centsOf(line.total_tax))),
    line_count: lines.flat().length,
    taxes,
    order,
  };
}

/** Where the money of this order's gateway lands; null when nobody has said that. */
export function receiptAccountFor({ payment_method }: WooOrder, mapping: AccountMapping): number | null {
  const methods = fieldsOf(mapping.method_accounts);
  // The method is text from the shop, so only keys of the mapping itself count; a method called
  // "constructor" would otherwise find something that each object inherits.
  const own = Object.hasOwn(methods, payment_method) ? readId(methods[payment_method]) : null;
  // The default also steps in when the method has a field that was left blank. If that is empty
  // too, the result is null and the builders refuse the entry.
  return own ?? accountOf(mapping, 'default_receipt_account_id');
}

/**
 * Checks go from the order itself to the mapping, so a cancelled order or one in a foreign
 * currency isn't reported as a missing account. Once all pass, the money received is a positive
 * line and what it was paid for are negative lines that add up to the same sum.
 */
export function buildOrderEntry(order: WooOrder, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const name = `Order #${order.number}`;
  if (DEAD_STATUSES.has(order.status))
    return refuse(
      order.status,
      `${name} ${order.status === 'failed' ? 'could not be paid' : 'was cancelled'} in your store, so nothing was recorded for it now. If its sale is in your books from before, void that entry.`,
    );
  // Orders still waiting for payment, such as "pending" or "on-hold", post nothing now;
  // order.updated brings them back with their new status.
  if (!PAID_STATUSES.has(order.status)) return nothingToPost;
  const foreign = foreignCurrency(name, order.currency, options.base_currency);
  if (foreign) return foreign;
  const receipt = receiptAccountFor(order, mapping);
  if (receipt === null) return withoutReceipt(name, order);
  const sales = accountOf(mapping, 'sales_account_id')!;
  const tax = accountOf(mapping, 'tax_payable_account_id');
  // Without this check the tax line would be left out below and the entry would lack that amount.
  if (tax === null && order.total_tax !== 0) return unmapped(`${name} has sales tax`, 'Sales tax collected');
  // Taken from the total, so that the lines balance to the cent: 12000 less 800 tax, 1000 shipping
  // and 200 fees leaves 10000 of goods. If the item lines say 10001 and there are three of them,
  // that is rounding. A gift card of 2000 would leave only 8000, far beyond three cents, and the
  // order is refused.
  const goods = order.total - order.total_tax - order.shipping_total - order.fees;
  // Lines are rounded one by one. More than that is something else, such as a gift card that has paid a part.
  if (Math.abs(goods - order.items_goods) > order.item_count)
    return refuse(
      'parts_do_not_add_up',
      `The items, shipping and tax of ${name} do not add up to its total, so something else is part of it, such as a gift card. Enter this order yourself.`,
    );
  // For a total of 12000 the lines are 12000, -10000, -1000, -200 and -800, which add up to 0.
  // Fees go on the sales account as a line of their own. Leaving out the tax lines keeps the
  // balance, because a null tax account gets this far only with zero tax.
  return finish({
    external_type: 'order',
    external_id: order.id,
    date: order.date,
    memo: `WooCommerce order #${order.number}`,
    reference: order.number,
    transaction_type: 'Sale',
    movement: 'sale',
    isItemized: true,
    customer_external_id: order.customer_id,
    payments: paymentOf(order, receipt, order.total),
    lines: [
      { account_id: receipt, cents: order.total, isMoney: true },
      { account_id: sales, cents: -goods },
      ...shippingLine(mapping, -order.shipping_total),
      { account_id: sales, cents: -order.fees, memo: 'Extra charges' },
      ...(tax === null ? [] : taxLines(tax, order.total_tax, order.taxes)),
    ],
  });
}

/**
 * Shared by orders and refunds. The method is named by its title, else by its id, and an empty id
 * becomes "an unknown method". The reason code says that the mapping is incomplete, so the entry
 * can be posted once an account is chosen.
 */
const withoutReceipt = (name: string, { payment_method, payment_method_title }: WooOrder) =>
  refuse(
    mappingIncomplete,
    `${name} was paid by ${payment_method_title ?? (payment_method || 'an unknown method')}, and no account is chosen for that. Choose one in the account mapping.`,
  );

/** Merchants who don't part shipping from sales leave its account out. */
const shippingLine = (mapping: AccountMapping, cents: number): ConnectorLine[] => [
  {
    account_id: (accountOf(mapping, 'shipping_income_account_id') ?? accountOf(mapping, 'sales_account_id'))!,
    cents,
    memo: 'Shipping',
  },
];

/** The gateway's own name of the payment, by which its connector knows it. What people type for a transfer names nothing. */
function paymentOf({ transaction_id, payment_method }: WooOrder, accountId: number, cents: number): PaymentPart[] {
  // Cash, cheques and bank transfers have no payout to match, so they give no payment part even if
  // a transaction id was typed in. The cents are positive for refunds as well; the movement of the
  // entry tells the direction.
  const isNamed = transaction_id !== null && !DIRECT_GATEWAYS.has(payment_method);
  return isNamed ? [{ names: [transaction_id], accountId, cents }] : [];
}

/**
 * Mirrors buildOrderEntry with the signs turned round, and takes the money from the account on
 * which payments by that method land.
 */
export function buildRefundEntry(refund: WooRefund, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { order, amount } = refund;
  const name = `Refund ${refund.id}`;
  // The order supplies the currency, the payment method and, for a refund without lines, the
  // shares of tax and shipping, so nothing can be built without it.
  if (!order) return refuse('order_missing', `${name} came without its order, so nobody knows which account paid it.`);
  const foreign = foreignCurrency(name, order.currency, options.base_currency);
  if (foreign) return foreign;
  const receipt = receiptAccountFor(order, mapping);
  if (receipt === null) return withoutReceipt(name, order);
  const sales = accountOf(mapping, 'sales_account_id')!;
  // Worked out before the tax check, because a refund without lines can still have tax as its
  // share of the order.
  const parts = partsOf(refund, order);
  const tax = accountOf(mapping, 'tax_payable_account_id');
  if (tax === null && parts.tax !== 0) return unmapped(`${name} has sales tax`, 'Sales tax collected');
  // A refund of 3000 with 200 tax and 500 shipping gives -3000, 2300 on sales, 500 and 200, which
  // add up to 0. Refunded fees have no line of their own: they are within what remains for sales,
  // the account on which the order booked them. The tax total and each of its parts are negated,
  // since taxLines gets positive amounts for a sale.
  return finish({
    external_type: 'refund',
    external_id: refund.id,
    date: refund.date,
    memo: `WooCommerce refund ${refund.id} (order #${order.number ?? refund.order_id})`,
    reference: `R${refund.id}`,
    transaction_type: 'Refund',
    movement: 'refund',
    isItemized: true,
    customer_external_id: order.customer_id,
    payments: paymentOf(order, receipt, amount),
    lines: [
      { account_id: receipt, cents: -amount, isMoney: true },
      { account_id: sales, cents: amount - parts.tax - parts.shipping },
      ...shippingLine(mapping, parts.shipping),
      ...(tax === null
        ? []
        : taxLines(
            tax,
            -parts.tax,
            shareOfTaxes(parts.taxes, (cents) => -cents),
          )),
    ],
  });
}

/** What a refund takes back. One over an amount alone has the shares of its order. */
function partsOf(refund: WooRefund, order: WooOrder): { tax: number; shipping: number; taxes: TaxPart[] } {
  const { amount, shipping, tax } = refund;
  // Lines are rounded one by one, as those of the order are.
  if (Math.abs(refund.items_goods + shipping + refund.fees + tax - amount) <= refund.line_count) {
    // Goes by the taxes of the order, to keep their labels and rates, and swaps in the refunded
    // cents. A tax that the refund doesn't mention gets 0.
    const taxes = order.taxes.map((part) => ({ ...part, cents: refund.taxes.get(part.id) ?? 0 }));
    return { tax, shipping, taxes };
  }
  // The shares below are parts of the total, so an order of zero has none to give, and the whole
  // amount goes against sales.
  if (order.total <= 0) return { tax: 0, shipping: 0, taxes: [] };
  // Half of an order takes back half of each part: 5400 refunded of 10800 with 800 tax gives 400
  // tax. Such a refund has no lines, so its parts sum to 0 and miss the amount by 5400, which is
  // how it gets here.
  const share = (cents: number) => shareCents(cents, amount, order.total);
  return {
    tax: share(order.total_tax),
    shipping: share(order.shipping_total),
    taxes: shareOfTaxes(order.taxes, share),
  };
}

/**
 * The payload wraps the order under its own key, so it is unwrapped before normalizing.
 */
const order = { type: 'order', normalize: (payload: Fields) => normalizeOrder(payload.order), build: buildOrderEntry };

export const woocommerce: Connector = {
  slug: 'woocommerce',
  label: 'WooCommerce',
  emoji: '🛒',
  mapping: woocommerceMapping,
  isHydrated: false,
  handlers: {
    'order.created': order,
    'order.updated': order,
    'refund.created': {
      type: 'refund',
      // The event carries the order beside the refund, and both are needed: the refund alone
      // doesn't say how it was paid.
      normalize: (payload) => normalizeRefund(payload.refund, payload.order),
      build: buildRefundEntry,
    },
    'gateways.updated': { type: 'gateways', normalize: (payload) => payload, build: null, note: keepGateways },
  },
  // The type of the handler doubles as the key in the payload: "refund" reads payload.refund.id
  // and "order" reads payload.order.id. Renaming a type would therefore lose the ids.
  externalIdOf: (payload, { type }) => readText(fieldsOf(payload[type]).id),
};

/** The mapping asks for an account for each of them, also before anything is recorded. */
async function keepGateways({ id }: { id: number }, payload: Fields): Promise<void> {
  // Joining the objects replaces the key payment_gateways and keeps the other settings. The list
  // is replaced as a whole, so a gateway that the shop no longer reports goes from it, though
  // dynamicFields still finds it if orders have used it.
  await database.query(
    `UPDATE integration_connections SET settings = settings || jsonb_build_object('payment_gateways', $2::jsonb) WHERE id = $1`,
    [id, JSON.stringify(listOf(payload.payment_gateways))],
  );
}

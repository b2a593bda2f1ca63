// Sales at the counter: one order may be paid by card, in cash and otherwise at once, and each part lands elsewhere.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { toLocalDateStr } from '../../../frame/common/local-dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import {
  type BuildOptions,
  type BuildResult,
  type ConnectorLine,
  type Fields,
  finish,
  nothingToPost,
  paidByGiftCard,
  type Refused,
  refuse,
  type SaleLine,
} from '../runtime/connector.ts';
import {
  accountOf,
  foreignCurrency,
  listOf,
  shareOfTaxes,
  sumOf,
  type TaxPart,
  taxLines,
  unmapped,
} from './sale-lines.ts';

/**
 * Upper case, because the result is compared with the base currency of the books. Either spelling
 * of the field will do, and an amount without one counts as USD.
 */
export const currencyOf = (amount: unknown, fallback = 'USD'): string =>
  readText(fieldsOf(amount).currency ?? fieldsOf(amount).currency_code)?.toUpperCase() ?? fallback;

/** Whole cents of Square's amounts; 0 for what is none. */
export function money(given: unknown): number {
  // Takes an amount object as well as a bare number or text. Null has the type "object" too, and
  // so goes through fieldsOf.
  const amount = typeof given === 'object' ? fieldsOf(given).amount : given;
  // Text such as "1250" is parsed, and a missing amount turns into NaN here.
  const units = typeof amount === 'number' ? Math.round(amount) : Number.parseInt(String(amount), 10);
  // NaN ends here as 0. Otherwise it would spread through each sum it enters, and no comparison of
  // totals could succeed.
  return Number.isFinite(units) ? fromMinorUnits(units, currencyOf(given)) : 0;
}

/** Square collects these, and pays them out. */
export const SQUARE_PROCESSED_TENDERS: ReadonlySet<string> = new Set([
  'CARD',
  'WALLET',
  'SQUARE_GIFT_CARD',
  'BANK_ACCOUNT',
  'BUY_NOW_PAY_LATER',
  'SQUARE_ACCOUNT',
]);
/**
 * Money that reaches the business without Square. CASH is in neither set because it has an account
 * of its own, and a type found nowhere is refused by accountOfTender.
 */
export const EXTERNAL_TENDERS: ReadonlySet<string> = new Set(['OTHER', 'THIRD_PARTY_CARD', 'EXTERNAL']);

/**
 * Cents, as one order, one return or one refund has them. The total includes tax, tip and service
 * charge, and the discount is already off it: goods of 1000 less 100, with 90 tax and 150 tip,
 * make a total of 1140.
 */
interface Amounts {
  total: number;
  tax: number;
  tip: number;
  service_charge: number;
  discount: number;
}

/**
 * What an order comes down to for posting and for stock. Returned goods have negative quantities,
 * while the amounts in returns keep the sign Square gives them.
 */
export interface SquareOrder extends Amounts {
  id: string;
  number: string;
  state: string;
  customer_id: string | null;
  currency: string;
  date: string | null;
  /**
   * The names are the payment id and the tender id, as far as they exist. Payouts refer to the
   * payment id.
   */
  tenders: { names: string[]; type: string; amount: number }[];
  items: SaleLine[];
  return_items: SaleLine[];
  returns: Amounts[];
  taxes: TaxPart[];
  returned_taxes: TaxPart[];
}

export function normalizeOrder(order: Fields): SquareOrder | null {
  const id = readText(order.id);
  if (!id) return null;
  // Read once and used three times below: for the goods that came back, for their amounts and for
  // their taxes.
  const returns = listOf(order.returns);
  // Without a reference of its own an order is called by the last eight characters of its id. The
  // day is that of closing if known, then of the last update, then of creation.
  return {
    id,
    number: readText(order.reference_id) ?? id.slice(-8),
    state: String(order.state ?? '').toUpperCase(),
    customer_id: readText(order.customer_id),
    currency: currencyOf(order.total_money),
    date: toLocalDateStr(order.closed_at ?? order.updated_at ?? order.created_at) || null,
    total: money(order.total_money),
    tax: money(order.total_tax_money),
    discount: money(order.total_discount_money),
    tip: money(order.total_tip_money),
    service_charge: money(order.total_service_charge_money),
    tenders: listOf(order.tenders).map((tender) => ({
      names: [readText(tender.payment_id), readText(tender.id)].filter((name) => name !== null),
      type: String(tender.type ?? '').toUpperCase(),
      amount: money(tender.amount_money),
    })),
    items: stockLines(order.line_items, 1),
    return_items: returns.flatMap((each) => stockLines(each.return_line_items, -1)),
    returns: returns.map(({ return_amounts: amounts = {} }) => ({
      total: money(amounts.total_money),
      tax: money(amounts.tax_money),
      tip: money(amounts.tip_money),
      service_charge: money(amounts.service_charge_money),
      discount: money(amounts.discount_money),
    })),
    taxes: readTaxes(order.taxes),
    returned_taxes: returns.flatMap((each) => readTaxes(each.return_taxes)),
  };
}

/**
 * A percentage such as "8.25" becomes the number 8.25. One that is missing, unreadable or zero
 * becomes null, so a rate is never 0 or NaN.
 */
const readTaxes = (taxes: unknown): TaxPart[] =>
  listOf(taxes).map((tax) => ({
    label: readText(tax.name) ?? '',
    rate: Number(tax.percentage) || null,
    cents: money(tax.applied_money),
  }));

/** Goods among the lines. Custom amounts and gift cards are no stock. */
export function stockLines(lines: unknown, sign: 1 | -1): SaleLine[] {
  return listOf(lines).flatMap((line) => {
    // A line without a type counts as goods. Returning an empty list drops a line from the
    // flatMap.
    if (String(line.item_type ?? 'ITEM').toUpperCase() !== 'ITEM') return [];
    const [name, variation] = [readText(line.name) ?? '', readText(line.variation_name)];
    const external_id = readText(line.catalog_object_id);
    // Falls back from the line's own id to the catalog id and then to the name. A line with none
    // of them can't be told apart and is dropped below.
    const uid = readText(line.uid) ?? external_id ?? name;
    // Quantities come as text and may be fractions: "1.5" on a return gives -1.5. What can't be
    // read becomes 0 and is dropped, as is -0, which equals 0.
    const quantity = sign * (Number.parseFloat(line.quantity) || 0);
    if (quantity === 0 || !uid) return [];
    // "Coffee" in the variation "Large" is named "Coffee (Large)", with "Coffee", "Coffee - Large"
    // and "Coffee Large" as other names to match by. The variation "Regular" is left out of the
    // name but still appears among the other names.
    return {
      uid,
      external_id,
      sku: readText(line.sku),
      name: variation && variation.toLowerCase() !== 'regular' ? `${name} (${variation})` : name,
      alt_names: variation ? [name, `${name} - ${variation}`, `${name} ${variation}`] : [],
      quantity,
    };
  });
}

const giftCard = 'SQUARE_GIFT_CARD';

/** Where money of this kind is, or why nobody can say. */
function accountOfTender(type: string, mapping: AccountMapping, what: string): number | Refused {
  // The money came when the card was sold, and was a sale then: no payout would ever take it out of clearing.
  if (type === giftCard) return accountOf(mapping, 'sales_account_id')!;
  // Gift cards are in this set as well, so their own check has to come before this one. The other
  // way round they would land on clearing.
  if (SQUARE_PROCESSED_TENDERS.has(type)) return accountOf(mapping, 'clearing_account_id')!;
  if (type === 'CASH')
    return (
      accountOf(mapping, 'cash_account_id') ?? unmapped(`${what} was paid in cash`, 'Cash on hand (for cash sales)')
    );
  if (EXTERNAL_TENDERS.has(type)) {
    const label = 'Payments taken outside Square ("Other" tenders)';
    return accountOf(mapping, 'external_tender_account_id') ?? unmapped(`${what} was paid outside Square`, label);
  }
  // Refusals are returned, not thrown. Callers tell them from an account number by typeof, so an
  // account must stay a plain number.
  return refuse('unknown_tender', `${what} was paid in a way that is not known here (${type || 'no type'}).`);
}

/** What a sale consists of beside its goods. The sign is that of the lines: credits of a sale, debits of a return. */
function partLines(
  amounts: Amounts,
  mapping: AccountMapping,
  taxes: readonly TaxPart[],
  sign: 1 | -1,
  what: string,
): ConnectorLine[] | Refused {
  const { total, tax, tip, service_charge, discount } = amounts;
  const sales = accountOf(mapping, 'sales_account_id')!;
  const taxAccount = accountOf(mapping, 'tax_payable_account_id');
  const tipAccount = accountOf(mapping, 'tip_account_id');
  // What is given away for nothing needs an entry, too: its goods leave the shelf.
  const discountAccount = accountOf(mapping, 'discount_account_id') ?? (total === 0 ? sales : null);
  // Tax and tips are refused rather than quietly added to sales. Service charges are not: they
  // fall back to the sales account below.
  if (tax !== 0 && taxAccount === null) return unmapped(`${what} has sales tax`, 'Sales tax collected');
  if (tip !== 0 && tipAccount === null) return unmapped(`${what} has a tip`, 'Tips collected');
  // Without a discount account the discount just lowers sales. With one, sales are raised by the
  // same amount that the discount line takes off. For goods of 500 given away, both lines fall on
  // sales, as 500 and -500, so the entry still has amounts in it.
  const ownDiscount = discountAccount === null ? 0 : discount;
  // What is left once the other parts are out, so a cent of rounding in those parts ends up here
  // and the sum stays right.
  const goods = total - tax - tip - service_charge;
  // Tax goes to taxLines with the opposite sign of the other lines: positive for a sale, negative
  // for a return. Its parts are turned likewise.
  const signed = taxes.map((part) => ({ ...part, cents: -sign * part.cents }));
  // Together the lines come to sign times total, whichever optional accounts are mapped. The sale
  // of 1140 above, with a discount account, gives sales -1000, discounts 100, tax -90 and tips
  // -150, which is -1140 against the 1140 paid.
  return [
    { account_id: sales, cents: sign * (goods + ownDiscount) },
    ...(discountAccount === null
      ? []
      : [{ account_id: discountAccount, cents: -sign * ownDiscount, memo: 'Discounts' }]),
    ...(taxAccount === null ? [] : taxLines(taxAccount, -sign * tax, signed)),
    ...(tipAccount === null ? [] : [{ account_id: tipAccount, cents: sign * tip, memo: 'Tips' }]),
    {
      account_id: accountOf(mapping, 'service_charge_account_id') ?? sales,
      cents: sign * service_charge,
      memo: 'Service charges',
    },
  ];
}

/**
 * Debits where each tender went and credits what the sale consists of. One part that can't be
 * placed refuses the whole order, so no half of a sale is posted.
 */
export function buildOrderEntry(order: SquareOrder, mapping: AccountMapping, options: BuildOptions): BuildResult {
  if (order.state !== 'COMPLETED') return nothingToPost;
  const name = `Square order ${order.number}`;
  // A return is an order of its own, which its refund records.
  if (order.returns.length > 0 && order.total === 0) return nothingToPost;
  const foreign = foreignCurrency(name, order.currency, options.base_currency);
  if (foreign) return foreign;
  // One line for each tender, in the same order: the payments below find their account by
  // position. Skipping a tender here would shift them.
  const paid: ConnectorLine[] = [];
  for (const { type, amount } of order.tenders) {
    const account = accountOfTender(type, mapping, name);
    if (typeof account === 'object') return account;
    paid.push({
      account_id: account,
      cents: amount,
      isMoney: true,
      ...(type === giftCard && { memo: paidByGiftCard }),
    });
  }
  // A card payment of 700 and 440 in cash cover a total of 1140. An order given away has no money
  // in it and passes as 0 against 0. Past this check the money lines balance the parts, since
  // those come to minus the total.
  if (sumOf<ConnectorLine>(paid, (line) => line.cents) !== order.total)
    return refuse(
      'parts_do_not_add_up',
      `What was paid for ${name} is not its total, so something else is part of it. Enter this sale yourself.`,
    );
  const parts = partLines(order, mapping, order.taxes, -1, name);
  if (!Array.isArray(parts)) return parts as Refused;
  // Only tenders that Square processes and that have a name are listed as payments, as only those
  // can turn up in a payout. Cash and outside payments still have their money lines.
  return finish({
    external_type: 'order',
    external_id: order.id,
    date: order.date,
    memo: name,
    reference: order.number,
    transaction_type: 'Sale',
    movement: 'sale',
    isItemized: true,
    customer_external_id: order.customer_id,
    payments: order.tenders.flatMap(({ names, type, amount }, place) =>
      SQUARE_PROCESSED_TENDERS.has(type) && names.length > 0
        ? [{ names, accountId: paid[place]!.account_id, cents: amount }]
        : [],
    ),
    lines: [...paid, ...parts],
  });
}

/**
 * The amount is positive cents, and buildRefundEntry sets the signs.
 */
export interface SquareRefund {
  id: string;
  payment_id: string | null;
  status: string;
  destination_type: string;
  amount: number;
  currency: string;
  date: string | null;
  /**
   * The order whose returns this refund pays for. Without it, or without returns in it, the refund
   * is posted as one unitemized amount.
   */
  order: SquareOrder | null;
}

export function normalizeRefund(refund: Fields): SquareRefund | null {
  const id = readText(refund.id);
  if (!id) return null;
  return {
    id,
    payment_id: readText(refund.payment_id),
    status: String(refund.status ?? '').toUpperCase(),
    destination_type: String(refund.destination_type ?? '').toUpperCase(),
    amount: money(refund.amount_money),
    currency: currencyOf(refund.amount_money),
    date: (readText(refund.updated_at) ?? readText(refund.created_at))?.slice(0, 10) ?? null,
    order: refund.order ? normalizeOrder(refund.order) : null,
  };
}

export function buildRefundEntry(refund: SquareRefund, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, amount, payment_id } = refund;
  // Pending, failed or rejected refunds move no money, so they leave the books alone.
  if (refund.status !== 'COMPLETED') return nothingToPost;
  const name = `Square refund ${id}`;
  const foreign = foreignCurrency(name, refund.currency, options.base_currency);
  if (foreign) return foreign;
  // A refund without a destination counts as one to a card. The same fallback stands at isPaidOut
  // below, and the two must stay alike, or the account and the payment part would disagree.
  const account = accountOfTender(refund.destination_type || 'CARD', mapping, name);
  if (typeof account === 'object') return account;
  const returned = addUp(refund.order?.returns ?? []);
  // Also keeps shareCents from dividing by a returned total of 0, and proves that the order exists
  // where its taxes are read.
  const isItemized = returned.total > 0;
  // Two refunds may pay for one return, such as to a card and in cash.
  const share = (cents: number) => (amount === returned.total ? cents : shareCents(cents, amount, returned.total));
  // For a return of 1000 with 80 tax, a refund of 600 to a card takes 48 of the tax and one of 400
  // in cash takes 32. The total is the refund's own amount and not a share, so the lines always
  // match the money. An unitemized refund goes to the adjustment account, or else to sales.
  const parts = isItemized
    ? partLines(
        {
          total: amount,
          tax: share(returned.tax),
          tip: share(returned.tip),
          service_charge: share(returned.service_charge),
          discount: share(returned.discount),
        },
        mapping,
        shareOfTaxes(refund.order!.returned_taxes, share),
        1,
        name,
      )
    : [
        {
          account_id: (accountOf(mapping, 'refund_adjustment_account_id') ?? accountOf(mapping, 'sales_account_id'))!,
          cents: amount,
        },
      ];
  if (!Array.isArray(parts)) return parts as Refused;
  // Only such a refund can show up in a payout, so one in cash leaves no payment part.
  const isPaidOut = SQUARE_PROCESSED_TENDERS.has(refund.destination_type || 'CARD');
  // Money leaves the account with a minus and the parts take it back with a plus, the reverse of a
  // sale. The payment part itself keeps a positive amount, goes by the refunded payment's id and
  // is also known by the refund's.
  return finish({
    external_type: 'refund',
    external_id: id,
    date: refund.date,
    memo: payment_id ? `${name} (payment ${payment_id})` : name,
    reference: id,
    transaction_type: 'Refund',
    movement: 'refund',
    isItemized,
    payments:
      payment_id && isPaidOut ? [{ names: [payment_id], alsoKnownAs: [id], accountId: account, cents: amount }] : [],
    lines: [{ account_id: account, cents: -amount, isMoney: true }, ...parts],
  });
}

/**
 * An empty list gives zeros throughout, which buildRefundEntry takes as not itemized.
 */
function addUp(returns: readonly Amounts[]): Amounts {
  const sum = (name: keyof Amounts) => returns.reduce((all, each) => all + each[name], 0);
  return {
    total: sum('total'),
    tax: sum('tax'),
    tip: sum('tip'),
    service_charge: sum('service_charge'),
    discount: sum('discount'),
  };
}

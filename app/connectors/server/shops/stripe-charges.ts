// What a business sells through its own Stripe account. Charges of the payment gateway of these books come along too: they are recorded
// by that.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import {
  type BuildOptions,
  type BuildResult,
  type ConnectorEntry,
  type Fields,
  finish,
  nothingToPost,
  type PaymentPart,
  type SaleLine,
} from '../runtime/connector.ts';
import { accountOf, foreignCurrency, listOf, sumOf, taxLines, unmapped } from './sale-lines.ts';

export const currencyOf = (value: unknown) => String(value || 'USD').toUpperCase();

/** Whole cents of an amount in the currency's smallest unit; 0 for anything else. */
export function money(amount: unknown, currency: unknown): number {
  const units = typeof amount === 'number' ? amount : Number.parseInt(String(amount), 10);
  return Number.isFinite(units) ? fromMinorUnits(units, currencyOf(currency)) : 0;
}

/** The local day of a moment in seconds. */
export const dateOf = (seconds: unknown): string | null =>
  Number(seconds) ? localDateStr(new Date(Number(seconds) * 1000)) : null;

/** An object's id, whether it came whole or as its id alone. */
export const idOf = (value: unknown): string | null => readText(typeof value === 'object' ? fieldsOf(value).id : value);

/** The stamp of the payment gateway, also as older versions wrote it. */
export function isGatewayCharge(charge: Fields): boolean {
  const { corvanta, invoice_id, company_id } = fieldsOf(charge.metadata);
  return ['1', 'true'].includes(String(corvanta)) || Boolean(invoice_id && company_id);
}

export interface StripeCharge {
  id: string;
  status: string;
  paid: boolean;
  captured: boolean;
  currency: string;
  date: string | null;
  amount: number;
  description: string | null;
  /** The link of these books at which it was paid. */
  payment_link: string | null;
  payment: Pick<PaymentPart, 'names' | 'alsoKnownAs' | 'isOwn' | 'feeCents' | 'availableOn'>;
  /** Null when Stripe says nothing of tax. */
  tax: number | null;
  /** The same for all charges that pay one invoice: its goods leave the shelf once. */
  sale: string;
  items: SaleLine[];
  refunds: { id: string; amount: number; status: string; date: string | null }[];
}

export function normalizeCharge(charge: Fields): StripeCharge | null {
  const id = readText(charge.id);
  if (!id) return null;
  const currency = currencyOf(charge.currency);
  const invoice = fieldsOf(charge.invoice) as Fields;
  const session = fieldsOf(charge.checkout_session) as Fields;
  const balance = fieldsOf(charge.balance_transaction);
  const lines = listOf(session.line_items?.data ?? session.line_items);
  const amount = money(charge.amount_captured ?? charge.amount, currency);
  const subscription = invoice.parent?.subscription_details?.subscription ?? invoice.subscription;
  return {
    id,
    status: String(charge.status ?? '').toLowerCase(),
    paid: charge.paid !== false,
    captured: charge.captured !== false,
    currency,
    date: dateOf(charge.created),
    amount,
    description: readText(charge.description),
    payment_link: idOf(session.payment_link),
    payment: {
      names: [id, idOf(charge.payment_intent)].filter((name) => name !== null),
      alsoKnownAs: [idOf(charge.invoice), idOf(subscription)].filter((name) => name !== null),
      isOwn: isGatewayCharge(charge),
      // In the currency of the account there, as payouts are.
      feeCents: balance.id ? money(balance.fee, balance.currency) : null,
      availableOn: dateOf(balance.available_on),
    },
    tax: shareOfInvoice(readTax(charge, invoice, session), amount, money(invoice.amount_due, currency)),
    sale: readText(invoice.id) ?? id,
    items: stockLines(lines.length > 0 ? lines : listOf(invoice.lines?.data)),
    refunds: listOf(charge.refunds?.data).map((refund) => ({
      id: String(refund.id),
      amount: money(refund.amount, currency),
      status: String(refund.status ?? 'succeeded').toLowerCase(),
      date: dateOf(refund.created),
    })),
  };
}

/** Several charges may pay one invoice. Each of them brings its whole tax along. */
const shareOfInvoice = (tax: number | null, amount: number, due: number): number | null =>
  tax !== null && due > amount ? shareCents(tax, amount, due) : tax;

function readTax(charge: Fields, invoice: Fields, session: Fields): number | null {
  const { currency } = charge;
  if (!invoice.id) {
    const { amount_tax } = fieldsOf(charge.total_details ?? session.total_details);
    return amount_tax === undefined || amount_tax === null ? null : money(amount_tax, currency);
  }
  const parts = [invoice.total_taxes, invoice.total_tax_amounts]
    .map((list) => listOf(list))
    .find((list) => list.length > 0);
  if (parts) return sumOf<Fields>(parts, (part) => money(part.amount, currency));
  return invoice.tax === undefined || invoice.tax === null ? null : money(invoice.tax, currency);
}

/** What of a checkout's or an invoice's lines are goods. */
export function stockLines(lines: readonly Fields[]): SaleLine[] {
  return lines.flatMap((line) => {
    const given = line.price?.product ?? line.pricing?.price_details?.product;
    const product = fieldsOf(given) as Fields;
    const external_id = idOf(given);
    const description = readText(line.description);
    const name = readText(product.name) ?? description ?? '';
    const uid = readText(line.id) ?? external_id ?? name;
    const quantity = line.quantity === undefined || line.quantity === null ? 1 : Number(line.quantity) || 0;
    if (quantity <= 0 || !uid || !(external_id || name)) return [];
    const sku = readText(product.metadata?.sku) ?? readText(product.metadata?.SKU);
    const alt_names = description && description !== name ? [description] : [];
    return [{ uid, external_id, sku, name, alt_names, quantity }];
  });
}

export function buildChargeEntry(charge: StripeCharge, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, amount, currency, payment, tax } = charge;
  if (charge.status !== 'succeeded' || !charge.paid || !charge.captured) return nothingToPost;
  const clearing = accountOf(mapping, 'clearing_account_id')!;
  const part: PaymentPart = { ...payment, accountId: clearing, cents: amount };
  const entry: ConnectorEntry = {
    external_type: 'charge',
    external_id: id,
    date: charge.date,
    memo: `Stripe charge ${id}${charge.description ? `: ${charge.description}` : ''}`,
    reference: id,
    transaction_type: 'Sale',
    movement: 'sale',
    customer_external_id: charge.payment_link,
    payments: [part],
    lines: [],
  };
  // Claimed and left alone: payouts then know it.
  if (payment.isOwn) return { ok: true, entries: [entry] };
  const name = `Charge ${id}`;
  const foreign = foreignCurrency(name, currency, options.base_currency);
  if (foreign) return foreign;
  const taxAccount = accountOf(mapping, 'tax_payable_account_id');
  if (tax && taxAccount === null) return unmapped(`${name} has sales tax`, 'Sales tax collected');
  return finish({
    ...entry,
    lines: [
      { account_id: clearing, cents: amount, isMoney: true },
      { account_id: accountOf(mapping, 'sales_account_id')!, cents: (tax ?? 0) - amount },
      ...(tax && taxAccount !== null ? taxLines(taxAccount, tax) : []),
    ],
  });
}

/** Each refund is an entry of its own. Without a known tax it takes back what its sale has in the books. */
export function buildRefundEntries(charge: StripeCharge, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const clearing = accountOf(mapping, 'clearing_account_id')!;
  const sales = accountOf(mapping, 'sales_account_id')!;
  const taxAccount = accountOf(mapping, 'tax_payable_account_id');
  const made = charge.refunds.filter((refund) => refund.status === 'succeeded' && refund.amount > 0);
  const names = made.map((refund) => refund.id).join(', ');
  const foreign = foreignCurrency(`Refund ${names} of charge ${charge.id}`, charge.currency, options.base_currency);
  if (made.length > 0 && foreign && !charge.payment.isOwn) return foreign;
  const entries = made.map(({ id, amount, date }): ConnectorEntry => {
    const tax = charge.tax && taxAccount !== null ? shareCents(charge.tax, amount, charge.amount) : 0;
    const { names, alsoKnownAs = [], isOwn } = charge.payment;
    return {
      external_type: 'refund',
      external_id: id,
      date,
      memo: `Stripe refund ${id} (charge ${charge.id})`,
      reference: id,
      transaction_type: 'Refund',
      movement: 'refund',
      payments: [{ names, alsoKnownAs: [...alsoKnownAs, id], isOwn, accountId: clearing, cents: amount }],
      lines: [
        { account_id: clearing, cents: -amount, isMoney: true },
        { account_id: sales, cents: amount - tax },
        ...(tax ? taxLines(taxAccount!, -tax) : []),
      ],
    };
  });
  return { ok: true, entries };
}

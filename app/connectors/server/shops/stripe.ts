// What a business sells through its own Stripe account, and what Stripe then pays out. Charges of the payment gateway of these books
// come along too: they are recorded by that.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { localDateStr, utcDateStr } from '../../../frame/common/local-dates.ts';
import { shareCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import type { AccountMapping } from '../mapping/mapping-module.ts';
import {
  type BuildOptions,
  type BuildResult,
  type Connector,
  type ConnectorEntry,
  type Fields,
  finish,
  type NeededRecord,
  nothingToPost,
  type PaymentPart,
  type PayoutItem,
  refuseForNow,
  type SaleLine,
} from '../runtime/connector.ts';
import { accountOf, foreignCurrency, listOf, payoutEntries, sumOf, taxLines, unmapped } from './sale-lines.ts';
import { stripeMapping } from './stripe-mapping.ts';

const currencyOf = (value: unknown) => String(value || 'USD').toUpperCase();

/** Whole cents of an amount in the currency's smallest unit; 0 for anything else. */
export function money(amount: unknown, currency: unknown): number {
  const units = typeof amount === 'number' ? amount : Number.parseInt(String(amount), 10);
  return Number.isFinite(units) ? fromMinorUnits(units, currencyOf(currency)) : 0;
}

/** The local day of a moment in seconds. */
const dateOf = (seconds: unknown): string | null =>
  Number(seconds) ? localDateStr(new Date(Number(seconds) * 1000)) : null;

/** An object's id, whether it came whole or as its id alone. */
const idOf = (value: unknown): string | null => readText(typeof value === 'object' ? fieldsOf(value).id : value);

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
  const subscription = invoice.parent?.subscription_details?.subscription ?? invoice.subscription;
  return {
    id,
    status: String(charge.status ?? '').toLowerCase(),
    paid: charge.paid !== false,
    captured: charge.captured !== false,
    currency,
    date: dateOf(charge.created),
    amount: money(charge.amount_captured ?? charge.amount, currency),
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
    tax: readTax(charge, invoice, session),
    items: stockLines(lines.length > 0 ? lines : listOf(invoice.lines?.data)),
    refunds: listOf(charge.refunds?.data).map((refund) => ({
      id: String(refund.id),
      amount: money(refund.amount, currency),
      status: String(refund.status ?? 'succeeded').toLowerCase(),
      date: dateOf(refund.created),
    })),
  };
}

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
  const foreign = foreignCurrency(`The refund of charge ${charge.id}`, charge.currency, options.base_currency);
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

export interface StripePayout {
  id: string;
  status: string;
  currency: string;
  date: string | null;
  net: number;
  /** Stripe chose the day, and names what it consists of. */
  automatic: boolean;
  isReady: boolean;
  items: PayoutItem[];
  net_of_items: number;
  needs: NeededRecord[];
}

export function normalizePayout(payout: Fields): StripePayout | null {
  const id = readText(payout.id);
  if (!id) return null;
  const transactions = listOf(payout.balance_transactions?.data ?? payout.balance_transactions).filter(
    ({ type }) => String(type).toLowerCase() !== 'payout',
  );
  const currency = currencyOf(payout.currency);
  return {
    id,
    status: String(payout.status ?? '').toLowerCase(),
    currency,
    // Arrivals are days, written as their midnight in Greenwich.
    date: payout.arrival_date ? utcDateStr(new Date(payout.arrival_date * 1000)) : dateOf(payout.created),
    net: money(payout.amount, currency),
    automatic: payout.automatic !== false,
    isReady: payout.reconciliation_status !== 'in_progress',
    items: transactions.map(readItem),
    net_of_items: sumOf<Fields>(transactions, ({ net, currency }) => money(net, currency)),
    needs: transactions.flatMap(neededBy),
  };
}

const saleTypes = ['charge', 'payment'];
const refundTypes = ['refund', 'payment_refund'];
/** Money of an earlier payout that came back, or never left. */
const returnTypes = ['payout_failure', 'payout_cancel'];
const feeTypes = ['stripe_fee', 'application_fee', 'tax_fee', 'network_cost'];

function readItem(transaction: Fields): PayoutItem {
  const { currency } = transaction;
  const type = String(transaction.type ?? '').toLowerCase();
  const source = fieldsOf(transaction.source) as Fields;
  const names = [idOf(transaction.source), idOf(source.charge), idOf(source.payment_intent)];
  const [gross, fee] = [money(transaction.amount, currency), money(transaction.fee ?? 0, currency)];
  const item = { names: names.filter((name) => name !== null), grossCents: gross, feeCents: fee };
  if (saleTypes.includes(type)) return { ...item, kind: 'sale', description: '' };
  if (refundTypes.includes(type)) return { ...item, kind: 'refund', refundId: names[0]!, description: '' };
  const other = { ...item, names: [], kind: 'other' as const };
  if (feeTypes.includes(type)) return { ...other, grossCents: 0, feeCents: fee - gross, description: '' };
  // What came back from an earlier payout is on the clearing account again.
  if (returnTypes.includes(type)) return { ...other, description: '' };
  return { ...other, description: readText(transaction.description) ?? type.replaceAll('_', ' ') };
}

function neededBy({ type: given, source: value }: Fields): NeededRecord[] {
  const type = String(given ?? '').toLowerCase();
  const [source, id] = [fieldsOf(value), idOf(value)];
  if (!id) return [];
  if (saleTypes.includes(type))
    return [{ external_type: 'charge', external_id: id, eventType: 'charge.succeeded', id }];
  const charge = idOf(source.charge);
  if (refundTypes.includes(type) && charge)
    return [{ external_type: 'refund', external_id: id, eventType: 'charge.refunded', id: charge }];
  if (type === 'payout_failure')
    return [{ external_type: 'payout_failure', external_id: id, eventType: 'payout.failed', id }];
  if (type === 'payout_cancel') return [{ external_type: 'payout', external_id: id, eventType: 'payout.canceled', id }];
  return [];
}

/** One that was canceled has never left, and only its fees are booked with it. */
export function buildPayoutEntry(payout: StripePayout, mapping: AccountMapping, options: BuildOptions): BuildResult {
  const { id, status, net, items, automatic } = payout;
  if (!['paid', 'failed', 'canceled'].includes(status) || !payout.isReady) return nothingToPost;
  const name = `Payout ${id}`;
  const foreign = foreignCurrency(name, payout.currency, options.base_currency);
  if (foreign) return foreign;
  if (automatic && payout.net_of_items !== net)
    return refuseForNow('unbalanced', `The parts of payout ${id} do not add up to what Stripe paid out.`);
  const clearingAccountId = accountOf(mapping, 'clearing_account_id')!;
  const bankAccountId = status === 'canceled' ? clearingAccountId : accountOf(mapping, 'deposit_account_id')!;
  const feeAccountId = accountOf(mapping, 'fee_expense_account_id')!;
  const sent = {
    label: 'Stripe',
    bankAccountId,
    clearingAccountId,
    feeAccountId,
    netCents: net,
    items: automatic ? items : null,
  };
  const named = { external_id: id, date: payout.date, reference: id, memo: `Stripe payout ${id}` };
  return { ok: true, entries: payoutEntries(named, sent, status === 'failed') };
}

const charge = { type: 'charge', normalize: normalizeCharge, build: buildChargeEntry };
const refund = { type: 'refund', object: 'charge', normalize: normalizeCharge, build: buildRefundEntries };
const payout = {
  type: 'payout',
  normalize: normalizePayout,
  build: buildPayoutEntry,
  needs: (record: StripePayout) => record.needs,
};

export const stripe: Connector = {
  slug: 'stripe',
  label: 'Stripe',
  emoji: '💳',
  mapping: stripeMapping,
  isHydrated: true,
  handlers: {
    'charge.succeeded': charge,
    'charge.captured': charge,
    'charge.refunded': refund,
    'refund.updated': refund,
    'charge.refund.updated': refund,
    'payout.paid': payout,
    'payout.failed': payout,
    'payout.canceled': payout,
    'payout.reconciliation_completed': payout,
  },
  externalIdOf: (payload, { type }) => {
    const object = fieldsOf(payload.data?.object);
    return idOf(type === 'refund' && object.object === 'refund' ? object.charge : object);
  },
  resolveCustomers: findCustomersOfLinks,
  stockOf: ({ id, items }: StripeCharge, { type }) => (type === 'charge' ? { key: id, lines: items } : null),
  stockPrefix: 'ST-',
};

/** A payment link of these books may be meant for one customer. */
async function findCustomersOfLinks(
  client: Transaction,
  { company_id }: { company_id: number },
  entries: readonly ConnectorEntry[],
): Promise<Map<ConnectorEntry, number>> {
  const links = entries.flatMap((entry) => entry.customer_external_id ?? []);
  if (links.length === 0) return new Map();
  const { rows } = await client.query<{ stripe_link_id: string; customer_id: number }>(
    `SELECT stripe_link_id, customer_id FROM checkout_links
     WHERE company_id = $1 AND stripe_link_id = ANY ($2) AND customer_id IS NOT NULL`,
    [company_id, links],
  );
  const customers = new Map(rows.map((link) => [link.stripe_link_id, link.customer_id]));
  return new Map(
    entries.flatMap((entry) => {
      const customer = customers.get(entry.customer_external_id ?? '');
      return customer ? [[entry, customer] as const] : [];
    }),
  );
}

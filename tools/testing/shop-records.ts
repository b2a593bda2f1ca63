// A shop as its services see it: it sells on its site, at the counter and by payment link, and each service keeps the records that it
// really has, reports what happens and pays out what it holds.
import assert from 'node:assert/strict';
import type Stripe from 'stripe';
import { query } from '../../app/frame/server/database.ts';
import type { IntegrationRelay, RelayEvent } from './integration-relay.ts';
import type { CompanySession } from './session.ts';

/**
 * Loose on purpose of use: the records of three services differ, and callers override or read
 * single fields of them without casts.
 */
type Fields = Record<string, any>;

export interface CounterItem {
  name: string;
  sku?: string;
  quantity: number;
  /** Of all of them. */
  cents: number;
}

const rate = 8;
/**
 * Rounds to whole cents: 1999 cents at 8 percent are 159.92, so 160.
 */
const taxOf = (cents: number) => Math.round((cents * rate) / 100);
/**
 * WooCommerce states amounts as text in dollars, so 1999 becomes "19.99"; the Stripe and Square
 * records below keep whole cents.
 */
const decimal = (cents: number) => (cents / 100).toFixed(2);
const usd = (amount: number) => ({ amount, currency: 'USD' });
/**
 * Without a zone the text is read as local time. Noon keeps the moment on the same calendar day in
 * UTC for zones less than twelve hours away.
 */
const noon = (day: string) => new Date(`${day}T12:00:00`);
const seconds = (day: string) => noon(day).getTime() / 1000;

/**
 * The order here is the order of connecting, and the type below is derived from it.
 */
export const shopProviders = ['woocommerce', 'square', 'stripe'] as const;
export type ShopProvider = (typeof shopProviders)[number];

export interface ConnectedShop {
  shop: ShopRecords;
  /** The account that payouts reach. */
  bankId: number;
  /** Allows a connection that was begun, to the same account each time. */
  connect(provider: ShopProvider): Promise<void>;
}

/** Connects the company with all three services, and chooses its accounts. Its tips lie where its sales tax does. */
export async function connectShop(books: CompanySession, relay: IntegrationRelay): Promise<ConnectedShop> {
  // The shop has to exist before the first connection, because `connect` writes each reference
  // into this same object.
  const shop = new ShopRecords(relay, { woocommerce: '', square: '', stripe: '' });
  const connect = async (provider: ShopProvider) => {
    assert.match((await books.post(`/api/integrations/connect/${provider}`, {})).body.authorize_url, /^https:/);
    // The account id depends on the provider and the company alone, so connecting again names the
    // same account. The reference is replaced by the one of the new approval, and later events go
    // out under that.
    shop.references[provider] = relay.approve(provider, { account_id: `${provider} of ${books.companyId}` });
    // Exactly one connection may complete per refresh, which is why the loop below connects one
    // provider after the other and not all at once.
    assert.equal((await books.post('/api/integrations/connections/refresh')).body.completed.length, 1);
  };
  for (const provider of shopProviders) await connect(provider);
  const clearing = async (slug: string) =>
    (await books.post(`/api/integrations/${slug}/clearing-account`)).body.account.id as number;
  const [atStripe, atSquare] = [await clearing('stripe'), await clearing('square')];
  const suggest = async (slug: string) => (await books.get(`/api/integrations/${slug}/mapping`)).body.suggested;
  // Fails at once with the server's answer as the message, so that a rejected mapping doesn't show
  // up later as odd bookings.
  const save = async (slug: string, mapping: object, options = {}) => {
    const answer = await books.put(`/api/integrations/${slug}/mapping`, { mapping, options });
    assert.equal(answer.status, 200, JSON.stringify(answer.body));
  };
  // The clearing account comes after the spread, so it wins over whatever was suggested.
  await save('stripe', { ...(await suggest('stripe')), clearing_account_id: atStripe });
  const square = { ...(await suggest('square')), clearing_account_id: atSquare };
  await save('square', { ...square, tip_account_id: square.tax_payable_account_id }, { track_inventory: true });
  // Site orders paid by card go to the clearing account that the Stripe mapping uses too, so that
  // sale and payout meet in one account. Cash on delivery goes to the cash account suggested for
  // Square.
  const methods = { 'method_accounts.stripe': atStripe, 'method_accounts.cod': square.cash_account_id };
  await save('woocommerce', { ...(await suggest('woocommerce')), ...methods });
  return { shop, bankId: square.deposit_account_id, connect };
}

/**
 * Writes the row directly, with a fixed price of 20 and stock tracking on. It creates no stock;
 * quantities have to come from elsewhere.
 */
export async function addProduct(companyId: number, name: string, sku: string | null, cost: number): Promise<number> {
  const { rows } = await query<{ id: number }>(
    `INSERT INTO products (company_id, name, sku, unit_price, cost, track_inventory) VALUES ($1, $2, $3, 20, $4, true)
     RETURNING id`,
    [companyId, name, sku, cost],
  );
  return rows[0]!.id;
}

/**
 * Sales and refunds store a full record in the relay, add to the balance held at Stripe or Square,
 * and report an event. Events of those two carry little more than ids, so the record must be
 * stored before the report. A payout empties the balance.
 */
export class ShopRecords {
  private readonly relay: IntegrationRelay;
  /** The connections, by provider. */
  readonly references: Record<'woocommerce' | 'square' | 'stripe', string>;
  /**
   * One counter for ids and order numbers of all three services, so no number is given twice
   * within a shop.
   */
  private given = 0;
  /** What Stripe and Square hold. */
  private readonly atStripe: Fields[] = [];
  private readonly atSquare: Fields[] = [];
  /**
   * What the relay returned for each report, in the order of reporting.
   */
  readonly reported: RelayEvent[] = [];

  constructor(relay: IntegrationRelay, references: ShopRecords['references']) {
    this.relay = relay;
    this.references = references;
  }

  private id(prefix: string): string {
    this.given += 1;
    // The digits of the Stripe reference go into ids of Square and WooCommerce as well, so Stripe
    // must be connected before the first sale. With 12 as the digits, the third id for 'ch' is
    // ch_12_3.
    return `${prefix}_${this.references.stripe.replace(/\D/g, '')}_${this.given}`;
  }

  private report(provider: ShopProvider, type: string, payload: Fields, day: string): void {
    // Looks the reference up on each call, so a provider that was connected again reports under
    // its new one.
    this.reported.push(this.relay.report(this.references[provider], type, payload, noon(day)));
  }

  /** An order of the site. Returns what the shop knows of it. */
  sellOnline(day: string, goods: number, shipping: number, method: 'stripe' | 'cod' = 'stripe'): Fields {
    this.given += 1;
    // Shipping is taxed too: goods of 1000 and shipping of 500 give a tax of 120 and a total of
    // 1620.
    const [number, tax] = [String(1000 + this.given), taxOf(goods + shipping)];
    const total = goods + shipping + tax;
    // The charge comes first because the order names its payment intent as the transaction.
    // `refundOnline` finds the charge by that later.
    const charge = method === 'stripe' ? this.charge(day, total) : null;
    // In the tax line, the tax on goods is what remains after the tax on shipping, so both add up
    // to the total. For 106 and 106 the tax is 17: 8 for shipping and 9 for goods.
    const order = {
      id: Number(number),
      number,
      status: 'processing',
      currency: 'USD',
      date_created: `${day}T12:00:00`,
      date_paid: `${day}T12:00:00`,
      payment_method: method,
      payment_method_title: method === 'cod' ? 'Cash on delivery' : 'Credit card',
      transaction_id: charge?.payment_intent ?? '',
      customer_id: 0,
      billing: { email: 'buyer@example.org' },
      total: decimal(total),
      total_tax: decimal(tax),
      shipping_total: decimal(shipping),
      line_items: [{ id: 1, name: 'Mug', quantity: 1, total: decimal(goods), total_tax: decimal(taxOf(goods)) }],
      tax_lines: [
        {
          rate_id: 1,
          label: 'State tax',
          rate_percent: rate,
          tax_total: decimal(tax - taxOf(shipping)),
          shipping_tax_total: decimal(taxOf(shipping)),
        },
      ],
      refunds: [],
    };
    // The order first appears as pending and unpaid, then as paid. The copy leaves the returned
    // order in its paid state.
    this.report('woocommerce', 'order.created', { order: { ...order, status: 'pending', date_paid: null } }, day);
    this.report('woocommerce', 'order.updated', { order }, day);
    return order;
  }

  /** Takes so much of an order's goods back, on the site and at Stripe. */
  refundOnline(day: string, order: Fields, goods: number): void {
    // Only goods and their tax go back; shipping stays paid. Goods of 1000 refund 1080.
    const tax = taxOf(goods);
    // This id has to be a number. The prefix 1 keeps a leading zero from getting lost: 1_12_3
    // becomes 1123.
    const id = Number(this.id('1').replace(/\D/g, ''));
    // The amount is positive while its lines are negative: "10.80" against "-10.00" and "-0.80".
    const refund = {
      id,
      amount: decimal(goods + tax),
      date_created_gmt: `${day}T12:00:00`,
      refunded_payment: true,
      line_items: [
        { id: 9, total: decimal(-goods), total_tax: decimal(-tax), taxes: [{ id: 1, total: decimal(-tax) }] },
      ],
    };
    this.report('woocommerce', 'refund.created', { refund, order }, day);
    // Needs an order paid through Stripe, since one paid on delivery has no charge to find.
    const charge = [...this.relay.records.values()].find((each) => each.payment_intent === order.transaction_id)!;
    this.refundCharge(day, charge, goods + tax);
  }

  /** Somebody pays at a payment link of the company's own. */
  sellByLink(day: string, cents: number, link: string): void {
    this.charge(day, cents, { checkout_session: { id: this.id('cs'), payment_link: link, line_items: { data: [] } } });
  }

  /** A charge as Stripe has it. `payment_intent` names one that the company's gateway has made. */
  charge(day: string, amount: number, fields: Fields = {}): Fields {
    const created = seconds(day);
    // The fee is 2.9 percent plus 30 cents: 1620 costs 47 + 30 = 77 and leaves a net of 1543.
    const fee = Math.round(amount * 0.029) + 30;
    const balance_transaction = {
      id: this.id('txn'),
      amount,
      fee,
      net: amount - fee,
      currency: 'usd',
      available_on: created,
    };
    // `fields` comes last and may replace anything in the charge, such as its payment intent. The
    // entry in the balance below keeps the amount, fee and net computed above.
    const charge = {
      id: this.id('ch'),
      object: 'charge',
      amount,
      amount_captured: amount,
      currency: 'usd',
      created,
      status: 'succeeded',
      paid: true,
      captured: true,
      payment_intent: this.id('pi'),
      metadata: {},
      balance_transaction,
      refunds: { data: [] as Fields[] },
      ...fields,
    } satisfies Partial<Record<keyof Stripe.Charge, unknown>> & Fields;
    this.relay.records.set(`stripe charge ${charge.id}`, charge);
    // The balance, the relay and the caller share this one charge object, so a later refund shows
    // in all of them.
    this.atStripe.push({ ...balance_transaction, type: 'charge', source: charge });
    this.report('stripe', 'charge.succeeded', { data: { object: { id: charge.id, object: 'charge' } } }, day);
    return charge;
  }

  /** `id` names a refund that the company's gateway has made. */
  refundCharge(day: string, charge: Fields, amount: number, id = this.id('re')): void {
    const refund = { id, object: 'refund', amount, status: 'succeeded', created: seconds(day) };
    // Changes the stored charge in place, so whoever reads it after the event finds the refund in
    // it.
    charge.refunds.data.push(refund);
    const source = { ...refund, charge: charge.id, payment_intent: charge.payment_intent };
    // The fee of the charge isn't given back: after a charge of 1620 and its full refund, the
    // balance is 1543 - 1620 = -77.
    this.atStripe.push({ type: 'refund', amount: -amount, fee: 0, net: -amount, currency: 'usd', source });
    this.report('stripe', 'charge.refunded', { data: { object: { id: charge.id, object: 'charge' } } }, day);
  }

  /** Something else happens to the balance at Stripe, such as a dispute. */
  moveStripeBalance(type: string, amount: number, fields: Fields = {}): void {
    // Reports no event; the movement first shows in the next payout. Whoever passes a fee in
    // `fields` must pass the matching net too, as it isn't recomputed.
    this.atStripe.push({ type, amount, fee: 0, net: amount, currency: 'usd', ...fields });
  }

  /** Sends to the bank what Stripe holds. Answers the net. */
  payOutStripe(day: string, fields: Fields = {}): number {
    // Takes everything out of the same array, so the next payout starts from nothing.
    const transactions = this.atStripe.splice(0);
    // With the net of 1543 and a refund of 1080, 463 remain. The sum may be negative, and is 0
    // when nothing is held.
    const amount = transactions.reduce((sum, transaction) => sum + transaction.net, 0);
    // The payout stands in its own list with the amount reversed, so the nets in the list add up
    // to zero. The arrival is midnight UTC of the day, unlike `created`.
    const payout = {
      id: this.id('po'),
      object: 'payout',
      amount,
      currency: 'usd',
      status: 'paid',
      automatic: true,
      arrival_date: Date.parse(day) / 1000,
      created: seconds(day),
      balance_transactions: { data: [...transactions, { type: 'payout', amount: -amount, fee: 0, net: -amount }] },
      ...fields,
    };
    this.relay.records.set(`stripe payout ${payout.id}`, payout);
    this.report('stripe', 'payout.paid', { data: { object: { id: payout.id, object: 'payout' } } }, day);
    return amount;
  }

  /** Items sold at the counter, so much of the total in cash and the rest by card. */
  sellAtCounter(day: string, items: readonly CounterItem[], cash = 0, tip = 0): Fields {
    // `cents` already covers the whole quantity, so it isn't multiplied.
    const goods = items.reduce((sum, item) => sum + item.cents, 0);
    const tax = taxOf(goods);
    // The tip is added untaxed: goods of 2000, tax of 160 and a tip of 300 make 2460.
    const [total, id] = [goods + tax + tip, this.id('order')];
    // With 1000 of those 2460 in cash, the card pays 1460. Tenders of nothing drop out, and the
    // card stays first, where `returnAtCounter` looks for it. Cash must not exceed the total.
    const tenders = [
      { id: this.id('payment'), type: 'CARD', amount_money: usd(total - cash) },
      { id: this.id('payment'), type: 'CASH', amount_money: usd(cash) },
    ].filter((tender) => tender.amount_money.amount > 0);
    const order = {
      id,
      state: 'COMPLETED',
      location_id: 'L1',
      closed_at: noon(day).toISOString(),
      line_items: items.map(({ name, sku, quantity, cents }, place) => ({
        uid: `line-${place}`,
        item_type: 'ITEM',
        catalog_object_id: `catalog-${name}`,
        name,
        variation_name: 'Regular',
        sku,
        quantity: String(quantity),
        total_money: usd(cents),
      })),
      taxes: [{ uid: 't', name: 'State tax', percentage: String(rate), applied_money: usd(tax) }],
      total_money: usd(total),
      total_tax_money: usd(tax),
      total_tip_money: usd(tip),
      total_discount_money: usd(0),
      total_service_charge_money: usd(0),
      tenders,
    };
    this.relay.records.set(`square order ${id}`, order);
    for (const tender of tenders) {
      this.relay.records.set(`square payment ${tender.id}`, { id: tender.id, order_id: id });
      const payment = { payment: { id: tender.id, order_id: id } };
      this.report('square', 'payment.updated', { data: { type: 'payment', id: tender.id, object: payment } }, day);
      // Only card money is held by Square and paid out later; cash never enters the balance.
      if (tender.type === 'CARD') this.hold('CHARGE', tender.amount_money.amount, { payment_id: tender.id });
    }
    const updated = { order_updated: { order_id: id, state: 'COMPLETED' } };
    this.report('square', 'order.updated', { data: { type: 'order_updated', id, object: updated } }, day);
    return order;
  }

  /**
   * Expects a negative gross for a refund, which bears no fee. A charge of 1460 costs 38 + 10 = 48
   * and adds 1412. The key of the details follows the type, as in `type_charge_details`.
   */
  private hold(type: 'CHARGE' | 'REFUND', gross: number, details: Fields): void {
    const fee = type === 'CHARGE' ? Math.round(gross * 0.026) + 10 : 0;
    this.atSquare.push({
      id: this.id('poe'),
      type,
      gross_amount_money: usd(gross),
      fee_amount_money: usd(fee),
      net_amount_money: usd(gross - fee),
      [`type_${type.toLowerCase()}_details`]: details,
    });
  }

  /** All goods of an order paid by card come back. */
  returnAtCounter(day: string, order: Fields): void {
    // Refunds the whole total to the first tender and states a tip of 0, so it suits orders paid
    // by card alone and without a tip.
    const [tender] = order.tenders;
    // The return is an order with an id of its own; it points back to the sale by
    // `source_order_id`.
    const [id, returned] = [this.id('refund'), this.id('order')];
    const { total_money, total_tax_money: tax_money } = order;
    const refund = {
      id,
      payment_id: tender.id,
      order_id: returned,
      status: 'COMPLETED',
      destination_type: 'CARD',
      amount_money: total_money,
      updated_at: noon(day).toISOString(),
      order: {
        id: returned,
        state: 'COMPLETED',
        returns: [
          {
            source_order_id: order.id,
            return_line_items: order.line_items,
            return_taxes: order.taxes,
            return_amounts: { total_money, tax_money, tip_money: usd(0), discount_money: usd(0) },
          },
        ],
      },
    };
    this.relay.records.set(`square refund ${id}`, refund);
    // A sale of 2160 nets 2094, so its return leaves -66 in the balance: the fee that was kept.
    this.hold('REFUND', -total_money.amount, { refund_id: id, payment_id: tender.id });
    this.report('square', 'refund.updated', { data: { type: 'refund', id, object: { refund: { id } } } }, day);
  }

  /**
   * Empties what Square holds, as `payOutStripe` does, and answers the net. The entries lie within
   * the payout's record, here without one for the payout itself.
   */
  payOutSquare(day: string): number {
    const entries = this.atSquare.splice(0);
    const amount = entries.reduce((sum, entry) => sum + entry.net_amount_money.amount, 0);
    const id = this.id('payout');
    const payout = { id, status: 'PAID', type: 'BATCH', amount_money: usd(amount), arrival_date: day, entries };
    this.relay.records.set(`square payout ${id}`, payout);
    this.report('square', 'payout.paid', { data: { type: 'payout', id, object: { payout: { id } } } }, day);
    return amount;
  }
}

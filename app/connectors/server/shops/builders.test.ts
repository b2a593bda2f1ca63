// What becomes of single records, without a database. Accounts are named by their ids below.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BuildResult, Fields } from '../runtime/connector.ts';
import { buildOrderEntry as shopifyOrder, buildRefundEntry as shopifyRefund } from './shopify.ts';
import * as squarePayouts from './square-payouts.ts';
import * as square from './square-sales.ts';
import * as stripe from './stripe-charges.ts';
import * as woo from './woocommerce.ts';

/**
 * Each role has its own id, so a line in an expected entry shows which role it was booked to. Only
 * cash on delivery and Stripe have a method account, which leaves other gateways unmapped.
 */
const mapping: Fields = {
  sales_account_id: 1,
  clearing_account_id: 2,
  tax_payable_account_id: 3,
  cash_account_id: 4,
  shipping_income_account_id: 5,
  refund_adjustment_account_id: 6,
  method_accounts: { cod: 4, stripe: 2 },
};
const options = { base_currency: 'USD', answers: {} };

/** The entries' lines as [account, cents, memo of a tax], or the reason of the refusal. */
function linesOf(result: BuildResult): unknown {
  // A refusal comes out as a string and an accepted record as an array. An empty array therefore
  // means accepted with nothing to book, which is not the same as being refused.
  if (!result.ok) return result.reason;
  return result.entries.map(({ lines }) =>
    lines.map(({ account_id, cents, memo }) =>
      memo?.startsWith('Sales tax') ? [account_id, cents, memo] : [account_id, cents],
    ),
  );
}

test('a WooCommerce order lands where its payment method does, and never on a guess', () => {
  // The parts add up to the total: 100.00 of goods, 10.00 of shipping and 8.80 of tax, of which
  // 0.80 is on the shipping.
  const order = {
    id: 7,
    status: 'completed',
    total: '118.80',
    total_tax: '8.80',
    shipping_total: '10.00',
    date_paid_gmt: '2027-01-01T02:00:00',
    payment_method: 'COD',
    line_items: [{ total: '100.00' }],
    tax_lines: [{ rate_id: 1, label: 'State', rate_percent: 8, tax_total: '8.00', shipping_tax_total: '0.80' }],
  };
  const build = (fields: Fields = {}, to = mapping) =>
    linesOf(woo.buildOrderEntry(woo.normalizeOrder({ ...order, ...fields })!, to, options));
  const tax = [3, -880, 'Sales tax - State 8%'];
  // Debits are positive and credits negative, so an entry sums to zero: 11,880 - 10,000 - 1000 -
  // 880. The method COD finds the key cod despite its capitals, and so lands in account 4.
  assert.deepEqual(build(), [[[4, 11_880], [1, -10_000], [5, -1000], tax]]);
  // The shop's own day counts, whatever Greenwich says.
  assert.equal(woo.normalizeOrder({ ...order, date_paid: '2026-12-31T21:00:00' })!.date, '2026-12-31');
  // A zero date counts as no date, so with the paid dates gone the day of creation is used.
  const undated = { date_paid: '0000-00-00T00:00:00', date_paid_gmt: null, date_created: '2026-12-30T09:00:00' };
  assert.equal(woo.normalizeOrder({ ...order, ...undated })!.date, '2026-12-30');
  // In order: a gateway without an account, an order on hold that books nothing yet, a cancelled
  // one, a currency other than the base, a total 40.00 short of its parts, and tax without an
  // account to hold it.
  assert.deepEqual(
    [
      build({ payment_method: 'ppcp-gateway' }),
      build({ status: 'on-hold' }),
      build({ status: 'cancelled' }),
      build({ currency: 'EUR' }),
      build({ total: '78.80' }), // a gift card has paid 40.00
      build({}, { ...mapping, tax_payable_account_id: null }),
    ],
    ['mapping_incomplete', [], 'cancelled', 'currency_mismatch', 'parts_do_not_add_up', 'mapping_incomplete'],
  );

  // The refund is normalized together with its order, from which it takes the payment account and,
  // by way of rate id 1, the label and percentage of the tax.
  const refund = (fields: Fields) =>
    linesOf(woo.buildRefundEntry(woo.normalizeRefund({ id: 8, ...fields }, order)!, mapping, options));
  const items = { line_items: [{ total: '-50.00', total_tax: '-4.00', taxes: [{ id: 1, total: '-4.00' }] }] };
  const back = [
    [4, -5400],
    [1, 5000],
  ];
  assert.deepEqual(refund({ amount: '54.00', ...items }), [[...back, [3, 400, 'Sales tax - State 8%']]]);
  // Rounded lines may miss the amount by a cent. They still say what came back: no shipping.
  assert.deepEqual(refund({ amount: '54.01', ...items }), [
    [
      [4, -5401],
      [1, 5001],
      [3, 400, 'Sales tax - State 8%'],
    ],
  ]);
  // Over an amount alone, it has the shares of its order.
  assert.deepEqual(refund({ amount: '11.88' }), [
    [
      [4, -1188],
      [1, 1000],
      [5, 100],
      [3, 88, 'Sales tax - State 8%'],
    ],
  ]);
});

test('a Square order is debited tender by tender', () => {
  const usd = (amount: number) => ({ amount, currency: 'USD' });
  // Each tender uses its type as its id too, so a case needs to give only types and amounts. The
  // total stays at 2500 whatever the tenders say.
  const order = (tenders: [string, number][], fields: Fields = {}) => ({
    id: 'order-12345678',
    state: 'COMPLETED',
    total_money: usd(2500),
    total_tax_money: usd(200),
    tenders: tenders.map(([type, amount]) => ({ id: type, type, amount_money: usd(amount) })),
    ...fields,
  });
  const build = (...given: Parameters<typeof order>) =>
    linesOf(square.buildOrderEntry(square.normalizeOrder(order(...given))!, mapping, options));
  // Sales are the total less tax, 2500 - 200 = 2300. The order names no tax lines, hence the memo
  // of a manual rate.
  const rest = [
    [1, -2300],
    [3, -200, 'Sales tax - manual rate'],
  ];
  const both: [string, number][] = [
    ['CARD', 2000],
    ['CASH', 500],
  ];
  assert.deepEqual(build(both), [[[2, 2000], [4, 500], ...rest]]);
  // In order: a tender type without an account, tenders that cover 2000 of 2500, an order still
  // open, and a tip of one cent for which the mapping has no account.
  assert.deepEqual(
    [
      build([['OTHER', 2500]]),
      build([['CARD', 2000]]),
      build(both, { state: 'OPEN' }),
      build(both, { total_tip_money: usd(1) }),
    ],
    ['mapping_incomplete', 'parts_do_not_add_up', [], 'mapping_incomplete'],
  );
  // The money of a gift card came when that was sold, and was a sale then.
  const byGiftCard = build([
    ['SQUARE_GIFT_CARD', 1500],
    ['CARD', 1000],
  ]);
  // The gift card's 1500 is debited to sales itself, so together with the credit of 2300 this
  // order adds only 800 to sales.
  assert.deepEqual(byGiftCard, [[[1, 1500], [2, 1000], ...rest]]);
  // Given away: the entry is there for the goods to leave with.
  const free = { total_money: usd(0), total_tax_money: usd(0), total_discount_money: usd(2300) };
  assert.deepEqual(build([], free), [
    [
      [1, -2300],
      [1, 2300],
    ],
  ]);
  const refund = { id: 'r', status: 'COMPLETED', destination_type: 'CASH', amount_money: usd(700) };
  const built = square.buildRefundEntry(square.normalizeRefund(refund)!, mapping, options);
  // This refund tells only its amount and not what was returned, so all 700 goes to the refund
  // adjustment account, against cash as its destination says.
  assert.deepEqual(linesOf(built), [
    [
      [4, -700],
      [6, 700],
    ],
  ]);

  // Amounts come out in hundredths for every currency. Yen have no smaller unit, so 500 becomes
  // 50,000, while missing or unreadable amounts become 0.
  assert.deepEqual(
    [null, 1234, { amount: '99' }, { amount: 'x' }, { amount: 500, currency: 'JPY' }].map(square.money),
    [0, 1234, 99, 0, 50_000],
  );
  // Fees are a cost, and what came back from an earlier payout needs nobody's eye.
  const entries = ['PROCESSING_FEE', 'RETURNED_PAYOUT', 'OPEN_DISPUTE', 'PAYOUT'].map((type) => ({
    type,
    gross_amount_money: usd(-300),
    net_amount_money: usd(-300),
  }));
  // Four entries give three items, because the PAYOUT entry is the transfer itself and is dropped.
  // The fee of -300 turns into a positive cost with no gross, and only the dispute carries a
  // description for people to look at.
  assert.deepEqual(
    squarePayouts
      .normalizePayout({ id: 'p', entries })!
      .items.map((item) => [item.grossCents, item.feeCents, item.description]),
    [
      [0, 300, ''],
      [-300, 0, ''],
      [-300, 0, 'open dispute'],
    ],
  );
  const lines = [
    { name: 'Latte', variation_name: 'Large', quantity: '2' },
    { name: 'Tea', variation_name: 'regular', uid: 't', quantity: '1' },
    { name: 'Anything', item_type: 'CUSTOM_AMOUNT', quantity: '1' },
    { name: 'Nothing', quantity: 'abc' },
  ];
  // The factor -1 turns quantities into returns. A line without a uid goes by its name, the
  // variation "regular" is not added to the name, and the custom amount and the unreadable
  // quantity yield no line.
  assert.deepEqual(
    square.stockLines(lines, -1).map(({ uid, name, alt_names, quantity }) => [uid, name, quantity, alt_names.length]),
    [
      ['Latte', 'Latte (Large)', -2, 3],
      ['t', 'Tea', -1, 3],
    ],
  );
});

test('a Stripe charge tells its tax only where Stripe does, and the own gateway’s are left alone', () => {
  const charge = { id: 'ch_1', status: 'succeeded', amount: 10_800, currency: 'usd', created: 1_767_200_000 };
  const build = (fields: Fields = {}) =>
    linesOf(stripe.buildChargeEntry(stripe.normalizeCharge({ ...charge, ...fields })!, mapping, options));
  const taxed = [
    [
      [2, 10_800],
      [1, -10_000],
      [3, -800, 'Sales tax - manual rate'],
    ],
  ];
  // Without an invoice or checkout session there is nothing to tell the tax, so the whole charge
  // is booked as sales instead of an estimate being made.
  assert.deepEqual(build(), [
    [
      [2, 10_800],
      [1, -10_800],
    ],
  ]);
  // The empty list of tax amounts does not count as zero tax: the plain tax field of 800 is used
  // instead. In the next case the list is summed, 500 + 300.
  assert.deepEqual(build({ invoice: { id: 'in_1', total_tax_amounts: [], tax: 800 } }), taxed);
  assert.deepEqual(build({ invoice: { id: 'in_1', total_taxes: [{ amount: 500 }, { amount: 300 }] } }), taxed);
  // It pays half of the invoice.
  const half = { amount: 5400, invoice: { id: 'in_1', amount_due: 10_800, tax: 800 } };
  // The charge covers 5400 of 10,800, so it carries half of the tax, 400 of 800, and 5000 is left
  // for sales.
  assert.deepEqual(build(half), [
    [
      [2, 5400],
      [1, -5000],
      [3, -400, 'Sales tax - manual rate'],
    ],
  ]);
  assert.deepEqual(build({ checkout_session: { total_details: { amount_tax: 800 } } }), taxed);
  assert.deepEqual(
    [build({ captured: false }), build({ status: 'pending' }), build({ currency: 'eur' })],
    [[], [], 'currency_mismatch'],
  );
  const marks = [
    { corvanta: '1' },
    { corvanta: true },
    { invoice_id: '4', company_id: '2' },
    { invoice_id: '4' },
    null,
  ];
  // The first mark counts as text or as a boolean. An invoice id counts only together with a
  // company id, and missing metadata means that the charge is not the gateway's.
  assert.deepEqual(
    marks.map((metadata) => stripe.isGatewayCharge({ metadata })),
    [true, true, true, false, false],
  );
  assert.deepEqual(
    [stripe.money(1234, 'usd'), stripe.money(1234, 'jpy'), stripe.money('abc', null)],
    [1234, 123_400, 0],
  );
  const [line] = stripe.stockLines([
    { id: 'li', price: { product: { id: 'prod', name: 'Mug', metadata: { SKU: 'M' } } } },
  ]);
  // The SKU comes from the product's metadata, whose key is in capitals here, and a line without a
  // quantity counts as one.
  assert.deepEqual(line, { uid: 'li', external_id: 'prod', sku: 'M', name: 'Mug', alt_names: [], quantity: 1 });
});

test('a Shopify order adds up to what was paid, or is left to the merchant', () => {
  // The subtotal already has the discount of 5.00 taken off, so it is not subtracted again: 100.00
  // + 5.00 + 8.40 = 113.40.
  const order = {
    id: 9,
    name: '#1001',
    financial_status: 'paid',
    currency: 'USD',
    processed_at: '2026-12-31T21:00:00-05:00',
    total_price: '113.40',
    subtotal_price: '100.00',
    total_discounts: '5.00',
    total_tax: '8.40',
    tax_lines: [{ title: 'State', rate: 0.08, price: '8.40' }],
    shipping_lines: [{ price: '5.00' }],
  };
  const build = (fields: Fields = {}) => linesOf(shopifyOrder({ ...order, ...fields }, mapping, options));
  const tax = [3, -840, 'Sales tax - State 8%'];
  assert.deepEqual(build(), [[[2, 11_340], [1, -10_000], [5, -500], tax]]);
  // Free shipping by a discount code, and prices that include tax.
  const free = { price: '5.00', discount_allocations: [{ amount: '5.00' }] };
  // The allocation cancels the shipping price, 5.00 - 5.00, and a part of zero gets no line in the
  // entry.
  assert.deepEqual(build({ total_price: '108.40', shipping_lines: [free] }), [[[2, 10_840], [1, -10_000], tax]]);
  const included = {
    taxes_included: true,
    total_price: '105.00',
    shipping_lines: [{ price: '5.00', tax_lines: [{ price: '0.40' }] }],
  };
  // Tax has to be taken out of the prices. Shipping is 5.00 - 0.40 = 4.60, goods bear the other
  // 8.00 of the tax and give 92.00, and with 8.40 of tax this makes 105.00 again.
  assert.deepEqual(build(included), [[[2, 10_500], [1, -9200], [5, -460], tax]]);
  // Tips and gift cards are refused with reasons of their own, before the sums could be blamed.
  // The last total is 3.40 less than its parts.
  assert.deepEqual(
    [
      build({ financial_status: 'pending' }),
      build({ total_tip_received: '3.00' }),
      build({ payment_gateway_names: ['shopify_payments', 'gift_card'] }),
      build({ total_price: '110.00' }),
    ],
    [[], 'tips', 'gift_card', 'parts_do_not_add_up'],
  );
  const refund = {
    id: 10,
    order_id: 9,
    transactions: [{ kind: 'refund', status: 'success', amount: '59.00', currency: 'USD' }],
    refund_line_items: [{ subtotal: '50.00', total_tax: '4.00' }],
    order_adjustments: [{ kind: 'shipping_refund', amount: '-5.00', tax_amount: '0.00' }],
  };
  // The negative shipping adjustment becomes a positive 500 on the shipping account, so 5000 + 500
  // + 400 meets the 5900 paid back.
  assert.deepEqual(linesOf(shopifyRefund(refund, mapping, options)), [
    [
      [2, -5900],
      [1, 5000],
      [5, 500],
      [3, 400, 'Sales tax - manual rate'],
    ],
  ]);
});

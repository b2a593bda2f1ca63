/*
 * Checks that a refund which gives an amount alone still takes back its proportional part of the
 * sales tax. The Shopify cases send the same sale and refund in different orders and groupings,
 * and all must end in the same tax report and balances. The Square case refunds one tender of a
 * sale paid in two ways. Both read the tax through the report for December 2026, so the dates of
 * the samples have to stay in that month.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { connectShop } from '../../../../tools/testing/shop-records.ts';
import { database } from '../../../frame/server/database.ts';
import { readSalesTaxReport } from '../../../tax/server/sales-tax-report.ts';
import { runSyncPass } from '../runtime/passes.ts';
import { shopify } from './shopify.ts';
import { square } from './square.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * One pair for each row of the report, in dollars: tax collected, then tax taken back.
 */
async function readTax(companyId: number) {
  const { rows } = await readSalesTaxReport(database, companyId, { from_date: '2026-12-01', to_date: '2026-12-31' });
  return rows.map(({ collected, taken_back }) => [collected, taken_back]);
}

const order = {
  id: 1,
  name: '#1',
  financial_status: 'paid',
  currency: 'USD',
  created_at: '2026-12-20T12:00:00-05:00',
  total_price: '108.00',
  subtotal_price: '100.00',
  total_tax: '8.00',
  tax_lines: [{ title: 'State', rate: 0.08, price: '8.00' }],
};
/** Over an amount alone: it says nothing of tax. */
const refund = {
  id: 2,
  order_id: 1,
  created_at: '2026-12-21T12:00:00-05:00',
  transactions: [{ kind: 'refund', status: 'success', amount: '54.00', currency: 'USD' }],
};
const sale = { type: 'orders/paid', payload: order };
const back = { type: 'refunds/create', payload: refund };
/**
 * The order as it stands after the refund, which it carries inside. This one notice has to be
 * enough to record both the sale and the refund.
 */
const updated = { ...order, financial_status: 'partially_refunded', refunds: [refund] };

/**
 * Each inner list is what arrives before one pass. In the second and third case the first pass
 * therefore sees a refund whose sale isn't known yet.
 */
const weeks = [
  { name: 'together with its sale', passes: [[sale, back]] },
  { name: 'before its sale', passes: [[back], [sale]] },
  {
    name: 'while the notice of the payment was lost',
    passes: [[back], [{ type: 'orders/updated', payload: updated }]],
  },
  { name: 'only with its order', passes: [[{ type: 'orders/updated', payload: updated }]] },
];

for (const [place, { name, passes }] of weeks.entries())
  test(`a refund takes its share of the tax back when it comes ${name}`, async () => {
    const { companyId, ...books } = await owner.createCompany();
    // The place in the list keeps claim codes and shop names apart, since the cases share one
    // relay.
    const claim_code = `ABCDE-1234${place}`;
    relay.claimCodes.set(claim_code, { account_id: `harbour-${place}.myshopify.com` });
    assert.equal((await books.post('/api/integrations/claim/shopify', { claim_code })).status, 200);
    const clearing_account_id = (await books.post('/api/integrations/shopify/clearing-account')).body.account.id;
    const { suggested } = (await books.get('/api/integrations/shopify/mapping')).body;
    await books.put('/api/integrations/shopify/mapping', { mapping: { ...suggested, clearing_account_id } });
    // Keys come in the order of insertion, so the last one is the connection just claimed.
    const [reference] = [...relay.connections.keys()].slice(-1);
    for (const events of passes) {
      for (const { type, payload } of events) relay.report(reference!, type, payload);
      await runSyncPass(shopify, 'auto');
    }
    // 54.00 is half of 108.00, so half of the 8.00 goes back.
    assert.deepEqual(await readTax(companyId), [[8, 4]]);
    const balances = { 'Shopify Clearing': 54, 'Sales Revenue': 50, 'Sales Tax Payable': 4 };
    assert.deepEqual(await readBalances(companyId), balances);
  });

test('a refund to the card of a sale that was half paid in cash takes back its share of the whole tax', async () => {
  const books = await owner.createCompany();
  const { shop } = await connectShop(books, relay);
  // The mug comes to 108.00 with tax, of which 54.00 are paid in cash and 54.00 by card.
  const { tenders } = shop.sellAtCounter('2026-12-20', [{ name: 'Mug', quantity: 1, cents: 10_000 }], 5400);
  const amount_money = { amount: 2700, currency: 'USD' };
  const given = { id: 'refund', payment_id: tenders[0].id, status: 'COMPLETED', updated_at: '2026-12-21T12:00:00Z' };
  relay.records.set('square refund refund', { ...given, destination_type: 'CARD', amount_money });
  // The notice has just the id. Amount, state and payment are in the record set above, which has
  // to be there before the pass.
  relay.report(shop.references.square, 'refund.updated', { data: { id: 'refund' } });
  await runSyncPass(square, 'auto');
  // 27.00 is a quarter of the whole sale, hence 2.00 of 8.00. Measured against the card's 54.00 it
  // would wrongly be half.
  assert.deepEqual(await readTax(books.companyId), [[8, 2]]);
});

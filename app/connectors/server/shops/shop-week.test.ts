/*
 * Plays a whole week of trade across online shop, counter, payment link and invoice, and lets the
 * books catch up in a single round of passes. Sales, refund and payouts all happen at the relay
 * before the first pass runs, so the connectors must sort out by themselves what belongs together.
 * The test then checks the same week from several sides: balances, bank feed, tax report, stock,
 * customers and receivables.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { addGateways, startGateways } from '../../../../tools/testing/gateways.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { checkReceivables } from '../../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { addProduct, connectShop } from '../../../../tools/testing/shop-records.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { findExistingMatches } from '../../../banking/server/existing-entries.ts';
import { database, query } from '../../../frame/server/database.ts';
import { readSalesTaxReport } from '../../../tax/server/sales-tax-report.ts';
import { connectors } from '../connectors.ts';
import { runSyncPass } from '../runtime/passes.ts';

await startGateways();
const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

const syncAll = async () => {
  for (const connector of connectors) await runSyncPass(connector, 'auto');
};

test('a week in which the server was off is in the books after the first passes, and nothing waits in clearing', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  await addGateways(books);
  await addProduct(companyId, 'Mug', 'MUG', 9);
  const { shop, bankId } = await connectShop(books, relay);
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body.id as number;
  const link = { title: 'Deposit', amount_type: 'fixed', amount: 50, customer_id: customer };
  await books.post('/api/checkout-links', link);
  const invoice = { customer_id: customer, invoice_date: '2026-12-20', items: [{ unit_price: 200 }] };
  const invoice_id = (await books.post('/api/invoices', invoice)).body.id;
  const gateway = (await books.get('/api/payment-gateways')).body.find((row: any) => row.gateway_provider === 'stripe');
  const funds = (
    await query("SELECT id FROM accounts WHERE company_id = $1 AND account_name = 'Undeposited Funds'", [companyId])
  ).rows[0].id;
  const paid = await books.post(`/api/customers/${customer}/payments`, {
    payment_date: '2026-12-28',
    payment_amount: 200,
    deposit_to_account_id: funds,
    applications: [{ invoice_id, amount_applied: 200 }],
    process_gateway: true,
    gateway_id: gateway.id,
    payment_method_id: 'pm_good',
  });
  assert.equal(paid.status, 201, JSON.stringify(paid.body));

  // The link gets its Stripe id when it is created in the books, and the sale below needs that id
  // to be recognized.
  const [{ stripe_link_id }] = (await books.get('/api/checkout-links')).body;
  const order = shop.sellOnline('2026-12-27', 10_000, 1000);
  // Paid on delivery, so its 32.40 with tax go to Cash and don't pass through Stripe.
  shop.sellOnline('2026-12-27', 3000, 0, 'cod');
  shop.sellAtCounter('2026-12-28', [{ name: 'Mug', quantity: 2, cents: 4000 }], 0, 300);
  // The sale before gives just a name, this one a SKU and another spelling. Both must reach the
  // one product.
  shop.sellAtCounter('2026-12-28', [{ name: 'mug', sku: 'MUG', quantity: 1, cents: 2000 }], 1000);
  shop.sellByLink('2026-12-28', 5000, stripe_link_id);
  // The invoice's payment is in the books already, so this charge must not become a second sale.
  shop.charge('2026-12-28', 20_000, { payment_intent: paid.body.gateway_transaction_id, metadata: { corvanta: '1' } });
  shop.refundOnline('2026-12-29', order, 2500);
  // Comes last, because a payout takes what the balance holds at that moment.
  const payouts = [shop.payOutStripe('2026-12-30'), shop.payOutSquare('2026-12-30')];

  await syncAll();
  const { rows: skipped } = await query(
    "SELECT event_type, error_message FROM integration_events WHERE company_id = $1 AND status <> 'processed'",
    [companyId],
  );
  // Compared as whole rows, so that a failure shows which event was held up and why.
  assert.deepEqual(skipped, []);
  // Stripe and Square took in 426.60 together. Less the refund of 27.00 and fees of 7.20 and 6.10,
  // that is the bank's 386.30. Cash is 32.40 + 10.00. Tax is 16.00 − 2.00, and the tip adds 3.00.
  // No clearing account may appear.
  assert.deepEqual(await readBalances(companyId), {
    'Business Checking': 386.3,
    Cash: 42.4,
    Inventory: -27,
    'Sales Tax Payable': 17, // with a tip of 3.00
    'Sales Revenue': 375,
    Services: 50,
    'Cost of Goods Sold': 27,
    'Bank Charges': 7.2,
    'Merchant Fees': 6.1,
  });
  // The feed's lines are a day later than the payouts, and must still be matched to them.
  const lines = payouts.map((cents) => ({ ledgerAccountId: bankId, date: '2026-12-31', cents, description: 'PAYOUT' }));
  const found = await findExistingMatches(database, companyId, lines);
  assert.ok(found.every(Boolean), 'The bank feed finds each payout');
  const { rows } = await readSalesTaxReport(database, companyId, { from_date: '2026-12-01', to_date: '2026-12-31' });
  // The tip shares the liability account with the tax but must stay out of this report. All shops'
  // taxes fall into one row.
  assert.deepEqual(
    rows.map(({ component, collected, taken_back }) => ({ component, collected, taken_back })),
    [{ component: 'State tax 8%', collected: 16, taken_back: 2 }],
  );
  // Three mugs at a cost of 9.00, with none bought before: both quantity and value go below zero.
  assert.deepEqual(await readStock(companyId), { Mug: [-3, -27] });
  const { rows: linked } = await query(
    "SELECT entity_id FROM transactions WHERE company_id = $1 AND transaction_type = 'Sale' AND entity_type = 'customer'",
    [companyId],
  );
  // The link was made for this customer, and exactly one sale may carry a customer.
  assert.deepEqual(linked, [{ entity_id: customer }]);
  await checkReceivables(companyId);
});

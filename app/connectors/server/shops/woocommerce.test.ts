/*
 * Takes the WooCommerce mapping from the first report of a shop to a posted order, through the
 * HTTP routes of a test server and a relay that plays the shop. It shows that methods become
 * fields, that bad or empty choices are refused, and that an order without an account waits until
 * one is chosen. The steps form one sequence over the same books, so each depends on what the
 * earlier ones have saved or synced.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { ShopRecords } from '../../../../tools/testing/shop-records.ts';
import { query } from '../../../frame/server/database.ts';
import { emptyingJob } from '../runtime/events.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

test('each way to pay gets an account, and what waited for one is recorded then', async () => {
  const books = await owner.createCompany();
  await books.post('/api/integrations/connect/woocommerce', {});
  const woocommerce = relay.approve('woocommerce');
  const sync = async () => (await books.post('/api/integrations/connections/refresh')).body.sync;
  // The capital letter is deliberate input: the field is expected as method_accounts.stripe.
  relay.report(woocommerce, 'gateways.updated', { payment_gateways: [{ id: 'Stripe', title: 'Credit card' }] });
  const shop = new ShopRecords(relay, { woocommerce, square: '', stripe: 'none' });
  // The gateway list above lacks cod, so its field can only come from this order.
  shop.sellOnline('2026-12-20', 10_000, 0, 'cod');
  await sync();

  const path = '/api/integrations/woocommerce/mapping';
  const { fields, suggested, accounts } = (await books.get(path)).body;
  assert.deepEqual(
    fields.slice(-2).map(({ field, label }: any) => [field, label]),
    [
      ['method_accounts.stripe', 'Payments by Credit card (usually a clearing account, drained by its payout)'],
      ['method_accounts.cod', 'Payments by Cash on delivery (paid to you directly — usually your bank)'],
    ],
  );
  const idOf = (name: string) => accounts.find((account: any) => account.account_name === name).id;
  // The suggested default is cleared, or it would take the cod order and nothing would have to
  // wait.
  const save = (fields: object) =>
    books.put(path, { mapping: { ...suggested, default_receipt_account_id: null, ...fields } });
  assert.match((await save({})).body.error, /^Choose where payments land/);
  assert.deepEqual((await save({ 'method_accounts.cod': idOf('Rent') })).body.errors, [
    'Payment method "cod": "Rent" is a Expense account. Choose Bank or Other Current Asset instead.',
  ]);
  assert.equal((await save({ 'method_accounts.stripe': idOf('Undeposited Funds') })).status, 200);
  // Stripe has an account now but cod has none, so the order is skipped, not failed, and a later
  // sync can still post it.
  assert.deepEqual(await sync(), { posted: 0, skipped: 1, failed: 0 });
  const [issue] = (await books.get('/api/integrations/woocommerce/issues')).body.issues;
  assert.match(issue.error_message, /^Order #\d+ was paid by Cash on delivery, and no account is chosen for that/);
  await save({ 'method_accounts.cod': idOf('Cash') });
  assert.deepEqual(await sync(), { posted: 1, skipped: 0, failed: 0 });

  // A month later nothing is left of the buyer but how they paid.
  await query("UPDATE integration_events SET processed_at = now() - interval '32 days'");
  await emptyingJob.run();
  const { rows } = await query('SELECT DISTINCT payload FROM integration_events ORDER BY payload');
  const left = { order: { payment_method: 'cod', payment_method_title: 'Cash on delivery' } };
  assert.deepEqual(
    rows.map((row) => row.payload),
    [left, null],
  );
  // The form must still offer cod, which it can only know from the little that was kept of the
  // order.
  assert.equal((await books.get(path)).body.fields.length, fields.length);
});

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { connectShop } from '../../../../tools/testing/shop-records.ts';
import { exportCompanyData } from '../../../backup/server/company/company-export.ts';
import { importCompanyData } from '../../../backup/server/company/company-import.ts';
import { query } from '../../../frame/server/database.ts';
import type { Fields } from '../runtime/connector.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

/**
 * Without tax, shipping or discounts the subtotal equals the total, which `buildOrderEntry`
 * demands before it posts.
 */
const order = (id: number, cents: number) => ({
  id,
  name: `#${id}`,
  financial_status: 'paid',
  currency: 'USD',
  created_at: '2027-01-01T12:00:00-05:00',
  total_price: (cents / 100).toFixed(2),
  subtotal_price: (cents / 100).toFixed(2),
  total_tax: '0.00',
  total_discounts: '0.00',
});

test('a store is connected by its code, and its payouts post once its token may read them', async () => {
  // Filled in as the test goes on. While it is empty the store refuses everything, like one whose
  // token may not read payouts.
  const answers: Record<string, Fields | undefined> = {};
  const tokens: unknown[] = [];
  let asked = '';
  const store = createServer((request, response) => {
    tokens.push(request.headers['x-shopify-access-token']);
    // The address is `/admin/api/<version>/orders/1.json?…`, so the four parts before the fifth
    // are dropped, and then the query. Keys of `answers` are therefore paths without version or
    // query.
    const [path] = request.url!.split('/').slice(4).join('/').split('?');
    asked += request.url;
    // `findPayouts` takes both as "no answer", but a refused payout list ends its search, while a
    // missing order is just passed over.
    const refusal = path!.startsWith('orders/') ? 404 : 403;
    response.writeHead(answers[path!] ? 200 : refusal).end(JSON.stringify(answers[path!] ?? {}));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => store.close());
  await once(store, 'listening');
  // The address must be set before the first sync, as `findPayouts` would otherwise ask the real
  // domain of the store.
  process.env.SHOPIFY_API_URL = `http://127.0.0.1:${(store.address() as AddressInfo).port}`;

  const books = await owner.createCompany();
  const listing = await books.post('/api/integrations/connect/shopify', {});
  assert.deepEqual([listing.status, listing.body.requires_marketplace_install], [400, true]);
  await expectRefusal(books.post('/api/integrations/claim/shopify', { claim_code: 'ABCDE-12345' }), 404, /not known/);
  const account = { account_id: 'harbour.myshopify.com', display_name: 'Harbour', access_token: 'shpat_secret' };
  relay.claimCodes.set('ABCDE-12345', account);
  // Typed in lower case and without its dash, the code still has to be found.
  const claimed = await books.post('/api/integrations/claim/shopify', { claim_code: 'abcde12345' });
  assert.equal(claimed.body.connection.status, 'active');
  const clearing = (await books.post('/api/integrations/shopify/clearing-account')).body.account.id;
  const { suggested } = (await books.get('/api/integrations/shopify/mapping')).body;
  const mapping = { ...suggested, clearing_account_id: clearing };
  assert.equal((await books.put('/api/integrations/shopify/mapping', { mapping })).status, 200);

  const [reference] = [...relay.connections.keys()];
  relay.report(reference!, 'orders/paid', order(1, 10_000));
  const sync = async () => (await books.post('/api/integrations/connections/refresh')).body.sync;
  // The store answers the question for payouts with 403 here, and the order from the relay is
  // posted all the same.
  assert.deepEqual(await sync(), { posted: 1, skipped: 0, failed: 0 });

  // Nobody is told that all is recorded while the relay can't say so.
  const syncedAt = async () =>
    (await query('SELECT last_synced_at FROM integration_connections WHERE company_id = $1', [books.companyId])).rows;
  const before = await syncedAt();
  relay.fate = (path) => (path === 'events' ? 'down' : undefined);
  const { unfinished } = (await books.post('/api/integrations/connections/refresh')).body;
  relay.fate = () => undefined;
  // The time must stand still, because `readStart` counts back from it: moving it on after a
  // failed pass would shift the start of the search for payouts.
  assert.deepEqual([unfinished, await syncedAt()], [['Shopify'], before]);

  // The notices of the second order and of the first one's refund were lost.
  const today = new Date().toISOString().slice(0, 10);
  answers['shopify_payments/payouts.json'] = {
    payouts: [{ id: 5, status: 'paid', date: today, currency: 'USD', amount: '135.00' }],
  };
  // Amounts less fees make the payout: 96.80 + 48.20 - 20.00 + 10.00 = 135.00. The last line is
  // the payout itself and is left out of that sum. A page shorter than the limit also ends the
  // reading.
  answers['shopify_payments/balance/transactions.json'] = {
    transactions: [
      { id: 1, type: 'charge', amount: '100.00', fee: '3.20', source_order_id: 1 },
      { id: 2, type: 'charge', amount: '50.00', fee: '1.80', source_order_id: 2 },
      { id: 3, type: 'refund', amount: '-20.00', fee: '0.00', source_order_id: 1 },
      // So old that the store shows it to nobody.
      { id: 4, type: 'charge', amount: '10.00', fee: '0.00', source_order_id: 3 },
      { id: 5, type: 'payout', amount: '-135.00', fee: '0.00' },
    ],
  };
  answers['orders/2.json'] = { order: order(2, 5000) };
  const refund = { id: 9, transactions: [{ kind: 'refund', status: 'success', amount: '20.00', currency: 'USD' }] };
  // This order is recorded already, but is asked for again because the payout has a refund of it.
  // The refund names no items, just an amount.
  answers['orders/1.json'] = {
    order: { ...order(1, 10_000), financial_status: 'partially_refunded', refunds: [refund] },
  };
  // The second order, the refund of the first one, and the payout.
  assert.deepEqual(await sync(), { posted: 3, skipped: 0, failed: 0 });
  // The payout is now known by its event, so its orders aren't fetched again.
  assert.deepEqual(await sync(), { posted: 0, skipped: 0, failed: 0 });
  // Sales are 100 + 50 - 20. Clearing got the same 130 and gave up 140 for the payout, so the 10
  // of the order that nobody could read stay open there. Fees are 3.20 + 1.80.
  assert.deepEqual(await readBalances(books.companyId), {
    'Business Checking': 135,
    'Shopify Clearing': -10,
    'Sales Revenue': 130,
    'Bank Charges': 5,
  });

  // Payouts of the weeks in which nobody synced still count.
  await query(
    `UPDATE integration_connections SET created_at = '2026-01-01', activated_at = '2026-01-01', last_synced_at = '2026-11-20'
     WHERE company_id = $1`,
    [books.companyId],
  );
  await sync();
  // Fourteen days before the last sync, which is later than the day the connection was created.
  assert.match(asked, /date_min=2026-11-06/);
  assert.ok(tokens.every((token) => token === 'shpat_secret'));
  assert.doesNotMatch(JSON.stringify((await books.get('/api/integrations/catalog')).body), /shpat/);
});

test('a copy of a company has its own accounts chosen, and is connected with nothing', async () => {
  const books = await owner.createCompany();
  await connectShop(books, relay);
  const { file_path } = await exportCompanyData(books.companyId, null, join(makeTestFolder(), 'shop.json'));
  const copy = await owner.createCompany();
  const actor = { id: owner.userId, ip: '' };
  // The import goes into a company that exists already and has accounts of its own.
  await importCompanyData(file_path, { targetCompanyId: copy.companyId, actor, overwriteExisting: true });
  const namesOf = async (session: CompanySession) => {
    const { mapping, accounts } = (await session.get('/api/integrations/woocommerce/mapping')).body;
    const chosen = [mapping.sales_account_id, mapping.method_accounts.stripe, mapping.method_accounts.cod];
    // Ids are looked up among the accounts that the same company lists, so one that still pointed
    // into the original would come out as undefined.
    return chosen.map((id) => accounts.find((account: Fields) => account.id === id)?.account_name);
  };
  assert.deepEqual(await namesOf(copy), ['Sales Revenue', 'Stripe Clearing', 'Cash']);
  assert.deepEqual(await namesOf(copy), await namesOf(books));
  const { rows } = await query(
    'SELECT DISTINCT status, relay_install_id FROM integration_connections WHERE company_id = $1',
    [copy.companyId],
  );
  // DISTINCT folds equal rows into one, so a single connection that kept its status or its install
  // would add a second row.
  assert.deepEqual(rows, [{ status: 'disconnected', relay_install_id: null }]);
});

test('managers connect, accountants choose accounts too, and viewers read', async () => {
  const books = await owner.createCompany();
  const who = { accountant: await books.addMember('accountant'), bookkeeper: await books.addMember('bookkeeper') };
  const connect = 'Only an administrator or a manager can connect and disconnect integrations.';
  await expectRefusal(who.accountant.post('/api/integrations/connect/square', {}), 403, connect);
  const problems = await who.accountant.put('/api/integrations/square/mapping', { mapping: {} });
  // A 400 with complaints about the empty mapping shows that the accountant got past the check of
  // roles, where the bookkeeper below gets a 403.
  assert.deepEqual([problems.status, problems.body.errors.length], [400, 5]);
  await expectRefusal(who.bookkeeper.put('/api/integrations/square/mapping', { mapping: {} }), 403, /accountant/);
  assert.equal((await who.bookkeeper.post('/api/integrations/connections/refresh')).status, 200);
});

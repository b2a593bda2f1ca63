/*
 * Runs the link to the platform from end to end against a test server, a relay that plays the
 * shops and Stripe, and a platform whose records and failures the tests set themselves. Each test
 * makes its own company, so the books stay apart. The platform is shared and knows one key, so its
 * records carry over from test to test unless they are replaced, and a failure that is switched on
 * must be switched off again. Most steps go through the HTTP routes; balances and entries are then
 * read to see that nothing was booked twice or lost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startIntegrationRelay } from '../../../../tools/testing/integration-relay.ts';
import { startSalesPlatform } from '../../../../tools/testing/sales-platform.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { connectShop } from '../../../../tools/testing/shop-records.ts';
import { query } from '../../../frame/server/database.ts';
import { runSyncPass } from '../runtime/passes.ts';
import { stripe } from '../shops/stripe.ts';
import { deliverPlatformEvents, queuePlatformEvent } from './platform-queue.ts';
import { syncPlatform } from './platform-sync.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();
const platform = await startSalesPlatform();

const key = 'vp_live_0123456789abcdef';
platform.organizations.set(key, { id: 'org-1', name: 'Harbour Prints' });

/**
 * Saving the key isn't enough: the connection test that follows has to succeed before a company
 * can sync. The whole answer is given as the message, so that a failure shows what the server
 * said.
 */
async function connect(books: CompanySession) {
  assert.equal((await books.post('/api/platform/config', { api_key: key })).status, 200);
  const answer = await books.post('/api/platform/test-connection', { api_key: key });
  assert.deepEqual(answer.body.organization, { id: 'org-1', name: 'Harbour Prints' }, JSON.stringify(answer.body));
}

/**
 * The keys are the names of the settings themselves, so the same object is the request body here
 * and can be sent again for another company, which must not be allowed to use these accounts.
 */
async function chooseAccounts(books: CompanySession) {
  const add = async (accountName: string, accountType: string) =>
    (await books.post('/api/accounts', { accountName, accountType })).body.id as number;
  const accounts = {
    sales_income_account_id: await add('Platform Sales', 'Income'),
    commission_expense_account_id: await add('Commissions', 'Expense'),
    payout_liability_account_id: await add('Platform Payouts', 'Other Current Liability'),
    stripe_fees_account_id: await add('Card Fees', 'Expense'),
  };
  assert.equal((await books.post('/api/platform/config', accounts)).status, 200);
  return accounts;
}

/**
 * Always a full sync, so every record comes again on each call and repeated calls show whether
 * anything is booked a second time.
 */
const sync = async (books: CompanySession) =>
  (await books.post('/api/platform/sync', { sync_type: 'full' })).body.records_synced;

test('each sale is booked once, whoever reports it, and taken back when it is cancelled', async () => {
  const books = await owner.createCompany();
  const { shop } = await connectShop(books, relay);
  await connect(books);
  // What the three sales have in common. It is spread first, so that c3 can replace the currency.
  const sold = { fee_amount: 3, currency: 'USD', sold_at: '2026-12-28T10:00:00Z', updated_at: '2026-12-28T10:00:00Z' };
  // The shop counts in cents, so 100_00 is the same 100 that the platform gives as sale_amount.
  const charge = shop.charge('2026-12-28', 100_00);
  // c1 names the payment that Stripe reports too, c2 has no payment behind it, and c3 is in a
  // currency that can't be recorded. Together they cover a shared sale, a sale known to the
  // platform alone, and a refused one.
  const commissions = [
    {
      ...sold,
      id: 'c1',
      status: 'pending',
      sale_amount: 100,
      commission_amount: 10,
      payment_reference: charge.payment_intent,
    },
    { ...sold, id: 'c2', status: 'paid', sale_amount: 50, commission_amount: 5, payment_reference: null },
    { ...sold, id: 'c3', status: 'paid', sale_amount: 80, commission_amount: 8, currency: 'EUR' },
  ];
  // The objects themselves go into the list, so changing them further down changes what the
  // platform tells.
  platform.records.commissions.push(...commissions);
  platform.records.subscriptions.push({ id: 's1', status: 'active', amount: '29.90', updated_at: sold.updated_at });
  platform.records.payouts.push({ id: 'p1', status: 'pending', amount: 129, updated_at: sold.updated_at });
  // Three commissions, one subscription and one payout.
  assert.equal(await sync(books), 5);
  const entries = async () =>
    (await query('SELECT FROM transactions WHERE company_id = $1', [books.companyId])).rowCount;
  assert.equal(await entries(), 0, 'nothing is posted before accounts are chosen');

  await chooseAccounts(books);
  // Two syncs at once must not book a sale twice. The Stripe pass after them reports the payment
  // of c1 again and must find it booked.
  await Promise.all([sync(books), sync(books)]);
  await runSyncPass(stripe, 'auto');
  // One entry each for c1 and c2; c3 has none.
  assert.equal(await entries(), 2);
  const balances = async () => {
    const all = await readBalances(books.companyId);
    return ['Platform Sales', 'Commissions', 'Card Fees', 'Platform Payouts'].map((name) => all[name] ?? 0);
  };
  // Sales are 100 + 50 = 150, commissions 10 + 5 = 15 and fees 3 + 3 = 6, which leaves 150 - 15 -
  // 6 = 129 to be paid out. Only the sizes are compared, as income and expenses carry opposite
  // signs.
  assert.deepEqual((await balances()).map(Math.abs), [150, 15, 6, 129]);
  const status = (await books.get('/api/platform/sync-status')).body;
  // The sale in EUR is copied, hence three commissions, but can't be posted, hence 'partial'.
  assert.deepEqual(
    [status.counts, status.recentSyncs[0].status],
    [{ subscriptions: 1, commissions: 3, payouts: 1 }, 'partial'],
  );
  assert.match(status.recentSyncs[0].error_message, /^Sales in EUR can't be recorded/);
  const { stats } = (await books.get('/api/platform/dashboard')).body;
  // Only c1 is a pending commission, which gives 10. The one payout is still pending, so it counts
  // as 129 there and as 0 among those paid.
  assert.deepEqual(
    [stats.mrr, stats.pending_commissions, stats.pending_payouts, stats.total_payouts],
    [29.9, 10, 129, 0],
  );

  // The buyer gets the money back through Stripe, and the platform cancels the sale.
  shop.refundCharge('2026-12-30', charge, 100_00);
  // Stripe reports the refund of c1 before the platform cancels the sale, so the cancellation
  // meets a sale whose money has already gone back.
  await runSyncPass(stripe, 'auto');
  // Only c1 and c2 were booked. The later updated_at makes this the newer state, which store lets
  // replace the copy.
  for (const sale of commissions.slice(0, 2))
    Object.assign(sale, { status: 'cancelled', updated_at: '2026-12-30T10:00:00Z' });
  await sync(books);
  // A second full sync brings the same cancellations again, and they must not be taken back twice.
  await sync(books);
  // Platform Sales is left out, because the refund may have been booked to another income account.
  // The query below therefore adds up all income accounts, which must come to zero together.
  assert.deepEqual((await balances()).slice(1), [0, 0, 0]);
  const { rows } = await query<{ income: string }>(
    `SELECT sum(credit - debit) AS income FROM transaction_entries line JOIN accounts ON accounts.id = account_id
     WHERE accounts.company_id = $1 AND account_type = 'Income'`,
    [books.companyId],
  );
  assert.equal(Number(rows[0]!.income), 0);
});

/**
 * The same sale is told in three orders, and each must end in the same books.
 */
const weeks = ['before Stripe', 'after Stripe', 'after its payout'];
for (const week of weeks)
  test(`what Stripe keeps of a sale is booked once when the platform reports it ${week}`, async () => {
    const books = await owner.createCompany();
    const { shop } = await connectShop(books, relay);
    await connect(books);
    await chooseAccounts(books);
    // The payment's name at Stripe becomes the payment_reference of the platform's sale; by it the
    // two reports can be recognised as one sale.
    const { payment_intent: payment_reference } = shop.charge('2026-12-28', 100_00);
    const moment = '2026-12-28T10:00:00Z';
    const sale = { id: week, status: 'paid', sold_at: moment, updated_at: moment, payment_reference };
    const amounts = { sale_amount: 100, commission_amount: 10, fee_amount: 3.2 };
    // Replaces the whole list, since sales of the tests before would otherwise come to this
    // company too.
    platform.records.commissions.splice(0, Infinity, { ...sale, ...amounts });
    // Only here does Stripe report the sale before the platform does.
    if (week === 'after Stripe') await runSyncPass(stripe, 'auto');
    // In the third case the platform stays silent until the payout has been booked, and the sync
    // further down is the first to bring the sale.
    if (week !== 'after its payout') await sync(books);
    shop.payOutStripe('2026-12-30');
    await runSyncPass(stripe, 'auto');
    // For the first two cases this repeats a sale that is already known, which must change
    // nothing.
    await sync(books);
    const all = await readBalances(books.companyId);
    // Who reports first decides which accounts the sale and the fee go to. The two income accounts
    // are therefore added up, and bank charges are counted as card fees, so that one expectation
    // fits all three orders.
    const { 'Platform Sales': own = 0, Services: brought = 0, 'Bank Charges': charges = 0, ...balances } = all;
    assert.equal(own + brought, 100);
    balances['Card Fees'] = (balances['Card Fees'] ?? 0) + charges;
    // The commission is still to be paid.
    assert.deepEqual(balances, {
      'Business Checking': 96.8,
      Commissions: 10,
      'Card Fees': 3.2,
      'Platform Payouts': 10,
    });
  });

test('a sync that breaks off in the middle loses no sale, in whatever order the platform tells of them', async () => {
  const books = await owner.createCompany();
  await connect(books);
  // Newest first, which is the hard order: the part that arrives before the break holds the latest
  // change of all.
  const days = ['2026-12-31', '2026-12-30', '2026-12-29'];
  const sales = days.map((day) => ({ id: day, status: 'paid', sale_amount: 10, updated_at: `${day}T10:00:00Z` }));
  platform.records.commissions.splice(0, Infinity, ...sales);
  platform.breaksAfterPage = true;
  // Called directly, because the helper above always asks for a full sync and only an 'auto' one
  // depends on the latest copy.
  await assert.rejects(syncPlatform(books.companyId, 'auto'));
  platform.breaksAfterPage = false;
  await syncPlatform(books.companyId, 'auto');
  // If the broken run counted, the second would ask only for changes since its newest sale, and
  // the older ones would be missing here.
  assert.equal((await books.get('/api/platform/sync-status')).body.counts.commissions, 3);
});

test('a link is changed part by part, by those who may, and its key is never told', async () => {
  const books = await owner.createCompany();
  assert.deepEqual((await books.get('/api/platform/config')).body, { config: null, connected: false });
  // Disconnecting is accepted even where nothing was ever connected.
  assert.equal((await books.post('/api/platform/disconnect')).body.success, true);
  await connect(books);
  const accounts = await chooseAccounts(books);
  // Sends a single setting. The key and the accounts must outlast it, which the next check shows.
  await books.post('/api/platform/config', { auto_create_journal_entries: false });
  const { config } = (await books.get('/api/platform/config')).body;
  // Of the key only the last eight characters come back, and has_api_key tells that there is one.
  assert.deepEqual(
    [config.api_key, config.has_api_key, config.sales_account_name, config.auto_create_journal_entries],
    ['••••••••89abcdef', true, 'Platform Sales', false],
  );
  // The same owner's second company; being allowed into both doesn't let one use the accounts of
  // the other.
  const others = await owner.createCompany();
  assert.equal((await others.post('/api/platform/config', accounts)).status, 404, 'accounts of another company');

  const accountant = await books.addMember('accountant');
  const viewer = await books.addMember('viewer');
  // Somebody with a company of their own and no part in this one, who names it in the body or in
  // the address.
  const visitor = (await (await server.register()).createCompany()) as CompanySession;
  const named = { company_id: books.companyId };
  // The accountant may neither cut the link nor clear its key, and the viewer may neither sync nor
  // change a setting. The requests start as the array is built and run side by side.
  const refused = [
    accountant.post('/api/platform/disconnect'),
    accountant.post('/api/platform/config', { api_key: null }),
    viewer.post('/api/platform/sync'),
    viewer.post('/api/platform/config', { auto_create_journal_entries: true }),
    visitor.post('/api/platform/config', { ...named, auto_create_journal_entries: true }),
    visitor.get(`/api/platform/config?company_id=${books.companyId}`),
  ];
  assert.deepEqual(
    (await Promise.all(refused)).map((answer) => answer.status),
    refused.map(() => 403),
  );

  assert.equal(
    (await books.post('/api/platform/test-connection', { api_key: 'wrong' })).body.error,
    'This API key is not known.',
  );
  // A key that the platform refuses leaves the existing link connected, unlike the failure to
  // reach the platform tested next.
  assert.equal((await books.get('/api/platform/config')).body.connected, true);
  platform.isDown = true;
  const failed = await books.post('/api/platform/test-connection', { api_key: key });
  // Put right before anything is checked, so that a failing check doesn't leave the shared
  // platform down for the next test.
  platform.isDown = false;
  assert.deepEqual([failed.status, failed.body.error], [400, 'Failed to connect to Platform API']);
  assert.equal((await books.get('/api/platform/config')).body.connected, false);
});

test('events wait for the platform and reach it once', async () => {
  const books = await owner.createCompany();
  // Company 0 is given to show that such an event raises no error and never arrives; at the end
  // the platform holds only the other one.
  await queuePlatformEvent(0, 'product.updated', {});
  await queuePlatformEvent(books.companyId, 'product.updated', { id: 7 });
  assert.equal(await deliverPlatformEvents(), 0, 'nobody is connected');
  await connect(books);
  const counts = async () => (await books.get('/api/platform/queue-status')).body.counts;
  // Makes every waiting event due now, so the test needn't sit out the delay between attempts.
  const makeDue = () => query('UPDATE platform_sync_queue SET next_retry_at = now()');
  platform.isDown = true;
  // The sixth failure is the last: after it the event counts as failed and no longer as pending.
  for (let attempt = 1; attempt <= 6; attempt += 1) {
    // Two deliveries at once must make one attempt between them, so attempts rises by exactly one
    // each round. The list of recent events also leaves out the payload.
    await Promise.all([deliverPlatformEvents(), deliverPlatformEvents()]);
    const [item] = (await books.get('/api/platform/queue/recent')).body.items;
    assert.deepEqual([item.attempts, item.last_error, 'payload' in item], [attempt, 'Down for maintenance', false]);
    await makeDue();
  }
  assert.deepEqual(await counts(), { pending: 0, completed: 0, failed: 1 });
  platform.isDown = false;
  // An event that was given up goes back into the queue, and the next delivery completes it now
  // that the platform answers.
  assert.equal((await books.post('/api/platform/queue/retry-failed')).body.retried, 1);
  await deliverPlatformEvents();
  assert.deepEqual(await counts(), { pending: 0, completed: 1, failed: 0 });
  // After all these attempts the platform holds a single event, with the payload that was queued.
  assert.deepEqual(
    [...platform.events.values()].map(({ event_type, payload }) => [event_type, payload]),
    [['product.updated', { id: 7 }]],
  );
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud, type TellerLine } from '../../../../tools/testing/bank-cloud.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { classifySyncError, statusForSyncErrorType } from './sync-errors.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
const owner = await server.register();

/**
 * `others` become accounts with an id and nothing else, so that a test can have an account that no
 * other test has mapped or filled with lines.
 */
const harbourBank = (...others: string[]) => ({
  id: 7,
  institution_name: 'Harbour Bank',
  status: 'active',
  accounts: [
    ...others.map((id) => ({ id })),
    { id: 'acc_check', name: 'Checking', type: 'depository', subtype: 'checking', lastFour: '1234' },
    { id: 'acc_card', name: 'Gold', type: 'credit', subtype: 'credit_card', lastFour: '9876' },
    { id: 'acc_free', name: 'Savings', type: 'depository', subtype: 'savings', lastFour: '5555' },
  ],
});

/** Maps the bank account to the first ledger account that is still free. */
async function map(books: CompanySession, tellerAccountId: string, more: object = {}) {
  // Needs a company with a free ledger account left: with an empty list, `free.id` throws. A
  // second mapping in the same company gets the next account.
  const [free] = (await books.get('/api/bank-sync/unmapped-local-accounts')).body;
  // Looks in the bank without `others`, so 'acc_random' and its like aren't found in spite of the
  // cast. Their name and type then stay undefined, unless `more`, which is spread last, gives
  // them.
  const account = harbourBank().accounts.find((each) => each.id === tellerAccountId) as Record<string, string>;
  return books.post('/api/bank-sync/mappings', {
    localAccountId: free.id,
    tellerAccountId,
    tellerAccountName: account?.name,
    accountType: account?.type,
    connectionId: 7,
    institutionName: 'Harbour Bank',
    ...more,
  });
}

/** As a company has it that has mapped an account of the link before. */
const useLink = (companyId: number) =>
  query('INSERT INTO bank_sync_connections (company_id, remote_connection_id) VALUES ($1, 7)', [companyId]);

/** What the page does with the answer of a sync. */
const stage = (books: CompanySession, { transactions, tellerAccountId }: any) =>
  books.post('/api/bank-import/stage-teller', {
    companyId: books.companyId,
    transactions: transactions.map(({ id, date, ...line }: any) => {
      // `id` and `date` change their names on the way to staging; whatever else the sync answered,
      // such as the amount, goes along untouched.
      return { ...line, import_date: date, external_id: id, source: 'teller', source_account_id: tellerAccountId };
    }),
  });

// A line counts as delivered when it is staged, not when a sync has answered it.
test('a window that closes between sync and staging loses no line', async () => {
  cloud.connections = [harbourBank()];
  const books = await owner.createCompany();
  const mapping = (await map(books, 'acc_card')).body.id;
  const sync = async () => (await books.post(`/api/bank-sync/sync/${mapping}`)).body;
  // The cloud writes card spending above 0, the books below: 120.50 becomes -120.5, and the
  // payment of -300.00 becomes 300. The line that is still pending is not handed out.
  cloud.tellerLines.set('acc_card', [
    { id: 'a', date: '2027-01-04', description: 'HOTEL', amount: '120.50' },
    { id: 'b', date: '2027-01-05', description: 'PAYMENT', amount: '-300.00' },
    { id: 'c?', date: '2027-01-06', description: 'TAXI', amount: '12.00', status: 'pending' },
  ]);
  const lost = await sync();
  assert.deepEqual(
    lost.transactions.map((line: any) => [line.id, line.amount]),
    [
      ['a', -120.5],
      ['b', 300],
    ],
  );
  const again = await sync();
  assert.equal(again.transactions.length, 2);
  // Half of it arrives, then the rest.
  assert.equal((await stage(books, { ...again, transactions: again.transactions.slice(0, 1) })).body.stagedCount, 1);
  // Line 'a' is staged by now, but its run isn't complete, so both lines come again. Staging them
  // then finds one new line and one duplicate.
  assert.equal((await sync()).transactions.length, 2);
  const { stagedCount, duplicateCount } = (await stage(books, again)).body;
  assert.deepEqual([stagedCount, duplicateCount], [1, 1]);
  assert.deepEqual((await sync()).transactions, []);

  // A reset begins anew, even if a run is still on its way to the page.
  cloud.tellerLines.get('acc_card')!.push({ id: 'd', date: '2027-01-08', description: 'BUS', amount: '2.00' });
  // Fetched before the reset but staged after it. If that staging moved the sync onwards, the
  // reset would be lost; instead 'b' and 'd' come again from 2027-01-05, 'b' although it was
  // staged long ago.
  const late = await sync();
  const reset = await books.post(`/api/bank-sync/mappings/${mapping}/reset`, { fromDate: '2027-01-05' });
  assert.equal(reset.body.message, 'Sync reset. Will fetch transactions from 2027-01-05.');
  await stage(books, late);
  assert.deepEqual(
    (await sync()).transactions.map((line: any) => line.id),
    ['b', 'd'],
  );
});

test('however windows sync, stage, close and reset side by side, each line arrives once', async () => {
  cloud.connections = [harbourBank('acc_random')];
  const books = await owner.createCompany();
  const mapping = (await map(books, 'acc_random')).body.id;
  const lines: TellerLine[] = [];
  cloud.tellerLines.set('acc_random', lines);
  // The fixed seed repeats the numbers, but which window draws which one depends on how their
  // requests interleave.
  const random = randomNumbers(18);
  // The amount is the line's place, so ordering by it restores the order of posting; by id, r10
  // would stand before r2. Nothing is awaited between reading the length and pushing, so windows
  // can't take the same id.
  const post = () => {
    const id = `r${lines.length}`;
    lines.push({ id, date: '2027-01-04', description: 'SHOP', amount: String(lines.length) });
  };
  const window = async () => {
    for (let step = 0; step < 12; step++) {
      post();
      const { body } = await books.post(`/api/bank-sync/sync/${mapping}`);
      if (random(8) === 0) await books.post(`/api/bank-sync/mappings/${mapping}/reset`, {});
      // A 0 from `random(4)` loses one line, a 0 from `random(3)` the whole answer. A reset just
      // before makes the run being staged an outdated one.
      const arriving = body.transactions.filter(() => random(4) > 0);
      if (random(3) > 0) await stage(books, { ...body, transactions: arriving });
    }
  };
  await Promise.all([window(), window(), window()]);
  // One complete round without losses fetches what the windows dropped last.
  await stage(books, (await books.post(`/api/bank-sync/sync/${mapping}`)).body);
  const { rows } = await query<{ id: string }>(
    'SELECT source_line_id AS id FROM pending_transactions WHERE company_id = $1 ORDER BY source_amount',
    [books.companyId],
  );
  // Three windows of 12 steps post 36 lines. Comparing whole lists catches a missing line as well
  // as one staged twice.
  assert.deepEqual(
    rows.map((row) => row.id),
    lines.map((line) => line.id),
  );
  assert.deepEqual((await books.post(`/api/bank-sync/sync/${mapping}`)).body.transactions, []);
});

test('what a company has mapped is nobody else’s, and what nobody has mapped is no stranger’s', async () => {
  cloud.connections = [harbourBank(), { id: 8, institution_name: 'Empty Bank', status: 'active', accounts: [] }];
  const one = await owner.createCompany();
  const [client, stranger] = [
    await (await server.register()).createCompany(),
    await (await server.register()).createCompany(),
  ];
  // `client` now shares link 7 without having mapped an account; `stranger` has no tie to it at
  // all.
  await useLink(client.companyId);
  assert.equal((await map(one, 'acc_check')).status, 201);
  assert.equal((await map(client, 'acc_check')).status, 404);
  const label = (books: CompanySession) =>
    books.post('/api/bank-sync/connections/create-label', { remoteConnectionId: 7, label: ' Theirs ' });
  assert.deepEqual([(await label(client)).status, (await label(stranger)).status], [200, 404]);
  const seenBy = async (books: CompanySession) =>
    (await books.get('/api/bank-sync/available-accounts')).body.accounts.map((account: any) => [
      account.name,
      account.connectionLabel,
      account.isMapped,
    ]);
  // The first test has mapped the Gold card for another company and leaves it so, hence it is kept
  // out of the comparison.
  const remaining = async (books: CompanySession) =>
    (await seenBy(books)).filter(([name]: string[]) => name !== 'Gold');
  // The label that `client` gave the link, trimmed to 'Theirs', doesn't show here: labels belong
  // to the company.
  assert.deepEqual(await remaining(one), [
    ['Checking', null, true],
    ['Savings', null, false],
  ]);
  assert.deepEqual(await remaining(client), [['Savings', 'Theirs', false]]);
  assert.equal((await client.post('/api/bank-sync/accounts/acc_check/sync')).status, 404);
  assert.equal((await client.delete('/api/bank-sync/connections/7')).status, 409);

  // Even if the primary administrator was invited there.
  const [{ rows: roles }, { userId }] = [await query("SELECT id FROM user_roles WHERE role_name = 'admin'"), owner];
  // Membership of the owner, who has mapped accounts on the link elsewhere, must not open that
  // link to the stranger's company.
  await query('INSERT INTO company_users (company_id, user_id, role_id) VALUES ($1, $2, $3)', [
    stranger.companyId,
    userId,
    roles[0].id,
  ]);
  assert.deepEqual((await stranger.get('/api/bank-sync/connections')).body, []);
  assert.equal((await map(stranger, 'acc_free')).status, 404);
  assert.equal((await stranger.post('/api/bank-sync/connections/7/fetch-accounts')).status, 404);
  // Succeeds for `client`, so the 404 for `stranger` above wasn't due to the account being taken.
  assert.equal((await map(client, 'acc_free')).status, 201);
  // Without mappings the links belong to nobody, yet the stranger's reset must leave both in the
  // cloud.
  await query('DELETE FROM bank_sync_accounts');
  assert.equal((await stranger.delete('/api/bank-sync/reset-all')).status, 200);
  assert.equal(cloud.connections.length, 2);
  assert.equal((await one.get('/api/bank-sync/connections/8/health')).body.healthy, true);
  assert.equal((await one.get('/api/bank-sync/connections/9/health')).status, 404);
});

test('a sync of all companies stages by itself, and one that fails holds up no other', async () => {
  cloud.connections = [harbourBank('acc_shop', 'acc_farm')];
  // A fresh user, because the results list the user's companies and `owner` has gathered others by
  // now.
  const user = await server.register();
  const [shop, farm] = [await user.createCompany('Shop'), await user.createCompany('Farm')];
  for (const { companyId } of [shop, farm]) await useLink(companyId);
  await map(shop, 'acc_shop', { accountType: 'depository' });
  await map(farm, 'acc_farm');
  cloud.tellerLines.set('acc_shop', [{ id: 's1', date: '2027-01-04', description: 'SALE', amount: '10.00' }]);
  const sync = async () => (await user.post('/api/bank-sync/sync-all-companies')).body.results;
  // Farm is listed before Shop, and its error leaves Shop's line to be found all the same.
  const farmFails = { companyName: 'Farm', transactionsFound: 0, errors: 1 };
  assert.deepEqual(await sync(), [farmFails, { companyName: 'Shop', transactionsFound: 1, errors: 0 }]);
  // Shop has nothing new although the test never called `stage`: this route has staged the line
  // itself.
  assert.deepEqual(await sync(), [farmFails, { companyName: 'Shop', transactionsFound: 0, errors: 0 }]);
  const contractor = await shop.addMember('contractor');
  assert.deepEqual((await contractor.post('/api/bank-sync/sync-all-companies')).body.results, []);
});

test('failures tell what the user can do', async () => {
  cloud.connections = [harbourBank('acc_old')];
  const books = await owner.createCompany();
  const mapping = (await map(books, 'acc_old')).body.id;
  const sync = async (status: number, body: object) => {
    cloud.planned.push({ path: 'acc_old', status, body });
    const { status: answered, body: answer } = await books.post(`/api/bank-sync/sync/${mapping}`);
    // The third value is `needsReconnect` where the answer has it, otherwise `retryable`; true
    // thus means 'reconnect' for a disconnected link and 'try again' for a rate limit.
    return [answered, answer.errorType, answer.needsReconnect ?? answer.retryable];
  };
  // The words outweigh the cloud's status: a 403 that speaks of too many requests becomes 429. The
  // disconnection has to come last, since it ends the link for later syncs.
  assert.deepEqual(await sync(403, { error: 'Too Many Requests' }), [429, 'rate_limited', true]);
  assert.deepEqual(await sync(500, { error: 'Something else' }), [502, 'unknown', false]);
  assert.deepEqual(await sync(400, { error: 'Gone', needsReconnect: true }), [401, 'disconnected', true]);
  // Counted after the link has ended: the next 401 must come from what the server remembers,
  // without another call.
  const { length } = cloud.calls;
  assert.equal((await books.post(`/api/bank-sync/sync/${mapping}`)).status, 401);
  assert.equal(cloud.calls.length, length, 'A link that has ended is not asked again');

  cloud.planned.push({ path: '/api/bank/connections', status: 0 });
  const unreachable = await books.get('/api/bank-sync/available-accounts');
  assert.deepEqual([unreachable.status, unreachable.body.errorType], [503, 'service_unavailable']);

  // Message, given type, expected type and status. A wish to reconnect wins over 'Timeout' in the
  // same message, a known type helps where the message says nothing, and the type 'network' falls
  // back to 'unknown'.
  const classes: [string, string | undefined, string, number][] = [
    ['Timeout, please reconnect', undefined, 'disconnected', 401],
    ['No answer', 'timeout', 'timeout', 504],
    ['getaddrinfo ENOTFOUND', undefined, 'service_unavailable', 503],
    ['socket hang up', 'network', 'unknown', 502],
  ];
  for (const [message, errorType, expected, status] of classes) {
    const found = classifySyncError(Object.assign(new Error(message), { errorType }));
    assert.deepEqual([found.errorType, statusForSyncErrorType(found.errorType)], [expected, status], message);
  }
});

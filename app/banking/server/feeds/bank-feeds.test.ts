/*
 * Follows links to banks from the first sign-in to their revocation, through the routes of a
 * running server and against a cloud whose answers the tests set beforehand. Plaid and Stripe go
 * the same way: link an account, map it to one of the ledger, fetch lines, disconnect, and let the
 * job finish revocations. Server, cloud and owner are shared by all tests, while each test creates
 * companies of its own. What the cloud records also stays from test to test, so checks on its
 * calls look for one connection or start at a remembered length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { revocationJob } from './revocations.ts';

const server = await startTestServer();
const cloud = await startBankCloud();
const owner = await server.register();

/**
 * Reads the waiting lines from the table itself, each as one string such as '2027-01-04 -13.00
 * COFFEE'. The id settles the order within a day.
 */
async function staged(books: CompanySession): Promise<string[]> {
  const { rows } = await query<{ line: string }>(
    `SELECT concat_ws(' ', source_date, source_amount, source_description) AS line
     FROM pending_transactions WHERE company_id = $1 ORDER BY source_date, id`,
    [books.companyId],
  );
  return rows.map((row) => row.line);
}

/** Links one account through Plaid and answers it. */
async function linkPlaid(books: CompanySession, accountId: string, connectionId: string) {
  const accounts = [{ id: accountId, name: 'Chequing', lastFour: '0001', currency: 'CAD' }];
  // Each call stores its connection under the same public token, so the exchange has to follow
  // before another call replaces it.
  cloud.plaidConnections.set('public', { connectionId, institution: 'Maple Bank', accounts });
  assert.equal((await books.post('/api/plaid/exchange', { publicToken: 'public', countryCode: 'CA' })).status, 200);
  // Takes the first account of the list, which is enough as long as the company has linked only
  // one.
  return (await books.get('/api/plaid/accounts')).body.accounts[0];
}

const linkable = async (books: CompanySession) => (await books.get('/api/bank-feeds/linkable-accounts')).body.accounts;

test('a Canadian account: linked, mapped, followed through corrections, signed in again and disconnected', async () => {
  const books = await owner.createCompany();
  const feed = await linkPlaid(books, 'plaid_1', 'item_1');
  const sync = () => books.post(`/api/plaid/accounts/${feed.id}/sync`);
  // Plaid writes money that leaves as an amount above 0: 13 for COFFEE is staged as -13.00, and
  // -500 for PAY as 500.00.
  const line = (transaction_id: string, date: string, amount: number, name: string, pending = false) => {
    return { transaction_id, date, amount, name, pending };
  };
  cloud.plaidBalances.set('plaid_1', { current: 812.4, available: 800 });
  // The pending HOTEL of 80 is withdrawn in the same change that brings the posted one of 88 under
  // another id. Of five added lines four remain: a, b, c and d.
  cloud.plaidChanges.set('plaid_1', [
    { added: line('a', '2027-01-04', 12.5, 'COFFEE') },
    { added: line('b?', '2027-01-05', 80, 'HOTEL', true) },
    { added: line('c', '2027-01-06', -500, 'PAY') },
    { removed: { transaction_id: 'b?' }, added: line('b', '2027-01-05', 88, 'HOTEL') },
    { added: line('d', '2027-01-07', 3, 'BUS') },
  ]);
  // These lines must not count as fetched: the sync after mapping still has to bring all four.
  assert.equal((await sync()).body.staged, 0, 'Nothing is imported before it is said where to');

  const [account] = await linkable(books);
  const map = (more?: object) =>
    books.post(`/api/plaid/accounts/${feed.id}/map`, { localAccountId: account.id, ...more });
  // The bank's account is in CAD. Without a confirmation the mapping is refused with 409 and names
  // that currency, so that the user can be asked.
  const mismatch = await map();
  assert.deepEqual(
    [mismatch.status, mismatch.body.error, mismatch.body.bankCurrency],
    [409, 'currency_mismatch', 'CAD'],
  );
  assert.equal((await map({ confirmCurrencyMismatch: true })).status, 200);

  // Two windows at once, and a bank that changes something between two pages.
  cloud.planned.push({ path: '/transactions/sync', status: 409, body: { errorType: 'mutation_during_pagination' } });
  // One of the two syncs stages all four lines and the other none. Which one it is may vary, hence
  // the sorting.
  const counts = (await Promise.all([sync(), sync()])).map((answer) => answer.body.staged);
  assert.deepEqual(counts.sort(), [0, 4]);
  // A correction and a removal in one change: COFFEE goes from 12.50 to 13 and counts as staged
  // once more, while BUS must vanish from the waiting lines.
  cloud.plaidChanges
    .get('plaid_1')!
    .push({ modified: line('a', '2027-01-04', 13, 'COFFEE'), removed: { transaction_id: 'd' } });
  assert.equal((await sync()).body.staged, 1);
  assert.deepEqual(await staged(books), [
    '2027-01-04 -13.00 COFFEE',
    '2027-01-05 -88.00 HOTEL',
    '2027-01-06 500.00 PAY',
  ]);

  // Mapped to the wrong account at first: what still waits follows.
  const other = (await linkable(books)).find((each: any) => each.id !== account.id);
  await map({ localAccountId: other.id, confirmCurrencyMismatch: true });
  const { rows: places } = await query(
    'SELECT DISTINCT bank_account_id AS id FROM pending_transactions WHERE company_id = $1',
    [books.companyId],
  );
  // A single distinct id shows that all three waiting lines have moved and none stayed with the
  // first account.
  assert.deepEqual(places, [{ id: other.id }]);

  cloud.planned.push({ path: '/transactions/sync', status: 400, body: { error: 'reauth_required' } });
  const refusal = await sync();
  assert.deepEqual([refusal.status, refusal.body.error], [409, 'reauth_required']);
  const state = async () => (await books.get('/api/plaid/accounts')).body.accounts[0];
  // The refusal outlasts the request: the list of accounts shows it as well, until a sync succeeds
  // again.
  assert.equal((await state()).status, 'reauth_required');
  // For a connection of this company the token is one to sign in again, not to link something new.
  // An id that the company doesn't have is answered with 404.
  assert.equal((await books.post('/api/plaid/link-token', { connectionId: 'item_1' })).body.updateMode, true);
  assert.equal((await books.post('/api/plaid/link-token', { connectionId: 'item_of_others' })).status, 404);
  await sync();
  const { status, current_balance, available_balance } = await state();
  assert.deepEqual([status, current_balance, available_balance], ['active', '812.40', '800.00']);

  // Access ends although the service is away for now.
  cloud.planned.push({ path: '/connections/item_1', status: 503 });
  // The service's 503 doesn't stop the deletion: the account is gone at once, and only
  // connectionRevoked tells that the bank's side is still open.
  const { connectionRevoked, accountsRemaining } = (await books.delete(`/api/plaid/accounts/${feed.id}`)).body;
  assert.deepEqual([connectionRevoked, accountsRemaining], [false, 0]);
  const revocations = () => cloud.calls.filter((call) => call.path.endsWith('/connections/item_1')).length;
  await revocationJob.run();
  await revocationJob.run();
  // The job has run twice, but the calls for item_1 must come to 1: a revocation that went through
  // isn't sent again.
  assert.equal(revocations(), 1);
});

test('a connection that another company uses, or that was linked again, is not revoked', async () => {
  const [one, other] = [await owner.createCompany(), await owner.createCompany()];
  // Both companies hold the same account over the same connection, so revoking it for one would
  // cut off the other.
  const feeds = [await linkPlaid(one, 'plaid_2', 'item_2'), await linkPlaid(other, 'plaid_2', 'item_2')];
  const kept = await one.delete(`/api/plaid/accounts/${feeds[0].id}`);
  // The remaining account is that of the other company, and it is the reason why nothing is
  // revoked here.
  assert.deepEqual([kept.body.connectionRevoked, kept.body.accountsRemaining], [false, 1]);
  cloud.planned.push({ path: '/connections/item_2', status: 0 });
  await other.delete(`/api/plaid/accounts/${feeds[1].id}`);
  // Has to come before the job runs: what the deletion has left to be done must lapse once the
  // connection is in use again.
  await linkPlaid(other, 'plaid_2', 'item_2');
  await revocationJob.run();
  assert.ok(!cloud.calls.some((call) => call.path.endsWith('/connections/item_2')));
});

test('an American card: linked, refreshed, ended by the bank and linked again', async () => {
  const books = await owner.createCompany();
  const card = {
    stripe_account_id: 'fca_1',
    institution_name: 'Harbour Bank',
    display_name: 'Gold',
    last_four: '9876',
  };
  cloud.stripeAccounts = [card];
  // Goes through a whole session, from creating to completing it, so that a second call links the
  // same card anew.
  const link = async () => {
    const { sessionId, publishableKey } = (await books.post('/api/stripe-fc/create-session')).body;
    assert.equal(publishableKey, 'pk_test');
    return (await books.post(`/api/stripe-fc/sessions/${sessionId}/complete`)).body;
  };
  const stranger = await (await server.register()).createCompany();
  const { savedAccounts, accounts } = await link();
  assert.deepEqual([savedAccounts, accounts[0].alreadyExisted], [1, false]);
  // Completing a session takes the company that started it; another user's company gets 404.
  assert.equal((await stranger.post('/api/stripe-fc/sessions/fcsess_1/complete')).status, 404);

  const feed = `/api/stripe-fc/accounts/${accounts[0].id}`;
  // The cloud gives times in seconds, Date.parse in milliseconds. Midnight in UTC keeps the day
  // the same wherever the test runs.
  const at = (day: string) => Date.parse(`${day}T00:00:00Z`) / 1000;
  // Stripe's amounts are in cents and below 0 for what was spent, the other way round than
  // Plaid's: -8800 is staged as -88.00 and 50,000 as 500.00.
  const line = (id: string, day: string, amount: number, description: string, status = 'posted') => {
    return { id, amount, description, status, currency: 'usd', transacted_at: at(day) };
  };
  // HOTEL comes first as pending with 80.00, then as posted with 88.00 under the same id. It must
  // stay one line, so a, b and c make three.
  cloud.stripeRefreshes.set('fca_1', [
    [line('a', '2027-01-04', -1250, 'COFFEE'), line('b', '2027-01-05', -8000, 'HOTEL', 'pending')],
    [line('b', '2027-01-05', -8800, 'HOTEL'), line('c', '2027-01-06', 50_000, 'PAYMENT')],
  ]);
  const refresh = async () => {
    const { stagedCount, duplicateCount, staged: count } = (await books.post(`${feed}/refresh`)).body;
    // The answer carries this count under two names, which have to agree.
    assert.equal(count, stagedCount);
    return [stagedCount, duplicateCount];
  };
  assert.deepEqual(await refresh(), [0, 0]);
  const [account] = await linkable(books);
  assert.equal((await books.post(`${feed}/map`, { localAccountId: account.id })).status, 200);
  assert.equal((await linkable(books))[0].feed_count, 1);
  // The refresh before mapping answered 0, yet all three lines arrive now: nothing was lost by
  // asking too early.
  assert.deepEqual(await refresh(), [3, 0]);
  // A line that turns void is taken away from those that wait, and PAYMENT, which comes unchanged,
  // counts as the one duplicate.
  cloud.stripeRefreshes
    .get('fca_1')!
    .push([line('a', '2027-01-04', -1250, 'COFFEE', 'void'), line('c', '2027-01-06', 50_000, 'PAYMENT')]);
  assert.deepEqual(await refresh(), [0, 1]);
  assert.deepEqual(await staged(books), ['2027-01-05 -88.00 HOTEL', '2027-01-06 500.00 PAYMENT']);

  const balance = async () => books.post(`${feed}/refresh-balance`);
  const { currentBalance, availableBalance, currency } = (await balance()).body;
  assert.deepEqual([currentBalance, availableBalance, currency], [950, 900.5, 'USD']);
  // The cloud answers both with 400 and differs only in its text. The server makes 409 of both,
  // and retryable tells whether trying again can help.
  const failures: [string, string, boolean][] = [
    ['A refresh is still pending', 'refresh_in_progress', true],
    ['Data cannot be refreshed on inactive accounts.', 'account_inactive', false],
  ];
  for (const [error, errorType, retryable] of failures) {
    cloud.planned.push({ path: 'refresh-balance', status: 400, body: { error } });
    const { status, body } = await balance();
    assert.deepEqual([status, body.errorType, body.retryable], [409, errorType, retryable]);
  }
  const again = await link();
  // Linking the card again finds its old row. With the id the mapping survives, and the account
  // that had become inactive is active once more.
  assert.deepEqual(again.accounts, [{ id: accounts[0].id, alreadyExisted: true }]);
  const [row] = (await books.get('/api/stripe-fc/accounts')).body.accounts;
  assert.deepEqual([row.status, row.linked_account_id], ['active', account.id]);

  // Even a refusal by the cloud leaves the deletion at 200; the revocation is then up to the job.
  cloud.planned.push({ path: 'stripe-fc/disconnect', status: 401, body: { error: 'Unknown installation' } });
  assert.equal((await books.delete(feed)).status, 200);
  // Marks where the job's own calls begin. The comparison below allows just one, so earlier tests
  // must leave no revocation due.
  const { length } = cloud.calls;
  await revocationJob.run();
  assert.deepEqual(
    cloud.calls.slice(length).map((call) => call.body.stripe_account_id),
    ['fca_1'],
  );
});

test('clients are invited once, and what they link reaches the company that asked them', async () => {
  const [firm, other] = [await owner.createCompany('Harbour Books'), await owner.createCompany('Other')];
  // Both requests carry the same request_key, so the second one answers with the first invitation
  // and no second mail goes out.
  const invitation = { client_email: 'pat@example.com', client_name: 'Pat', request_key: 'invitation-1' };
  const [first, repeated] = [
    await firm.post('/api/stripe-fc/invitations/create', invitation),
    await firm.post('/api/stripe-fc/invitations/create', invitation),
  ];
  assert.equal(first.body.connection_label, 'Harbour Books - Pat');
  assert.deepEqual([first.body.id, cloud.mailed], [repeated.body.id, ['pat@example.com']]);

  const accounts = [{ stripe_account_id: 'fca_pat', last4: '4242' }];
  // The cloud lists invitations of several companies together: the first is known to be the
  // firm's, while 99 was never created through this server.
  cloud.invitations = [
    { ...first.body, accounts },
    { id: 99, client_email: 'sam@example.com', accounts: [{ stripe_account_id: 'fca_sam' }] },
  ];
  assert.equal((await other.post('/api/stripe-fc/invitations/cancel', { invitation_id: first.body.id })).status, 404);
  assert.deepEqual(
    (await other.post('/api/stripe-fc/invitations/list')).body.invitations.map((each: any) => each.id),
    [99],
  );
  // The other company claims, and only what it gains itself is counted. Pat's account reaches the
  // firm all the same, though the firm never claims anything.
  assert.equal((await other.post('/api/stripe-fc/invitations/claim')).body.accounts_added, 1);
  const linked = async (books: CompanySession) =>
    (await books.get('/api/stripe-fc/accounts')).body.accounts.map((each: any) => [
      each.stripe_account_id,
      each.display_name,
      each.last_four,
    ]);
  // Without a display name the account is called 'Bank Account'. Its digits come from last4, and
  // stay null where the cloud sends none.
  assert.deepEqual(await linked(other), [['fca_sam', 'Bank Account', null]]);
  assert.deepEqual(await linked(firm), [['fca_pat', 'Bank Account', '4242']]);
});

test('only American companies link through Stripe, and a service that refuses signs nobody out', async () => {
  const books = await owner.createCompany();
  const available = async () => (await books.get('/api/stripe-fc/availability')).body;
  // Spaces and lower case don't matter, and a company without a country counts as American. Canada
  // has to stay last, because the refusal below relies on it.
  for (const [country, isUS] of [
    [' usa ', true],
    ['', true],
    ['Canada', false],
  ] as const) {
    await query('UPDATE companies SET country = $2 WHERE id = $1', [books.companyId, country]);
    const { available: isAvailable, reasonUnavailable } = await available();
    assert.deepEqual([isAvailable, reasonUnavailable === null], [isUS, isUS], country);
  }
  const refused = await books.post('/api/stripe-fc/create-session');
  assert.deepEqual([refused.status, refused.body.permissionDenied], [403, true]);
  cloud.planned.push({ path: 'invitations/list', status: 401, body: { error: 'Unknown installation' } });
  const { status, body } = await books.post('/api/stripe-fc/invitations/list');
  // The cloud's 401 is about the installation, not the user. It is passed on as 403 with its text,
  // so that it can't be taken for an expired session.
  assert.deepEqual([status, body.permissionDenied, body.error], [403, true, 'Unknown installation']);
  // A service that is starting up gets a second chance.
  cloud.planned.push({ path: 'stripe-fc/config', status: 502 });
  // The planned 502 meets the first attempt, so this holds only if the server asks again. The
  // company is still Canadian here: the gateway is reported whatever the country.
  assert.equal((await available()).hasGateway, true);
});

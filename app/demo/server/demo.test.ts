// The hosted demo as visitors, the crowd and its operator find it, with stories of two months.
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';
import { callerWith } from '../../../tools/testing/session.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import { query } from '../../frame/server/database.ts';
import { keepDemo } from './keeping.ts';
import { DEMO_COMPANY } from './shared-company.ts';
import { COASTAL_OUTFITTERS, RIVERSTONE_CONSULTING } from './templates/businesses.ts';

/**
 * Plays visitors, holders of the shared account and the operator against one running server, with
 * `keepDemo` called by hand where upkeep is due. The tests share the database and the environment
 * and must run in order: the first needs a demo without stories, the later ones use the stories it
 * has told, and the last switches the demo off. An ordinary company stands beside the demo
 * throughout, to show that upkeep and resets leave it alone.
 */
const server = await startTestServer();
/**
 * Bears the name of the demo's company on purpose: whatever clears the demo must not go by the
 * name.
 */
const ordinary = await (await server.register()).createCompany(DEMO_COMPANY);
const secrets = { DEMO_POOL_NUKE_SECRET: 'sweep', DEMO_STATS_TRIGGER_TOKEN: 'count' };
// Set after the ordinary company was made. The rate limit is high because all visits come from one
// machine.
Object.assign(process.env, secrets, {
  ...{ DEMO_MODE: 'true', DEMO_MONTHS: '2', DEMO_POOL_SIZE: '1', DEMO_RATE_LIMIT_MAX: '1000' },
  ...{ DEMO_USERNAME: 'demo', DEMO_PASSWORD: 'look around' },
});

/** A visitor's other companies follow once they were told. */
const told = [RIVERSTONE_CONSULTING, COASTAL_OUTFITTERS];

/**
 * Needed to be let in: the last test shows that agents such as curl get no token.
 */
const browser = { 'User-Agent': 'Mozilla/5.0 (X11; Linux x86_64) Firefox/140.0' };
const open = (path: string, headers: Record<string, string> = browser) => callerWith(server.url, headers).get(path);

/**
 * Reads what the server put into the page, as the browser's script does. A visit without a token,
 * as before the first story, has no books.
 */
async function enter() {
  const { status, body } = await open('/demo?brand=velmora');
  const visit = JSON.parse(/id="demoVisit">(.*?)<\/script>/.exec(body)?.[1] ?? '{}');
  if (!visit.token) return { status, visit, books: null };
  const headers = { Authorization: `Bearer ${visit.token}`, 'X-Company-ID': String(visit.companyId) };
  return { status, visit, books: callerWith(server.url, headers) };
}

const companies = async (condition: string): Promise<{ id: number; name: string; created_by: number }[]> =>
  (await query(`SELECT id, name, created_by FROM companies WHERE ${condition} ORDER BY id`)).rows;
/**
 * Moves a time two days back, past the one day that visitors keep their companies.
 */
const age = (table: string, column: string) => query(`UPDATE ${table} SET ${column} = ${column} - interval '2 days'`);

test('before the first story a visitor waits; then each has companies of their own, which are gone a day later', async () => {
  // Must come before the first keepDemo, while there is nothing to hand out.
  assert.ok((await enter()).visit.askAgainMs > 0);
  await keepDemo(told);
  const [first, second] = [await enter(), await enter()];
  assert.notEqual(first.visit.companyId, second.visit.companyId);
  assert.equal(first.visit.user.displayName, 'Demo User');
  const books = first.books!;
  const named = (await books.get('/api/companies')).body.companies.map((company: { name: string }) => company.name);
  assert.deepEqual(named.toSorted(), told.map(({ name }) => name).toSorted());

  const sales = async () =>
    (await books.get(`/api/reports/income-statement?startDate=${todayLocal()}&endDate=${todayLocal()}`)).body;
  const before = await sales();
  // Takes the list either bare or wrapped in `customers`.
  const [customer] = (await books.get('/api/customers')).body.customers ?? (await books.get('/api/customers')).body;
  const invoice = await books.post('/api/invoices', {
    ...{ customer_id: customer.id, invoice_date: todayLocal(), status: 'sent' },
    items: [{ description: 'Advice', quantity: 1, unit_price: 120 }],
  });
  assert.equal(invoice.status, 201);
  const bank = (await books.get('/api/bank-accounts')).body[0].id;
  const payment = { amount: 120, payment_date: todayLocal(), deposit_account_id: bank };
  assert.equal((await books.post(`/api/invoices/${invoice.body.id}/payment`, payment)).status, 201);
  // The sale of 120 has to show in today's income statement.
  assert.notDeepEqual(await sales(), before);
  // Mail and an exported file would both leave the demo, so both are refused with the answer that
  // the browser turns into a notice.
  const mail = await books.post(`/api/invoices/${invoice.body.id}/email`, { to: 'somebody@example.com' });
  const file = await books.post(`/api/companies/${first.visit.companyId}/backup/export`);
  for (const { status, body } of [mail, file]) assert.deepEqual([status, body.demoBlocked], [403, true]);

  // With the visit aged, keepDemo removes user and companies, and the token that worked a moment
  // ago gets 401.
  await age('demo_pool', 'handed_out_at');
  await keepDemo(told);
  assert.equal((await books.get('/api/companies')).status, 401);
  assert.deepEqual(await companies(`created_by IN (${first.visit.user.id}, ${second.visit.user.id})`), []);
});

test('many signed in to the shared account at once stay so, and nobody takes it from the others', async () => {
  const signIn = () => callerWith(server.url).post('/api/login', { username: 'demo', password: 'look around' });
  const sessions = await Promise.all([signIn(), signIn(), signIn()]);
  const callers = sessions.map(({ body }) => callerWith(server.url, { Authorization: `Bearer ${body.token}` }));
  for (const caller of callers) assert.equal((await caller.get('/api/companies')).status, 200);
  const change = { currentPassword: 'look around', newPassword: 'mine alone' };
  // A changed password would lock out everybody else on this account.
  assert.equal((await callers[0]!.post('/api/users/change-password', change)).status, 403);

  const profile = {
    profileName: 'Mine',
    host: 'db.example',
    databaseName: 'books',
    username: 'me',
    password: 'secret',
  };
  assert.equal((await callers[0]!.post('/api/connection-profiles', profile)).status, 201);
  // Makes keepDemo share the stories anew, which also clears what visitors set up for the account.
  // The second session must see the first one's profile gone and still be signed in itself.
  await query('UPDATE demo_stories SET is_shared = false');
  await keepDemo(told);
  assert.deepEqual((await callers[1]!.get('/api/connection-profiles')).body, { profiles: [] });
});

test('visitors, the reset, an emptied pool and lost connections leave nobody in the books of another', async () => {
  const reset = callerWith(server.url, { ...browser, 'X-Nuke-Secret': 'sweep' });
  // Not awaited yet, so that the twelve visits are under way while the disturbances begin.
  const visits = Array.from({ length: 12 }, enter);
  // The last one ends every other connection to this database, so keepDemo may fail halfway; that
  // failure is swallowed, and the later keepDemo has to put things right.
  const disturbances = [
    keepDemo(told).catch(() => {}),
    reset.post('/api/demo-company/reset'),
    reset.post('/api/demo-pool-nuke'),
    query(
      'SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = current_database() AND pid <> pg_backend_pid()',
    ),
  ];
  // Visits that were told to wait have no company and drop out; the others must all differ.
  const entered = (await Promise.all(visits)).flatMap(({ visit }) => visit.companyId ?? []);
  await Promise.allSettled(disturbances);
  assert.equal(new Set(entered).size, entered.length, 'No two visitors share a company');
  // One undisturbed round of upkeep comes before the checks, which hold for the settled state
  // only.
  await keepDemo(told);
  const { rows: pool } = await query('SELECT user_id, cardinality(stories) AS stories FROM demo_pool');
  // Each user in the pool has one company for each story told, neither half a set nor leftovers.
  for (const { user_id, stories } of pool)
    assert.deepEqual([stories, (await companies(`created_by = ${user_id}`)).length], [told.length, told.length]);
  // An interrupted creation or removal would show here as a visitor's user outside the pool, and
  // below as a company without a creator.
  const strays = await query(
    "SELECT username FROM users WHERE username LIKE 'demo-visitor-%' AND id NOT IN (SELECT user_id FROM demo_pool)",
  );
  assert.deepEqual(strays.rows, []);
  assert.deepEqual(await companies('created_by IS NULL'), []);
  assert.deepEqual(
    (await companies('NOT is_demo')).map(({ id }) => id),
    [ordinary.companyId],
  );
  assert.equal((await ordinary.get('/api/customers')).status, 200);
});

test('crawlers and strangers get nothing, the operator gets the figures', async () => {
  // Selects no columns, since only the number of rows is wanted.
  const count = async () => (await query('SELECT FROM demo_pool')).rowCount;
  const before = await count();
  for (const agent of ['Googlebot/2.1', 'curl/8.5.0', 'HeadlessChrome/140.0'])
    assert.doesNotMatch((await open('/demo', { 'User-Agent': agent })).body, /token/);
  // Agents that were turned away have used up nothing in the pool, nor has one been added for
  // them.
  assert.equal(await count(), before);
  assert.equal((await open('/api/demo-stats')).status, 401);
  const operator = callerWith(server.url, { 'X-Demo-Stats-Token': 'count' });
  // Every counted visit came through `enter`, which names this brand. The agents above named none,
  // so a visit counted for them would show up as a second entry.
  const { total, byBrand } = (await operator.get('/api/demo-stats')).body;
  assert.deepEqual(byBrand, [{ brand: 'velmora', count: total }]);
  assert.equal((await operator.get('/api/demo-stats/debug')).body.ok, true);
  // Asking for the figures must not change them.
  assert.equal((await operator.get('/api/demo-stats')).body.total, total);
  assert.equal((await operator.post('/api/demo-stats/post-now')).status, 503);
  // The token for the figures doesn't open the reset of the pool, which wants a secret of its own.
  assert.equal((await operator.post('/api/demo-pool-nuke')).status, 401);

  // Only the exact 'true' turns the demo on. The server is still running, so the setting is read
  // anew on each request. Nothing sets it back, which is why this comes last.
  process.env.DEMO_MODE = 'TRUE';
  for (const path of ['/demo', '/api/demo-stats']) assert.equal((await operator.get(path)).status, 404);
  assert.equal((await operator.post('/api/demo-pool-nuke')).status, 403);
});

/*
 * Sends requests with a `request_key` to a running test server, repeated, overlapping or altered,
 * and compares the answers. For repeated sales it also reads the balances, because a second
 * posting would show there even if the answers agreed. The tests share one server, but each sets
 * up its own companies, so the same key can serve in several tests. The last test ages keys in the
 * whole table, so it must not run beside tests that still need theirs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import type { Answer, CompanySession } from '../../../tools/testing/session.ts';
import { query, transaction } from './database.ts';
import { requestKeyJob } from './request-keys.ts';

const server = await startTestServer();

async function bookkeeper() {
  const session = await (await server.register()).createCompany();
  const { accounts } = await openBooks(session.companyId);
  const sale = (amount: number, more = {}) => ({
    transactionDate: '2025-03-04',
    entries: [
      { accountId: accounts.Checking, debitAmount: amount },
      { accountId: accounts.Sales, creditAmount: amount },
    ],
    ...more,
  });
  return { session, sale, accounts };
}

const post = (session: CompanySession, body: unknown) => session.post('/api/transactions', body);

test('an entry that is sent again is posted once, whichever way it is written', async () => {
  // A new company in each round leaves 'sale-0001' free again.
  for (const more of [{}, { tracking_assignments: [] }]) {
    const { session, sale } = await bookkeeper();
    const entry = sale(100, { request_key: 'sale-0001', ...more });
    // Either of the two may be served first, so the one that only gets the kept answer must say
    // 201 as well.
    const [first, atOnce] = await Promise.all([post(session, entry), post(session, entry)]);
    const later = await post(session, entry);
    assert.equal(first.status, 201);
    assert.deepEqual([atOnce.body, later.body], [first.body, first.body]);
    assert.deepEqual(await readBalances(session.companyId), { Checking: 100, Sales: 100 });
  }
});

test('a repeated entry waits for the first one, which waits for somebody else', async () => {
  const { session, sale, accounts } = await bookkeeper();
  const entry = sale(100, { request_key: 'sale-0001' });
  const answers: Promise<Answer>[] = [];
  await transaction(async (client) => {
    // Holds up the first posting. A foreign key check alone takes KEY SHARE, which this lock lets
    // through, so the wait comes from a stronger lock that posting takes on the account.
    await client.query('SELECT FROM accounts WHERE id = $1 FOR NO KEY UPDATE', [accounts.Sales]);
    for (const _ of [1, 2, 3]) {
      // Only collected here: awaiting an answer inside the transaction would wait for a lock that
      // the transaction itself holds.
      answers.push(post(session, entry));
      // Gives each request time to arrive before the next, so that the first in the list is the
      // one that does the work.
      await delay(50);
    }
  });
  const [first, ...others] = await Promise.all(answers);
  assert.deepEqual([first!.status, ...others.map(({ body }) => body)], [201, first!.body, first!.body]);
  assert.deepEqual(await readBalances(session.companyId), { Checking: 100, Sales: 100 });
});

test('changed content names the saved record, and nobody else meets its key', async () => {
  const { session, sale } = await bookkeeper();
  const { body: saved } = await post(session, sale(100, { request_key: 'the same key' }));
  const changed = await post(session, sale(120, { request_key: 'the same key' }));
  assert.deepEqual([changed.status, changed.body.savedRecord], [409, { id: saved.id }]);
  // Keys are unique per company, so the same text is free in another one.
  const other = await bookkeeper();
  assert.equal((await post(other.session, other.sale(120, { request_key: 'the same key' }))).status, 201);
  assert.deepEqual(await readBalances(session.companyId), { Checking: 100, Sales: 100 });
});

test('a refused request leaves its key free, and keys are texts of 8 to 100 characters', async () => {
  const { session, sale } = await bookkeeper();
  const stranger = await bookkeeper();
  const key = { request_key: 'try again' };
  // The stranger's accounts belong to another company, which gets the sale refused. Nothing is
  // kept for the key, so the next line may use it with different content.
  assert.equal((await post(session, stranger.sale(5, key))).status, 400);
  assert.equal((await post(session, sale(5, key))).status, 201);
  // The number has eight digits but is no text, and the object would throw if anything tried to
  // turn it into a string.
  for (const request_key of ['short', 'x'.repeat(101), 12345678, { toString: 1 }])
    assert.equal((await post(session, sale(5, { request_key }))).status, 400);
  assert.deepEqual(await readBalances(session.companyId), { Checking: 5, Sales: 5 });
});

test('an edit whose answer was lost is not taken for a change by somebody else', async () => {
  const { session, sale } = await bookkeeper();
  const { body: saved } = await post(session, sale(100));
  const path = `/api/transactions/${saved.id}`;
  const { updated_at } = (await session.get(path)).body;
  const edit = sale(70, { updated_at, request_key: 'edit-0001' });
  const first = await session.put(path, edit);
  // The first edit has moved `updated_at`, so the repeated one carries an outdated value and
  // succeeds only because its key is recognised. With a new key, the same body is refused below.
  assert.deepEqual([first.status, (await session.put(path, edit)).body], [200, first.body]);
  assert.equal((await session.put(path, { ...edit, request_key: 'edit-0002' })).body.changedMeanwhile, true);
});

test('customers and accounts are created once, and keys are forgotten after a week', async () => {
  const { session } = await bookkeeper();
  const records = {
    customers: { customerName: 'Harbour Hotel' },
    accounts: { accountName: 'Harbour fees', accountType: 'Expense' },
    'sales-reps': { name: 'Ada' },
    'tracking-dimensions': { label_singular: 'Ship' },
  };
  for (const [list, fields] of Object.entries(records)) {
    // The list's name keeps the keys apart: within one company, a shared key would meet the digest
    // of other content and be refused.
    const body = { ...fields, request_key: `create-${list}` };
    const first = await session.post(`/api/${list}`, body);
    assert.ok(first.body.id, first.body.error);
    assert.deepEqual((await session.post(`/api/${list}`, body)).body, first.body);
  }
  const keys = async () =>
    (await query('SELECT request_key FROM request_keys WHERE company_id = $1', [session.companyId])).rows;
  // Eight days is past the job's limit of seven. The one key left out keeps its fresh date and
  // must survive.
  await query("UPDATE request_keys SET created_at = now() - interval '8 days' WHERE request_key <> 'create-customers'");
  await requestKeyJob.run();
  assert.deepEqual(await keys(), [{ request_key: 'create-customers' }]);
});

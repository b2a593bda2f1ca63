/*
 * Follows staged items through the HTTP routes of a test server and compares the books afterwards.
 * One rule runs through the tests: a prepared document reaches the books once at most, whether it
 * is approved, saved through its form with the same `request_key`, or both at once. The first
 * three tests share one company, so each relies on the earlier ones leaving no item pending.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { requestKeyJob } from '../../../frame/server/request-keys.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();
const { accounts } = await openBooks(books.companyId);
const path = '/api/staged-transactions';

const entries = [
  { account_id: accounts.Rent, debit: 60, credit: 0, memo: 'Paper' },
  { account_id: accounts.Travel, debit: 40, credit: 0, memo: 'Ink' },
  { account_id: accounts.Checking, debit: 0, credit: 100, memo: '' },
];
/**
 * `more` comes last, so it can replace the action, add a title, or name an existing item by its
 * `id`.
 */
const stage = async (payload: object, more: object = {}) =>
  (await books.post(path, { action_type: 'open_check_modal', payload, ...more })).body.item;
const approve = (id: number, session = books) => session.post(`${path}/${id}/approve`);
const count = async () => (await books.get(`${path}/count`)).body.pending_count;

test('a prepared check is booked once, whoever approves it and how often', async () => {
  const viewer = await books.addMember('viewer');
  const partner = await books.addMember('admin');
  const check = {
    transaction_date: '2026-03-04',
    vendor_name: 'Acme',
    entries,
    document: { payee_address: '1 Main St' },
  };
  const { id } = await stage(check, { title: 'Check to Acme' });
  // The refusal must leave the item pending and the books empty, since the same item is approved
  // next.
  assert.equal((await approve(id, viewer)).status, 403);
  assert.deepEqual(await readBalances(books.companyId), {});
  // Windows 1 and 3 belong to the owner, 2 and 4 to the partner, and all four approve at the same
  // moment.
  const answers = await Promise.all([1, 2, 3, 4].map((window) => approve(id, window % 2 ? books : partner)));
  const posted = answers.filter(({ status }) => status === 200).map(({ body }) => body.transaction_id);
  // How the later windows are answered is left open: they may fail or succeed, but each success
  // must name the same transaction. If none succeeded, the size would be 0 and the test would
  // fail.
  assert.equal(new Set(posted).size, 1);
  assert.deepEqual(await readBalances(books.companyId), { Checking: -100, Rent: 60, Travel: 40 });
  const [approved] = (await books.get(`${path}?status=approved`)).body.items;
  const entry = (await books.get(`/api/transactions/${approved.result_transaction_id}`)).body;
  assert.partialDeepStrictEqual(entry, {
    transaction_date: '2026-03-04',
    transaction_type: 'Check',
    description: 'Check to Acme',
    payee_address: '1 Main St',
    print_later: true,
  });
  assert.deepEqual([await count(), (await approve(id)).status], [0, 404]);
});

test('what is saved through its form is settled, even if nobody says so and its key is forgotten', async () => {
  const before = await readBalances(books.companyId);
  const { id, request_key } = await stage({ entries });
  // Three equal items take three ways: the first is saved and then approved, the second loses its
  // key in between, and the third is approved before it is saved.
  const [{ id: secondId, request_key: secondKey }, third] = [await stage({ entries }), await stage({ entries })];
  const body = {
    transactionDate: '2026-03-05',
    entries: entries.map(({ account_id, debit, credit }) => ({ accountId: account_id, debit, credit })),
  };
  for (const key of [request_key, secondKey])
    assert.equal((await books.post('/api/transactions', { ...body, request_key: key })).status, 201);
  assert.equal((await approve(id)).status, 404);
  // Makes the keys old enough for the job to forget them. The second item has not been touched
  // since its save, so it must be settled during this run.
  await query("UPDATE request_keys SET created_at = now() - interval '8 days'");
  await requestKeyJob.run();
  assert.equal((await approve(secondId)).status, 404);
  // Only the third item is still waiting.
  assert.equal(await count(), 1);
  // The other way round, the form learns that its check is in the books.
  assert.equal((await approve(third.id)).status, 200);
  // The form comes too late with the key of an approved item. It gets a conflict together with the
  // saved record, so it can show that instead of booking again.
  const late = await books.post('/api/transactions', { ...body, request_key: third.request_key });
  assert.deepEqual([late.status, typeof late.body.savedRecord.id], [409, 'number']);
  // Two saves and one approval took 100 each; the refused attempts took nothing.
  assert.equal((await readBalances(books.companyId)).Checking, before.Checking! - 300);
});

test('an item waits until it is complete, is written on, and is declined for good', async () => {
  // In turn: an amount without lines, debits of 60 and 40 without a credit line, a form that
  // cannot be approved directly, and a debit of 40 against a credit of 100.
  const refusals: [payload: object, action: string, sentence: RegExp][] = [
    [{ amount: 5, bank_account_id: accounts.Checking }, 'open_check_modal', /missing account details/],
    [{ entries: entries.slice(0, 2) }, 'open_check_modal', /missing account details/],
    [{ entries }, 'open_bill_modal', /not available for this item type/],
    [{ entries: entries.slice(1) }, 'open_check_modal', /balance|Debits/i],
  ];
  for (const [payload, action_type, sentence] of refusals) {
    const { id } = await stage(payload, { action_type });
    const { status, body } = await approve(id);
    assert.equal(status, 400);
    assert.match(body.error, sentence);
    // That declining still works shows that the failed approval left the item pending. It also
    // clears the item away for the count further down.
    assert.equal((await books.post(`${path}/${id}/decline`)).status, 200);
  }
  assert.equal((await books.post(path, {})).body.error, 'action_type is required');

  const { id } = await stage({ amount: 5 });
  const others = await (await server.register()).createCompany();
  // To another company the item does not exist, whatever the action. None of these attempts may
  // settle it, because it is written on below.
  for (const action of ['approve', 'decline', 'resolve'])
    assert.equal((await others.post(`${path}/${id}/${action}`)).status, 404);
  // A foreign `id` must neither change that item nor quietly create a new one.
  assert.equal((await others.post(path, { id, action_type: 'open_check_modal' })).status, 404);
  // With its own `id` the item is overwritten: same number, new payload, and still one pending.
  const written = await stage({ amount: 7 }, { id, title: 'Check — $7' });
  assert.deepEqual([written.id, written.payload, await count()], [id, { amount: 7 }, 1]);
  await books.post(`${path}/${id}/decline`);
  assert.equal((await approve(id)).status, 404);
  assert.equal((await books.post(`${path}/${id}/resolve`)).status, 404);
});

test('while people approve, save and decline the same items in several windows, each is booked once at most', async () => {
  // A company of its own keeps the balances free of what the earlier tests booked.
  const crowd = await owner.createCompany();
  const { accounts: own } = await openBooks(crowd.companyId);
  const lines = [
    { account_id: own.Rent, debit: 1, credit: 0 },
    { account_id: own.Checking, debit: 0, credit: 1 },
  ];
  const partner = await crowd.addMember('admin');
  const done = new Set<string>();
  await letCrowdWork(
    8,
    async (seed) => {
      const item = { action_type: 'open_check_modal', payload: { entries: lines, description: `Item ${seed}` } };
      const { id, request_key } = (await crowd.post(path, item)).body.item;
      // The form carries the item's key, so saving and approving compete for the same booking.
      const form = { transactionDate: '2026-05-04', description: `Item ${seed}`, entries: lines, request_key };
      const deeds: Record<string, (session: typeof crowd) => Promise<{ status: number }>> = {
        approve: (session) => session.post(`${path}/${id}/approve`),
        save: (session) => session.post('/api/transactions', form),
        decline: (session) => session.post(`${path}/${id}/decline`),
        list: (session) => session.get(path),
      };
      const names = Object.keys(deeds);
      // Between one and seven deeds run at once on an item: seed 0 gives 1, seed 3 gives 7.
      await Promise.all(
        Array.from({ length: 1 + (seed % 4) * 2 }, async (_, index) => {
          // Steps of 3 through four names reach each of them within four turns. Seed 1 lists,
          // declines and saves, since 7, 10 and 13 leave 3, 2 and 1 when divided by 4.
          const name = names[(seed * 7 + index * 3) % names.length]!;
          const { status } = await deeds[name]!(index % 2 ? crowd : partner);
          // Who comes too late may get 404 or 409; another failure, such as a 500 from a deadlock,
          // fails the test.
          if (status < 300) done.add(name);
          else assert.ok([404, 409].includes(status), `${name} answered ${status}`);
        }),
      );
    },
    () => ['approve', 'save', 'decline'].filter((name) => !done.has(name)),
  );
  // The description carries the seed, so one that occurs twice is an item booked twice.
  const { rows } = await query(
    'SELECT description, count(*) FROM transactions WHERE company_id = $1 GROUP BY 1 HAVING count(*) > 1',
    [crowd.companyId],
  );
  assert.deepEqual(rows, []);
  const balances = await readBalances(crowd.companyId);
  // No columns are selected because only the number of rows is needed.
  const posted = await query('SELECT FROM transactions WHERE company_id = $1', [crowd.companyId]);
  // Each booking moves 1 from Checking to Rent, so both balances must equal the number of
  // transactions. The subtraction from 0 avoids -0, which a strict comparison tells apart from 0.
  assert.deepEqual(balances, { Checking: 0 - posted.rowCount!, Rent: posted.rowCount });
});

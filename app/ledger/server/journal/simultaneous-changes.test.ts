// Lists change while people post: what an entry names is either kept or was gone before, and no two changes wait for
// each other.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

/**
 * All tests here share one server, one company and its books, opened once before the first test is
 * declared.
 */
const session = await (await (await startTestServer()).register()).createCompany();
const { companyId, accounts } = await openBooks(session.companyId);
const accountIds = Object.values(accounts);
const { body: tracking } = await session.get('/api/tracking-dimensions');
/**
 * The class value test passes its value's `legacy_id` as `class_id`, so the first dimension listed
 * has to be the one for classes.
 */
const classValues = `/api/tracking-dimensions/${tracking.dimensions[0].id}/values`;

/**
 * Posts one unit from `credit` to `debit`. The answer isn't checked here, since a refusal is a
 * valid outcome of a race. `more` is spread last and can override what stands before it.
 */
const post = (debit: number, credit: number, more: object = {}) =>
  session.post('/api/transactions', {
    transactionDate: '2025-03-04',
    entries: [
      { accountId: debit, debitAmount: 1 },
      { accountId: credit, creditAmount: 1 },
    ],
    ...more,
  });

/**
 * Answers a function, so nothing is sent until the race begins, and each call sends a new request.
 */
const expense = (more: object) => () => post(accounts.Rent, accounts.Checking, more);

/**
 * Setup has to succeed: a refusal fails the test here with the server's own words, not later as a
 * puzzling outcome.
 */
async function create(path: string, body: object) {
  const { status, body: record } = await session.post(path, body);
  assert.ok(status < 300, record.error);
  return record;
}

/** Creates a record of each kind. Answers its path and how an entry names it. */
const kinds: Record<string, (name: string) => Promise<[path: string, postIt: () => ReturnType<typeof post>]>> = {
  async account(accountName) {
    const { id } = await create('/api/accounts', { accountName, accountType: 'Expense' });
    return [`/api/accounts/${id}`, () => post(id, accounts.Checking)];
  },
  async customer(customerName) {
    const { id } = await create('/api/customers', { customerName });
    return [`/api/customers/${id}`, expense({ entityType: 'customer', entityId: id })];
  },
  async class(name) {
    const { id } = await create('/api/classes', { name });
    return [`/api/classes/${id}`, expense({ class_id: id })];
  },
  // The deletion goes by the value's own id, but the entry names the class behind it by
  // `legacy_id`.
  async 'class value'(name) {
    const { id, legacy_id } = await create(classValues, { name });
    return [`${classValues}/${id}`, expense({ class_id: legacy_id, tracking_assignments: [] })];
  },
};

for (const [kind, begin] of Object.entries(kinds))
  test(`deleted or named by an entry, never both: ${kind}`, async () => {
    // Which request wins is up to timing, so one round proves little. Each round races over a new
    // record with a name of its own.
    for (let round = 0; round < 15; round++) {
      const [path, postIt] = await begin(`${kind} ${round}`);
      // One posting is sent before the deletion and one after it, so that either side has a chance
      // to win.
      const [first, deletion, second] = await Promise.all([postIt(), session.delete(path), postIt()]);
      const outcome = JSON.stringify([first, deletion, second].map(({ status, body }) => [status, body.error]));
      // Two changes that block each other would surface as a server error, while losing the race
      // is an ordinary refusal below 500.
      assert.ok(Math.max(first.status, deletion.status, second.status) < 500, outcome);
      // Either the deletion succeeds and both postings fail, or it fails and at least one posting
      // succeeds. Statuses 201, 400, 201 pass, as false equals false; 201, 200, 400 fail, as the
      // record is gone though an entry names it.
      assert.equal(deletion.status === 200, first.status !== 201 && second.status !== 201, outcome);
    }
    await readBalances(companyId);
  });

test('accounts are put into order while others post to them', async () => {
  const reversed = accountIds.toReversed();
  // Each account is paired with its mirror image. With accounts a, b, c, d the first step posts a
  // against d and then d against a, so the same two rows are wanted in opposite orders while the
  // reordering, itself alternating between both directions, touches them all.
  const changes = accountIds.flatMap((id, index) => [
    post(id, reversed[index]!),
    session.patch('/api/accounts/reorder', { orderedIds: index % 2 ? accountIds : reversed }),
    post(reversed[index]!, id, { class_id: null }),
  ]);
  const statuses = new Set((await Promise.all([...changes, ...changes])).map((answer) => answer.status));
  // The set holds each status once: postings answer 201, reorderings 200, and a single refusal or
  // server error would add a third.
  assert.deepEqual(statuses, new Set([201, 200]));
  await readBalances(companyId);
});

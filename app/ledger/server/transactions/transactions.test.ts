/*
 * Runs entries through their whole life over HTTP and compares the account balances, audit records
 * and refusals with worked figures. One server serves all the tests, but each test registers its
 * own bookkeeper with a new company, so they share no books. Most steps send what an entry form
 * would send; direct queries and `createTransaction` set up or inspect what a form cannot. Within
 * a test the steps build on each other, and their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';

const server = await startTestServer();

/**
 * One line of an entry, with the account by its name in the test books. The optional fields are
 * spread last, so they can add a memo or replace one of the usual fields.
 */
type Line = [account: AccountName, debit: number, credit: number, more?: Record<string, unknown>];

/** Somebody with books, who writes entries as the pages do. */
async function bookkeeper() {
  // Each call registers anew and creates a company, so two bookkeepers in one test are strangers
  // to each other.
  const session = await (await server.register()).createCompany();
  const { accounts } = await openBooks(session.companyId);
  // Builds the body without sending it, so the same one can be posted, put or expected to fail.
  // Account names are turned into this company's ids, which makes the body foreign to any other
  // company. `more` comes last and can replace the description.
  const bodyOf = (transactionDate: string, lines: Line[], more = {}) => ({
    transactionDate,
    description: 'Entry',
    entries: lines.map(([account, debitAmount, creditAmount, fields]) => ({
      accountId: accounts[account],
      debitAmount,
      creditAmount,
      ...fields,
    })),
    ...more,
  });
  return {
    session,
    accounts,
    bodyOf,
    // Expects success and returns the new id. A test of a refusal has to use `session.post`
    // itself.
    async post(...entry: Parameters<typeof bodyOf>): Promise<number> {
      const { status, body } = await session.post('/api/transactions', bodyOf(...entry));
      assert.equal(status, 201, body.error);
      return body.transactionId;
    },
    balances: () => readBalances(session.companyId),
  };
}

test('an entry is posted, corrected, voided and deleted, and every balance follows', async () => {
  const { session, post, bodyOf, balances } = await bookkeeper();
  const sale = await post('2025-03-04', [
    ['Checking', 100, 0],
    ['Sales', 0, 100],
  ]);
  const rent = await post('2025-03-05', [
    ['Rent', 40, 0],
    ['Checking', 0, 40],
  ]);
  // Checking holds 100 - 40 = 60. Sales is a credit account, and its credit shows as a positive
  // balance.
  assert.deepEqual(await balances(), { Checking: 60, Sales: 100, Rent: 40 });

  const corrected = bodyOf('2025-03-06', [
    ['Savings', 90, 0],
    ['Checking', 30, 0],
    ['Sales', 0, 120],
  ]);
  // The new lines replace the old ones and are not added to them: Checking goes to 30 - 40 = -10,
  // and Sales to 120 instead of 220.
  assert.equal((await session.put(`/api/transactions/${sale}`, corrected)).status, 200);
  assert.deepEqual(await balances(), { Checking: -10, Savings: 90, Sales: 120, Rent: 40 });

  const voided = await session.post(`/api/transactions/${rent}/void`);
  assert.equal(voided.status, 200);
  // The reversal gives the 40 back to Checking, from -10 to 30. Rent is back at zero, and an
  // account at zero is left out of the balances.
  assert.deepEqual(await balances(), { Checking: 30, Savings: 90, Sales: 120 });
  // The voided entry stays readable and points to its reversal.
  const { body: kept } = await session.get(`/api/transactions/${rent}`);
  assert.deepEqual([kept.is_voided, kept.void_transaction_id], [true, voided.body.voidTransactionId]);

  // A voided entry can be neither voided again nor edited, and its reversal cannot be deleted by
  // itself, since that would bring the voided amounts back.
  for (const change of [
    () => session.post(`/api/transactions/${rent}/void`),
    () => session.put(`/api/transactions/${rent}`, corrected),
    () => session.delete(`/api/transactions/${voided.body.voidTransactionId}`),
  ])
    assert.equal((await change()).status, 400);

  assert.equal((await session.delete(`/api/transactions/${rent}`)).status, 200);
  assert.equal((await session.delete(`/api/transactions/${sale}`)).status, 200);
  assert.deepEqual(await balances(), {});
  // `SELECT FROM` without columns returns empty rows, which is enough to count them.
  const { rows } = await query('SELECT FROM transactions WHERE company_id = $1', [session.companyId]);
  assert.equal(rows.length, 0, 'the reversal went with the voided entry');
});

// Reconciliation marks belong to lines, and an edit sends all lines anew. The test shows how an
// old line's mark finds its way to a new one.
test('an edit keeps the reconciliation marks of lines that stay on their account', async () => {
  const { session, post, bodyOf, accounts } = await bookkeeper();
  const id = await post('2025-03-04', [
    ['Checking', 70, 0, { memo: 'first' }],
    ['Checking', 30, 0, { memo: 'second' }],
    ['Sales', 0, 100],
  ]);
  // Marks the line of 30 and leaves the line of 70 unmarked.
  await query("UPDATE transaction_entries SET is_reconciled = 2 WHERE transaction_id = $1 AND memo = 'second'", [id]);
  // The line of 30 now comes first and has another memo, so neither position nor text can match it
  // to the old one; account and amount can. The other Checking line goes from 70 to 75, and the
  // Savings line is new.
  const entry = bodyOf('2025-03-04', [
    ['Checking', 30, 0, { memo: 'same amount' }],
    ['Checking', 75, 0, { memo: 'other amount' }],
    ['Savings', 5, 0, { memo: 'new' }],
    ['Sales', 0, 110],
  ]);
  await session.put(`/api/transactions/${id}`, entry);
  // Sales is left out because its line has no memo. The order by memo fixes the sequence of the
  // expected rows.
  const { rows } = await query(
    'SELECT memo, is_reconciled FROM transaction_entries WHERE transaction_id = $1 AND account_id <> $2 ORDER BY memo',
    [id, accounts.Sales],
  );
  assert.deepEqual(rows, [
    { memo: 'new', is_reconciled: 0 },
    { memo: 'other amount', is_reconciled: 0 },
    { memo: 'same amount', is_reconciled: 2 },
  ]);
});

test('what the books do not allow is refused and leaves nothing behind', async () => {
  const { session, accounts, post, bodyOf, balances } = await bookkeeper();
  const stranger = await bookkeeper();
  // Gives the refusals below an entry that exists, but in another company.
  const strangersEntry = await stranger.post('2025-01-10', [
    ['Checking', 5, 0],
    ['Sales', 0, 5],
  ]);
  // Posted before the lock date is set below, since it could not be created afterwards. Its date
  // is the lock date itself, which counts as locked.
  const locked = await post('2025-01-31', [
    ['Checking', 7, 0],
    ['Sales', 0, 7],
  ]);
  // Made through `createTransaction` because it needs an owner, which `bodyOf` does not set. Such
  // an entry can be changed just through the invoice it belongs to.
  const owned = await createTransaction(
    session.companyId,
    null,
    { transaction_date: '2025-03-01', reference_number: 'INV-7', owner: { type: 'invoice', id: 12 } },
    [
      { account_id: accounts.Checking, debit: 1 },
      { account_id: accounts.Sales, credit: 1 },
    ],
  );
  await session.put('/api/settings/lock-date', { lock_date: '2025-01-31' });
  // These lines balance and have an amount, so each case that uses them can fail for one reason
  // alone: the date, the account or the entry.
  const sound: Line[] = [
    ['Checking', 10, 0],
    ['Sales', 0, 10],
  ];
  const lockSentence = (verb: string) =>
    `Cannot ${verb} transactions on or before the lock date (2025-01-31). Contact your administrator to adjust the lock date.`;
  const ownerSentence = 'This transaction belongs to invoice INV-7. It can only be changed or removed there.';
  const create = (body: unknown) => session.post('/api/transactions', body);
  // Each case is a function, so it is sent when its turn comes and not while the table is built.
  // The body without lines also lacks an amount, yet the sentence about two entries is expected,
  // so that check must come first. The credit of 0.001 is zero in cents and counts as no amount.
  const cases: [() => ReturnType<CompanySession['post']>, number, string][] = [
    [
      () =>
        create(
          bodyOf('2025-03-01', [
            ['Checking', 100, 0],
            ['Sales', 0, 99.99],
          ]),
        ),
      400,
      'Transaction not balanced. Debits: $100.00, Credits: $99.99',
    ],
    [() => create(bodyOf('2025-03-01', [])), 400, 'Transaction must have at least 2 entries'],
    [
      () =>
        create(
          bodyOf('2025-03-01', [
            ['Checking', 0, 0],
            ['Sales', 0, 0.001],
          ]),
        ),
      400,
      'The transaction has no amount. Enter one.',
    ],
    [() => create(bodyOf('2025-02-30', sound)), 400, 'A valid transaction date is required'],
    [() => create(bodyOf('2025-01-31', sound)), 403, lockSentence('create')],
    [
      () => create(stranger.bodyOf('2025-03-01', sound)),
      400,
      'A line names an account that this company does not have',
    ],
    [() => session.put(`/api/transactions/${locked}`, bodyOf('2025-03-01', sound)), 403, lockSentence('edit')],
    [() => session.post(`/api/transactions/${locked}/void`), 403, lockSentence('void')],
    [() => session.delete(`/api/transactions/${locked}`), 403, lockSentence('delete')],
    [() => session.put(`/api/transactions/${owned.id}`, bodyOf('2025-03-01', sound)), 400, ownerSentence],
    [() => session.post(`/api/transactions/${owned.id}/void`), 400, ownerSentence],
    [() => session.delete(`/api/transactions/${owned.id}`), 400, ownerSentence],
    [() => session.get(`/api/transactions/${strangersEntry}`), 404, 'Transaction not found'],
    [() => session.delete(`/api/transactions/${strangersEntry}`), 404, 'Transaction not found'],
  ];
  for (const [attempt, status, sentence] of cases) {
    const answer = await attempt();
    assert.deepEqual([answer.status, answer.body.error], [status, sentence]);
  }
  // Just the entries from the preparation remain: 7 + 1 = 8 here and 5 at the stranger's.
  assert.deepEqual(await balances(), { Checking: 8, Sales: 8 });
  assert.deepEqual(await stranger.balances(), { Checking: 5, Sales: 5 });
});

test('only a change of its income opens a closed year, and the page can ask before', async () => {
  const { session, post, bodyOf } = await bookkeeper();
  const rent = await post('2025-03-04', [
    ['Rent', 40, 0],
    ['Checking', 0, 40],
  ]);
  // Touches two accounts that hold no income or expense, so the year's result is the same with or
  // without it.
  const payment: Line[] = [
    ['Checking', 15, 0],
    ['Receivable', 0, 15],
  ];
  const close = () => session.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' });
  // The id of this first closing is kept, as the audit record of the reopening is looked up under
  // it.
  const closed = (await close()).body.closingId;

  const paid = (await session.post('/api/transactions', bodyOf('2025-06-30', payment))).body;
  assert.deepEqual(paid.reopenedYears, []);
  assert.deepEqual((await session.delete(`/api/transactions/${paid.id}`)).body.reopenedYears, []);
  // The rent stays at 40 and just the paying account changes, so the closed year keeps its result
  // and stays closed.
  const fromSavings = bodyOf('2025-03-04', [
    ['Rent', 40, 0, { memo: 'March' }],
    ['Savings', 0, 40],
  ]);
  assert.deepEqual((await session.put(`/api/transactions/${rent}`, fromSavings)).body.reopenedYears, []);

  // Rent rises from 40 to 45, which changes the year's result by 5.
  const dearer = bodyOf('2025-03-04', [
    ['Rent', 45, 0],
    ['Savings', 0, 45],
  ]);
  const year = { year: 2025, fiscalYearEnd: '2025-12-31' };
  // An empty `agreed` means that the user has not consented to anything yet: the answer is 409
  // with the years concerned, and nothing is changed. Sent again with the year's end date, the
  // same edit goes through and reopens the year.
  const asked = await session.put(`/api/transactions/${rent}?agreed=`, dearer);
  assert.deepEqual([asked.status, asked.body.closedYears], [409, [year]]);
  const agreed = await session.put(`/api/transactions/${rent}?agreed=2025-12-31`, dearer);
  assert.deepEqual([agreed.status, agreed.body.reopenedYears], [200, [year]]);
  // The edit reopened the year, so it has to be closed again before the deletion can be tested.
  await close();
  assert.equal((await session.delete(`/api/transactions/${rent}?agreed=`)).status, 409);
  // Without the `agreed` parameter no question comes back: the deletion goes through and reports
  // the year it reopened.
  assert.deepEqual((await session.delete(`/api/transactions/${rent}`)).body.reopenedYears, [year]);

  const history = async (path: string) => (await session.get(`/api/audit-log/${path}`)).body;
  const [reopened] = await history(`fiscal_year/${closed}`);
  assert.deepEqual(
    [reopened.action, reopened.user_id !== null, reopened.changes],
    [
      'reopen',
      true,
      { summary: `Fiscal year ending 2025-12-31 reopened by transaction #${rent}`, transaction_ids: [rent] },
    ],
  );
  // The newest record comes first: the deletion, then the edit to 45, which is skipped, then the
  // edit that moved the payment to Savings. The attempts answered with 409 left no record in
  // between.
  const [deletion, , edit] = [...(await history(`transaction/${rent}`)), null];
  const line = (account: string, debit: number, credit: number, memo: string | null = null) => ({
    account,
    debit,
    credit,
    memo,
  });
  const described = { id: rent, date: '2025-03-04', reference: null, description: 'Entry', voided: false };
  // The state just before the deletion, as the edit to 45 left it.
  const changed = { ...described, total: 45, lines: [line('Rent', 45, 0), line('Savings', 0, 45)] };
  assert.deepEqual(deletion.changes, { summary: 'Transaction deleted', before: [changed], after: [] });
  // The state before the first edit: still 40, paid from Checking and without a memo.
  const original = { ...described, total: 40, lines: [line('Rent', 40, 0), line('Checking', 0, 40)] };
  assert.deepEqual(edit.changes.before, [original]);
});

test('a selection is deleted, reviewed or copied as a whole', async () => {
  const { session, post, balances } = await bookkeeper();
  const lines: Line[] = [
    ['Checking', 10, 0],
    ['Sales', 0, 10],
  ];
  // One entry on each side of the lock date that is set later.
  const [early, late] = [await post('2025-01-10', lines), await post('2025-02-10', lines)];
  // The key is built from the operation and the ids, so repeating a call repeats its key, while
  // another selection gets a new one.
  const run = (operation: string, transactionIds: number[]) =>
    session.post('/api/transactions/bulk', {
      operation,
      transactionIds,
      request_key: `${operation} ${transactionIds}`,
    });

  // The second call has the same key and must repeat the first answer without copying again. Two
  // entries and two copies of 10 make 40; a second round of copies would make 60.
  for (const _ of ['first', 'sent again']) assert.equal((await run('Duplicate Selected', [early, late])).body.count, 2);
  assert.deepEqual(await balances(), { Checking: 40, Sales: 40 });
  await run('Mark as Reviewed', [early]);
  assert.equal((await session.get(`/api/transactions/${early}`)).body.review_status, 'reviewed');

  await session.put('/api/settings/lock-date', { lock_date: '2025-01-31' });
  // The unlocked entry comes first in the selection, so it would be gone if the entries were
  // deleted one by one without a shared transaction. The balances show that it is still there.
  assert.equal((await run('Delete Selected', [late, early])).status, 403);
  assert.deepEqual(await balances(), { Checking: 40, Sales: 40 });
  await run('Delete Selected', [late]);
  assert.deepEqual(await balances(), { Checking: 30, Sales: 30 });
  // `late` has been deleted by now, and one missing entry refuses the whole selection.
  assert.equal((await run('Mark as Reviewed', [early, late])).status, 404);
  // Every plain JavaScript object inherits a property named `constructor`, so a careless lookup of
  // the operation by name would find something. It must be refused as unknown.
  assert.equal((await run('constructor', [late])).status, 400);
});

test('an entry keeps its dimensions unless a form sends others', async () => {
  const { session, post, bodyOf } = await bookkeeper();
  const region = (await session.post('/api/tracking-dimensions', { label_singular: 'Region' })).body;
  const { body: north } = await session.post(`/api/tracking-dimensions/${region.id}/values`, { name: 'North' });
  const shop = (await session.post('/api/classes', { name: 'Shop' })).body;
  const lines: Line[] = [
    ['Checking', 10, 0],
    ['Sales', 0, 10],
  ];
  const pairs = [{ dimension_id: region.id, value_id: north.id }];
  const id = await post('2025-03-04', lines, { class_id: shop.id, tracking_assignments: pairs });
  // Returns the class id from the entry, followed by the sorted names of its dimension values. The
  // class shows up in both places, which is why Shop is expected beside its id.
  const readValues = async () => {
    const { body } = await session.get(`/api/transactions/${id}`);
    return [body.class_id, ...body.tracking_assignments.map((each: { value_name: string }) => each.value_name).sort()];
  };
  assert.deepEqual(await readValues(), [shop.id, 'North', 'Shop']);
  // The body says nothing of dimensions, so all of them stay while the date changes.
  await session.put(`/api/transactions/${id}`, bodyOf('2025-03-05', lines));
  assert.deepEqual(await readValues(), [shop.id, 'North', 'Shop']);
  // Null asks for the class to be removed. While classes are switched off the request has no
  // effect; once they are on, the same body clears the class and leaves North alone.
  const withoutClass = bodyOf('2025-03-05', lines, { class_id: null });
  await session.put(`/api/transactions/${id}`, withoutClass);
  assert.deepEqual(await readValues(), [shop.id, 'North', 'Shop'], 'classes are switched off');
  await session.put('/api/tracking-settings', { track_classes: true });
  await session.put(`/api/transactions/${id}`, withoutClass);
  assert.deepEqual(await readValues(), [null, 'North']);

  await session.patch(`/api/tracking-dimensions/${region.id}`, { is_required: true });
  // An empty list removes the region, whereas leaving the field out keeps it. With the region
  // required, the removal is refused.
  const refused = await session.put(
    `/api/transactions/${id}`,
    bodyOf('2025-03-06', lines, { tracking_assignments: [] }),
  );
  assert.deepEqual([refused.status, refused.body.error], [400, 'Required dimension(s) missing: Region']);
  // The date is still the 5th, so the refused edit left nothing of itself behind.
  assert.equal((await session.get(`/api/transactions/${id}`)).body.transaction_date, '2025-03-05');
  // Passes without naming the region, because the stored North meets the requirement.
  assert.equal((await session.put(`/api/transactions/${id}`, bodyOf('2025-03-07', lines))).status, 200);
  assert.deepEqual(await readValues(), [null, 'North']);
  // A new entry has no stored value to fall back on, so the same silence is refused.
  const untagged = await session.post('/api/transactions', bodyOf('2025-03-08', lines));
  assert.deepEqual([untagged.status, untagged.body.error], [400, 'Required dimension(s) missing: Region']);
});

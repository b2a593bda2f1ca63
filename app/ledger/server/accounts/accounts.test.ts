/*
 * Exercises the account routes over HTTP against a real server and database, looking into tables
 * where the answers don't tell enough. The tests share one company and its books and run from top
 * to bottom, so postings of one are still there for the next: the deletion test needs the lines
 * that the chart test put on Card. A second company of the same user supplies ids that must not be
 * reachable from the first. New tests should create accounts of their own rather than count on
 * untouched balances.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../journal/journal.ts';

const user = await (await startTestServer()).register();
const session = await user.createCompany();
const { companyId, accounts } = await openBooks(session.companyId);
/**
 * Belongs to the same user, so refusals of its accounts prove the check on the company, not one on
 * the login.
 */
const foreign = await openBooks((await user.createCompany()).companyId);

/**
 * Posts a balanced entry of two lines, the debited account first. The fixed date lies in the
 * fiscal year that a later test closes and reopens.
 */
function book(debit: number, credit: number, amount: number) {
  const lines = [
    { account_id: debit, debit: amount },
    { account_id: credit, credit: amount },
  ];
  return createTransaction(companyId, null, { transaction_date: '2025-03-01', description: 'Test' }, lines);
}

/**
 * Creates through the API and stops at the first failure with the server's own error as message.
 * It also checks that the id comes back under both names.
 */
async function create(accountName: string, accountType: string, further: object = {}): Promise<number> {
  const { status, body } = await session.post('/api/accounts', { accountName, accountType, ...further });
  assert.equal(status, 200, body.error);
  assert.equal(body.id, body.accountId);
  return body.id;
}

test('an account is created with cleaned fields and shows up in the audit log', async () => {
  // Each value here needs cleaning: spaces around the name, an empty number that becomes null, an
  // empty classification that becomes "none", and 150 characters of detail of which 100 are kept.
  const id = await create('  Till ', 'Bank', {
    accountNumber: '',
    isBankAccount: true,
    functional_classification: '',
    detailType: `${'d'.repeat(150)}`,
  });
  const { body } = await session.get(`/api/accounts/${id}`);
  const { account_name, account_number, is_bank_account, functional_classification, detail_type, balance } = body;
  assert.deepEqual(
    { account_name, account_number, is_bank_account, functional_classification, detail_type, balance },
    {
      account_name: 'Till',
      account_number: null,
      is_bank_account: true,
      functional_classification: 'none',
      detail_type: 'd'.repeat(100),
      balance: '0.00',
    },
  );
  const { rows } = await query(
    `SELECT action, changes FROM accounting_audit_log WHERE company_id = $1 AND entity_type = 'account'
       AND entity_id = $2`,
    [companyId, id],
  );
  // Comparing the whole list also proves that creation writes one audit entry and not several.
  assert.deepEqual(rows, [{ action: 'create', changes: { summary: 'Account created: Till (Bank)' } }]);
});

test('creation refuses what would not fit into the chart', async () => {
  const parent = 'Parent account must have the same account type. Parent is "Expense" but child is "Other Expense".';
  // Each body is laid over a valid one, an Expense called "New", so the named field is the sole
  // cause of the refusal.
  const cases: [body: object, error: string | RegExp][] = [
    [{ accountType: 'Credit Card', isBankAccount: true }, 'Only Bank type accounts can be marked as bank accounts.'],
    [
      { functional_classification: 'sales' },
      'Invalid functional_classification. Must be: program, management_general, fundraising, or none.',
    ],
    [{ accountType: 'Other Expense', parentAccountId: accounts.Rent }, parent],
    [{ parentAccountId: foreign.accounts.Rent }, 'Parent account not found or does not belong to this company.'],
    [{ accountName: 'Rent' }, /already exists/],
  ];
  for (const [body, error] of cases)
    await expectRefusal(
      session.post('/api/accounts', { accountName: 'New', accountType: 'Expense', ...body }),
      400,
      error,
    );
  // Names are unique per level: "Rent" was refused at the top just now, but fits under Travel. The
  // parent id goes as text to show that this is accepted too.
  await create('Rent', 'Expense', { parentAccountId: String(accounts.Travel) });
});

test('the chart sums up each account with everything below it', async () => {
  const cars = await create('Cars', 'Expense');
  const fuel = await create('Fuel', 'Expense', { parentAccountId: cars });
  const diesel = await create('Diesel', 'Expense', { parentAccountId: fuel });
  // The amounts share no digits, so a sum tells which accounts went into it: 321.5 is all three,
  // 320.5 is Fuel with Diesel.
  for (const [account, amount] of [
    [cars, 1],
    [fuel, 20],
    [diesel, 300.5],
  ] as const)
    await book(account, accounts.Card, amount);

  const chart = async () => {
    const { body } = await session.get('/api/accounts');
    return [cars, fuel, diesel].map((id) => {
      const { balance, total_with_children, has_children } = body.find((account: { id: number }) => account.id === id);
      // Balances come as text with two decimals, totals as numbers, which is why the expected rows
      // mix both.
      return [balance, total_with_children, has_children];
    });
  };
  assert.deepEqual(await chart(), [
    ['1.00', 321.5, true],
    ['20.00', 320.5, true],
    ['300.50', 300.5, false],
  ]);
  // Card took the credits of 1, 20 and 300.5 and the balance reads as debit less credit. A test
  // placed before this one that posts to Card would break the figure.
  assert.equal((await session.get(`/api/accounts/${accounts.Card}`)).body.calculated_balance, '-321.50');

  const below = { parentAccountId: diesel };
  // Diesel lies two levels below Cars, so a check of direct children alone would let this loop
  // through.
  await expectRefusal(session.put(`/api/accounts/${cars}`, below), 400, /under itself/);
  assert.equal((await session.put(`/api/accounts/${diesel}`, { parentAccountId: cars })).status, 200);
  // With Diesel moved up to Cars, Fuel has nothing below it and its total falls from 320.5 to its
  // own 20.
  assert.deepEqual((await chart())[1], ['20.00', 20, false]);
});

test('the chart of another company of the caller can be asked for by name', async () => {
  const { body } = await session.get(`/api/accounts?company_id=${foreign.companyId}`);
  assert.deepEqual(
    new Set(body.map((account: { company_id: number }) => account.company_id)),
    new Set([foreign.companyId]),
  );
  const stranger = await (await (await startTestServer()).register()).createCompany();
  // The same address that worked for the owner is refused to a user who has no part in the
  // company.
  await expectRefusal(stranger.get(`/api/accounts?company_id=${companyId}`), 403, 'Access denied to this company');
});

test('an update changes what it carries and keeps the balance right when the type changes', async () => {
  const id = await create('Deposits', 'Other Current Asset', { description: 'Keys', accountNumber: '1700' });
  await book(id, accounts.Checking, 40);
  // Number and description are not sent and must survive.
  const { body } = await session.put(`/api/accounts/${id}`, { accountType: 'Loan', accountName: 'Loan' });
  const { account_name, account_type, account_number, description } = body.account;
  assert.deepEqual([account_name, account_type, account_number, description], ['Loan', 'Loan', '1700', 'Keys']);
  const balances = await readBalances(companyId);
  // The debit of 40 raised the asset to 40; a loan grows with credits, so the same line now counts
  // as -40.
  assert.equal(balances.Loan, -40);

  await expectRefusal(session.put(`/api/accounts/${id}`, { isActive: false }), 400, /still has a balance/);
  // The reverse posting brings the loan back to zero, after which the deactivation refused above
  // goes through.
  await book(accounts.Checking, id, 40);
  assert.equal((await session.put(`/api/accounts/${id}`, { isActive: false })).body.account.is_active, false);
  const listed = async (inactive: string) =>
    (await session.get(`/api/accounts${inactive}`)).body.some((account: { id: number }) => account.id === id);
  assert.deepEqual([await listed(''), await listed('?includeInactive=true')], [false, true]);
});

test('an account stays in its statement while closed years hold its entries', async () => {
  const id = await create('Tools', 'Fixed Asset');
  await book(id, accounts.Checking, 60);
  const change = (accountType: string) => session.put(`/api/accounts/${id}`, { accountType });
  const close = '/api/accounting/close-year';
  await session.post(close, { fiscalYearEnd: '2025-12-31' });
  // Going from Fixed Asset to Expense would move the 60 from the balance sheet into a year already
  // closed. Other Asset stays on the balance sheet and is let through.
  await expectRefusal(change('Expense'), 400, /^Closed fiscal years hold entries of this account/);
  assert.equal((await change('Other Asset')).status, 200);
  // Reopening the year removes the obstacle, so the identical request now succeeds.
  await session.delete(`${close}/2025-12-31`);
  assert.equal((await change('Expense')).status, 200);
});

test('only accounts that nothing refers to can be deleted', async () => {
  const parent = await create('Parent', 'Equity');
  const child = await create('Child', 'Equity', { parentAccountId: parent });
  await expectRefusal(session.delete(`/api/accounts/${parent}`), 400, /has sub-accounts/);
  // The lines on Card come from the chart test above.
  await expectRefusal(session.delete(`/api/accounts/${accounts.Card}`), 400, /has transactions/);
  // An account of another company is answered as if it did not exist, not as forbidden.
  await expectRefusal(session.delete(`/api/accounts/${foreign.accounts.Rent}`), 404, 'Account not found');
  // The order matters: the parent can go once its child is gone.
  assert.equal((await session.delete(`/api/accounts/${child}`)).status, 200);
  assert.equal((await session.delete(`/api/accounts/${parent}`)).status, 200);
  await expectRefusal(session.get(`/api/accounts/${parent}`), 404, 'Account not found');
});

test('bulk deactivation skips accounts that carry more than a cent', async () => {
  const [cent, owing, empty] = [
    await create('Cent', 'Equity'),
    await create('Owing', 'Equity'),
    await create('Empty', 'Equity'),
  ];
  // 0.01 lies on the limit and counts as settled, 0.02 is past it.
  await book(cent!, accounts.Checking, 0.01);
  await book(accounts.Checking, owing!, 0.02);
  const { body } = await session.patch('/api/accounts/bulk-status', {
    ids: [String(cent), owing, empty, foreign.accounts.Rent],
    isActive: false,
  });
  // Cent and Empty make up the two updates, while the foreign account is neither changed nor
  // reported. Owing was credited 0.02 and shows -0.02, as the balance is debit less credit here as
  // well.
  assert.deepEqual(body, {
    message: '2 account(s) deactivated',
    updated: 2,
    blocked: 1,
    blocked_accounts: [{ id: owing, account_name: 'Owing', balance: -0.02 }],
    warning:
      '1 account(s) were skipped because they still have a non-zero balance. ' +
      'Zero them out or move the entries first, then try again.',
  });
  const { body: history } = await session.get(`/api/audit-log/account/${cent}`);
  assert.equal(history[0].changes.summary, 'Account made inactive: Cent');
  const again = await session.patch('/api/accounts/bulk-status', { ids: [cent, owing], isActive: true });
  // Activation asks for no balance, so Owing passes this time. The exact comparison also proves
  // that no `warning` key is sent.
  assert.deepEqual(again.body, {
    message: '2 account(s) activated',
    updated: 2,
    blocked: 0,
    blocked_accounts: [],
  });
  await expectRefusal(
    session.patch('/api/accounts/bulk-status', { ids: [], isActive: true }),
    400,
    'ids must be a non-empty array',
  );
});

test('siblings take the order in which they are sent', async () => {
  // "x" drops out before numbering, so Checking gets 2 and not 3. The foreign account is in the
  // count of three, yet its own order stays 0.
  const ids = [String(accounts.Savings), 'x', accounts.Checking, foreign.accounts.Rent];
  const { body } = await session.patch('/api/accounts/reorder', { orderedIds: ids });
  assert.deepEqual(body, { success: true, updated: 3 });
  const { rows } = await query(
    'SELECT account_name, display_order FROM accounts WHERE id = ANY($1) ORDER BY display_order',
    [[accounts.Savings, accounts.Checking, foreign.accounts.Rent]],
  );
  assert.deepEqual(
    rows.map((row) => [row.account_name, row.display_order]),
    [
      ['Rent', 0],
      ['Savings', 1],
      ['Checking', 2],
    ],
  );
  await expectRefusal(
    session.patch('/api/accounts/reorder', { orderedIds: ['x'] }),
    400,
    'No valid account IDs provided',
  );
});

test('lists edit single fields in place', async () => {
  const path = `/api/accounts/${accounts.Rent}`;
  // A known field is enough for the request to pass; the name beside it is dropped without a word.
  // Sent alone, as at the end of this test, the name leaves nothing to update and is refused.
  const { body } = await session.patch(path, {
    tax_line: 'schedule_c:20b',
    description: null,
    account_name: 'ignored',
  });
  assert.equal(body.message, 'Account updated');
  assert.deepEqual([body.account.tax_line, body.account.account_name], ['line20b', 'Rent']);
  assert.equal((await session.patch(path, { tax_line: null })).body.account.tax_line, null);
  await expectRefusal(session.patch(path, { account_name: 'ignored' }), 400, 'No valid fields to update');
});

test('suggested accounts are created, known ones skipped and impossible ones reported', async () => {
  const { body } = await session.post('/api/accounts/bulk-create', {
    accounts: [
      { name: 'Consulting', number: 4100, type: 'income', reason: 'You sell advice' },
      { name: 'CONSULTING', type: 'Income' },
      { name: 'rent', type: 'Expenses' },
      { name: 'Postage', type: 'Expenses', number: '4100' },
      { name: 'Tiles', type: 'COGS' },
      { name: 'Gift cards', type: 'Liability' },
      { name: 'Magic', type: 'Spells' },
    ],
  });
  // Created are Consulting, Postage, Tiles and Gift cards. "CONSULTING" repeats a name of the same
  // request and "rent" one from the books, both regardless of case.
  assert.deepEqual(body, {
    success: true,
    summary: { created: 4, skipped: 2, errors: 1 },
    errors: [{ name: 'Magic', reason: 'Invalid account type selected' }],
  });
  const { rows } = await query(
    "SELECT account_number, account_type FROM accounts WHERE company_id = $1 AND account_name IN ('Consulting', 'Postage')",
    [companyId],
  );
  // Postage asked for 4100, which Consulting had just taken, so it is created without a number
  // instead of failing.
  assert.deepEqual(rows, [
    { account_number: '4100', account_type: 'Income' },
    { account_number: null, account_type: 'Expense' },
  ]);
});

test('the plain register lists the lines of one account, newest first', async () => {
  const id = await create('Grants', 'Other Income');
  // Both entries bear the same date, so the order expected below must come from something besides
  // the day.
  await book(accounts.Checking, id, 5);
  await book(accounts.Checking, id, 7);
  const { body } = await session.get(`/api/accounts/${id}/transactions`);
  assert.deepEqual(
    body.map((line: { credit: string }) => line.credit),
    ['7.00', '5.00'],
  );
  await expectRefusal(session.get(`/api/accounts/${foreign.accounts.Rent}/transactions`), 404, 'Account not found');
});

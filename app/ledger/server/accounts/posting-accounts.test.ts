/*
 * Tests how documents find, create or revive the accounts that they post to, partly by calling the
 * functions in a transaction and partly through the HTTP routes. One company with open books
 * serves most tests, so accounts that one test commits are still there for the next, and names and
 * numbers must not clash by accident. The two tests about system accounts use companies of their
 * own, since they delete receivables or need a fresh chart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { journalTransaction } from '../journal/balances.ts';
import { postEntry } from '../journal/journal.ts';
import {
  ensureVerticalAccount,
  findOrCreateAccount,
  getSystemArAccountId,
  type NeededAccount,
  receivableAccount,
} from './posting-accounts.ts';

/**
 * The user is kept apart from the session because a later test creates a second company with it.
 */
const user = await (await startTestServer()).register();
const session = await user.createCompany();
const { companyId, accounts } = await openBooks(session.companyId);

/**
 * The number is a wish: the first test occupies 4050 beforehand, so this account ends up with
 * 4051.
 */
const discounts: NeededAccount = {
  name: 'Sales Discounts',
  type: 'Income',
  detailType: 'Discounts Given',
  number: 4050,
};
const fees: NeededAccount = { name: 'Merchant Fees', type: 'Expense', number: 6860 };

/** A document that posts to two accounts of the program. */
function postDocument(...needed: [NeededAccount, NeededAccount]) {
  // Accounts and entry share one transaction, so an account created here becomes visible to other
  // documents only together with its entry.
  return journalTransaction(async (client) => {
    // The awaits run one after the other, so the order of the arguments is the order in which the
    // accounts are requested.
    const [debit, credit] = [
      await findOrCreateAccount(client, companyId, needed[0]),
      await findOrCreateAccount(client, companyId, needed[1]),
    ];
    const lines = [
      { account_id: debit, debit: 5 },
      { account_id: credit, credit: 5 },
    ];
    await postEntry(client, { companyId, userId: null, header: { transaction_date: '2025-03-01' }, lines });
    return [debit, credit];
  });
}

/**
 * Compares in lower case, so names must be passed in lower case; the answer shows them as they are
 * stored.
 */
async function accountsNamed(...names: string[]): Promise<unknown[]> {
  const { rows } = await query(
    `SELECT account_name AS name, account_number AS number, is_active AS active FROM accounts
     WHERE company_id = $1 AND lower(account_name) = ANY ($2) ORDER BY account_name`,
    [companyId, names],
  );
  return rows;
}

test('first documents that arrive at once share the accounts that they need', async () => {
  await query(
    "INSERT INTO accounts (company_id, account_number, account_name, account_type) VALUES ($1, '4050', 'Fees', 'Income')",
    [companyId],
  );
  // Odd and even documents request the same two accounts in opposite order, the case in which
  // transactions could end up waiting for each other.
  const documents = Array.from({ length: 8 }, (_, index) =>
    index % 2 ? postDocument(discounts, fees) : postDocument(fees, discounts),
  );
  const used = await Promise.all(documents);
  // Eight documents answer 16 ids; only two different ones may be among them.
  assert.equal(new Set(used.flat()).size, 2);
  assert.deepEqual(await accountsNamed('sales discounts', 'merchant fees'), [
    { name: 'Merchant Fees', number: '6860', active: true },
    { name: 'Sales Discounts', number: '4051', active: true },
  ]);
  // Each account gets four debits and four credits of 5, so 20 less 20 leaves nothing to list.
  assert.deepEqual(await readBalances(companyId), {});
});

test('other accounts may serve the same purpose', async () => {
  // No account has this exact name, so the search falls back on `servesToo`. Two accounts fit, and
  // `preference` takes the one with the highest id. The purchase account is newer still, but the
  // condition excludes it.
  const returns: NeededAccount = {
    name: 'Sales Returns & Allowances',
    type: 'Income',
    servesToo: "account_name ILIKE '%return%allowance%' AND account_name NOT ILIKE '%purchase%'",
    preference: 'id DESC',
  };
  const create = async (accountName: string): Promise<number> =>
    (await session.post('/api/accounts', { accountName, accountType: 'Income' })).body.id;
  await create('Returns and allowances');
  const latest = await create('Returned goods, allowances');
  await create('Purchase returns and allowances');
  assert.equal(await transaction((client) => findOrCreateAccount(client, companyId, returns)), latest);
});

test('a document that fails takes the account that it created along', async () => {
  // The error comes after the account was inserted, so only the rollback can remove it.
  const attempt = transaction(async (client) => {
    await findOrCreateAccount(client, companyId, { name: 'Uncategorized Income', type: 'Income' });
    throw new Error('no stock');
  });
  await assert.rejects(attempt, { message: 'no stock' });
  assert.deepEqual(await accountsNamed('uncategorized income'), []);
});

test('an account that was put aside takes no new lines, until the program needs it', async () => {
  const { id } = (await session.post('/api/accounts', { accountName: 'old card FEES', accountType: 'Expense' })).body;
  const body = (accountId: number, transactionDate = '2025-03-01') => ({
    transactionDate,
    entries: [
      { accountId, debitAmount: 7 },
      { accountId: accounts.Checking, creditAmount: 7 },
    ],
  });
  const [kept, voided] = [
    await session.post('/api/transactions', body(id)),
    await session.post('/api/transactions', body(id)),
  ].map((answer) => answer.body.id);
  // The credit of 14 offsets the two debits of 7, so the account carries no money when it is made
  // inactive.
  const settled = [
    { accountId: accounts.Rent, debitAmount: 14 },
    { accountId: id, creditAmount: 14 },
  ];
  await session.post('/api/transactions', { transactionDate: '2025-03-01', entries: settled });
  assert.equal((await session.put(`/api/accounts/${id}`, { isActive: false })).status, 200);

  const sentence = 'The account "old card FEES" is inactive. Make it active again first, or choose another one.';
  await expectRefusal(session.post('/api/transactions', body(id)), 400, sentence);
  // The same entry with a `class_id`, even a null one, must meet the same refusal.
  await expectRefusal(session.post('/api/transactions', { ...body(id), class_id: null }), 400, sentence);
  const rent = await session.post('/api/transactions', body(accounts.Rent));
  // Moving an existing entry onto the inactive account is refused like a new one.
  await expectRefusal(session.put(`/api/transactions/${rent.body.id}`, body(id)), 400, sentence);
  // This entry had its line on the account before, so it may still be changed, here to another
  // date. Voiding is allowed for the same kind of entry, and neither makes the account active
  // again.
  assert.equal((await session.put(`/api/transactions/${kept}`, body(id, '2025-03-02'))).status, 200);
  assert.equal((await session.post(`/api/transactions/${voided}/void`)).status, 200);
  assert.deepEqual(await accountsNamed('old card fees'), [{ name: 'old card FEES', number: null, active: false }]);

  // The program's own request finds the account in spite of the different letter case and makes it
  // active instead of creating a second one.
  const [used] = await postDocument({ name: 'Old Card Fees', type: 'Expense' }, discounts);
  assert.equal(used, id);
  assert.deepEqual(await accountsNamed('old card fees'), [{ name: 'old card FEES', number: null, active: true }]);
});

test('invoices post to the tagged receivable account, never to an allowance', async () => {
  // Hides the shared company of the same name: the steps below delete and add receivables.
  const { companyId } = await openBooks();
  const add = async (name: string, type: string, tag: string | null, isActive = true) => {
    const { rows } = await query<{ id: number }>(
      `INSERT INTO accounts (company_id, account_name, account_type, system_account_type, is_active)
       VALUES ($1, $2, $3, $4, $5) RETURNING id`,
      [companyId, name, type, tag, isActive],
    );
    return rows[0]!.id;
  };
  await query("DELETE FROM accounts WHERE company_id = $1 AND account_type = 'Accounts Receivable'", [companyId]);
  // The tag alone isn't enough: an allowance is passed over even with it, and the answer is null.
  await add('Allowance for doubtful accounts', 'Accounts Receivable', 'accounts_receivable');
  assert.equal(await getSystemArAccountId(companyId), null);
  // Spaces around the name and the unusual type don't keep it from being found.
  const named = await add(' accounts receivable ', 'Other Current Asset', null);
  assert.equal(await getSystemArAccountId(companyId), named);
  // A tagged account goes before one found by name, even while it is inactive; `receivableAccount`
  // then makes it active.
  const tagged = await add('Trade debts', 'Accounts Receivable', 'accounts_receivable', false);
  assert.equal(await transaction((client) => receivableAccount(client, companyId)), tagged);
  const { rows } = await query('SELECT is_active FROM accounts WHERE id = $1', [tagged]);
  assert.deepEqual(rows, [{ is_active: true }]);
});

test('system accounts stay active', async () => {
  const books = await user.createCompany();
  const { rows } = await query<{ id: number }>(
    "SELECT id FROM accounts WHERE company_id = $1 AND system_account_type = 'accounts_payable'",
    [books.companyId],
  );
  const id = rows[0]!.id;
  await expectRefusal(
    books.put(`/api/accounts/${id}`, { isActive: false }),
    400,
    'A system account cannot be made inactive: invoices or bills post to it.',
  );
  // The bulk route doesn't refuse as the single one does: it answers how many changed and names
  // the accounts held back. The balance is zero here, so being a system account is the sole
  // reason.
  const { body } = await books.patch('/api/accounts/bulk-status', { ids: [id], isActive: false });
  assert.deepEqual(
    [body.updated, body.warning],
    [0, 'Invoices or bills post to Accounts Payable: system accounts stay active.'],
  );
});

// 'tuition income' is taken as it is, despite its type Other Income and its number 9. Camp Income
// is new and wants 4711, which Other Tuition holds, so it gets 4712; asking again in lower case
// finds that same account.
test("editions take the accounts that a chart has, and the next number where theirs is another account's", async () => {
  await query(
    `INSERT INTO accounts (company_id, account_number, account_name, account_type)
     VALUES ($1, '4711', 'Other Tuition', 'Income'), ($1, '9', 'tuition income', 'Other Income')`,
    [companyId],
  );
  const [tuition, camp, again] = await transaction(async (client) => [
    await ensureVerticalAccount(client, companyId, 'Tuition Income', 'Income', '4711'),
    await ensureVerticalAccount(client, companyId, 'Camp Income', 'Income', '4711'),
    await ensureVerticalAccount(client, companyId, 'camp income', 'Income', '4711'),
  ]);
  assert.notEqual(tuition, camp);
  assert.equal(again, camp);
  assert.deepEqual(await accountsNamed('tuition income', 'camp income'), [
    { name: 'Camp Income', number: '4712', active: true },
    { name: 'tuition income', number: '9', active: true },
  ]);
});

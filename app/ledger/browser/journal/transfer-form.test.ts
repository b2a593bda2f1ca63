/*
 * Drives the transfer form in a real browser against a test server and checks the result through
 * balances and stored entries. The server, its owner and the browser page are shared by all tests
 * here, while each test gets a fresh company with opened books, so balances start clean. Tests go
 * through the same steps: sign in, open the form, fill it, save, wait for a notice or for the form
 * to close, and only then read what was stored.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice, screenshot } = await openBrowser();

const form = page.locator('#transferFundsModal');
const save = () => form.getByRole('button', { name: 'Transfer', exact: true }).click();
/**
 * Reads the ids held by the two selects, source first. The visible text fields show names, so they
 * would not prove which account is going to be saved.
 */
const chosen = () =>
  page.evaluate(() =>
    ['transferFromAccount', 'transferToAccount'].map((id) => (document.getElementById(id) as HTMLSelectElement).value),
  );

let books: CompanySession;
let accounts: Record<AccountName, number>;

// Accounts have to be looked up again for each test, because their ids belong to the company just
// created.
beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
});

/** Chooses in the text field in front of a select. */
async function choose(label: string, account: AccountName): Promise<void> {
  // Filling only narrows the choice and Enter takes it. When the account is not offered, the
  // select behind the field keeps an empty value, which the first test relies on with Card.
  await page.getByRole('combobox', { name: label, exact: true }).fill(account);
  await page.keyboard.press('Enter');
}

async function openForm(): Promise<void> {
  await page.getByRole('button', { name: 'New', exact: true }).click();
  await page.locator('#quickActionMenu').getByText('Transfer', { exact: true }).click();
  // The form is filled asynchronously while it is marked busy. Typing before the mark is gone
  // could be overwritten by the defaults.
  await page.locator('#transferFundsModal:not([aria-busy])').waitFor();
}

test('a transfer debits the destination, credits the source, and offers that source the next time', async () => {
  await signIn(books);
  await openForm();
  await choose('From', 'Checking');
  await choose('To', 'Savings');
  // The amount field takes grouping commas and arithmetic: 1,000.50 * 2 gives 2001.00, the figure
  // expected in both balances.
  await form.getByLabel('Amount').fill('1,000.50 * 2');
  await save();
  await notice('Transfer completed successfully!');
  assert.deepEqual(await readBalances(books.companyId), { Checking: -2001, Savings: 2001 });
  const { transactions } = (await books.get('/api/transactions')).body;
  const { body: entry } = await books.get(`/api/transactions/${transactions[0].id}`);
  // Without a memo the entry and its lines get default texts. The order is part of the check: the
  // debited line comes first, then the credited one.
  assert.deepEqual(
    [entry.transaction_type, entry.description, ...entry.entries.map((line: any) => [line.account_name, line.memo])],
    ['Transfer', 'Transfer between accounts', ['Savings', 'Transfer'], ['Checking', 'Transfer']],
  );

  await openForm();
  await screenshot('transfer');
  // Checking was remembered by the successful save. The destination is not remembered and starts
  // empty.
  assert.deepEqual(await chosen(), [String(accounts.Checking), '']);
  // Only bank accounts are offered until all are asked for, and what is chosen stays chosen.
  await choose('From', 'Savings');
  // Card is no bank account, so with the box still clear this choice has no effect.
  await choose('To', 'Card');
  assert.deepEqual(await chosen(), [String(accounts.Savings), '']);
  await form.getByLabel('All Accounts').check();
  await choose('To', 'Card');
  assert.deepEqual(await chosen(), [String(accounts.Savings), String(accounts.Card)]);
  // Clearing the box drops Card, which is no longer offered, but keeps Savings. The remembered
  // Checking must not replace it.
  await form.getByLabel('All Accounts').uncheck();
  assert.deepEqual(await chosen(), [String(accounts.Savings), '']);
});

test('what can not be transferred is refused in the open form', async () => {
  await books.put('/api/settings/lock-date', { lock_date: '2026-03-31' });
  await signIn(books);
  await openForm();
  await choose('From', 'Checking');
  // The last case has to stay last: it passes the checks in the form and is refused only for its
  // date, so it leaves valid accounts and an amount of 5 behind for the save that follows.
  const cases: [to: AccountName, amount: string, refusal: string][] = [
    ['Savings', '', 'Please fill in all required fields'],
    ['Savings', '0', 'Please fill in all required fields'],
    ['Savings', '-5', 'A transfer needs an amount above 0'],
    ['Savings', '12 apples', `"12 apples" can't be read as an amount`],
    ['Checking', '5', 'Source and destination accounts must be different'],
    ['Savings', '5', 'lock date'],
  ];
  await form.getByLabel('Date').fill('2026-03-04');
  for (const [to, amount, refusal] of cases) {
    await choose('To', to);
    await form.getByLabel('Amount').fill(amount);
    await save();
    await notice(refusal);
  }
  assert.equal(await form.getByLabel('Amount').inputValue(), '5.00', 'The form keeps what was typed');
  // This is the first day after the lock date of 2026-03-31. Nothing else is changed, so a
  // successful save proves that the date was the only obstacle.
  await form.getByLabel('Date').fill('2026-04-01');
  await save();
  await form.waitFor({ state: 'hidden' });
  await page.getByRole('alert').first().waitFor({ state: 'detached' });
  // Exactly 5 has moved, so none of the six refused attempts left an entry.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -5, Savings: 5 });
});

test('a stored transfer is corrected without losing what the form does not show', async () => {
  // The credit line is posted first, the reverse of what the form writes, and each line has a text
  // of its own. Both must survive an edit that changes only the amount.
  const posted = await books.post('/api/transactions', {
    transactionDate: '2026-03-04',
    transactionType: 'Transfer',
    description: 'Reserve',
    entries: [
      { accountId: accounts.Checking, creditAmount: 100, description: 'Out' },
      { accountId: accounts.Savings, debitAmount: 100, description: 'In' },
    ],
  });
  const { id } = posted.body;
  // Reconciliation marks and inactive accounts are not visible in the form, so they are set
  // directly in the database. The account id limits both updates to this test's company.
  await query('UPDATE transaction_entries SET is_reconciled = 1 WHERE account_id = $1', [accounts.Savings]);
  await query('UPDATE accounts SET is_active = FALSE WHERE id = $1', [accounts.Savings]);
  await signIn(books, '/?view=transactions');
  await page.getByTitle('Edit', { exact: true }).click();
  await page.locator('#transferFundsModal:not([aria-busy])').waitFor();
  assert.equal(await form.getByLabel('Amount').inputValue(), '100.00');
  assert.equal(await form.getByRole('combobox', { name: 'To' }).inputValue(), 'Savings', 'Also when it is inactive');
  await form.getByLabel('Amount').fill('150');
  await save();
  await notice('Transfer updated successfully!');
  const { body: entry } = await books.get(`/api/transactions/${id}`);
  // Sorting makes the comparison independent of the line order; the arrays compare as text, so
  // Checking comes before Savings.
  const lines = entry.entries.map((line: any) => [line.account_name, Number(line.debit), line.memo]);
  assert.deepEqual([entry.description, ...lines.sort()], ['Reserve', ['Checking', 0, 'Out'], ['Savings', 150, 'In']]);
  const marks = await query('SELECT is_reconciled FROM transaction_entries WHERE account_id = $1', [accounts.Savings]);
  assert.equal(marks.rows[0].is_reconciled, 1);
});

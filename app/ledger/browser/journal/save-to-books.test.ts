// What happens to an entry between the form and the books: answers that get lost, closed years, values that are required.
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

/**
 * The server and its one user serve all tests here. Each test gets a company of its own from
 * `beforeEach`, so it can compare the balances as a whole object instead of subtracting what
 * earlier tests posted.
 */
const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();
const { keyboard } = page;
const row = page.locator('#registerTableBody .register-entry-row');
const message = page.locator('.register-row-message');
const form = page.locator('#transferFundsModal');

let books: CompanySession;
let accounts: Awaited<ReturnType<typeof openBooks>>['accounts'];

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await signIn(books);
  await page.locator('#accountTreeContainer tr').first().waitFor();
});

/**
 * `evaluate` hands over a single argument, so the name and the arguments travel as a pair, and
 * both must be serializable. If the called function returns a promise, it is awaited.
 */
const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name](...args), [name, args] as const);

/** The server does its work, and the page never hears of it. */
function loseNextAnswer(): Promise<unknown> {
  // The fetch carries the request to the server first; the abort then looks to the page like a
  // broken connection. Aborting without the fetch would leave nothing stored, and sending again
  // could not post twice.
  const lose = async (route: Parameters<Parameters<typeof page.route>[1]>[0]) => {
    await route.fetch();
    await route.abort('connectionreset');
  };
  // The pattern wants the question mark right after `transactions`, so requests for a single entry
  // by its id pass untouched. `times: 1` lets the second attempt through. Call this just before
  // the save, or another matching request could use up the loss.
  return page.route(/\/api\/transactions\?/, lose, { times: 1 });
}

/** Types an expense into the register's row for new entries, with the focus in its payee, and sends it. */
async function typeExpense(date: string, amount: string): Promise<void> {
  // The last row is the one for new entries. An amount of 7 in the payment column lowers Checking
  // by 7 and raises Rent by 7.
  await row.last().locator('.excel-edit-date').fill(date);
  await row.last().locator('.excel-edit-payment').fill(amount);
  await row.last().locator('.excel-edit-account').focus();
  await keyboard.type('rent');
  await keyboard.press('Enter');
}

/**
 * Leaves the focus in Amount, so that a caller's Enter sends the form. An amount of 40 ends as
 * Checking -40 and Savings 40.
 */
async function fillTransfer(amount: string): Promise<void> {
  await call('openTransferFundsModal');
  for (const [end, account] of [
    ['From', 'Checking'],
    ['To', 'Savings'],
  ] as const) {
    // Without `exact`, a name matches as a part of a longer one and in either case, so "To" would
    // also find a field called "Customer".
    await page.getByRole('combobox', { name: end, exact: true }).fill(account);
    await keyboard.press('Enter');
  }
  await form.getByLabel('Amount').fill(amount);
}

test('an entry whose answer is lost is sent again and saved once', async () => {
  await fillTransfer('40');
  await loseNextAnswer();
  await keyboard.press('Enter');
  const refusal = form.getByRole('alert');
  await refusal.getByText('No answer came. Saving again is safe.').waitFor();
  // Nothing was changed since the first attempt, so this sends the same record again. Balances of
  // 40 rather than 80 show that the server knew it.
  await keyboard.press('Enter');
  await notice('Transfer completed successfully!');
  assert.deepEqual(await readBalances(books.companyId), { Checking: -40, Savings: 40 });

  await call('openAccountRegister', accounts.Checking, 'Checking');
  await loseNextAnswer();
  await typeExpense('2026-03-02', '7');
  await message.getByText('Saving again is safe').waitFor();
  await row.first().locator('.excel-edit-memo').press('Enter');
  await message.waitFor({ state: 'detached' });
  // The transfer's 40 and the expense's 7 make -47 in Checking; an expense posted twice would make
  // -54.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -47, Savings: 40, Rent: 7 });
});

// The server has stored 40 when the form asks for 50. Posting again would end at -90, and taking
// the second attempt for a repetition would leave -40 while the user believes in 50. The way out
// is to open the stored record and change that.
test('what was changed after a lost answer is neither saved twice nor silently dropped', async () => {
  await fillTransfer('40');
  await loseNextAnswer();
  await keyboard.press('Enter');
  await form.getByText('No answer came').waitFor();
  await form.getByLabel('Amount').fill('50');
  await keyboard.press('Enter');
  await page.getByRole('button', { name: 'Open the saved record' }).click();
  await page.getByRole('heading', { name: 'Edit Transfer' }).waitFor();
  // The heading can be there before the amounts are. Waiting for 40.00 shows that the stored
  // record replaced the 50 typed before, and keeps the loading from overwriting the next `fill`.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#transferAmount')!.value === '40.00');
  assert.equal(await form.getByRole('alert').count(), 0, 'the refusal went with its dialog');
  await form.getByLabel('Amount').fill('50');
  await keyboard.press('Enter');
  await notice('Transfer updated successfully!');
  assert.deepEqual(await readBalances(books.companyId), { Checking: -50, Savings: 50 });
});

test('typing on in the register never reopens a closed year', async () => {
  const entries = [
    { accountId: accounts.Checking, debitAmount: 50 },
    { accountId: accounts.Sales, creditAmount: 50 },
  ];
  await books.post('/api/transactions', { transactionDate: '2025-05-05', entries });
  await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' });
  const closings = async () => (await books.get('/api/accounting/fiscal-year-closings')).body.length;
  await call('openAccountRegister', accounts.Checking, 'Checking');
  await typeExpense('2025-06-01', '7');
  // The question appears while the user is still typing. Had it taken the focus, the spaces would
  // press its button and reopen the year; the double space also shows that no key got lost.
  await keyboard.type('Mr  Smith ');
  await message.getByText('Fiscal year 2025 is closed').waitFor();
  await keyboard.type('and Son');
  assert.equal(await row.last().locator('.excel-edit-payee').inputValue(), 'Mr  Smith and Son');
  assert.equal(await closings(), 1);
  // The year goes from one closing to none by this click alone, and the half-written payee
  // survives it.
  await message.getByRole('button', { name: 'Reopen 2025' }).click();
  await notice('Fiscal year 2025 reopened.');
  assert.equal(await closings(), 0);
  assert.equal(await row.last().locator('.excel-edit-payee').inputValue(), 'Mr  Smith and Son');
});

test('where a class is required, a new row of the register goes on in the form, and transfers ask for it', async () => {
  const { body: north } = await books.post('/api/classes', { name: 'North' });
  await books.put('/api/tracking-settings', { track_classes: true, track_locations: false });
  const { dimensions } = (await books.get('/api/tracking-dimensions')).body;
  // The setting for classes is switched on first; the dimension is then found by its key, because
  // its id differs from company to company.
  const { id } = dimensions.find((dimension: any) => dimension.dimension_key === 'class');
  await books.patch(`/api/tracking-dimensions/${id}`, { is_required: true });

  await call('openAccountRegister', accounts.Checking, 'Checking');
  await page.waitForLoadState('networkidle');
  await typeExpense('2026-03-02', '7');
  // The row has no field for a class, so the entry moves into the full form. Waiting for the focus
  // among the tracking fields matters, as the next keys go wherever the focus is.
  await page.locator('#enhancedTransactionModal .tracking-fields :focus').waitFor();
  await keyboard.type('nor');
  await keyboard.press('Enter');
  await keyboard.press('Control+Enter');
  await notice('Transaction saved');

  await fillTransfer('40');
  await keyboard.press('Enter');
  await form.getByRole('alert').getByText('Class').waitFor();
  await page.getByRole('combobox', { name: 'Class' }).last().fill('North');
  await keyboard.press('Enter');
  await form.getByRole('button', { name: 'Transfer', exact: true }).click();
  await notice('Transfer completed successfully!');
  const { transactions } = (await books.get('/api/transactions')).body;
  // The class is read from each entry by itself. Two entries are expected, the expense from the
  // register and the transfer, both with North.
  const classes = await Promise.all(
    transactions.map(async (entry: any) => (await books.get(`/api/transactions/${entry.id}`)).body.class_id),
  );
  assert.deepEqual(classes, [north.id, north.id]);
});

test('whoever signs in again is not asked about the forms of the session before', async () => {
  await call('openAccountRegister', accounts.Checking, 'Checking');
  await row.last().locator('.excel-edit-payment').fill('7');
  await fillTransfer('40');
  // Ends the session behind the page's back, so the page learns of it only when the transfer is
  // sent. By then two forms hold unsaved input: 7 in the register and 40 in the transfer.
  await query('UPDATE active_sessions SET is_active = false');
  await keyboard.press('Enter');
  await page.locator('#signInAgainModal').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Sign out' }).click();
  await page.locator('#loginUsername').fill(owner.username);
  await page.locator('#loginPassword').fill('correct horse');
  await keyboard.press('Enter');
  await page.locator(`#companyModal [data-company-id="${books.companyId}"]`).click();
  await page.locator('#companyModal').waitFor({ state: 'hidden' });
  // No step above answers a question about unsaved forms, so one would have blocked the way to
  // this line. The empty balances show that neither the 7 nor the 40 was posted.
  assert.deepEqual(await readBalances(books.companyId), {});
});

/*
 * Drives the chart of accounts through a browser page against a test server, from reading and
 * searching to reordering and the number settings. One owner and one page serve the whole run,
 * while a fresh company is made before each test, so balances and order from one test do not reach
 * the next. Tests that need balances post them through the API before they open the chart. Rows
 * are compared as plain text, after waiting for a row or message that proves the page has caught
 * up.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

const view = (name: string) => page.getByRole('button', { name, exact: true }).click();
const row = (name: string) => page.locator(`tr[data-account-name="${name}"]`);

let books: CompanySession;
/**
 * Account ids by name, replaced before each test; the helpers look names up here when they are
 * called.
 */
let accounts: Record<string, number>;

/** Rent with two sub-accounts below it, and one of these with another. */
beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  for (const [name, parent, number] of [
    ['Office', 'Rent', '20'],
    ['Garage', 'Rent', '3'],
    ['Parking', 'Garage', ''],
  ] as const) {
    // Garage has to come before Parking in the list, because its new id is looked up here as the
    // parent. The numbers 20 and 3 tell the two ways of sorting apart: as text "20" comes first,
    // by value 3 does.
    const { body } = await books.post('/api/accounts', {
      accountName: name,
      accountType: 'Expense',
      accountNumber: number,
      parentAccountId: accounts[parent],
    });
    accounts[name] = body.id;
  }
});

/**
 * Debits the named account and credits Checking with the same amount, so the entries balance and
 * the expense grows by that amount.
 */
async function post(debitAccount: string, amount: number): Promise<void> {
  const entries = [
    { accountId: accounts[debitAccount], debitAmount: amount, creditAmount: 0 },
    { accountId: accounts.Checking, debitAmount: 0, creditAmount: amount },
  ];
  const { status } = await books.post('/api/transactions', {
    transactionDate: '2025-03-01',
    description: 'Rent',
    entries,
  });
  assert.equal(status, 201);
}

async function openChart(): Promise<void> {
  await signIn(books, '/?view=accounts');
  await row('Rent').waitFor();
}

/** The rows as they read from the given one on, without their buttons. */
async function rowsFrom(first: string): Promise<string[]> {
  // Cells are joined with " | ", so an account without a number begins with an empty cell, as in "
  // | Rent | 1,350.50".
  const rows = await page
    .locator('#accountTreeContainer tbody tr')
    .evaluateAll((rows) =>
      rows.map((row) =>
        [...row.querySelectorAll('th, td:not(.account-actions)')].map((cell) => cell.textContent!.trim()).join(' | '),
      ),
    );
  return rows.slice(rows.findIndex((text) => text.startsWith(first)));
}

test('the chart shows parents with the sums of what lies below them, and opens registers', async () => {
  await post('Parking', 1_250.5);
  await post('Rent', 100);
  await openChart();
  // Rent holds 100 of its own and 1,250.50 from Parking, two levels down, which makes 1,350.50.
  // The type's total is the same and does not count Parking again for Garage and Rent.
  assert.deepEqual(await rowsFrom('Expense'), [
    'Expense | $1,350.50',
    ' | Rent | 1,350.50',
    '3 | Garage | 1,250.50',
    ' | Parking | 1,250.50',
    '20 | Office | 0.00',
    ' | Travel | 0.00',
  ]);
  const registerOf = (name: string) => page.getByRole('heading', { name, exact: true }).waitFor();
  // A click on a plain cell, outside the buttons, opens the register too.
  await row('Parking').locator('td').nth(1).click();
  await registerOf('Parking');
  await page.goBack();
  await row('Garage').getByRole('button', { name: 'Register' }).press('Enter');
  await registerOf('Garage');
  await page.goBack();
  await row('Office').getByRole('button', { name: 'Edit' }).click();
  await page.locator('#editAccountName').waitFor();
});

test('a chart that can not be read says so, an empty one how to begin', async () => {
  await page.route('**/api/accounts?*', (route) => route.fulfill({ status: 500, json: { error: 'Out of order' } }));
  await signIn(books, '/?view=accounts');
  await page.getByText('The accounts could not be read').waitFor();
  await page.unroute('**/api/accounts?*');
  // With the accounts deleted, the second attempt succeeds but returns nothing, which has to read
  // differently from a failure.
  await query('DELETE FROM accounts WHERE company_id = $1', [books.companyId]);
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('No accounts yet').waitFor();
});

test('a search leaves the accounts that match, under their parents', async () => {
  await openChart();
  await page.getByLabel('Search accounts').fill('PARK');
  // The search is drawn only after a short delay, so the rows are compared once Office has gone.
  await row('Office').waitFor({ state: 'detached' });
  // Only Parking holds the text, whatever its case; Rent and Garage stay because they lie above
  // it. An empty start matches the first row, so the whole chart is compared.
  assert.deepEqual(await rowsFrom(''), ['Expense | $0.00', ' | Rent | 0.00', '3 | Garage | 0.00', ' | Parking | 0.00']);
  await page.getByLabel('Search accounts').fill('<b>');
  await page.getByText('No account matches "<b>".').waitFor();
});

test('the chosen view is there again after a reload, except for the one with boxes', async () => {
  await openChart();
  await view('Quick list');
  await page.getByLabel('Category').selectOption('equity');
  // Two heading rows come before the one account, whose cells are number, name, type and balance.
  assert.deepEqual(await rowsFrom(''), ['Equity', 'Equity', ' | Equity | Equity | 0.00']);
  await view('Multi-select');
  assert.equal(await page.getByLabel('Category').isVisible(), false);
  // Multi-select is not written to storage, so the reload falls back to Quick list, the last view
  // that was.
  await page.reload();
  await page.getByRole('button', { name: 'Quick list', pressed: true }).waitFor();
  await page.locator('#accountTreeContainer tr', { hasText: 'Travel' }).waitFor();
  // Two headings and the five expense accounts make 7 rows.
  assert.equal((await rowsFrom('Expenses')).length, 7, 'the filter is gone');
});

test('a sub-account is added to the account that was selected, by keys too', async () => {
  await openChart();
  await view('Detailed');
  const add = page.getByRole('button', { name: 'Add sub-account' });
  await add.click();
  await notice('Please select a parent account first');
  await page.getByLabel('Search accounts').fill('garage');
  // Enter draws the search at once and focuses the first Register button, which is Rent's, as the
  // parent stays above its match. The arrow then moves to Garage, and the focus alone selects it.
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowDown');
  await add.press('Enter');
  // The form counts as ready only when it is no longer marked busy.
  const form = page.locator('#newAccountModal:not([aria-busy])');
  await form.waitFor();
  assert.equal(await form.getByLabel('Parent account').inputValue(), 'Garage');
  assert.equal(await form.locator('#accountType').inputValue(), 'Expense');
});

test('accounts with a balance stay active when the others are put aside', async () => {
  await post('Office', 75);
  await openChart();
  await view('Multi-select');
  await page.getByLabel('Select all accounts').check();
  await page.getByText('11 selected').waitFor();
  // The exact match is needed, as "Select all" is also the beginning of "Select all accounts".
  await page.getByLabel('Select all', { exact: true }).uncheck();
  await page.getByText('0 selected').waitFor();
  const search = page.getByLabel('Search accounts');
  await search.fill('travel');
  // Ticking before the search is drawn would take in the other accounts as well.
  await rowWithBox('Office').waitFor({ state: 'detached' });
  await page.getByLabel('Select all accounts').check();
  await search.fill('');
  await rowWithBox('Office').waitFor();
  // More rows stand in the chart again than were ticked, so the box for all of them must not stay
  // checked.
  assert.equal(await page.getByLabel('Select all accounts').isChecked(), false);
  // check() leaves a box that is already ticked as it is, so this works whether or not Travel kept
  // its tick.
  for (const name of ['Office', 'Travel']) await page.getByLabel(name, { exact: true }).check();
  await page.getByRole('button', { name: 'Make inactive' }).click();
  // Office has 75 posted to it and is refused by name, while Travel in the same request is put
  // aside.
  await notice('still have a non-zero balance');
  await notice('\nOffice');
  await row('Travel').waitFor({ state: 'detached' });
  await page.getByText('0 selected').waitFor();

  await view('Organized');
  await page.getByRole('button', { name: 'Show Inactive' }).click();
  await row('Travel').getByText('(Inactive)').waitFor();
  assert.equal((await rowsFrom(' | Travel')).at(0), ' | Travel (Inactive) | 0.00');
});

test('an account moves among its siblings only, and keeps its place and its tick', async () => {
  await openChart();
  await view('Multi-select');
  // The box comes first as an empty cell, then the number, so the name is the third part. Headings
  // have no third part and drop out.
  const names = async () => (await rowsFrom('Expenses')).map((text) => text.split(' | ')[2]).filter(Boolean);
  assert.deepEqual(await names(), ['Rent', 'Garage', 'Parking', 'Office', 'Travel']);
  await page.getByLabel('Garage', { exact: true }).check();
  const sent: unknown[] = [];
  page.on('request', (request) => request.url().endsWith('/reorder') && sent.push(request.postDataJSON()));
  // Garage is already first among Rent's sub-accounts, so this press must send nothing.
  await rowWithBox('Garage').getByLabel('Move up').click();
  // The wait begins before the click, or a quick answer could be missed.
  const stored = page.waitForResponse('**/reorder');
  await rowWithBox('Garage').getByLabel('Move down').click();
  // The focus stays on Garage's button after the move. Garage is now last in its group, so Enter
  // must send nothing either.
  await page.keyboard.press('Enter');
  assert.deepEqual(await names(), ['Rent', 'Office', 'Garage', 'Parking', 'Travel']);
  assert.equal(await page.getByLabel('Garage', { exact: true }).isChecked(), true);
  assert.equal(await page.getByLabel('Office', { exact: true }).isChecked(), false);
  await stored;
  assert.deepEqual(sent, [{ orderedIds: [accounts.Office, accounts.Garage] }], 'the ends of the group are no moves');

  // By name Archive would come before Garage; added after the order was saved, it goes behind the
  // accounts already placed.
  await books.post('/api/accounts', { accountName: 'Archive', accountType: 'Expense', parentAccountId: accounts.Rent });
  await page.reload();
  await view('Multi-select');
  await rowWithBox('Garage').waitFor();
  assert.deepEqual(await names(), ['Rent', 'Office', 'Garage', 'Parking', 'Archive', 'Travel']);

  await page.route('**/reorder', (route) => route.abort());
  // Travel would change places with Rent at the top level, but the aborted request makes the page
  // read the stored order again.
  await rowWithBox('Travel').getByLabel('Move up').click();
  await notice('Could not save the new order. Reloading…');
  // The order is compared only when no reading of the accounts is under way any more.
  await page.waitForFunction(() => (window as any).dataCache.accounts.loading === null);
  assert.equal((await names())[0], 'Rent');
  // The page is shared, so the block on saving must not outlast this test.
  await page.unroute('**/reorder');
});

test('numbers are shown and sorted by when most accounts have one, until the user decides', async () => {
  // Asks the page's own functions for a short label, a forced full one, one with a blank number,
  // and the sort mode.
  const labels = () =>
    page.evaluate(() => {
      const page = window as any;
      const account = { account_number: ' 6100 ', account_name: 'Utilities:Electric' };
      return [
        page.formatAccountLabel(account),
        page.formatAccountLabel(account, { leaf: false, force: true }),
        page.formatAccountLabel({ account_number: '  ', account_name: 'Gas' }, { force: true }),
        page.getAccountSortMode(),
      ];
    });
  await openChart();
  assert.deepEqual(await labels(), ['Electric', '6100 - Utilities:Electric', 'Gas', 'name']);
  // 2 of 11 accounts have a number; 6 are at least half.
  await query(
    "UPDATE accounts SET account_number = '7' || id WHERE company_id = $1 AND account_number IS NULL AND id IN (SELECT id FROM accounts WHERE company_id = $1 AND account_number IS NULL ORDER BY id LIMIT 4)",
    [books.companyId],
  );
  // The update went straight to the database, so the page learns of the numbers only by reading
  // again.
  await page.reload();
  await row('Rent').waitFor();
  assert.deepEqual(await labels(), ['6100 - Electric', '6100 - Utilities:Electric', 'Gas', 'number']);

  await page.goto('/?view=settings');
  await page.getByLabel('Jump to').selectOption('my-preferences');
  await page.getByText('Set automatically from your chart of accounts.').waitFor();
  await page.getByLabel('Show account numbers in account lists').uncheck();
  await notice('Account numbers hidden in account lists');
  // The user's choice now outweighs the 6 of 11 accounts with numbers. Only the forced label still
  // shows one, and sorting falls back to names.
  assert.deepEqual(await labels(), ['Electric', '6100 - Utilities:Electric', 'Gas', 'name']);
  assert.equal(await page.getByLabel('Sort accounts by').isDisabled(), true);
  await page.getByLabel('Show account numbers in account lists').check();
  assert.equal((await labels()).at(-1), 'number');
});

/**
 * Finds a row by account id, so the name must be one that the setup put into accounts.
 */
function rowWithBox(name: string) {
  return page.locator(`tr[data-account-id="${accounts[name]}"]`);
}

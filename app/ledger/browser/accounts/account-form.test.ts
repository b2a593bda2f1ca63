/*
 * Drives the account forms of the chart in a real browser against a running test server, then
 * checks both the page and the rows left in the database. One server, one owner and one page serve
 * the whole run, while each test gets a company of its own, whose session and account ids lie in
 * `books` and `accounts`. A test prepares data through the API or by SQL, opens the chart, works
 * the form, and waits for a notice or a row before it reads what was stored. The tests must run
 * one after another, as they share the page and those two variables.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

/**
 * Both forms have fields with the same labels, so a field is always looked up within its own form.
 */
const newForm = page.locator('#newAccountModal');
const editForm = page.locator('#editAccountModal');
const accountType = newForm.locator('#accountType');
const parent = newForm.getByLabel('Parent account');
const parents = editForm.locator('#editParentAccountDropdown .autocomplete-item');
/**
 * Without `exact` a name also matches as part of a longer one, whatever its case, and a click on
 * more than one match fails.
 */
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const row = (name: string) => page.locator(`tr[data-account-name="${name}"]`);

let books: CompanySession;
let accounts: Record<string, number>;

// A fresh company each time lets tests reuse names such as Rent and count accounts without seeing
// what another test left behind.
beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
});

async function openChart(): Promise<void> {
  await signIn(books, '/?view=accounts');
  await row('Rent').waitFor();
}

/**
 * The new id goes into `accounts`, so a later call can name this account as its parent. The parent
 * must therefore be created first.
 */
async function create(accountName: string, parentName: string): Promise<void> {
  const account = { accountName, accountType: 'Expense', parentAccountId: accounts[parentName] };
  accounts[accountName] = (await books.post('/api/accounts', account)).body.id;
}

/** Each account as it is stored, with the name of its parent. */
async function stored(...names: string[]): Promise<Record<string, unknown>[]> {
  // The left join keeps accounts at the top, with null as their parent. Rows come in the order of
  // the names asked for, so a test can compare the whole list; a name that isn't stored is simply
  // absent.
  const { rows } = await query(
    `SELECT account.account_name AS name, account.account_type AS type, parent.account_name AS parent,
            account.is_bank_account AS bank, account.detail_type AS detail, account.description
     FROM accounts account LEFT JOIN accounts parent ON parent.id = account.parent_account_id
     WHERE account.company_id = $1 AND account.account_name = ANY($2) ORDER BY array_position($2, account.account_name::text)`,
    [books.companyId, names],
  );
  return rows;
}

test('parents that are missing are created on the way, and the form goes on where it was', async () => {
  await openChart();
  await press('New account');
  await newForm.getByLabel('Account name').fill('Till');
  await accountType.selectOption('Bank');
  // Unticked here so that the box differs from what the type Bank gives a new form. The parent
  // must start with its own ticked box, and Till must get this one back.
  await newForm.getByLabel('This is a bank account').uncheck();
  await newForm.getByLabel('Detail type').fill('Petty Cash');
  await parent.fill('Shops');
  await newForm.getByText('+ Add "Shops"').click();

  await newForm.getByRole('heading', { name: 'Setup Parent Account' }).waitFor();
  assert.equal(await newForm.getByLabel('Account name').inputValue(), 'Shops');
  assert.equal(await newForm.getByLabel('This is a bank account').isChecked(), true);
  await newForm.getByLabel('Description').fill('All tills');
  await parent.fill('Cash');
  await newForm.getByText('+ Add "Cash"').click();
  // Two forms wait by now, Till and then Shops. Going back takes Shops off the end and leaves Till
  // waiting, and the description shows that Shops was restored as it was typed.
  await press('Back');
  assert.equal(await newForm.getByLabel('Description').inputValue(), 'All tills');
  await parent.fill('Cash');
  await newForm.getByText('+ Add "Cash"').click();
  await press('Create Parent & Continue');
  await notice('Account "Cash" created');
  // The form shows the notice and puts Shops back with its new parent without awaiting anything in
  // between, so the value can be read right after the notice.
  assert.equal(await parent.inputValue(), 'Cash');
  await press('Create Parent & Continue');
  // Once Shops is saved no form waits any more. Only then does the title change back and the
  // button read "Create Account" again.
  await newForm.getByRole('heading', { name: 'Setup New Account' }).waitFor();
  await press('Create Account');

  await row('Till').waitFor();
  assert.deepEqual(await stored('Cash', 'Shops', 'Till'), [
    { name: 'Cash', type: 'Bank', parent: null, bank: true, detail: null, description: null },
    { name: 'Shops', type: 'Bank', parent: 'Cash', bank: true, detail: null, description: 'All tills' },
    { name: 'Till', type: 'Bank', parent: 'Shops', bank: false, detail: 'Petty Cash', description: null },
  ]);
});

test('a refusal leaves the form as it is; a parent that is no account is not dropped', async () => {
  await openChart();
  await press('New account');
  await newForm.getByLabel('Account name').fill('Rent');
  await accountType.selectOption('Expense');
  await parent.fill('Nobody');
  await press('Create Account');
  // The complaint belongs to the field itself, as the browser's validation message, and is read
  // from the element because no notice carries it.
  assert.match(await parent.evaluate((field: HTMLInputElement) => field.validationMessage), /from the list/);
  // An empty parent is a valid answer, meaning the top of the chart. Rent is already there, so
  // this time the refusal comes from the server.
  await parent.fill('');
  await press('Create Account');
  await notice('An account named "Rent" already exists at this level of the chart.');
  assert.equal(await newForm.getByLabel('Account name').inputValue(), 'Rent');
});

test('a field that asks for an account gets it, once', async () => {
  await openChart();
  // Opens the form as other parts of the page do, by setting the name and the callback beforehand.
  // `given` is kept from one opening to the next, so a call too many would show. Each entry also
  // notes how long the list of accounts was when the callback ran.
  const ask = () =>
    page.evaluate(() => {
      const page = window as any;
      page._prefilledAccountName = 'Fuel';
      page.given ??= [];
      page._onAccountCreated = (...account: unknown[]) => page.given.push([...account, page.allAccounts.length]);
      return page.openNewAccountModal();
    });
  await ask();
  assert.equal(await newForm.getByLabel('Account name').inputValue(), 'Fuel');
  // Closing without an account must use up the callback as well as the name. Otherwise Other,
  // created next from the plain button, would be handed to the field that asked for Fuel.
  await press('Cancel');
  await newForm.waitFor({ state: 'hidden' });
  await press('New account');
  await newForm.waitFor();
  assert.equal(await newForm.getByLabel('Account name').inputValue(), '');
  await newForm.getByLabel('Account name').fill('Other');
  await accountType.selectOption('Expense');
  await press('Create Account');
  await row('Other').waitFor();
  await ask();
  await accountType.selectOption('Expense');
  await press('Create Account');
  await row('Fuel').waitFor();
  const { rows } = await query("SELECT id FROM accounts WHERE company_id = $1 AND account_name = 'Fuel'", [
    books.companyId,
  ]);
  // The row is drawn as soon as the list is reloaded, but the callback runs only after that
  // reload, so the row alone doesn't prove that it was called.
  await page.waitForFunction(() => (window as any).given.length > 0);
  // A single entry means one call, for Fuel only. The 10 counts Other and Fuel too; a callback
  // that ran before the reload would have noted 9.
  assert.deepEqual(await page.evaluate(() => (window as any).given), [[rows[0].id, 'Fuel', 10]]);
});

test('what the company reports by decides how accounts are classified', async () => {
  const classified = async (standard: string, type: string) => {
    await accountType.selectOption(type);
    const fields = [newForm.getByLabel('Functional classification:'), newForm.locator('#newAccountSubtype')];
    const shown = await Promise.all(fields.map((field) => field.isVisible()));
    // Choices count only while the field is visible, so options left in a hidden list are reported
    // as 0.
    const choices = shown[1] ? await fields[1]!.locator('option').count() : 0;
    return [standard, type, shown[0], choices];
  };
  const found: unknown[] = [];
  for (const standard of ['gaap', 'fasb_958', 'gasb']) {
    await query('UPDATE companies SET reporting_standard = $2 WHERE id = $1', [books.companyId, standard]);
    await openChart();
    // The standard was changed behind the page's back, so the form may be opened only when the
    // page has loaded the new one.
    await page.waitForFunction((wanted) => (window as any).currentReportingStandard === wanted, standard);
    await press('New account');
    for (const type of ['Expense', 'Equity']) found.push(await classified(standard, type));
  }
  assert.deepEqual(found, [
    ['gaap', 'Expense', false, 0],
    ['gaap', 'Equity', false, 0],
    ['fasb_958', 'Expense', true, 0],
    ['fasb_958', 'Equity', false, 4],
    ['gasb', 'Expense', false, 0],
    ['gasb', 'Equity', false, 9],
  ]);
});

test('an account is changed, and keeps what its form does not show', async () => {
  await create('Garage', 'Rent');
  await create('Parking', 'Garage');
  // Set by SQL because the form doesn't show it here; saving must leave it alone.
  await query("UPDATE accounts SET account_subtype = 'occupancy' WHERE id = $1", [accounts.Garage]);
  await openChart();
  await row('Garage').getByRole('button', { name: 'Edit' }).click();
  const parentField = editForm.getByLabel('Parent account');
  await parentField.fill('');
  await parents.first().waitFor();
  // Garage lies below Rent and Parking below Garage. Offering either of the last two as Garage's
  // parent would let the chart run in a circle.
  assert.deepEqual(
    await parents.allInnerTexts(),
    ['Rent', 'Travel', '+ Add new'],
    'neither itself nor what lies below it',
  );
  await parentField.fill('Vehicles');
  await editForm.getByText('+ Add "Vehicles"').click();
  await press('Create Account');
  // The callback hands over the new parent and the focus only after the list of accounts is
  // reloaded, so the focus marks the end of that exchange.
  await page.waitForFunction(() => document.activeElement?.id === 'editParentAccountInput');
  assert.equal(await parentField.inputValue(), 'Vehicles');
  await parents.first().waitFor({ state: 'hidden' });
  await editForm.getByLabel('Account name').fill('Garages');
  // Meanwhile somebody else has described the account.
  await books.put(`/api/accounts/${accounts.Garage}`, { description: 'Two places' });
  await press('Save');
  await notice('Account "Garages" updated');
  const { rows } = await query('SELECT account_name, account_subtype, description FROM accounts WHERE id = $1', [
    accounts.Garage,
  ]);
  // Each value has another origin: the name comes from the form, the subtype from SQL and the
  // description from the other user's request. Had the save sent the description the form was
  // opened with, "Two places" would be gone.
  assert.deepEqual(rows, [{ account_name: 'Garages', account_subtype: 'occupancy', description: 'Two places' }]);
  assert.equal((await stored('Garages'))[0]!.parent, 'Vehicles');
});

test('only an account without transactions can be deleted', async () => {
  const entries = [
    { accountId: accounts.Travel, debitAmount: 5, creditAmount: 0 },
    { accountId: accounts.Checking, debitAmount: 0, creditAmount: 5 },
  ];
  // The entry balances, 5 against 5, and touches Travel but not Rent, which makes one account of
  // each kind.
  await books.post('/api/transactions', { transactionDate: '2025-03-01', description: 'Bus', entries });
  await openChart();
  for (const [name, answer] of [
    ['Travel', 'Cannot delete an account that has transactions. Mark it as inactive instead.'],
    ['Rent', 'Account "Rent" deleted successfully'],
  ] as const) {
    await row(name).getByRole('button', { name: 'Edit' }).click();
    await press('Delete');
    await page.getByText(`Are you sure you want to delete "${name}"?`).waitFor();
    // The edit form behind has a Delete button too, so the click is confined to the confirmation.
    await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
    await notice(answer);
    // After a refusal the edit form stays open and has to be cancelled before the next row can be
    // reached; after a deletion it closes by itself.
    assert.equal(await editForm.isVisible(), name === 'Travel');
    if (name === 'Travel') await press('Cancel');
  }
  await row('Rent').waitFor({ state: 'detached' });
});

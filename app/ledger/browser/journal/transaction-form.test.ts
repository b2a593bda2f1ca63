/*
 * Drives the transaction form in a browser against a running server, and compares what the form
 * shows with what the books then hold. Each test starts in a new company, opens the form through
 * functions on `window`, fills it by script or by keys, and saves. The page's notice, message or
 * dialog has to be awaited before the books are read, since saving goes on in the background.
 * Server, user and page are shared by all tests, so entries and settings are kept apart by
 * company.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();
const { keyboard } = page;

const message = () => page.locator('#enhancedTransactionMessage').innerText();
const field = (name: string) => page.locator(`#enhancedTransaction${name}`);
const saveButton = page.locator('#saveEnhancedTransactionBtn');
/**
 * A locator looks its elements up at each use, so it still fits after the lines were replaced.
 */
const names = page.locator('.entity-input-enhanced');
const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name](...args), [name, args] as const);

let books: CompanySession;
let accounts: Record<string, number>;

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await signIn(books);
  // The page sets this mark itself. Until then, the functions that `call` looks for on `window`
  // may not be there.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
});

/** Fills an empty form as templates do: accounts by name, amounts by hand. */
async function fillForm(lines: [account: string, debit: string, credit: string][]): Promise<void> {
  // Runs inside the browser, hence the lines come in as an argument, and the inner `page` is the
  // window. The count goes back to 0 because the ids of the lines are numbered by it. Accounts are
  // looked up by name in the page's list, so a name must be loaded, and borne by one account only.
  await page.evaluate((lines) => {
    const page = window as any;
    document.getElementById('enhancedEntriesContainer')!.replaceChildren();
    page.enhancedEntryCount = 0;
    for (const [account, debit, credit] of lines) page.addEnhancedEntry(account, '', '', debit, credit, '');
  }, lines);
}

test('lines on receivables need a customer, who can be put on file from there; then the next entry begins', async () => {
  // A name that begins with "A/R" counts as receivable by itself. The page still holds the old
  // name, and `fillForm` would not find the new one without reading the accounts again.
  await query("UPDATE accounts SET account_name = 'A/R Trade' WHERE id = $1", [accounts.Receivable]);
  await call('loadAccounts');
  await call('openEnhancedTransactionModal');
  await field('Date').fill('2026-02-03');
  await fillForm([
    ['A/R Trade', '60', ''],
    ['Sales', '', '60'],
    ['A/R Trade', '40', ''],
    ['Sales', '', '40'],
  ]);
  assert.equal(await page.locator('#enhancedBalanceText').innerText(), 'Transaction Balanced ✓');
  await saveButton.click();
  assert.equal(await message(), 'Line 3: Customer name is required when the account is Accounts Receivable.');
  assert.equal(await page.locator('.entity-input-enhanced[aria-invalid="true"]').count(), 2);
  assert.equal(await names.nth(2).evaluate((name) => name === document.activeElement), true);
  assert.deepEqual(await readBalances(books.companyId), {});

  await keyboard.type('Meadow Farm');
  await keyboard.press('ArrowDown');
  await keyboard.press('Enter');
  await page.getByRole('button', { name: 'Create', exact: true }).click();
  await notice('Customer created successfully!');
  await page.waitForFunction(() => document.activeElement?.classList.contains('entity-input-enhanced'));
  // Typed in lower case and not chosen from the list: the line must still be tied to the customer,
  // and keep the text as typed.
  await names.nth(0).fill('meadow farm');
  await page.getByRole('button', { name: 'Save and New' }).click();
  await notice('Transaction saved! Ready for next entry.');

  const { rows } = await query(
    `SELECT entity_name, entity_type, entity_id = customers.id AS is_known FROM transaction_entries line
     JOIN customers USING (company_id) WHERE company_id = $1 AND account_id = $2 ORDER BY line.id`,
    [books.companyId, accounts.Receivable],
  );
  assert.deepEqual(
    rows.map((row) => ({ ...row })),
    [
      { entity_name: 'meadow farm', entity_type: 'customer', is_known: true },
      { entity_name: 'Meadow Farm', entity_type: 'customer', is_known: true },
    ],
  );
  // The form has begun anew: two empty lines, and a save button that is disabled because totals of
  // zero don't count as balanced. The date alone is carried over.
  assert.equal(await page.locator('#enhancedTransactionModal .modal-title').innerText(), 'Create Transaction');
  assert.equal(await page.locator('.transaction-entry-row').count(), 2);
  assert.equal(await field('Date').inputValue(), '2026-02-03', 'a pile of entries is often of one day');
  assert.equal(await saveButton.isDisabled(), true);
});

test('editing an entry keeps the text and the marks of the lines that were not edited', async () => {
  const { body: klass } = await books.post('/api/classes', { name: 'North' });
  // The line breaks and the leading space are there on purpose: a one-line input drops line
  // breaks, so an edit that simply read its fields back would change texts nobody touched.
  const { body } = await books.post('/api/transactions', {
    transactionDate: '2026-01-10',
    description: 'First line\nSecond line',
    entries: [
      { accountId: accounts.Rent, debitAmount: 70, description: 'Office\nand garage', classId: klass.id },
      { accountId: accounts.Travel, debitAmount: 30, description: ' Taxi', entityName: 'A driver' },
      { accountId: accounts.Checking, creditAmount: 100 },
    ],
  });
  await query("UPDATE transaction_entries SET is_reconciled = 2, reconciled_date = '2026-01-31' WHERE credit = 100");
  // An account that is no longer active may be missing from what a user can choose, yet the stored
  // line has to keep it.
  await books.patch('/api/accounts/bulk-status', { ids: [accounts.Travel], isActive: false });
  // Each save moves `updated_at`, so it is blanked to leave the rest comparable.
  const stored = async () => {
    const { body: entry } = await books.get(`/api/transactions/${body.id}`);
    return { ...entry, updated_at: null };
  };
  const before = await stored();

  await call('openEditTransactionModal', before);
  assert.equal(await saveButton.innerText(), 'Update Transaction');
  // The field calculates: 60+15 becomes 75. With the 30 for Travel the debits are 105, which the
  // credit in the third line has to match before the form can be saved.
  await page.locator('.debit-input-enhanced').nth(0).fill('60+15');
  await page.locator('.credit-input-enhanced').nth(2).fill('105');
  await saveButton.click();
  await notice('Transaction updated');
  const after = await stored();
  // Everything but the total and the two amounts must equal the earlier state, including class,
  // name, memo and the reconciled mark of the credit line, even though its amount changed.
  assert.deepEqual(after, {
    ...before,
    total_amount: '105.00',
    entries: [{ ...before.entries[0], debit: '75.00' }, before.entries[1], { ...before.entries[2], credit: '105.00' }],
  });
});

test('nothing of an edited entry stays in the form for the next one', async () => {
  const definition = { entityType: 'transaction', fieldName: 'Project', fieldType: 'text' };
  const { body: project } = await books.post('/api/custom-fields/definitions', definition);
  const { body } = await books.post('/api/transactions', {
    transactionDate: '2026-01-10',
    entries: [
      { accountId: accounts.Rent, debitAmount: 70 },
      { accountId: accounts.Checking, creditAmount: 70 },
    ],
  });
  const fields = [{ definitionId: project.id, value: 'Old barn' }];
  await books.post(`/api/custom-fields/values/transaction/${body.id}`, { fields });
  await call('openEditTransactionModal', (await books.get(`/api/transactions/${body.id}`)).body);
  assert.equal(await page.getByLabel('Project').inputValue(), 'Old barn');
  // After a stored entry, `beginNext` fills the form anew instead of only resetting it: a reset
  // returns to the values the fields were drawn with, and "Old barn" would come back.
  await page.getByRole('button', { name: 'Save and New' }).click();
  await page.getByRole('heading', { name: 'Create Transaction' }).waitFor();
  // The title changes at the start of the filling, while the custom fields are still on their way.
  // Checking at the heading alone could read the old field.
  await page.locator('#enhancedTransactionModal:not([aria-busy])').waitFor();
  assert.equal(await page.getByLabel('Project').inputValue(), '');
});

test('of two equal lines the one that stays keeps its own mark', async () => {
  const { body } = await books.post('/api/transactions', {
    transactionDate: '2026-01-10',
    entries: [
      { accountId: accounts.Rent, debitAmount: 100 },
      { accountId: accounts.Checking, creditAmount: 50, description: 'Check 1' },
      { accountId: accounts.Checking, creditAmount: 50, description: 'Check 2' },
    ],
  });
  // Only the first of the two credits is marked. Account and amount are the same, so matching by
  // these alone could hand the mark to the wrong line.
  await query("UPDATE transaction_entries SET is_reconciled = 2 WHERE memo = 'Check 1'");
  await call('openEditTransactionModal', (await books.get(`/api/transactions/${body.id}`)).body);
  // Counted from 0, this removes "Check 1", the marked line. The debit then drops from 100 to 50
  // to balance the credit that stays.
  await page.getByTitle('Remove line').nth(1).click();
  await page.locator('.debit-input-enhanced').nth(0).fill('50');
  await saveButton.click();
  await notice('Transaction updated');
  const { body: entry } = await books.get(`/api/transactions/${body.id}`);
  // "Check 2" was never marked and must not inherit the mark of the removed line.
  assert.deepEqual(
    entry.entries.map((line: Record<string, unknown>) => [line.memo, line.is_reconciled]),
    [
      [null, 0],
      ['Check 2', 0],
    ],
  );
});

test('what somebody else has changed meanwhile is replaced only when the user says so', async () => {
  const entryWith = (description: string) => ({
    transactionDate: '2026-01-10',
    description,
    entries: [
      { accountId: accounts.Rent, debitAmount: 70 },
      { accountId: accounts.Checking, creditAmount: 70 },
    ],
  });
  const { body } = await books.post('/api/transactions', entryWith('First'));
  const address = `/api/transactions/${body.id}`;
  const description = async () => (await books.get(address)).body.description;
  await call('openEditTransactionModal', (await books.get(address)).body);
  // The form was opened with the entry as it stood before this change, so its next save carries an
  // outdated `updated_at`.
  await books.put(address, entryWith('Theirs'));
  await field('Memo').fill('Mine');
  await saveButton.click();
  const question = page.getByRole('dialog', { name: 'Changed by somebody else' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Cancelling stores nothing and leaves the form open with "Mine" in it, which is why the same
  // button can be pressed again.
  assert.equal(await description(), 'Theirs');
  await saveButton.click();
  await question.getByRole('button', { name: 'Save mine' }).click();
  await notice('Transaction updated');
  assert.equal(await description(), 'Mine');
});

test('a payee who is not on file keeps the focus, and is chosen by the first letters', async () => {
  await books.post('/api/vendors', { vendorName: 'Acme Supplies' });
  await books.post('/api/customers', { customerName: 'Baker' });
  // The list of transactions has read all names before the form is loaded.
  await signIn(books, '/?view=transactions');
  await page.waitForFunction(() => {
    const { customers, vendors } = (window as any).dataCache ?? {};
    return customers?.lastLoaded && vendors.lastLoaded;
  });
  await call('openEnhancedTransactionModal');
  const payee = field('Entity');
  await payee.click();
  await keyboard.type('Nobody');
  await keyboard.press('Tab');
  // Tab is held back while the name is unknown, so the payee still has the focus and offers to add
  // "Nobody".
  assert.equal(await payee.evaluate((element) => element === document.activeElement), true);
  assert.equal(
    await page.locator('#enhancedTransactionEntityDropdown').innerText(),
    '+ Add "Nobody" as new customer/vendor',
  );
  await payee.fill('');
  await keyboard.type('acm');
  // Three letters are completed to the whole name. The typed ones keep their lower case, but the
  // field now stands for the vendor, so the following Tab is let through.
  assert.equal(await payee.inputValue(), 'acme Supplies');
  await keyboard.press('Tab');
  await fillForm([
    ['Rent', '10', ''],
    ['Checking', '', '10'],
  ]);
  await saveButton.click();
  await notice('Transaction saved');
  // The join on the vendor's id finds a row only if the entry points to the vendor on file; the
  // text in the field would not be enough.
  const { rows } = await query(
    `SELECT entity_type, vendor_name FROM transactions JOIN vendors ON vendors.id = entity_id
     WHERE transactions.company_id = $1`,
    [books.companyId],
  );
  assert.deepEqual({ ...rows[0] }, { entity_type: 'vendor', vendor_name: 'Acme Supplies' });
});

test('a closed year is reopened only when the user agrees, a locked one never', async () => {
  const post = (date: string) =>
    books.post('/api/transactions', {
      transactionDate: date,
      entries: [
        { accountId: accounts.Checking, debitAmount: 50 },
        { accountId: accounts.Sales, creditAmount: 50 },
      ],
    });
  await post('2025-05-05');
  await books.post('/api/accounting/close-year', { fiscalYearEnd: '2025-12-31' });
  const closings = async () => (await books.get('/api/accounting/fiscal-year-closings')).body.length;

  await call('openEnhancedTransactionModal');
  await field('Date').fill('2025-06-01');
  await fillForm([
    ['Rent', '10', ''],
    ['Checking', '', '10'],
  ]);
  await saveButton.click();
  await page.getByRole('dialog', { name: 'Fiscal year 2025 is closed' }).waitFor();
  // Escape counts as a no: the closing stays, and so does the form, ready for a second attempt.
  await keyboard.press('Escape');
  assert.equal(await closings(), 1);
  await saveButton.click();
  await page.getByRole('button', { name: 'Reopen 2025' }).click();
  await notice('Fiscal year 2025 reopened.');
  assert.equal(await closings(), 0);

  // The year is open again by now, so what refuses the next entry is the lock date. For that the
  // page shows an alert with the date instead of a question.
  await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' });
  await call('openEnhancedTransactionModal');
  await field('Date').fill('2025-06-01');
  await fillForm([
    ['Rent', '10', ''],
    ['Checking', '', '10'],
  ]);
  await saveButton.click();
  await page.getByRole('alert').waitFor();
  assert.match(await page.getByRole('alert').innerText(), /2025-12-31/);
  // The 10 given by the script is shown as 10.00; a form that had been emptied by the refusal
  // would not have it.
  assert.equal(await page.locator('.debit-input-enhanced').nth(0).inputValue(), '10.00', 'the form stays as it was');
});

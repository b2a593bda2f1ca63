import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { beforeEach, test } from 'node:test';
import { type AccountName, openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { createTransaction } from '../../server/journal/journal.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser();

const view = page.locator('#transactionsContent');
const rows = page.locator('#transactionsTableBody > [data-id]');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabel(name, { exact: true });
const dialog = page.locator('#confirmModal');
const descriptions = () => rows.locator('td:nth-child(5)').allInnerTexts();

let books: CompanySession;
let accounts: Record<AccountName, number>;

beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
});

async function post(description: string, debit: AccountName, amount: number, transactionDate = '2026-03-04') {
  const { status, body } = await books.post('/api/transactions', {
    transactionDate,
    description,
    entries: [
      { accountId: accounts[debit], debitAmount: amount, description: `${description} memo` },
      { accountId: accounts.Checking, creditAmount: amount },
    ],
  });
  assert.equal(status, 201, body.error);
  return body.id as number;
}

async function openHub(): Promise<void> {
  await signIn(books, '/?view=transactions');
  await view.locator('.record-list:not(.unread)').waitFor();
}

test('pages, filters and the search show what they say', async () => {
  await query(
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, description, total_amount)
       SELECT $1, date '2026-01-01' + number, 'Delivery ' || number, number FROM generate_series(1, 120) number RETURNING id)
     SELECT count(*) FROM entry`,
    [books.companyId],
  );
  const train = await post('Train to Zürich', 'Travel', 1250.5, '2025-12-01');
  const { body: vendor } = await books.post('/api/vendors', { vendorName: 'Rail & Co' });
  await query("UPDATE transactions SET entity_type = 'vendor', entity_id = $1 WHERE id = $2", [vendor.vendorId, train]);
  await openHub();
  const place = view.locator('.table-foot > [role="status"]');
  assert.equal(await place.innerText(), '1–100 of 121');
  await rows.nth(99).waitFor();
  assert.equal(await rows.count(), 100);

  await button('Last page').click();
  await page.getByText('101–121 of 121').waitFor();
  assert.deepEqual((await descriptions()).slice(-2), ['Delivery 1', 'Rail & Co · Train to Zürich']);

  await button('Amount').click();
  const cases: [change: () => Promise<unknown>, found: string][] = [
    [() => field('Search transactions').fill('ZÜRICH'), '1–1 of 1'],
    [() => field('Search transactions').fill('delivery 1'), '1–32 of 32'],
    [() => field('Lowest amount').fill('110'), '1–11 of 11'],
    // An exact amount stands above a range.
    [() => field('Exact amount').fill('$100.00'), '1–1 of 1'],
    [() => field('Search transactions').fill(''), '1–1 of 1'],
    [() => field('Exact amount').fill('1,250.50'), '1–1 of 1'],
    [() => field('Exact amount').fill('7.77'), '0–0 of 0'],
  ];
  for (const [change, found] of cases) {
    const answered = page.waitForResponse((answer) => answer.url().includes('/api/transactions?'));
    await change();
    await answered;
    await place.getByText(found, { exact: true }).waitFor();
  }
  await button('Clear the filters').click();
  await page.getByText('1–100 of 121').waitFor();

  await view.locator('option', { hasText: 'Rail & Co' }).waitFor({ state: 'attached' });
  for (const [list, typed] of [
    ['Account', 'trav'],
    ['Customer or vendor', 'rail'],
  ] as const) {
    await page.getByRole('combobox', { name: list }).fill(typed);
    await page.keyboard.press('Enter');
    await page.getByText('1–1 of 1').waitFor();
    assert.deepEqual(await descriptions(), ['Rail & Co · Train to Zürich']);
    await button('Clear').click();
    await page.getByText('1–100 of 121').waitFor();
  }
});

test('what is ticked on the page is reviewed, copied and deleted at once', async () => {
  for (const description of ['One', 'Two', 'Three']) await post(description, 'Rent', 10);
  await openHub();
  await field('Select all on this page').check();
  const count = view.locator('.bulk-bar [role="status"]');
  assert.equal(await count.innerText(), '3 selected');
  await rows.filter({ hasText: 'Two' }).getByRole('checkbox').uncheck();
  assert.equal(await count.innerText(), '2 selected');
  await screenshot('hub-selection');

  await button('Mark reviewed').click();
  await notice('Bulk operation "Mark as Reviewed" completed successfully!');
  await rows.getByText('Reviewed').nth(1).waitFor();
  assert.equal(await rows.getByText('Reviewed').count(), 2);
  assert.equal(await rows.locator('input:checked').count(), 0);

  await rows.filter({ hasText: 'Three' }).getByRole('checkbox').check();
  await button('Duplicate').dblclick();
  await notice('Bulk operation "Duplicate Selected" completed successfully!');
  await rows.nth(3).waitFor();
  await rows.filter({ hasText: 'Two' }).getByRole('checkbox').check();
  await page.evaluate(() => void (window as any).bulkOperations());
  await page.locator('#appPromptInput').fill('4');
  await page.keyboard.press('Enter');
  await notice('Bulk operation "Duplicate Selected" completed successfully!');
  await rows.nth(4).waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -50, Rent: 50 });

  const [copy] = await rows.evaluateAll((rows) => rows.map((row) => (row as HTMLElement).dataset.id));
  await query(
    "UPDATE transactions SET owner_type = 'invoice', owner_id = 7, reference_number = 'INV-7' WHERE id = $1",
    [copy],
  );
  await field('Select all on this page').check();
  await button('Delete').last().click();
  await dialog.getByRole('button', { name: 'Delete 5' }).click();
  await notice('Error: This transaction belongs to invoice INV-7');
  assert.equal(await count.innerText(), '5 selected');

  await rows.first().getByRole('checkbox').uncheck();
  await button('Delete').last().click();
  await dialog.getByRole('button', { name: 'Delete 4' }).click();
  await page.getByText('1–1 of 1').waitFor();
  assert.deepEqual(await readBalances(books.companyId), { Checking: -10, Rent: 10 });
});

test('a transaction is opened, marked and deleted from its row, unless the books are locked', async () => {
  await post('Office rent', 'Rent', 800);
  const old = await post('Old rent', 'Rent', 700, '2025-06-30');
  await books.put('/api/settings/lock-date', { lock_date: '2025-12-31' });
  await openHub();

  await rows.first().focus();
  await page.keyboard.press('Enter');
  const form = page.locator('#enhancedTransactionModal');
  await form.getByText('Update Transaction').waitFor();
  assert.equal(await form.getByLabel('Memo', { exact: true }).first().inputValue(), 'Office rent');
  await page.keyboard.press('Escape');

  await rows.first().getByRole('button', { name: 'Not reconciled' }).click();
  await rows.first().getByRole('button', { name: 'Pending' }).click();
  await rows.first().getByRole('button', { name: 'Reconciled' }).waitFor();

  const deletion = page.evaluate((id) => (window as any).deleteTransaction(id), old);
  await dialog.getByRole('button', { name: 'Delete' }).click();
  assert.equal(await deletion, false);
  await notice('Error: Cannot delete transactions on or before the lock date (2025-12-31)');
  assert.equal(await rows.count(), 2);

  await rows.first().getByRole('button', { name: 'Void' }).click();
  await dialog.getByText('If you VOID it').waitFor();
  await page.keyboard.press('Escape');
  await rows.first().getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await dialog.getByRole('button', { name: 'Continue' }).click();
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await page.getByText('1–1 of 1').waitFor();
  assert.deepEqual(await descriptions(), ['Old rent']);
});

test('viewers read and export, and are offered nothing to write', async () => {
  await post('Office rent', 'Rent', 800);
  await signIn(await books.addMember('viewer'), '/?view=transactions');
  await rows.getByRole('checkbox').check();
  const aroundRows = view.locator('.content-header, .filters, .bulk-bar').getByRole('button');
  assert.deepEqual(await aroundRows.allInnerTexts(), [
    'Other payees',
    'Export CSV',
    'Amount',
    'Export',
    'Clear selection',
  ]);
  await rows.getByRole('button', { name: 'More' }).click();
  assert.deepEqual(await page.getByRole('menuitem').allInnerTexts(), ['Edit', 'Open with all lines']);
});

test('templates begin a transaction with the accounts of their names', async () => {
  await query("UPDATE accounts SET account_name = 'Office Expenses' WHERE id = $1", [accounts.Rent]);
  await query("UPDATE accounts SET account_name = 'Cash' WHERE id = $1", [accounts.Savings]);
  await openHub();
  await button('Expense').click();
  const lines = page.locator('.transaction-entry-row');
  await lines.nth(1).waitFor();
  await page.waitForFunction(() => !document.querySelector('#enhancedTransactionModal[aria-busy]'));
  const read = () =>
    lines.evaluateAll((lines) =>
      lines.map((line) => [
        Number(line.querySelector('select')!.value),
        line.querySelector<HTMLInputElement>('.memo-input-enhanced')!.value,
      ]),
    );
  assert.deepEqual(await read(), [
    [accounts.Rent, 'Business expense'],
    [accounts.Savings, 'Cash payment'],
  ]);
  assert.equal(await field('Type').inputValue(), 'Expense');
  await page.keyboard.press('Escape');
  await page.evaluate(() => (window as any).createQuickEntry('unknown'));
  assert.deepEqual(await read(), []);
});

test('an export holds all that matches, and no spreadsheet runs what is in it', async () => {
  const { id } = await createTransaction(
    books.companyId,
    null,
    { transaction_date: '2026-03-04', description: '=1+1' },
    [
      { account_id: accounts.Travel, debit: 150, entity_name: '@Acme "Ltd"' },
      { account_id: accounts.Card, credit: 149.5 },
      { account_id: accounts.Checking, credit: 0.5 },
    ],
  );
  await post('Not wanted', 'Rent', 10);
  await openHub();
  await button('Amount').click();
  await field('Exact amount').fill('150');
  await page.getByText('1–1 of 1').waitFor();
  const download = page.waitForEvent('download');
  await button('Export CSV').click();
  const file = await download;
  assert.equal(file.suggestedFilename(), `transactions_export_${todayLocal()}.csv`);
  const expected = [
    '\uFEFFDate,Transaction ID,Description,Reference,Account,Debit,Credit,Entity,Transaction Type,Running Total',
    `"2026-03-04","${id}","'=1+1","","Travel","150","0","'@Acme ""Ltd""","General Journal","150.00"`,
    `"2026-03-04","${id}","'=1+1","","Card","0","149.5","","General Journal","150.00"`,
    `"2026-03-04","${id}","'=1+1","","Checking","0","0.5","","General Journal","150.00"`,
    '',
  ].join('\n');
  assert.equal(await readFile(await file.path(), 'utf8'), expected);
  await notice('Exported 1 transactions successfully!');

  // The selection comes from another answer of the server and reads the same.
  await rows.getByRole('checkbox').check();
  const selected = page.waitForEvent('download');
  await button('Export').click();
  assert.equal(await readFile(await (await selected).path(), 'utf8'), expected);
});

/*
 * Checks in a real browser that voiding takes a transaction's effect out of the balances, and that
 * each question on the way can stop it. The first test goes through the list of latest
 * transactions, with a reconciled entry and a lock date in the way; the second starts from an id
 * and meets a closed year. Both share one server, owner and page, but create their own company,
 * and read balances only after the page has shown the outcome.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser();

/**
 * Locators are evaluated at each use, so these keep working after the list or the question is
 * redrawn.
 */
const rows = page.locator('#voidTransactionList tr');
const question = page.locator('#voidConfirmModal');
const voidIt = () => question.getByRole('button', { name: 'Void Transaction' }).click();

async function openPicker(): Promise<void> {
  await page.getByRole('button', { name: 'New', exact: true }).click();
  await page.locator('#quickActionMenu').getByText('Void a transaction').click();
  // Rows are loaded while the dialog is marked busy, so reading them earlier could find an empty
  // list.
  await page.locator('#voidTransactionModal:not([aria-busy])').waitFor();
}

test('one of the latest transactions is voided after a question that shows it', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  await signIn(books);
  await openPicker();
  await page.getByText('No transactions found', { exact: true }).waitFor();
  // Closes the empty picker, so that the menu can be reached again once there are entries.
  await page.keyboard.press('Escape');

  const post = (transactionDate: string, amount: number, header = {}) =>
    books.post('/api/transactions', {
      transactionDate,
      ...header,
      entries: [
        { accountId: accounts.Rent, debitAmount: amount },
        { accountId: accounts.Checking, creditAmount: amount },
      ],
    });
  await post('2026-03-04', 1250.5);
  await post('2026-03-31', 70, { description: 'Office <b>', reference: '17' });
  // Marks just the later entry, so that the extra warning appears for the first void and not for
  // the second.
  await query('UPDATE transaction_entries SET is_reconciled = 2 WHERE transaction_date = $1', ['2026-03-31']);
  await openPicker();
  // The later date comes first. The markup in the description must appear as plain text, and the
  // entry posted without description or reference shows the fallbacks Transaction and N/A.
  assert.deepEqual(await rows.allInnerTexts(), [
    'Office <b>\n03/31/2026 - Ref: 17\n\t$70.00',
    'Transaction\n03/04/2026 - Ref: N/A\n\t$1,250.50',
  ]);

  await rows.first().getByRole('button').click();
  await page.getByText('If you VOID it').waitFor();
  await page.getByRole('button', { name: 'Continue' }).click();
  await screenshot('void');
  await voidIt();
  await notice('Transaction voided successfully!');
  await rows.getByText('Office <b> (VOIDED)').first().waitFor();
  await screenshot('void-picker');
  // The 70.00 is gone from both accounts and the other entry is untouched.
  assert.deepEqual(await readBalances(books.companyId), { Rent: 1250.5, Checking: -1250.5 });

  // Refused for the lock date: the question stays, and so does the session.
  await books.put('/api/settings/lock-date', { lock_date: '2026-03-04' });
  // The last row is the entry of 2026-03-04, which falls on the lock date itself.
  await rows.last().getByRole('button').click();
  await voidIt();
  const refusal = page.locator('.notice-error .notice-text');
  // The lookahead rejects a message that begins with Failed: a lock date refusal is shown without
  // the usual prefix.
  assert.match(await refusal.innerText(), /^(?!Failed).*lock date/i);
  assert.ok(await question.isVisible());
  await books.put('/api/settings/lock-date', { lock_date: null });
  // The question is still open after the refusal, so the same button tries again without a new
  // choice.
  await voidIt();
  await question.waitFor({ state: 'hidden' });
  // Accounts whose entries cancel out are absent from the result, so an empty object means that
  // everything was taken back.
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('a void in a closed year asks before it reopens the year', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const { body } = await books.post('/api/transactions', {
    transactionDate: '2024-03-04',
    entries: [
      { accountId: accounts.Rent, debitAmount: 70 },
      { accountId: accounts.Checking, creditAmount: 70 },
    ],
  });
  await books.post('/api/accounting/close-year', { fiscalYearEnd: '2024-12-31' });
  await signIn(books);
  // The function called next is on the window, so the test waits for the page to report itself
  // usable.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate((id) => (window as any).selectTransactionToVoid(id), body.id);
  await voidIt();
  // Declining to reopen the year ends the attempt but leaves the void question open for another
  // try.
  await page.locator('#confirmModal').getByRole('button', { name: 'Cancel' }).click();
  assert.ok(await question.isVisible());
  await voidIt();
  await page.getByRole('button', { name: 'Reopen 2024' }).click();
  await notice('Fiscal year 2024 reopened');
  assert.deepEqual(await readBalances(books.companyId), {});
});

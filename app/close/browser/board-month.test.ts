import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import { monthLabel } from '../common/month-end.ts';
import { defaultMonth } from '../server/month-end/months.ts';

const server = await startTestServer();
const owner = await server.register();
const { page, signIn, notice, screenshot } = await openBrowser();
const books = await owner.createCompany('Harbour Road Bakery');
const { accounts } = await openBooks(books.companyId);
const month = defaultMonth();
const label = monthLabel(month.key);

const { id: suspense } = (
  await books.post('/api/accounts', { accountName: 'Suspense', accountType: 'Other Current Asset' })
).body;
for (const [debit, credit, amount] of [
  [accounts.Checking, accounts.Sales, 18_500],
  [accounts.Rent, accounts.Card, 2400],
  [suspense, accounts.Card, 40],
] as const)
  await createTransaction(books.companyId, null, { transaction_date: month.end }, [
    { account_id: debit, debit: amount },
    { account_id: credit, credit: amount },
  ]);

const task = (title: string) => page.locator('.close-task', { hasText: title });
const dialog = (id: string) => page.locator(`#${id}:not([aria-busy])`);

test('a bookkeeper ticks the month off, explains what is odd, locks it, and reopens it', async () => {
  await signIn(books, '/?view=cfo-center&tab=close');
  await page.getByRole('heading', { name: label }).waitFor();
  await task('Reconcile bank').getByText('Card (never reconciled)').waitFor();
  await screenshot('close-open');
  await task('Clear suspense').getByRole('checkbox').click();
  await dialog('closeOverrideModal').getByLabel('Why is this acceptable?').fill('A fee that the bank takes back');
  await screenshot('close-override');
  await dialog('closeOverrideModal').getByRole('button', { name: 'Sign off with note' }).click();
  await notice('Signed off with an override: Clear suspense and uncategorized accounts');
  await task('Book accruals').getByRole('combobox').selectOption({ label: owner.username });
  await notice('Owner updated');
  await task('Book accruals').getByRole('button', { name: 'Add note' }).click();
  await page.getByLabel('Note for Book accruals').fill('The auditor’s bill is still to come');
  await page.getByRole('button', { name: 'Save note' }).click();
  await notice('Note saved');
  await screenshot('close-progress');
  await page.getByRole('button', { name: 'Edit checklist' }).click();
  await dialog('closeTemplateModal').getByRole('button', { name: 'Add task' }).click();
  await screenshot('close-template');
  await dialog('closeTemplateModal').getByRole('button', { name: 'Done' }).click();

  const { tasks } = (await books.get('/api/cfo/close')).body;
  for (const { id, done_at, complete, auto_check_key } of tasks)
    if (!done_at && !complete && auto_check_key !== 'period_locked')
      await books.put(`/api/cfo/close/tasks/${id}`, { done: true, note: 'Seen' });
  await page.getByRole('button', { name: 'Refresh' }).click();
  await page.getByRole('button', { name: `Lock ${label}` }).click();
  await screenshot('close-lock');
  await dialog('closeLockModal')
    .getByRole('button', { name: `Lock ${label}` })
    .click();
  await page.getByText('Locked by').waitFor();
  await screenshot('close-locked');
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('close-phone');
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page.getByRole('button', { name: `Reopen ${label}` }).click();
  await screenshot('close-reopen-dark');
  await dialog('closeReopenModal').getByLabel('Reason for reopening').fill('A bill came late');
  await dialog('closeReopenModal')
    .getByRole('button', { name: `Reopen ${label}` })
    .click();
  await notice(`${label} reopened`);
  await screenshot('close-reopened-dark');
});

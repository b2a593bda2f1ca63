/*
 * Posts a transfer, sets the reconciliation state of its lines directly in the database and calls
 * the guard in the browser through window. Ticked lines must pass without a question, reconciled
 * ones must raise one that can be refused or agreed to, and a failed check must let the change go
 * on. Each step builds on the state that the last one left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const { page, signIn, screenshot } = await openBrowser();

test('only an entry that a reconciliation has cleared is asked about, and the change goes on when that is unknown', async () => {
  const books = await (await server.register()).createCompany();
  const { accounts } = await openBooks(books.companyId);
  const transfer = {
    transactionDate: '2026-03-04',
    entries: [
      { accountId: accounts.Savings, debitAmount: 1250.5 },
      { accountId: accounts.Checking, creditAmount: 1250.5 },
    ],
  };
  const { transactionId: id } = (await books.post('/api/transactions', transfer)).body;
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  /** Answers what the guard resolves to, once somebody has answered its question. */
  const ask = (entryId: number, action?: string) =>
    page.evaluate(([entryId, action]) => (window as any).confirmReconciledEdit(entryId, action), [entryId, action]);
  const question = page.locator('#confirmModal');

  await query('UPDATE transaction_entries SET is_reconciled = 1 WHERE transaction_id = $1', [id]);
  assert.equal(await ask(id), true, 'Ticked lines are no closed statement');

  // CASE has no ELSE, so only the debited Savings line gets a date. Checking gets null and must
  // show the wording for a missing date.
  await query(
    `UPDATE transaction_entries SET is_reconciled = 2, reconciled_date = CASE WHEN debit > 0 THEN date '2026-03-31' END
     WHERE transaction_id = $1`,
    [id],
  );
  // Not awaited yet, as it settles only once the question is answered below.
  const refused = ask(id, 'void');
  const text = (await question.innerText()).replaceAll(/\s+/g, ' ');
  assert.match(text, /Savings — \$1,250\.50, reconciled 03\/31\/2026/);
  assert.match(text, /Checking — −\$1,250\.50, reconciled a completed reconciliation/);
  assert.match(text, /If you VOID it, the reconciled balance/);
  await screenshot('reconciled-guard');
  await question.getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await refused, false);

  // Without an action the guard falls back to 'edit', hence CHANGE.
  const agreed = ask(id);
  await question.getByText('If you CHANGE it').waitFor();
  await question.getByRole('button', { name: 'Continue' }).click();
  assert.equal(await agreed, true);

  // The lines are still reconciled, so a true without a question comes from the failed check.
  await page.route('**/reconciled-lock', (route) => route.fulfill({ status: 500, body: 'no JSON' }));
  assert.equal(await ask(id, 'delete'), true);
});

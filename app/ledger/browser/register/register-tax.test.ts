/*
 * Drives the register in a browser against a test server, from the moment the tax fields appear to
 * the balances that two entries leave behind. Server, company and page are set up once, and the
 * steps of the one test build on each other: the later balances include the earlier entry, so the
 * order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const { accounts } = await openBooks(books.companyId);
const { page, signIn } = await openBrowser();

const row = page.locator('.register-entry-row');
const [payment, tax, preview] = ['.excel-edit-payment', '.register-tax-amount', '.register-tax-preview'].map((field) =>
  row.locator(field),
) as [typeof row, typeof row, typeof row];

test('the register suggests the tax of an entry and posts it on its own account', async () => {
  await signIn(books);
  await page.locator('#accountTreeContainer tr').first().waitFor();
  const open = (name: keyof typeof accounts) =>
    page.evaluate(([id, name]) => (window as any).openAccountRegister(id, name), [accounts[name], name] as const);
  await open('Checking');
  // Hidden because the company has no tax codes yet.
  assert.equal(await tax.isVisible(), false);
  const components = [{ name: 'GST', rate: 7, recoverable: true }];
  await books.post('/api/tax-codes', { code: 'GST', name: 'GST', components });
  await page.evaluate(() => (window as any).loadTaxCodesSettings());
  await open('Rent');
  // Codes exist now, but this type of account gets no tax fields.
  assert.equal(await tax.isVisible(), false);
  await open('Checking');
  await tax.waitFor();

  await payment.fill('107');
  await row.getByLabel('Tax code').selectOption({ label: 'GST (7%)' });
  // The tax is included at first: 107 × 7 / 107 = 7.00.
  assert.equal(await tax.inputValue(), '7.00');
  assert.equal(await preview.innerText(), 'net $100.00 + tax $7.00 = $107.00');
  await row.getByRole('checkbox').uncheck();
  // On top of the amount it is 107 × 7% = 7.49.
  assert.equal(await preview.innerText(), 'net $107.00 + tax $7.49 = $114.49');
  // A typed figure outlasts a change of the amount; emptying the field brings back the suggestion,
  // 200 × 7% = 14.00.
  await tax.fill('5');
  await payment.fill('200');
  assert.equal(await tax.inputValue(), '5');
  await tax.fill('');
  assert.equal(await tax.inputValue(), '14.00');

  await row.locator('.excel-edit-account').fill('Rent');
  await page.keyboard.press('Enter');
  await page.locator('.register-line').waitFor();
  // The tax is still on top, so 200 + 14 leaves Checking.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -214, Rent: 200, 'GST Paid (ITC)': 14 });

  await payment.fill('107');
  await row.getByLabel('Tax code').selectOption({ label: 'GST (7%)' });
  await row.locator('.excel-edit-account').fill('Rent');
  await row.getByRole('button', { name: 'Advanced (Multi-account)' }).click();
  await page.locator('#enhancedTransactionModal:not([aria-busy])').waitFor();
  await page.getByRole('button', { name: 'Save Transaction' }).click();
  await page.locator('.register-line').nth(1).waitFor();
  // The second entry includes its tax: 107 more from Checking, 100 to Rent and 7 to the tax
  // account.
  assert.deepEqual(await readBalances(books.companyId), { Checking: -321, Rent: 300, 'GST Paid (ITC)': 21 });
});

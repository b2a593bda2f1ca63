import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

const form = page.locator('#newInvoiceModal');
const row = (number: number) => page.locator('#invoiceItemsBody tr').nth(number - 1);
const text = (id: string) => page.locator(`#${id}`).innerText();

test('an invoice is written by keyboard', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const product = async (fields: object) => (await books.post('/api/products', fields)).body.id as number;
  await books.post('/api/customers', {
    customer_name: 'Harbour Hotel',
    address: '18 Commercial Wharf',
    city: 'Portland',
  });
  await product({
    name: 'Buffet, savoury',
    description: 'Quiches, focaccia, filled rolls',
    unit_price: 12.5,
    income_account_id: accounts.Sales,
  });
  await signIn(books, '/?view=invoices');
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await screenshot('invoices-empty');
  await page.getByRole('button', { name: 'New invoice' }).first().click();
  await form.waitFor();
  await page.waitForFunction(() => !document.querySelector('#newInvoiceModal[aria-busy="true"]'));
  await screenshot('invoice-form-new');
  await keyboard.type('Harb');
  await keyboard.press('Tab');
  await row(1).getByRole('combobox', { name: 'Item' }).focus();
  await keyboard.type('buff');
  await keyboard.press('Tab');
  await row(1).getByLabel('Quantity').fill('140');
  await screenshot('invoice-form-line');
  assert.equal(await text('invoiceTotal'), '$1,750.00');
  await page.getByRole('button', { name: 'Save and finalize' }).click();
  await notice('Invoice INV-0001 finalized');
  assert.deepEqual(await readBalances(books.companyId), { Receivable: 1750, Sales: 1750 });
  await page.waitForTimeout(500);
  await screenshot('invoice-detail');
  await keyboard.press('Escape');
  await page.waitForTimeout(300);
  await screenshot('invoices-list');
});

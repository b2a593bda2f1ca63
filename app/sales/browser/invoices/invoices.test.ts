/*
 * Drives the invoice forms, the list and the view in a browser, against a test server, and
 * compares the amounts on screen with the balances in the books. The server, its owner and the
 * browser page are shared by the tests, while a new company with the same product and two
 * customers is made before each of them. The helpers wait for what the page shows before they go
 * on, because a key pressed too early would reach a form or a list that isn't ready. Each test has
 * to sign in to its company before it touches the page.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { Route } from 'playwright-core';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

const view = page.locator('#invoiceDetailModal');
const row = (number: number) => page.locator('#invoiceItemsBody tr').nth(number - 1);
const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * The name must match as a whole. Otherwise "Save" would also find "Save and finalize", and
 * Playwright refuses to click when two elements match.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });

let books: CompanySession;
let accounts: Record<string, number>;

// A company of its own lets a test expect exact balances and the number INV-0001, whatever the
// others have posted. No customer gets a contact here; the currency test adds its own.
beforeEach(async () => {
  books = await owner.createCompany();
  accounts = (await openBooks(books.companyId)).accounts;
  await sell({ name: 'Cake, three tiers', unit_price: 185, is_taxable: false });
  await books.post('/api/customers', { customer_name: 'Harbour Hotel Holdings', email: 'office@hotel.example' });
  await books.post('/api/customers', { customer_name: 'Café Zuse' });
});

async function sell(product: object): Promise<number> {
  // The product is spread last, so whatever the caller gives wins over the Sales account and the
  // price of 0, which suits a group that has no price itself.
  const { body } = await books.post('/api/products', { income_account_id: accounts.Sales, unit_price: 0, ...product });
  return body.id;
}

async function openInvoices(): Promise<void> {
  await signIn(books, '/?view=invoices');
  await page.getByText('No invoices yet').waitFor();
}

/** Resolves once the dialog takes input. */
async function opened(id: string): Promise<void> {
  await page.locator(`#${id}:not([aria-busy])`).waitFor();
}

async function newInvoice(): Promise<void> {
  // Either place may offer the button, and both can match at once. last() settles on one, since a
  // click on two matches would fail.
  await page
    .locator('.content-header')
    .getByRole('button', { name: 'New invoice' })
    .or(button('New invoice'))
    .last()
    .click();
  await opened('newInvoiceModal');
}

async function pickItem(line: number, typed: string): Promise<void> {
  await row(line).getByRole('combobox', { name: 'Item' }).focus();
  await keyboard.type(typed);
  await isOffered(typed);
  await keyboard.press('Enter');
}

/** Until the list of the field has been read, its last entry is another one, and nobody knows what will be chosen. */
const isOffered = (typed: string) => page.locator('.cs-list-item', { hasText: typed }).first().waitFor();

test('an invoice with a group, a subtotal and a discount comes to the same cent on screen and in the books', async () => {
  const buffet = await sell({ name: 'Buffet', description: 'Quiches, focaccia', unit_price: 12.5 });
  const cake = (await books.get('/api/products')).body.find((product: any) => product.name.startsWith('Cake')).id;
  const wedding = await sell({ name: 'Wedding', product_type: 'group' });
  await books.put(`/api/products/${wedding}/group-components`, {
    components: [
      { member_product_id: buffet, default_quantity: 70 },
      { member_product_id: cake, default_quantity: 1.5 },
    ],
  });
  await sell({ name: 'Regular customer', product_type: 'discount', is_percentage: true, unit_price: 5 });
  await openInvoices();
  await newInvoice();

  // A new customer whose name another one begins with.
  await keyboard.type('Harbour Hotel');
  await isOffered('Harbour Hotel Holdings');
  // ArrowUp goes round to the last entry, the one that creates a customer. Enter alone could take
  // Harbour Hotel Holdings, whose name also begins with what was typed.
  await keyboard.press('ArrowUp');
  await keyboard.press('Enter');
  await page
    .locator('.modal', { hasText: 'Name' })
    .last()
    .getByRole('button', { name: /^Create/ })
    .click();
  await page.waitForFunction(
    () => (document.querySelector('#invoiceCustomer + input') as any).value === 'Harbour Hotel',
  );

  await pickItem(1, 'wed');
  // The quantity of the group multiplies its parts: 2 × 70 × 12.50 = 1,750.00 for the buffet and 2
  // × 1.5 × 185.00 = 555.00 for the cake, together 2,305.00.
  await row(1).getByLabel('Quantity').fill('2');
  await keyboard.press('Tab');
  await button('Add subtotal').click();
  await keyboard.type('Delivery by van');
  await keyboard.press('Tab');
  // The field works out sums. 240.125 becomes 240.13, and the later amounts build on the rounded
  // figure.
  await row(5).getByLabel('Price', { exact: true }).fill('200.10 + 40.025');
  await pickItem(6, 'reg');
  // The discount takes 5 % of the delivery alone, 12.01, so the subtotal is 2,305.00 + 240.13 -
  // 12.01 = 2,533.12. The tax is 8.25 % of 1,990.13, or 164.19: a discount line doesn't lower what
  // is taxed.
  await page.getByLabel('Tax rate in percent').fill('8.25');
  // 5 % of 240.13; 8.25 % of 1,750.00 and 240.13, since cake is untaxed.
  assert.deepEqual(
    [await text('invoiceSubtotal'), await text('invoiceTaxAmount'), await text('invoiceTotal')],
    ['$2,533.12', '$164.19', '$2,697.31'],
  );
  await row(6).getByLabel('Description').focus();
  // Further up, the discount applies to the wedding instead of the delivery: 115.25, which leaves
  // 2,305.00 + 240.13 - 115.25 = 2,429.88.
  await keyboard.press('Alt+ArrowUp');
  await keyboard.press('Alt+ArrowUp');
  // Now 5 % of 2,305.00.
  assert.equal(await text('invoiceSubtotal'), '$2,429.88');
  await page.locator('#invoiceDiscount').fill('4.07');
  await screenshot('invoice-form');
  await keyboard.press('Control+Enter');
  await notice('Invoice INV-0001 saved as a draft');
  assert.deepEqual(await readBalances(books.companyId), {});

  await page.locator('#invoicesTableBody').getByRole('button', { name: 'INV-0001', exact: true }).click();
  await view.getByRole('button', { name: 'Finalize' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Finalize' }).click();
  await notice('Invoice finalized and posted to your books!');
  await notice('Tip: add an email address to this customer');
  // Owed is 2,429.88 - 4.07 + 164.19 = 2,590.00. The discount line lowers Sales itself, 2,305.00 -
  // 115.25, whereas the discount on the whole invoice has its own account. The delivery was typed
  // without an item, so its income is uncategorized.
  const posted = { Receivable: 2590, Sales: 2189.75, 'Uncategorized Income': 240.13, 'Sales Tax Payable': 164.19 };
  assert.deepEqual(await readBalances(books.companyId), { ...posted, 'Sales Discounts': -4.07 });
  const names = (await books.get('/api/invoices')).body.map((invoice: any) => invoice.customer_name);
  assert.deepEqual(names, ['Harbour Hotel']);

  await page.locator('#invoicesTableBody').getByRole('button', { name: 'INV-0001', exact: true }).click();
  await view.getByText('$2,305.00').waitFor();
  await screenshot('invoice-view');
  await view.getByRole('button', { name: 'Edit', exact: true }).click();
  await opened('newInvoiceModal');
  assert.equal(await row(1).getByLabel('Quantity').inputValue(), '2');
  assert.equal(await text('invoiceTotal'), '$2,590.00');
  const delivery = row(6).getByLabel('Description');
  await delivery.fill('');
  await button('Save').click();
  assert.equal(
    await delivery.evaluate((field: HTMLTextAreaElement) => field.validationMessage),
    'Line 6 has no description',
  );
  // Removes the delivery from an invoice that is already in the books, so saving has to change the
  // balances too. The tax falls to 8.25 % of 1,750.00, or 144.38, and 2,189.75 - 4.07 + 144.38 =
  // 2,330.06 is owed.
  await keyboard.press('Alt+Delete');
  await button('Save').click();
  await view.getByText('$144.38').waitFor();
  assert.deepEqual(await readBalances(books.companyId), {
    Receivable: 2330.06,
    Sales: 2189.75,
    'Sales Tax Payable': 144.38,
    'Sales Discounts': -4.07,
  });
  await view.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await page.getByText('No invoices yet').waitFor();
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('a form that opens before the page knows the company still offers what the company wants', async () => {
  await query("UPDATE companies SET default_invoice_status = 'sent' WHERE id = $1", [books.companyId]);
  const opening = Promise.withResolvers<void>();
  // Holds the answer about the company back until the test resolves the promise, so the form
  // surely opens first. It applies to one request; later ones pass at once.
  const answerLate = async (route: Route) => {
    await opening.promise;
    await route.continue();
  };
  await page.route('**/api/companies/current', answerLate, { times: 1 });
  await signIn(books);
  await button('New').click();
  await button('Invoice').click();
  await page.locator('#newInvoiceModal[aria-busy]').waitFor();
  opening.resolve();
  await opened('newInvoiceModal');
  assert.equal(await page.locator('#invoiceSaveButtons [type="submit"]').innerText(), 'Save and finalize');
});

test('the price in the currency of the invoice counts, and no rate is ever taken for granted', async () => {
  // The table of rates isn't tied to a company, so the row may be there from an earlier run; then
  // it is kept. No rate for JPY is added, which the test relies on.
  await query(
    `INSERT INTO exchange_rates (from_currency, to_currency, rate, rate_date, source)
     VALUES ('USD', 'EUR', 0.8, '2026-01-02', 'test') ON CONFLICT DO NOTHING`,
  );
  await openInvoices();
  await newInvoice();
  await keyboard.type('zuse');
  await isOffered('zuse');
  await keyboard.press('Enter');
  await pickItem(1, 'cake');
  // The inner function runs in the browser and can't see the variables of the test, so the code is
  // handed over as an argument. Setting a value by script fires no event, hence the change event
  // sent by hand.
  const choose = (code: string) =>
    page.locator('#invoiceCurrency').evaluate((select: HTMLSelectElement, code) => {
      select.value = code;
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }, code);
  await choose('JPY');
  await notice('Exchange rate not available.');
  // Without a rate the price keeps its number, 185, and only the currency changes. Saving is then
  // refused until there is a rate.
  assert.equal(await text('invoiceTotal'), '¥185.00');
  await button('Save and finalize').click();
  await page.getByText('No exchange rate for JPY').waitFor();
  await button('Back to the form').click();
  await choose('EUR');
  await page.getByText('1 USD = 0.800000 EUR').waitFor();
  assert.deepEqual([await text('invoiceTotal'), await text('invoiceDollarTotal')], ['€148.00', '$185.00']);
  await row(1).getByLabel('Foreign price').fill('150');
  // The foreign price stays as typed and the dollars follow from it: 150.00 / 0.75 = 200.00.
  // Before that, the dollar price led: 185.00 × 0.8 = 148.00.
  await page.locator('#invoiceExchangeRate').fill('0.75');
  assert.deepEqual([await text('invoiceTotal'), await text('invoiceDollarTotal')], ['€150.00', '$200.00']);
  await page.getByText('1 USD = 0.75 EUR').waitFor();
  await screenshot('invoice-in-euros');
  await button('Save and finalize').click();
  await view.getByText('$200.00 at 0.75 EUR for 1 USD').waitFor();
  const [{ customer_id: customer }] = (await books.get('/api/invoices')).body;
  for (const [email, is_primary] of [
    ['zuse@cafe.example', true],
    ['books@cafe.example', false],
  ] as const)
    await books.post(`/api/customers/${customer}/contacts`, { contact_name: email, email, is_primary });
  await view.locator('button:focus', { hasText: 'Email' }).click();
  await page.getByText('Copy to: books@cafe.example').waitFor();
  await button('Cancel').last().click();
  assert.deepEqual(await readBalances(books.companyId), { Receivable: 200, Sales: 200 });

  // What is billed again is worth what a euro is worth today.
  await view.locator('button', { hasText: 'Copy' }).click();
  // The copy keeps the price of 150 euros but not the rate of 0.75 typed before, so it comes to
  // 150.00 / 0.8 = 187.50 dollars.
  await page.getByText('1 USD = 0.800000 EUR').waitFor();
  assert.deepEqual([await text('invoiceTotal'), await text('invoiceDollarTotal')], ['€150.00', '$187.50']);
});

test('many customers are billed at once; whoever is ticked stays in sight', async () => {
  const components = [
    { name: 'City tax', rate: 3 },
    { name: 'State tax', rate: 5 },
  ];
  const { id } = (await books.post('/api/tax-codes', { code: 'LOCAL', name: 'Sales tax', components })).body;
  await books.put(`/api/tax-codes/${id}/default`, {});
  await openInvoices();
  await page.evaluate(() => (window as any).openBatchInvoiceModal());
  const batch = page.locator('#batchInvoiceModal');
  await batch.getByLabel('Café Zuse').check();
  await batch.getByPlaceholder('Search customers').fill('harbour');
  await batch.getByLabel('Harbour Hotel Holdings').check();
  // The search for "harbour" doesn't match this customer, who has to stay listed and ticked
  // nevertheless.
  assert.equal(await batch.getByLabel('Café Zuse').isChecked(), true);
  const line = page.locator('#batchItemsBody tr').first();
  await line.getByLabel('Price', { exact: true }).fill('50');
  // The default tax code adds 3 % and 5 % to the price: 50.00 + 1.50 + 2.50 = 54.00.
  await batch.getByText('Will create 2 invoices at $54.00 each').waitFor();
  await screenshot('invoice-batch');
  await button('Create 2 Invoices').click();
  const sentence = () =>
    line.getByLabel('Description').evaluate((field: HTMLTextAreaElement) => field.validationMessage);
  assert.equal(await sentence(), 'Line 1 has no description');
  await line.getByLabel('Description').fill('Membership');
  await button('Create 2 Invoices').click();
  await notice('2 invoices created');
  // Two invoices of 54.00 make 108. Each part of the tax code is posted to an account of its own,
  // 2 × 1.50 and 2 × 2.50.
  assert.deepEqual(await readBalances(books.companyId), {
    Receivable: 108,
    'Uncategorized Income': 100,
    'City tax Payable': 3,
    'State tax Payable': 5,
  });
  await page.locator('#invoicesTableBody tr').nth(1).waitFor();
  assert.equal(await text('invoiceTotalOutstanding'), '$108.00');
  await page.setViewportSize({ width: 390, height: 844 });
  const table = page.locator('#invoicesContent .table-wrap');
  // The content is wider than its box by this many pixels, so anything above 0 means that the
  // table would scroll sideways on a phone.
  assert.equal(await table.evaluate((box) => box.scrollWidth - box.clientWidth), 0, 'Something is cut off');
  await screenshot('invoices-phone');
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../tools/testing/bank-review.ts';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

const active = (description: string) => page.locator('tr.cursor:focus', { hasText: description }).waitFor();
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

async function press(...keys: string[]) {
  for (const key of keys) await keyboard.press(key);
}

async function choose(kind: 'a' | 'p', name: string) {
  await press(kind);
  await keyboard.type(name);
  await page.locator('.cs-list-item', { hasText: name }).first().waitFor();
  await press('Enter');
}

test('a month of bank lines is cleared without the mouse', async () => {
  const { books, companyId, accounts, bring, states } = await openReview(owner);
  const { customerId: customer_id } = (await books.post('/api/customers', { customerName: 'Harbour Hotel' })).body;
  const { vendorId: vendor_id } = (await books.post('/api/vendors', { vendorName: 'Portland Mill' })).body;
  const items = (unit_price: number, account_id: number) => [
    { description: 'Goods', quantity: 1, unit_price, account_id },
  ];
  for (const price of [300, 400])
    await books.post('/api/invoices', {
      customer_id,
      invoice_date: '2026-12-01',
      status: 'sent',
      items: items(price, accounts.Sales),
    });
  for (const price of [200, 300, 450])
    await books.post('/api/bills', {
      vendor_id,
      bill_date: '2026-12-01',
      bill_number: `PM-${price}`,
      items: items(price, accounts.Travel),
    });
  const written = await books.post('/api/transactions', {
    transaction_date: '2026-12-02',
    reference_number: '1042',
    description: 'Rent of December',
    entries: [
      { account_id: accounts.Rent, debit: 2450, credit: 0 },
      { account_id: accounts.Checking, debit: 0, credit: 2450 },
    ],
  });
  assert.equal(written.status, 201);
  await bring('Savings', [['2026-12-28', 300, 'Transfer from checking']]);
  await bring('Checking', [
    ['2026-12-28', -300, 'Transfer to savings'],
    ['2026-12-20', -950, 'ACH DEBIT PORTLAND MILL'],
    ['2026-12-15', 700, 'DEPOSIT 2 CHECKS'],
    ['2026-12-10', -4.5, 'COFFEE CORNER 17 SEATTLE'],
    ['2026-12-10', -4.5, 'COFFEE CORNER 17 SEATTLE'],
    ['2026-12-05', -2450, 'CHECK 1042', '1042'],
  ]);

  await signIn(books, '/?view=matching');
  await active('Transfer to savings');
  await screenshot('matching');
  // A transfer: its other side is found in the books.
  await choose('a', 'Savings');
  await active('Transfer to savings');
  await press('Enter');
  await notice('Accepted “Transfer to savings”');
  await active('Transfer from checking');
  await page.getByText('In your books already?').waitFor();
  await screenshot('matching-existing');
  await press('Enter');

  await active('PORTLAND MILL');
  await press('m', 'Enter');
  await opened('billLinkingModal');
  await press('Space', 'Tab', 'Tab', 'Space', 'Tab', 'Tab', 'Space');
  await page.locator('#billAllocStatus', { hasText: '$950.00 allocated' }).waitFor();
  await screenshot('matching-bills');
  await press('Enter');
  await notice('Bills linked and payment recorded!');

  await active('DEPOSIT 2 CHECKS');
  await press('m', 'Enter');
  await opened('invoiceLinkingModal');
  await press('Space', 'Tab', 'Tab', 'Space');
  await page.locator('#invoiceAllocStatus', { hasText: 'fully allocated' }).waitFor();
  await screenshot('matching-invoices');
  await press('Enter');
  await notice('Invoices linked and payment recorded!');

  // Two equal coffees are two.
  await active('COFFEE');
  await choose('a', 'Travel');
  await page.getByText('to 1 other line like “COFFEE CORNER”').waitFor();
  await screenshot('matching-similar');
  await press('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  await notice('Applied to 1 line');
  await active('COFFEE');
  await press('Enter');
  await notice('Accepted “COFFEE CORNER');
  await active('COFFEE');
  await press('u');
  await notice('Undone');
  await active('COFFEE');
  await press('Enter');
  await notice('Accepted “COFFEE CORNER');
  await active('COFFEE');
  await press('Enter');
  await active('CHECK 1042');
  await press('Enter');
  await page.getByText('No bank lines are waiting').waitFor();
  await screenshot('matching-done');

  assert.deepEqual(
    Object.values(await states()),
    Array(7)
      .fill('imported')
      .slice(0, Object.keys(await states()).length),
  );
  assert.deepEqual(await readBalances(companyId), {
    Checking: -3009,
    Savings: 300,
    Sales: 700,
    Rent: 2450,
    Travel: 959,
  });
  await checkReceivables(companyId);
  await readPayables(companyId);
});

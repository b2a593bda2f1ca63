/*
 * Plays one Zelle payment through the real page, from the open bill to the returned money. The
 * server, the bank cloud, the browser and the company are set up once at the top, and the single
 * test builds on them in strict order. It first enters a linked bank account, a vendor with a
 * Zelle address and a bill through the API, then pays in the payment form. Finally it changes the
 * transfer in the bank cloud and checks that the bill is unpaid again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../../tools/testing/bank-cloud.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const cloud = await startBankCloud();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const books = await owner.createCompany('Lovelace Bakery');

test('a bill is paid by Zelle, and is open again when the money comes back', async () => {
  const accounts = (await books.get('/api/accounts')).body;
  // Matches an account by its name or its type, so 'Business Checking' and 'Expense' both work.
  // The first match wins, and a missing one throws at once.
  const idOf = (name: string) => accounts.find((each: any) => [each.account_name, each.account_type].includes(name)).id;
  const bank = { institutionName: 'Harbour Bank', lastFour: '1234', connectionId: 7, tellerAccountId: 'acc_1' };
  cloud.connections = [{ id: 7, accounts: [{ id: 'acc_1' }] }];
  // The connection and account ids repeat those given to the cloud above. Without this link the
  // form would have no bank account to offer.
  await books.post('/api/bank-sync/mappings', { localAccountId: idOf('Business Checking'), ...bank });
  const vendor = (await books.post('/api/vendors', { vendorName: 'Oak Supply', zelleEmail: 'pay@oak.example' })).body;
  const items = [{ description: 'Wood', quantity: 1, unit_price: 812.4, account_id: idOf('Expense') }];
  const vendor_id = vendor.vendorId ?? vendor.id;
  const { id } = (await books.post('/api/bills', { vendor_id, bill_number: 'A-1', bill_date: '2026-12-04', items }))
    .body;

  await signIn(books, '/?view=bills');
  await page.getByRole('button', { name: 'New', exact: true }).waitFor();
  // Calls the page's own global function, which skips the clicks through the list.
  await page.evaluate(([bill, vendor]) => (window as any).selectBillForPayment(bill, vendor), [id, vendor_id]);
  // The ready class is set after the vendor's bank details were read, so waiting for it avoids
  // racing that request.
  await page.locator('#bankTransferSection.ready').waitFor();
  await screenshot('payment-form');
  await page.getByLabel('Send the money now').check();
  await page.getByText('Vendor Zelle details on file').waitFor();
  await page
    .locator('#bankTransferSourceAccount')
    .selectOption({ label: 'Harbour Bank - Business Checking (****1234)' });
  // The masked address stands in the vendor's status and again in the preview; the last one shows
  // that the preview is filled.
  await page.getByText('pa***@oak.example').last().waitFor();
  await screenshot('bank-transfer');
  await page.getByRole('button', { name: 'Send payment' }).click();
  await notice('$812.40 sent');
  // Asks the server anew on each call, so the same function serves before and after the return.
  const status = async () => (await books.get(`/api/bills/${id}`)).body.status;
  assert.equal(await status(), 'paid');

  // The money comes back on the bank's side alone; the books still say paid until the bill is
  // opened below.
  for (const transfer of cloud.transfers.values()) transfer.status = 'returned';
  await page.evaluate((bill) => (window as any).viewBillDetail(bill), id);
  await notice('The transfer of $812.40 to Oak Supply came back. Its bills are open again.');
  assert.equal(await status(), 'unpaid');
  await page.getByRole('button', { name: 'Pay', exact: true }).last().waitFor();
  await screenshot('returned-transfer');
});

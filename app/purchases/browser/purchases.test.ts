/*
 * Drives the purchase screens in a real browser against a test server and compares what they show
 * with the balances in the books. One page serves all the tests, which run in order: the first two
 * share a company, and the second builds on the sums that the first leaves behind. The later two
 * make companies of their own. Much of the setup goes through the API for speed, while the steps
 * under test use keyboard and mouse. Sums are chosen so that they can be checked by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { readPayables } from '../../../tools/testing/payables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;

const dialog = (id: string) => page.locator(`#${id}`);
const text = (id: string) => page.locator(`#${id}`).innerText();
/**
 * A dialog counts as open once it is visible and no longer marked busy. Typing earlier could be
 * lost or overwritten while it is still being filled.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

/**
 * Starts in the field that has the focus and presses Tab between entries, not after the last one.
 * An empty string passes over a field and leaves its value, so the number of entries decides where
 * the focus ends.
 */
async function typeInto(...fields: string[]): Promise<void> {
  for (const [index, typed] of fields.entries()) {
    if (index > 0) await keyboard.press('Tab');
    if (typed) await keyboard.type(typed);
  }
}

/** Chooses from the list of the field that has the focus. */
async function choose(typed: string): Promise<void> {
  // The list must show the match before Enter is pressed, or Enter would act on a list that is not
  // filtered yet. Playwright ignores case here, so "portland" finds "Portland Flour Mill".
  await keyboard.type(typed);
  await page.locator('.cs-list-item', { hasText: typed }).first().waitFor();
  await keyboard.press('Enter');
}

/** From the vendor to the price, without a mouse. */
async function enterBill(vendor: string, number: string, price: number): Promise<void> {
  await opened('newBillModal');
  await choose(vendor);
  // The first empty entry leaves the vendor just chosen, and the last one stops in the account
  // field for the next choose. After that, two Tabs pass the quantity and reach the price. A field
  // added to or removed from the form shifts all of this.
  await typeInto('', number, '', '', '', '', 'Flour, 25 kg', '');
  await choose('Travel');
  await typeInto('', '', String(price));
  // Saves and opens an empty form again, which is why enterBill can be called several times in a
  // row without pressing "New bill".
  await keyboard.press('Control+Shift+Enter');
  await notice(`Bill ${number} saved`);
}

const bill = dialog('billDetailModal');
const books = await owner.createCompany();
/**
 * Set in the first test and used again in the second, so the second cannot run alone.
 */
let mill: number;

test('bills are entered by keyboard, paid together with credits, and a payment finds the right bill', async () => {
  const { accounts } = await openBooks(books.companyId);
  mill = (await books.post('/api/vendors', { vendor_name: 'Portland Flour Mill', payment_terms: 'Net 20' })).body.id;
  const dairy = (await books.post('/api/vendors', { vendor_name: 'Casco Bay Dairy' })).body.id;
  await signIn(books, '/?view=bills');
  await page.getByText('No bills yet').waitFor();
  await screenshot('bills-empty');
  await page.getByRole('button', { name: 'New bill' }).last().press('Enter');
  for (const number of [1, 2, 3]) await enterBill('portland', `A-${number}`, number * 100);
  // Bills 4 to 20 each cost their number times $100. Those divisible by four go to the dairy: 4 +
  // 8 + 12 + 16 + 20 = 60, so $6,000. With the three typed bills the mill gets the other $15,000,
  // and the total owed is $21,000.
  for (let number = 4; number <= 20; number += 1)
    await books.post('/api/bills', {
      vendor_id: number % 4 === 0 ? dairy : mill,
      bill_number: `A-${number}`,
      bill_date: todayLocal(),
      items: [{ description: 'Flour, 25 kg', unit_price: number * 100, account_id: accounts.Travel }],
    });
  await opened('newBillModal');
  await screenshot('bill-form-new');
  await keyboard.press('Escape');
  await keyboard.press('Escape');
  await dialog('newBillModal').waitFor({ state: 'hidden' });
  await page.reload();
  // nth counts from zero, so this waits for the twentieth row. The total is read after that, when
  // the list is complete.
  await page.locator('#billsTableBody tr').nth(19).waitFor();
  assert.equal(await text('billTotalOwed'), '$21,000.00');
  await screenshot('bills');

  // One credit on screen, one from elsewhere.
  await page.evaluate((id) => (window as any).viewVendorDetail(id), mill);
  await page.getByRole('heading', { name: 'Portland Flour Mill' }).waitFor();
  await page.getByRole('button', { name: 'New credit' }).click();
  await opened('vendorCreditModal');
  await typeInto('CM-1', '', '');
  await choose('travel');
  await dialog('vendorCreditModal').getByLabel('Amount before tax').fill('250');
  await screenshot('vendor-credit-form');
  await keyboard.press('Enter');
  await notice('Vendor credit created');
  const credit = {
    vendor_id: mill,
    credit_number: 'CM-2',
    credit_date: todayLocal(),
    amount: 50,
    account_id: accounts.Travel,
  };
  await books.post('/api/vendor-credits', credit);
  // The second credit was made behind the page's back, so it takes a reload to show it. $250 and
  // $50 give the $300.00 awaited next.
  await page.reload();
  await page.getByText('$300.00').first().waitFor();
  await screenshot('vendor');

  // Six bills and two credits with one check.
  await page.getByRole('button', { name: 'Pay bills' }).click();
  await opened('recordBillPaymentModal');
  await choose('checking');
  // A-4 is missing because it belongs to the dairy. The six bills come to $2,400, and the two
  // credits of $300 together bring the check down to the $2,100.00 asserted below.
  for (const number of [1, 2, 3, 5, 6, 7])
    await page.getByRole('checkbox', { name: `Pay bill A-${number}`, exact: true }).check();
  await page.getByRole('button', { name: 'Apply credits to selected bills' }).click();
  assert.equal(await page.locator('#billPaymentAmount').inputValue(), '2100.00');
  await page.getByLabel('Check number').fill('2217');
  await screenshot('pay-bills');
  await page.getByRole('button', { name: 'Record payment' }).click();
  await notice('Payment recorded');
  // The mill's $15,000 falls by the full $2,400, credits included, to $12,600. Checking falls by
  // $2,100, since credits move no money in the bank.
  assert.deepEqual(await readPayables(books.companyId), { 'Casco Bay Dairy': 6000, 'Portland Flour Mill': 12_600 });
  assert.equal((await readBalances(books.companyId)).Checking, -2100);
  await page.getByRole('row', { name: /2217/ }).waitFor();
  await screenshot('vendor-paid');

  const entries = [
    { account_id: accounts.Rent, debit: 50 },
    { account_id: accounts.Checking, credit: 50 },
  ];
  // A rent check that takes number 2216 in the same account, so that renumbering the bill payment
  // later on meets a duplicate.
  const check = { transaction_date: todayLocal(), transaction_type: 'Check', reference_number: '2216', entries };
  const { body: other } = await books.post('/api/transactions', check);

  // The payment of A-7 was meant for A-9.
  await page.getByRole('row', { name: /A-7 / }).dblclick();
  await bill.getByText('2217').waitFor();
  await screenshot('bill-view');
  await bill.getByRole('button', { name: 'Move payment', exact: true }).click();
  await opened('moveBillPaymentModal');
  // The label contains the balance, so this also checks that A-9 is offered with its $900.00 due.
  // A-7 is a bill of $700, so its payment fits in whole and the bill must read "Unpaid"
  // afterwards.
  await page.locator('#moveBillPaymentBill').selectOption({ label: 'A-9 — $900.00 due' });
  await screenshot('move-payment');
  await dialog('moveBillPaymentModal').getByRole('button', { name: 'Move Payment' }).click();
  await notice('Payment moved');
  await bill.getByText('Unpaid').waitFor();
  await keyboard.press('Escape');
  await page.getByRole('row', { name: /2217/ }).getByRole('button', { name: /Edit/ }).click();
  await opened('editBillPaymentModal');
  await screenshot('payment-form');
  await page.locator('#editBillPaymentReference').fill('2216');
  await dialog('editBillPaymentModal').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Check number 2216 of this account is in your books already.').waitFor();
  // Goes back to the form instead of keeping the duplicate. The payment's own number, 2217, must
  // then be accepted without a question, though it is in the books already.
  await page.getByRole('button', { name: 'Take another' }).click();
  await page.locator('#editBillPaymentReference').fill('2217');
  await keyboard.press('Enter');
  await notice('Payment updated successfully');
  // Takes the rent check out again. Otherwise its $50 would stay in Checking and the next test
  // would not find -2100. The move itself shifted money between two bills of one vendor, so the
  // payables are those from before.
  await books.delete(`/api/transactions/${other.id}`);
  assert.deepEqual(await readPayables(books.companyId), { 'Casco Bay Dairy': 6000, 'Portland Flour Mill': 12_600 });
});

test('goods are ordered, arrive in two parts, and become stock with their bill; then everything agrees', async () => {
  // The cost of $5 is what counts when buying, not the price of $12. Ten mugs make $50, and with
  // $7.50 for shipping the order comes to the $57.50 awaited below.
  const mug = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  await books.post('/api/products', mug);
  await page.getByRole('link', { name: 'Purchase Orders' }).last().click();
  await page.getByRole('button', { name: 'New order' }).last().click();
  await opened('newPurchaseOrderModal');
  await choose('casco');
  await page.locator('#poItemsBody').getByRole('combobox', { name: 'Item' }).first().focus();
  await choose('mug');
  await page.locator('#poItemsBody').getByLabel('Quantity').first().fill('10');
  await page.locator('#poShipping').fill('7.5');
  await page.locator('#poTotal', { hasText: '$57.50' }).waitFor();
  await screenshot('order-form');
  await keyboard.press('Control+Enter');
  await notice('Purchase order created!');
  const order = dialog('purchaseOrderDetailModal');
  // Four of the ten mugs leave the order partly received, and the other six complete it. The order
  // is opened anew for each delivery, and the status in the notice shows that the quantities add
  // up.
  for (const [arrives, status] of [
    ['4', 'Partly received'],
    ['6', 'Received'],
  ] as const) {
    await page.getByRole('button', { name: 'PO-0001', exact: true }).click();
    await order.getByRole('button', { name: 'Receive' }).click();
    await opened('receivePOModal');
    await dialog('receivePOModal').getByLabel('Arrives now: Mug').fill(arrives);
    if (arrives === '6') await screenshot('order-receipt');
    await keyboard.press('Enter');
    await notice(`Items received! Status: ${status}`);
  }
  await page.getByRole('button', { name: 'PO-0001', exact: true }).click();
  await order.getByText('10 of 10').waitFor();
  await screenshot('order-view');
  await order.getByRole('button', { name: 'Convert to Bill' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Convert' }).click();
  await page.getByRole('button', { name: 'View bill' }).click();
  await bill.getByText('Freight and Shipping').waitFor();
  await keyboard.press('Escape');
  await screenshot('orders');

  // Vendor list, bills, payable account and check register agree.
  const owed = { 'Casco Bay Dairy': 6057.5, 'Portland Flour Mill': 12_600 };
  assert.deepEqual(await readPayables(books.companyId), owed);
  const balances = await readBalances(books.companyId);
  assert.deepEqual([balances['Accounts Payable'], balances.Checking, balances.Inventory], [18_657.5, -2100, 50]);
  await page.getByRole('link', { name: 'Bills' }).last().click();
  // The list loads after the click, so the total is polled until it is right instead of being read
  // once.
  await page.waitForFunction(() => document.getElementById('billTotalOwed')?.textContent === '$18,657.50');
  await page.getByRole('link', { name: 'Vendors' }).last().click();
  await page.getByRole('row', { name: /Casco.*6,057\.50/ }).waitFor();
  await page.getByRole('row', { name: /Portland.*12,600\.00/ }).waitFor();
  await screenshot('vendors');

  await page
    .getByRole('row', { name: /Portland/ })
    .getByRole('button', { name: /Edit/ })
    .click();
  await opened('newVendorModal');
  await screenshot('vendor-form');
  await keyboard.press('Escape');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  for (const [name, open, id] of [
    ['bill-form-phone', 'openNewBillModal', 'newBillModal'],
    ['pay-bills-phone', 'openRecordBillPaymentModal', 'recordBillPaymentModal'],
  ] as const) {
    // The dialogs are opened through functions on window, by name, with the mill already filled
    // in. The names and the id travel as arguments because code run in the page cannot see
    // variables of the test.
    await page.evaluate(([open, mill]) => (window as any)[open](mill), [open, mill] as const);
    await opened(id);
    await screenshot(name);
    await keyboard.press('Escape');
  }
  await page.evaluate((id) => (window as any).viewVendorDetail(id), mill);
  await page.getByRole('heading', { name: 'Portland Flour Mill' }).waitFor();
  await screenshot('vendor-phone');
});

test('what was paid survives its bill, and the same bill is not entered twice by mistake', async () => {
  await page.setViewportSize({ width: 1280, height: 900 });
  // Hides the outer books on purpose of a clean start: this company has no earlier bills, so the
  // sums below come from this test alone.
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  const vendor_id = (await books.post('/api/vendors', { vendor_name: 'Portland Flour Mill' })).body.id;
  const enter = async (bill_number: string, fields: object) => {
    // Three times $33.33 is $99.99, yet the line says $100. The gap of one cent shows whether a
    // copy keeps the vendor's amount or works it out again.
    const items = [{ description: 'Flour', quantity: 3, unit_price: 33.33, amount: 100, account_id: accounts.Travel }];
    return (await books.post('/api/bills', { vendor_id, bill_number, bill_date: todayLocal(), items, ...fields })).body
      .id;
  };
  const paid = await enter('A-1', {});
  await books.post('/api/bill-payments/batch', {
    vendor_id,
    payment_date: todayLocal(),
    payment_account_id: accounts.Checking,
    reference_number: '2217',
    allocations: [{ bill_id: paid, amount: 100 }],
  });
  await signIn(books, '/?view=bills');

  // Copied, it keeps the vendor's own amount; its number is asked about.
  const row = page.locator('#billsTableBody tr', { hasText: 'A-1' });
  await row.getByRole('button', { name: 'A-1', exact: true }).click();
  await bill.getByRole('button', { name: 'Copy' }).click();
  await opened('newBillModal');
  assert.equal(await text('billTotal'), '$100.00');
  // Lower case on purpose: "a-1" must be recognized as the number of the existing A-1.
  await page.locator('#billNumber').fill('a-1');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByText('Entered twice, it is paid twice.').waitFor();
  await screenshot('bill-entered-before');
  await page.getByRole('button', { name: 'Cancel' }).last().click();
  await page.locator('#billNumber').fill('A-2');
  // Changing the quantity ends the hold of the copied amount, and the line is worked out anew: 2 ×
  // $33.33 = $66.66.
  await page.locator('#billItemsTable').getByLabel('Quantity').first().fill('2');
  assert.equal(await text('billTotal'), '$66.66');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await notice('Bill A-2 saved');

  // Deleting the paid one leaves its money with the vendor, who gets it for the other.
  await row.getByRole('button', { name: 'A-1', exact: true }).click();
  await bill.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('button', { name: 'Leave unapplied and go on' }).click();
  await notice('Bill deleted successfully');
  // A-2 is owed at $66.66 while the $100 paid for the deleted bill still counts for the vendor,
  // which leaves -$33.34.
  assert.deepEqual(await readPayables(books.companyId), { 'Portland Flour Mill': -33.34 });
  await page.getByRole('button', { name: 'Pay A-2', exact: true }).click();
  await page.getByText('$100.00 that you have paid this vendor pay no bill yet').waitFor();
  await keyboard.press('Escape');
  await keyboard.press('Escape');
  await dialog('recordBillPaymentModal').waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'A-2', exact: true }).click();
  await bill.getByText('$100.00 unapplied').waitFor();
  await screenshot('bill-unapplied-payment');
  await bill.getByRole('button', { name: 'Apply $66.66' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Apply' }).click();
  await notice('Payment applied to the bill');
  await bill.getByText('2217').waitFor();
  // Applying the payment ties existing money to a bill. Checking must still show the one payment
  // of $100, not a second one.
  assert.equal((await readBalances(books.companyId)).Checking, -100);

  // The journal leads to the payment, which still has a rest.
  await keyboard.press('Escape');
  // The company has a single bill payment, so the first match is the right entry. After $66.66
  // went to A-2, $33.34 of its $100.00 is on no bill, and the dialog has to show both the rest and
  // the full sum.
  const { id } = (await books.get('/api/transactions?limit=50')).body.transactions.find(
    (entry: any) => entry.transaction_type === 'Bill Payment',
  );
  await page.evaluate((id) => (window as any).openTransactionByType('Bill Payment', id), id);
  await opened('editBillPaymentModal');
  await dialog('editBillPaymentModal').getByRole('row', { name: 'On no bill $33.34' }).waitFor();
  assert.equal(await text('editBillPaymentTotalAmount'), '$100.00');
  await screenshot('payment-with-rest');
  await dialog('editBillPaymentModal').getByRole('button', { name: 'Delete' }).click();
  // The test ends at this question and does not answer it; what matters is that the rest is named
  // before the payment is deleted.
  await page.getByText('$33.34 of the entry belong to no bill').waitFor();
});

test('an account that a line misses is added without leaving the bill', async () => {
  const bakery = await owner.createCompany();
  await openBooks(bakery.companyId);
  await bakery.post('/api/vendors', { vendor_name: 'Portland Flour Mill' });
  await signIn(bakery, '/?view=bills');
  await page.getByRole('button', { name: 'New bill' }).last().press('Enter');
  await opened('newBillModal');
  await choose('portland');
  await typeInto('', 'B-1', '', '', '', '', 'Sieves', '');
  // Typed without choose, because no account of this name exists. The list offers to add it
  // instead, and Enter takes that offer.
  await keyboard.type('Kitchen tools');
  await page.locator('.cs-list-item', { hasText: 'Add account' }).waitFor();
  await keyboard.press('Enter');
  await opened('newAccountModal');
  await keyboard.press('Enter');
  // Once the account is saved, the focus must be back in the bill line, one field past the
  // account. The typing that follows depends on it: one Tab leads from the quantity to the price.
  await page.locator('[name="quantity"]:focus').waitFor();
  await typeInto('', '30');
  await keyboard.press('Enter');
  await notice('Bill B-1 saved');
  // The quantity was left as it stood, so a balance of 30 shows that it counts as one and that the
  // line was booked to the new account.
  assert.equal((await readBalances(bakery.companyId))['Kitchen tools'], 30);
  await page.locator('#billsTableBody tr:focus').waitFor();
});

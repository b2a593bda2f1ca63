/*
 * Walks through the menu for new entries in a real browser against a test server, choosing a bill,
 * a bill payment and an expense in turn. Vendors and two unpaid bills are posted over the API
 * first, and the later steps lean on them: the search needs the vendors, the payment list needs
 * the bills, and the closing balances add the bills to the expense. Page, keyboard and company are
 * shared by the whole run, so each window has to be closed or saved before the next choice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany();

/**
 * A window counts as open only once its aria-busy attribute is gone, so keys pressed afterwards
 * don't land in a form that is still loading.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

const close = (id: string) => page.evaluate((modal) => (window as any).closeModal(modal), id);

/**
 * The entry may be drawn as a button or as a menu item, and either is accepted.
 */
async function choose(action: string): Promise<void> {
  await page.getByRole('button', { name: 'New', exact: true }).click();
  await page
    .getByRole('button', { name: action, exact: true })
    .or(page.getByRole('menuitem', { name: action, exact: true }))
    .click();
}

test('the menu for new entries leads to a bill, a payment and an expense without a detour', async () => {
  const { accounts } = await openBooks(books.companyId);
  const vendors = ['Acme Supply', 'Casco Bay Dairy', 'Portland Flour Mill'];
  for (const vendor_name of vendors)
    await books.post('/api/vendors', { vendor_name, email: `${vendor_name.at(0)}@mail.test` });
  const [acme, dairy] = (await books.get('/api/vendors')).body;
  const items = [{ description: 'Milk', unit_price: 500, account_id: accounts.Travel }];
  for (const [vendor, bill_number] of [
    [acme, 'A-1'],
    [dairy, 'C-1'],
  ] as const)
    await books.post('/api/bills', { vendor_id: vendor.id, bill_number, bill_date: '2026-05-01', items });
  await signIn(books, '/?view=dashboard');

  await page.getByRole('button', { name: 'New', exact: true }).click();
  await screenshot('quick-menu');
  await keyboard.press('Escape');
  await choose('Bill');
  await opened('quickVendorSelectModal');
  const highlighted = page.locator('#quickVendorHighlighted');
  // The first of three rows is highlighted, so going up wraps round to the last and going down
  // returns to the first.
  await keyboard.press('ArrowUp');
  await highlighted.getByText('Portland Flour Mill').waitFor();
  await keyboard.press('ArrowDown');
  await highlighted.getByText('Acme Supply').waitFor();
  await screenshot('quick-bill');
  await keyboard.type('P@MAIL');
  await highlighted.getByText('Portland Flour Mill').waitFor();
  await keyboard.press('Enter');
  await opened('newBillModal');
  assert.equal(await page.locator('#billVendorName').inputValue(), 'Portland Flour Mill');
  await close('newBillModal');

  await choose('Bill');
  await opened('quickVendorSelectModal');
  await keyboard.type('Bangor Eggs');
  await page.getByText('No vendor matches "Bangor Eggs".').waitFor();
  await screenshot('quick-bill-none');
  // With no row to take, Enter goes on to the vendor form, which must already hold the typed name.
  await keyboard.press('Enter');
  await page
    .getByRole('dialog', { name: /vendor/i })
    .or(page.locator('.modal:not([inert]) .modal-title', { hasText: /vendor/i }))
    .first()
    .waitFor();
  await page.waitForFunction(() =>
    [...document.querySelectorAll('input')].some((input) => input.value === 'Bangor Eggs' && input.checkVisibility()),
  );
  await keyboard.press('Escape');

  await choose('Pay a bill');
  await opened('quickPayBillModal');
  await screenshot('quick-pay');
  // The newest bill has the focus.
  await keyboard.press('ArrowDown');
  await keyboard.press('ArrowUp');
  await page.locator(':focus', { hasText: 'Bill #C-1' }).press('Enter');
  await opened('recordBillPaymentModal');
  await page.getByRole('checkbox', { name: 'Pay bill C-1', exact: true, checked: true }).waitFor();
  await close('recordBillPaymentModal');

  await choose('Expense');
  await opened('quickExpenseModal');
  // Saving the empty form must leave it open, since the fields are filled in only afterwards.
  await page.getByRole('button', { name: 'Save expense' }).click();
  await page.getByLabel('Category').last().focus();
  await keyboard.type('travel');
  await keyboard.press('Enter');
  await page.getByLabel('Paid from').last().focus();
  await keyboard.type('checking');
  await keyboard.press('Enter');
  await page.locator('#quickExpenseAmount').fill('1,250.00');
  await screenshot('quick-expense');
  await keyboard.press('Enter');
  await notice('Expense recorded successfully!');
  const balances = await readBalances(books.companyId);
  // Travel holds two bills of 500 and the expense of 1250, hence 2250; Checking paid the expense
  // only.
  assert.deepEqual([balances.Checking, balances.Travel], [-1250, 2250]);
});

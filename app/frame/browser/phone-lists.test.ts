// On a phone the lists say what they are about, and their rows offer all that they offer on a large screen.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addDays } from '../common/dates.ts';
import { todayLocal } from '../common/local-dates.ts';

const owner = await (await startTestServer()).register();
/**
 * At this width the rows have their menu button; at 1280, the last size below, there is none.
 */
const { page, signIn, screenshot, notice } = await openBrowser({ width: 390, height: 844 });

test('rows fit on a phone, and their menu has everything that they offer', async () => {
  const books = await owner.createCompany('Harbour Hotel');
  const { accounts } = await openBooks(books.companyId);
  // Stops at the first refused entry and shows the server's answer, since a missing row would
  // otherwise surface later as a mere timeout.
  const post = async (path: string, body: object) => {
    const answer = await books.post(path, body);
    assert.ok(answer.status < 300, `${path}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  // Long on purpose: the check for cut-off cells proves little with names that fit anyway.
  const name = 'Northern Lights Property Management and Holdings';
  const { id: customer_id } = await post('/api/customers', { customer_name: name });
  const { id: vendor_id } = await post('/api/vendors', { vendor_name: name });
  const date = '2026-11-02';
  // Gives the lists a wide amount and a short one. The price also ends the product names, which is
  // how the product for 80 is found again further down.
  for (const unit_price of [1_234_567.89, 80]) {
    const items = (account_id: number) => [{ description: 'Rooms', quantity: 1, unit_price, account_id }];
    await post('/api/invoices', { customer_id, invoice_date: date, status: 'sent', items: items(accounts.Sales!) });
    const bill_number = `NL-2026-${unit_price}`;
    await post('/api/bills', { vendor_id, bill_date: date, bill_number, items: items(accounts.Rent!) });
    const paid = { payment_date: date, payment_amount: unit_price, deposit_to_account_id: accounts.Checking };
    await post(`/api/customers/${customer_id}/payments`, paid);
    await post('/api/products', { name: `${name}, ${unit_price}`, unit_price, income_account_id: accounts.Sales });
    // Starts 30 days after today instead of on a fixed date, so the template lies in the future
    // whenever the test runs.
    await post('/api/memorized-transactions', {
      transaction_type: 'invoice',
      entity_type: 'customer',
      entity_id: customer_id,
      template_name: `${name}, ${unit_price}`,
      frequency: 'monthly',
      start_date: addDays(todayLocal(), 30),
      template_data: { items: [{ ...items(accounts.Sales!)[0], amount: unit_price }] },
    });
    const task_name = `Call ${name} about ${unit_price}`;
    await post('/api/scheduled-tasks', {
      task_name,
      task_type: 'custom',
      schedule_type: 'monthly',
      schedule_day: 22,
    });
  }

  const menus: Record<string, string[]> = {};
  // Gathered over all views and compared after the loop, so that one failure names every element
  // that is too wide.
  const cutOff: string[] = [];
  for (const view of [
    'invoices',
    'bills',
    'payments',
    'memorized-transactions',
    'scheduled-tasks',
    'products',
    'customers',
  ]) {
    await signIn(books, `/?view=${view}`);
    // Matches only a section that already has a row with an id, so what follows waits for the
    // list's data.
    const content = page.locator('.content-section', { has: page.locator('tbody tr[data-id]') });
    const more = content
      .locator('tr[data-id]')
      .first()
      .getByRole('button', { name: /^More for/ });
    await more.waitFor();
    await screenshot(`phone-${view}`);
    // An element is cut off when its content is wider than its box. One pixel is allowed for
    // rounding: 201 in a box of 200 passes, 202 is reported. Hidden elements are left out, and the
    // start of the HTML is enough to recognise the culprit.
    const found = await content
      .locator('.table-wrap')
      .evaluate((box) =>
        [box, ...box.querySelectorAll('td, td button')]
          .filter((element) => element.checkVisibility() && element.scrollWidth > element.clientWidth + 1)
          .map((element) => element.outerHTML.slice(0, 200)),
      );
    cutOff.push(...found);
    // Opened only after measuring and the screenshot, so that the menu is in neither.
    await more.click();
    // This reads without waiting: a menu that came later than the click would give an empty list.
    menus[view] = await page.getByRole('menuitem').allInnerTexts();
    if (view === 'products') await screenshot('phone-menu');
    await page.keyboard.press('Escape');
  }
  assert.deepEqual(cutOff, []);
  // The order of entries within a menu counts here, while the order of the views doesn't.
  assert.deepEqual(menus, {
    invoices: ['Edit', 'Copy', 'Delete'],
    bills: ['Pay', 'Edit', 'Copy', 'Delete'],
    payments: ['Delete'],
    'memorized-transactions': ['Create Now', 'Edit', 'Pause', 'Move up', 'Move down', 'Delete'],
    'scheduled-tasks': ['Complete', 'Skip', 'History', 'Edit', 'Delete'],
    products: ['Standalone selling price', 'Deactivate', 'Delete'],
    customers: ['Edit', 'New invoice', 'Mark Inactive', 'Delete'],
  });

  await signIn(books, '/?view=products');
  // The other product's name ends in 1234567.89, so the pattern fits a single button.
  await page.getByRole('button', { name: /^More for .*80$/ }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  // Waits for the deletion to be confirmed before the next sign-in leaves the page.
  await notice('deleted successfully');
  await page.emulateMedia({ colorScheme: 'dark' });
  await signIn(books, '/?view=invoices');
  await page
    .getByRole('button', { name: /^More for/ })
    .first()
    .click();
  await screenshot('phone-invoices-dark');
  await page.setViewportSize({ width: 900, height: 700 });
  await page.emulateMedia({ colorScheme: 'light' });
  await signIn(books, '/?view=payments');
  await page
    .getByRole('button', { name: /^More for/ })
    .first()
    .waitFor();
  await screenshot('phone-payments-900');
  await page.setViewportSize({ width: 1280, height: 800 });
  await screenshot('phone-payments-1280');
  // Counting doesn't wait either, but the same page showed these buttons at 900, so zero comes
  // from the width and not from a list that is still loading.
  assert.equal(await page.getByRole('button', { name: /^More for/ }).count(), 0);
});

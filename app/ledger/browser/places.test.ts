/*
 * Drives a browser against a test server to check that screens survive a reload and the Back
 * button. A searched transaction list is left on its last page, two account registers are opened
 * after it, and each place must then show up again. All steps share one browser history, so their
 * order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const server = await startTestServer();
const { page, signIn } = await openBrowser();

test('F5 and Back lead to the page of the list and to the account that were on screen', async () => {
  const books = await (await server.register()).createCompany();
  const { accounts } = await openBooks(books.companyId);
  // Descriptions run from Delivery 1 to Delivery 250. The search 'delivery 1' finds 1, 10 to 19
  // and 100 to 199, so 1 + 10 + 100 = 111 rows: a full page of 100 and a last one of 11.
  await query(
    `INSERT INTO transactions (company_id, transaction_date, description, total_amount)
     SELECT $1, date '2026-01-01' + number, 'Delivery ' || number, number FROM generate_series(1, 250) number`,
    [books.companyId],
  );
  await signIn(books, '/?view=transactions');
  const place = page.locator('#transactionsContent .table-foot > [role="status"]');
  const register = page.locator('#registerContent .content-title');
  const openRegister = (id: number) => page.evaluate((id) => (window as any).openAccountRegister(id), id);

  await page.getByLabel('Search transactions').fill('delivery 1');
  await place.getByText('1–100 of 111').waitFor();
  await page.getByRole('button', { name: 'Last page' }).click();
  await place.getByText('101–111 of 111').waitFor();
  await page.reload();
  await place.getByText('101–111 of 111').waitFor();
  assert.equal(await page.getByLabel('Search transactions').inputValue(), 'delivery 1');

  await openRegister(accounts.Rent);
  await openRegister(accounts.Travel);
  await page.getByLabel('Search this register').fill('train');
  await page.waitForURL(/search=train/);
  // Whoever goes back doesn't wait for the register to be complete.
  await page.route(/\/api\/(accounts\/|register-)/, async (route) => {
    await delay(300);
    await route.continue();
  });
  await page.reload();
  await register.getByText('Travel').waitFor();
  assert.equal(await page.getByLabel('Search this register').inputValue(), 'train');
  // One step back must reach Rent, so the search typed in Travel may not have added a step of its
  // own.
  await page.goBack();
  await register.getByText('Rent').waitFor();
  await page.goBack();
  await place.getByText('101–111 of 111').waitFor();
  // Delayed handlers may still be waiting here; their late errors must not fail the test.
  await page.unrouteAll({ behavior: 'ignoreErrors' });
});

/*
 * Walks an accountant through the review of damaged books in a real browser. The books are made
 * through the API and damaged by SQL, because the application wouldn't write such entries itself.
 * From the sign-in on, all steps go through the page, and each builds on the state that the one
 * before it left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register('Ada');
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

test('an accountant is told of wrong entries, previews a repair, applies it and takes it back', async () => {
  const books = await owner.createCompany('Lovelace Bakery');
  const { companyId } = books;
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Hotel and Conference Centre Ltd' }))
    .body.id;
  // The dates matter: with the lock date set below, the January invoice falls into the locked
  // period and the two of March don't.
  for (const [invoice_date, unit_price] of [
    ['2026-01-15', 1_234_567.8],
    ['2026-03-05', 80],
    ['2026-03-06', 90],
  ] as const) {
    const items = [{ description: 'Rooms', unit_price }];
    await books.post('/api/invoices', { customer_id, invoice_date, items, discount_amount: 10 });
  }
  // The discount is missing in two entries, and the third invoice says of itself what isn't true.
  await query(
    `DELETE FROM transaction_entries WHERE company_id = $1 AND memo = 'Invoice discount' AND transaction_date < '2026-03-06'`,
    [companyId],
  );
  await query(`UPDATE accounts SET balance = 0 WHERE company_id = $1 AND account_name = 'Sales Discounts'`, [
    companyId,
  ]);
  // Only the status changes, and no payment is recorded. The discount line of this invoice stays,
  // so it isn't among the two items expected below.
  await query(`UPDATE invoices SET payment_status = 'paid' WHERE company_id = $1 AND invoice_number = 'INV-0003'`, [
    companyId,
  ]);
  await query(`UPDATE companies SET lock_date = '2026-01-31' WHERE id = $1`, [companyId]);
  await books.get('/api/review-repair/scan');

  await signIn(await books.addMember('accountant'));
  await notice('We found entries affected by issues fixed in this update.');
  await page.getByRole('button', { name: 'Review them' }).click();
  const kind = page.getByRole('region', { name: "Invoice entries that don't match the invoice" });
  await kind.getByRole('button', { name: 'Show 2 items' }).click();
  await kind.getByRole('button', { name: 'Preview fix' }).first().click();
  await kind.getByText('After the repair, journal').waitFor();
  // The click fails if more than one button matches, so this also shows that the first item's
  // button has changed its name and one is left.
  await kind.getByRole('button', { name: 'Preview fix' }).click();
  await kind.getByText('Locked period: the correction will be dated').last().waitFor();
  await screenshot('review');
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('review-phone');
  await page.setViewportSize({ width: 1280, height: 900 });

  // This invoice is of 2026-03-05, after the lock date. INV-0001 is left for the button that
  // applies all.
  await kind.getByLabel('Select Invoice INV-0002').check();
  await kind.getByRole('button', { name: 'Apply selected (1)' }).click();
  await page.getByRole('button', { name: 'Apply 1 repair' }).click();
  await notice('1 repair applied.');
  await kind.getByRole('button', { name: 'Apply all repairable' }).click();
  // Without `exact`, the name would also match the button 'Apply all repairable'.
  await page.getByRole('button', { name: 'Apply all', exact: true }).click();
  const history = page.getByRole('region', { name: 'Repairs applied' });
  await history.getByText('adjusting entry after the lock date').waitFor();
  // `count` doesn't wait, so the history must have been awaited before.
  assert.equal(await kind.count(), 0);
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await history.scrollIntoViewIfNeeded();
  await screenshot('review-dark');
  // `left` is the number of repairs that remain after each undo.
  for (const left of [1, 0]) {
    await history.getByRole('button', { name: 'Undo' }).first().click();
    await page.getByRole('button', { name: 'Undo repair' }).click();
    // Waiting for the row to go keeps the next pass from clicking on a list that is about to
    // change. The function runs in the page, so `left` has to be handed over.
    await page.waitForFunction(
      (left) => document.querySelectorAll('[aria-label="Repairs applied"] tbody tr').length === left,
      left,
    );
  }
  await kind.getByRole('button', { name: 'Hide items' }).waitFor();
});

/*
 * Takes a single asset through its whole life in a real browser against a test server: entered,
 * depreciated, one month taken back and posted again, then sold. Each step builds on the books the
 * previous one left, so the order can't be changed. The notices show that the server has answered,
 * and the balances read from the company's books prove what was posted. The figures are chosen to
 * be easy to follow: a cost of 1,200,000 over one year without salvage value makes 100,000 a
 * month.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280 });

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Looks only inside the confirmation dialog, because the page behind it can have a button with the
 * same text, such as Post.
 */
const agree = (answer: string) => page.locator('#confirmModal').getByRole('button', { name: answer }).click();

test('an asset is entered, depreciated month by month, a month taken back, and the asset sold', async () => {
  const owner = await (await server.register()).createCompany();
  await signIn(owner, '/?view=fixed-assets');
  await button('New asset').last().click();
  // Waits until the modal is no longer busy, because fill writes to the fields on opening and
  // could overwrite what is typed too early.
  await page.locator('#addAssetModal:not([aria-busy])').waitFor();
  await page.getByLabel('Name', { exact: true }).fill('Refrigerated delivery van of the northern branch');
  await page.getByLabel('Category').fill('Vehicles');
  await page.getByLabel('Purchase date').fill('2024-01-17');
  await page.getByLabel('Useful life in years').fill('1');
  await button('Save').click();
  // The cost is still empty at the first attempt, so the form must stay open instead of saving.
  assert.equal(await page.locator('#addAssetModal').isVisible(), true);
  await page.getByLabel('Cost', { exact: true }).fill('1,200,000');
  await screenshot('asset-form');
  await button('Save').click();
  await notice('Asset added');

  await page.getByRole('button', { name: 'Refrigerated delivery van of the northern branch', exact: true }).click();
  await button('Generate schedule').click();
  await notice('Generated 12 period schedule');
  await screenshot('asset-schedule');
  // All 12 months of 2024 are over and therefore ticked. Without June 11 remain, and 11 × 100,000
  // gives the 1,100,000 expected below.
  await page.getByLabel('Post June 2024').uncheck();
  await button('Post 11 months').click();
  await agree('Post');
  await notice('Posted $1,100,000.00 depreciation (11 periods)');
  // Credits count as negative here, so the accumulated depreciation mirrors the expense.
  assert.deepEqual(await readBalances(owner.companyId), {
    'Accumulated Depreciation': -1_100_000,
    Depreciation: 1_100_000,
  });
  await page.getByLabel('Select Refrigerated').check();
  // Posting from the register takes whatever is still due, which is only June with its 100,000.
  await button('Post depreciation').click();
  await screenshot('assets-due');
  await agree('Post');
  await notice('Posted $100,000.00 depreciation');
  await button('Edit Refrigerated delivery van of the northern branch').click();
  await page.locator('#addAssetModal:not([aria-busy])').waitFor();
  await page.getByLabel('Sold or given up on').fill('2025-02-03');
  await screenshot('asset-edited');
  await button('Save').click();
  await notice('Asset changed');
  // Waits for the date to be in the document, not to be visible, since the column may be hidden at
  // this width.
  await page.getByText('02/03/2025').waitFor({ state: 'attached' });
  await screenshot('assets');
  await page.setViewportSize({ width: 390, height: 844 });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await screenshot('assets-phone');
  await page.getByText('Refrigerated delivery van of the northern branch').first().click();
  await button('Take back December 2024').click();
  await agree('Take back');
  await notice('Depreciation taken back');
  await screenshot('asset-schedule-phone');
  // All 12 months had been posted, so without December the balances are back at 1,100,000.
  assert.deepEqual(await readBalances(owner.companyId), {
    'Accumulated Depreciation': -1_100_000,
    Depreciation: 1_100_000,
  });

  // December is over, so it is ticked again by itself once it has been taken back.
  await button('Post 1 month').click();
  await agree('Post');
  await page.getByText('Refrigerated delivery van of the northern branch').first().click();
  await button('Enter the sale').click();
  await page.locator('#generalJournalModal:not([aria-busy])').waitFor();
  await page.setViewportSize({ width: 1280, height: 900 });
  // The book value is zero by now, so the entry has no line for gain or loss. The second line is
  // the cost, whose account the user has to choose.
  await page.locator('.journal-line').nth(1).locator('select + input').focus();
  await page.keyboard.type('Equipment');
  await page.keyboard.press('Enter');
  await screenshot('asset-sale');
  await button('Save Entry').click();
  await notice('Journal entry saved');
  // The sale clears the accumulated depreciation, which is why that account is no longer among the
  // balances.
  assert.deepEqual(await readBalances(owner.companyId), {
    'Furniture and Equipment': -1_200_000,
    Depreciation: 1_200_000,
  });
});

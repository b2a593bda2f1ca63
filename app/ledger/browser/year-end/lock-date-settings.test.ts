/*
 * Walks through the lock date settings in a browser against a test server, as one story in which
 * the steps build on each other. An administrator first sends an empty date, then a real one; a
 * manager of the same company is refused; the administrator finally removes the lock. What the
 * page says is checked by its notices and its status, and the end result by asking the server
 * directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser();

const status = page.locator('#lockDateStatus');
const setDate = async (date: string) => {
  await page.getByLabel('Lock all transactions on or before').fill(date);
  await page.getByRole('button', { name: 'Set Lock Date' }).click();
};

async function openSettings(books: CompanySession): Promise<void> {
  await signIn(books);
  // The page marks with this performance entry that it can be used; showContent is called only
  // after that.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate(() => (window as any).showContent('settings', 'lock-date'));
}

test('administrators move the lock date, others are told that they may not and stay signed in', async () => {
  const books = await owner.createCompany();
  await openSettings(books);
  await status.getByText('No lock date set. All periods are open for editing.').waitFor();
  // An empty field is answered in the browser and changes nothing, so the status still has no date
  // here.
  await setDate('');
  await notice('Please select a lock date');
  await setDate('2024-03-31');
  await notice('Financial lock date set to 03/31/2024');
  await status.getByText('Transactions on or before 03/31/2024 are locked.').waitFor();
  await screenshot('lock-date');

  await openSettings(await books.addMember('manager'));
  await setDate('2025-12-31');
  await notice('Only administrators can set the financial lock date');
  // The refusal leaves the stored date in place: the status still names March and not the December
  // that was typed.
  await status.getByText('03/31/2024').waitFor();

  await openSettings(books);
  await page.getByRole('button', { name: 'Remove Lock Date' }).click();
  await notice('Financial lock date removed — all periods are now open');
  // Asks the server, since a notice alone would not prove that the date is gone.
  assert.equal((await books.get('/api/settings/lock-date')).body.lock_date, null);
});

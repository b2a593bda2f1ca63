// An agency's month on screen: a booking, a supplier who pays less, and an agent who gets a check with a bonus.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

/**
 * The company, its bank account and the agent are made through the API before the browser opens,
 * so the test can start on the booking form with the agent already on offer.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Harbor Travel');
await books.post('/api/accounts', { accountName: 'Checking', accountType: 'Bank', isBankAccount: true });
const rep = (await books.post('/api/sales-reps', { name: 'Ann Lee', initials: 'AL' })).body;
await books.post(`/api/sales-reps/${rep.id}/create-vendor`, {});
const browser = await openBrowser();

test('from a new booking to the printed check', async () => {
  await browser.signIn(books, '/?view=travel');
  const { page } = browser;
  const dialog = page.getByRole('dialog');
  await page.getByText('No suppliers yet').waitFor();
  await page.getByRole('combobox', { name: 'Supplier' }).click();
  await page.getByText('Add new supplier…').last().click();
  await page.locator('#appPromptInput').fill('Blue Cruises');
  await page.keyboard.press('Enter');
  await browser.notice('Supplier "Blue Cruises" added');
  await page.locator('#tvAgent').selectOption({ label: 'Ann Lee (AL)' });
  await page.locator('#tvGuest').fill('Smith, Eve');
  await page.locator('#tvStart').fill('2027-05-10');
  await page.locator('#tvPeriod').fill('2027-05');
  // Typed with a comma, so reading grouped figures is covered too. The agent's share is 80%:
  // 800.00 of 1,000.00.
  await page.locator('#tvCommission').fill('1,000');
  await page.locator('#tvCalcAgent').getByText('$800.00').waitFor();
  await page.getByRole('button', { name: 'Save booking' }).click();
  await browser.notice('commission $1,000.00, agent gets $800.00');

  await page.getByRole('tab', { name: 'Bookings' }).click();
  await page.getByRole('row', { name: /Smith, Eve/ }).hover();
  await page.getByRole('button', { name: /^Receive commission/ }).click();
  // The supplier pays 40.00 less than expected, and the share follows the money received: 80% of
  // 960.00 is 768.00.
  await page.locator('#tvRcvAmount').fill('960');
  await page.getByText('the agent gets $768.00 instead of $800.00').waitFor();
  await dialog.getByRole('button', { name: 'Record receipt' }).click();
  await browser.notice('Recorded $960.00 commission received');
  await page.getByRole('row', { name: /960\.00.*Received/ }).waitFor();

  await page.getByRole('tab', { name: 'Pay Commissions' }).click();
  await page.locator('#tvPayRep').selectOption({ label: 'Ann Lee (AL)' });
  await page.locator('#tvPayFrom').fill('2027-05');
  await page.locator('#tvPayTo').fill('2027-05');
  await page.getByRole('button', { name: 'Show eligible bookings' }).click();
  await page.getByRole('button', { name: 'Add adjustment' }).click();
  // The keys go to whatever has the focus, so this relies on the new adjustment having taken it.
  await page.keyboard.type('Bonus');
  await page.locator('.travel-adjustment [name=amount]').fill('50');
  // 768.00 for the booking and 50.00 of bonus.
  await page.locator('#tvPayTotal').getByText('$818.00').waitFor();
  await page.getByRole('button', { name: 'Post payout' }).click();
  // The wait begins before the click and is awaited after it; begun later, it could miss the
  // window.
  const paper = page.waitForEvent('popup');
  await dialog.getByRole('button', { name: 'Print check' }).click();
  const check = await paper;
  await check.getByText('Smith, Eve').first().waitFor();
  // textContent is read once without retrying, so the wait for the guest's name above has to come
  // first.
  assert.match((await check.locator('body').textContent())!, /Commission May 2027/);
  await check.close();
  await page.getByRole('row', { name: /818\.00.*1001.*Paid/ }).waitFor();

  await page.getByRole('tab', { name: 'Reports' }).click();
  // The report counts commissions on bookings alone: the total is 768.00, without the 50.00 added
  // to the check.
  await page.getByRole('row', { name: /TOTAL OWED.*768\.00/ }).waitFor();
});

// A broker's deal from contract to check on screen, and a tenant who moves in with a deposit and out with a cleaned carpet.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { checkTrust } from '../../../tools/testing/trust.ts';

/**
 * Plays a broker's and a landlord's work through a real page against a test server. One company
 * with two bank accounts, two customers and an agent is set up over the API, and both tests share
 * it along with one browser page. They depend on their order: the first signs in and opens Real
 * Estate, and the second goes on from there. Waiting for texts, cells and notices keeps each step
 * behind the answer to the one before it.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Springfield Realty', { industry: 'Realtor' });
// Both start as plain bank accounts; the second test turns Escrow into a trust account on screen.
for (const accountName of ['Operating', 'Escrow'])
  await books.post('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true });
for (const customerName of ['Ann Buyer', 'Tom Tenant']) await books.post('/api/customers', { customerName });
// The 70 percent is the agent's share, on which the amount expected in the deal form rests.
await books.post('/api/sales-reps', { name: 'Joe Agent', initials: 'JA', default_commission_percent: 70 });
const browser = await openBrowser();
const { page } = browser;
const dialog = page.getByRole('dialog');
/**
 * Looks inside the dialog only and for the exact name, so a button of the same or a longer name on
 * the page behind it is not pressed.
 */
const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
/**
 * Works a searchable picker as a user would: open it, type part of the name, and take the match
 * with Enter.
 */
const choose = async (label: string, text: string) => {
  await dialog.getByRole('combobox', { name: label }).click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
};

test('a deal goes from contract to check', async () => {
  await browser.signIn(books);
  await page.getByRole('link', { name: 'Real Estate' }).first().click();
  await page.getByText('No deals here yet').waitFor();
  await page.getByRole('button', { name: 'New Deal' }).first().click();
  await page.locator('#reDlAddress').fill('1 Main St');
  await choose('Client (buyer/seller)', 'Ann');
  await page.locator('#reDlRep').selectOption({ label: 'Joe Agent' });
  await page.locator('#reDlPrice').fill('400,000');
  await page.locator('#reDlRate').fill('3');
  // 3 percent of 400,000 is 12,000; the agent gets 70 percent of it, 8,400, and 3,600 stays with
  // the broker.
  await dialog.getByText('$3,600.00').waitFor();
  await press('Create Deal');
  await page.getByRole('cell', { name: '3,600.00' }).waitFor();
  // A locator is resolved anew at each use, so it still finds the row after the list has been
  // switched to closed deals.
  const row = page.getByRole('row', { name: /1 Main St/ });
  await row.getByRole('button', { name: /^Close deal/ }).click();
  await press('Close & Post');
  await browser.notice('Deal closed — commission journal posted');
  // The closed deal is looked for under its new status before the commission is received.
  await page.locator('#reDealStatus').selectOption('closed');
  await row.getByRole('button', { name: /^Receive commission/ }).click();
  await choose('Deposit to', 'Operating');
  await press('Record Receipt');
  await browser.notice('Commission receipt recorded');
  // The button has to disappear, which shows that the commission cannot be received a second time
  // from this row.
  await row.getByRole('button', { name: /^Receive commission/ }).waitFor({ state: 'detached' });
});

test('a tenant moves in with a deposit, and out with a cleaned carpet', async () => {
  await page.getByRole('tab', { name: 'Escrow & Deposits' }).click();
  await page.getByRole('button', { name: 'Set up escrow account' }).click();
  await choose('Bank account', 'Escrow');
  await press('Flag as Trust Account');
  await page.getByText('No client funds yet').waitFor();
  await page.getByRole('button', { name: 'Property', exact: true }).first().click();
  await page.locator('#rePrName').fill('Maple Court');
  // The doubled and the trailing comma are on purpose: the notice must still speak of 2 units.
  await page.locator('#rePrUnits').fill('1A,, 1B,');
  await press('Create Property');
  await browser.notice('Property "Maple Court" created with 2 units');

  await page.getByRole('tab', { name: 'Properties & Leases' }).click();
  await page.getByRole('button', { name: 'New Lease' }).click();
  await choose('Unit', '1A');
  await choose('Tenant', 'Tom');
  await page.locator('#reLsRent').fill('950');
  await page.locator('#reLsDeposit').fill('1000');
  await press('Create Lease');
  // Opens the menu of the lease by its label, which is made of property and unit, and picks one
  // entry.
  const act = async (name: string) => {
    await page.getByRole('button', { name: 'What to do with Maple Court 1A' }).click();
    await page.getByRole('menuitem', { name }).click();
  };
  await page.getByText('Deposit due').waitFor();
  await act('Collect deposit');
  // No amount is typed, so this relies on the proposal: 1,000.00 agreed less nothing held.
  await press('Collect Deposit');
  await page.getByRole('cell', { name: '1,000.00' }).waitFor();
  await act('Rent invoice');
  // The month is left as the modal proposes it, the current one.
  await press('Draft Invoice');
  await browser.notice('Draft rent invoice');
  await act('Move out');
  // Waits for the held sum, which is written only when the modal is being filled; what is typed
  // before the reset would be lost.
  await dialog.getByText('$1,000.00').waitFor();
  await page.locator('#reMoDesc1').fill('Carpet cleaning');
  await page.locator('#reMoAmount1').fill('120');
  await choose('Operating account (for deductions)', 'Operating');
  await press('Settle & End Lease');
  // 1,000.00 held less 120.00 for the carpet leaves 880.00 for the tenant. The second deduction
  // row stays empty and must not count.
  await browser.notice('kept $120.00, refunded $880.00');
  // Ended leases are not listed by default, so the only lease leaves the rent roll once it is
  // settled.
  await page.getByText('No unit is let yet').waitFor();
  await page.getByRole('tab', { name: 'Escrow & Deposits' }).click();
  await page.getByText('No client funds yet').waitFor();
  await checkTrust(books.companyId);
  // The 880.00 refunded and the 120.00 kept have both left the trust account, so nothing of the
  // deposit remains in its books.
  assert.equal((await books.get('/api/trust/accounts')).body[0].book_balance, '0.00');
});

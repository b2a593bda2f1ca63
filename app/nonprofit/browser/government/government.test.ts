/*
 * Runs one story of a government through a started server and a real browser, from the setup of
 * its funds to the closing of the year. Steps that are not under test, such as the tax income and
 * the orders, go straight to the API, while the screens are clicked through as a user would. The
 * steps build on each other: the entries and the reservation made early on are what the balances
 * after the closing are checked against.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

/**
 * One server, one owner and one browser page serve the whole file.
 */
const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();
page.setDefaultTimeout(6000);

test('a town sets up its funds, reserves the budget of a pump, and lets it lapse with the year', async () => {
  // The standard matters at the end too: for a company under another one, the closing asks nothing
  // about reserved budget.
  const town = await owner.createCompany('Harbour Town', { reporting_standard: 'gasb' });
  await signIn(town, '/?view=government-funds');
  await page.getByRole('button', { name: 'Set Up Fund Structure' }).click();
  await notice('Fund structure created — this company is now your primary fund');
  await page.getByRole('button', { name: 'New Fund' }).click();
  const form = page.locator('#govFundModal');
  await form.getByLabel('Fund Name').fill('Waterworks');
  await form.getByLabel('Fund Type').selectOption('enterprise');
  await form.getByRole('button', { name: 'Create Fund' }).click();
  await notice('Fund "Waterworks" created with its own GASB chart of accounts');
  await page.getByText('2 funds').waitFor();

  const accounts = (await town.get('/api/accounts')).body as { id: number; account_name: string }[];
  const idOf = (name: string) => accounts.find((account) => account.account_name === name)!.id;
  // Debit and credit are both 900. This income is what the closing should leave in the unassigned
  // fund balance.
  await town.post('/api/transactions', {
    transaction_date: '2025-03-01',
    entries: [
      { account_id: idOf('Cash and Investments'), debit: 900 },
      { account_id: idOf('Property Taxes'), credit: 900 },
    ],
  });
  const vendor = (await town.post('/api/vendors', { vendor_name: 'Pumps Inc.' })).body;
  // Two at 150 make the 300.00 that the notices below name.
  const items = [{ description: 'Pump', quantity: 2, unit_price: 150 }];
  // The id of the vendor is accepted from either of two shapes of the answer.
  const order = { vendor_id: vendor.id ?? vendor.vendor?.id, po_date: '2025-12-01', items };
  // Two equal orders: the first keeps its reservation until the year is closed, the second is
  // reserved and released again on the page.
  const [first, second] = [
    await town.post('/api/purchase-orders', order),
    await town.post('/api/purchase-orders', order),
  ];
  await town.post(`/api/purchase-orders/${first.body.id}/encumber`, { encumbrance_date: '2025-12-01' });

  await page.goto('/?view=purchase-orders');
  await page.getByRole('button', { name: second.body.po_number }).first().click();
  await page.getByRole('button', { name: 'Encumber', exact: true }).click();
  await notice('Budget reserved — $300.00 encumbered');
  await page.getByText('$300.00 reserved').waitFor();
  await page.getByRole('button', { name: 'Cancel Encumbrance' }).click();
  // The button in the confirmation has the same name as the one that opened it, so the search is
  // narrowed to the last dialog, whichever of the two roles it has.
  await page
    .getByRole('alertdialog')
    .or(page.getByRole('dialog'))
    .last()
    .getByRole('button', { name: 'Cancel Encumbrance' })
    .click();
  await notice('Encumbrance cancelled — $300.00 released');

  await page.goto('/?view=accounts');
  // Waits for the mark that the app has started, since the next step calls a function that the app
  // puts on the window.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate(() =>
    (window as unknown as { showContent(...names: string[]): unknown }).showContent('settings', 'year-end'),
  );
  await page.locator('#yearEndCloseDate').fill('2025-12-31');
  await page.getByRole('button', { name: 'Close the Books' }).click();
  await page.getByRole('button', { name: 'Close the Books' }).last().click();
  // Carrying over is preset, so lapsing has to be chosen. The label holds the number of the order.
  await page.getByLabel(`What becomes of ${first.body.po_number}`).selectOption('lapse');
  await page.getByRole('button', { name: 'Continue' }).click();
  await notice('Fiscal year 2025 closed successfully!');
  const balances = await readBalances(town.companyId);
  // The 300 reserved have lapsed, so the reserve is 0, or its account is missing from the
  // balances, and the full 900 are unassigned.
  assert.deepEqual([balances['Reserve for Encumbrances'] ?? 0, balances['Fund Balance - Unassigned']], [0, 900]);

  // The address picks the report, and a click on the account leads to its entries, where the one
  // of March 1 must appear.
  await page.goto('/?view=government-reports&report=balance-sheet-by-fund');
  await page.getByRole('button', { name: 'Cash and Investments' }).click();
  await page.getByText('03/01/2025').first().waitFor();
});

// What firms bring besides a migration: clients, sales reps, memorized transactions, and files that need mending first.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

/**
 * The tests share this company and page and have to run in order: only the first signs in, and the
 * third starts on the screen that the second leaves.
 */
const books = await (await (await startTestServer()).register()).createCompany();
const { page, signIn, notice } = await openBrowser({ width: 1280 });

const file = (name: string, text: string) => ({ name, mimeType: 'text/csv', buffer: Buffer.from(text) });
/**
 * The match is exact because "Import" would otherwise also find "Preview Import".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const openUtility = async (name: string) => {
  await button('Utilities').click();
  await page.locator('#utilitiesModal').getByRole('button', { name }).click();
};

// Three rows give one new client: HARBOR BAKERY matches the existing Harbor Bakery in spite of its
// capitals, Joe is unticked, and Ann Lee is left.
test('clients of a spreadsheet are added once, and only those that are ticked', async () => {
  await books.post('/api/customers', { customer_name: 'Harbor Bakery' });
  await signIn(books, '/?view=customers');
  await button('Import').click();
  await page
    .locator('#contactImportFile')
    .setInputFiles(file('clients.csv', 'Name,E-Mail\nHARBOR BAKERY,\nAnn Lee,ann@lee.example\nJoe,\n'));
  await button('Preview Import').click();
  await page.getByLabel('Import Joe').uncheck();
  await button('Add selected').click();
  await page.getByText('Done. Added 1 client.').waitFor();
  await page.locator('.row-link', { hasText: 'Ann Lee' }).waitFor();
  const { body } = await books.get('/api/customers');
  // Sorting keeps the check independent of the order in which the server lists the customers.
  assert.deepEqual(body.map((customer: any) => customer.customer_name).sort(), ['Ann Lee', 'Harbor Bakery']);
});

test('sales reps come with vendors to pay them, and memorized transactions with their accounts', async () => {
  await page.goto('/?view=quickbooks-import');
  await openUtility('Import sales reps');
  await page.getByLabel('Sales Rep List').setInputFiles(file('reps.csv', 'Sales Rep,Initials\nJane Hopper,JH\n'));
  await button('Preview Import').click();
  await button('Create selected').click();
  await notice('Imported 1 sales reps + 1 matching vendors');
  // Several buttons may be called Close, so the last one in the document is taken.
  await button('Close').last().click();

  await openUtility('Import memorized transactions');
  // The amount is quoted because its comma would otherwise split it into two columns. "Monthly"
  // has to arrive as monthly, and "No" as an auto_create of false.
  const listing =
    'Transaction Name,Type,Source Account,Amount,Frequency,Auto,Next Date\nOffice rent,Check,Business Checking,"1,250.00",Monthly,No,02/28/2030\n';
  await page.locator('#qbMemFileInput').setInputFiles(file('listing.csv', listing));
  await button('Next').click();
  await page.locator('#qbMemImportBtn').click();
  await notice('1 memorized transaction imported');
  const { body: templates } = await books.get('/api/memorized-transactions');
  assert.deepEqual(
    templates.map((template: any) => [template.template_name, template.frequency, template.auto_create]),
    [['Office rent', 'monthly', false]],
  );
});

test('exports that name accounts by their last part come back with full paths', async () => {
  await openUtility('Fix duplicate child accounts');
  // Only the hierarchy holds full paths. Repairs stands there under both Maple House and Oak
  // House, so the bare "Repairs" of the transactions needs a decision.
  const files = {
    hierarchyFile: 'Account\nMaple House\nMaple House:Repairs\nOak House\nOak House:Repairs\nBank\n',
    chartOfAccountsFile: 'Account,Type\nMaple House,Expense\nRepairs,Expense\nOak House,Expense\nBank,Bank\n',
    transactionsFile:
      'Type,Date,Num,Name,Memo,Account,Split,Amount\nBill,01/05/2025,1,Ann,,Bank,Repairs,-50.00\nBill,01/05/2025,1,Ann,,Repairs,Bank,50.00\n',
  };
  // Each key serves twice: hierarchyFile gives the input #hierarchyFileInput and the file name
  // hierarchyFile.csv.
  for (const [name, text] of Object.entries(files))
    await page.locator(`#${name}Input`).setInputFiles(file(`${name}.csv`, text));
  await button('Process files').click();
  await button('Continue').click();
  await page.getByLabel('Account for Repairs').selectOption({ label: 'Another account…' });
  // With its colon the text finds the children of Oak House but not Oak House itself, and lower
  // case is enough.
  await page.getByLabel('Search accounts').fill('oak house:');
  await page.getByRole('button', { name: 'Oak House:Repairs' }).click();
  await button('Write corrected files').click();
  // Waiting starts before the click, since a download that began earlier would be missed.
  const [download] = await Promise.all([page.waitForEvent('download'), button('Transactions').click()]);
  // This is the bill's second line: its account has become a full path, while Bank in the split
  // column stays as it was.
  assert.match(await readFile(await download.path(), 'utf8'), /Oak House:Repairs,Bank,50\.00/);
});

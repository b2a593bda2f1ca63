// A builder's first job on screen: found in the sidebar, tagged with costs, billed twice, and its retainage released.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';

/**
 * The server, the company, its bill and its hours are made through the API before the browser
 * opens, so the test finds them ready. On screen it creates what belongs to construction: codes,
 * job, tags and applications.
 */
const server = await startTestServer();
const books = await (await server.register()).createCompany('Oak & Sons', { industry: 'General Contractor' });
await books.post('/api/customers', { customerName: 'Harbour Hotel' });
const vendor = (await books.post('/api/vendors', { vendorName: 'Concrete Ltd.' })).body.id;
const items = [{ description: 'Slab', quantity: 1, unit_price: 2000 }];
await books.post('/api/bills', { vendor_id: vendor, bill_date: todayLocal(), items });
// The two entries cost 8 × 40 = 320 and 7.5 × 40 = 300. Together they make the 620.00 that the
// test waits for once the hours are tagged.
for (const hours of [8, 7.5])
  await books.post('/api/time-entries', { entry_date: todayLocal(), hours, hourly_rate: 40, description: 'Formwork' });
const browser = await openBrowser();

test('from the first job to its released retainage', async () => {
  await browser.signIn(books);
  const { page } = browser;
  const dialog = page.getByRole('dialog');
  // Playwright matches a button's name by any part of it unless `exact` is set.
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  // The keys go to whatever has the focus, so the click that opens the box must come before the
  // typing.
  const choose = async (label: string, text: string) => {
    await dialog.getByRole('combobox', { name: label }).click();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };

  await page.getByRole('link', { name: 'Construction' }).first().click();
  await page.getByText('No jobs yet').waitFor();
  await page.getByRole('tab', { name: 'Cost Codes' }).click();
  await page.getByRole('button', { name: 'Load Starter Codes' }).click();
  // The codes must be stored before the bill can be tagged with 03-000.
  await page.getByRole('cell', { name: 'Concrete & Foundation' }).waitFor();
  await page.getByRole('button', { name: 'New Job' }).first().click();
  await page.locator('#cnNjName').fill('Hotel extension');
  await choose('Customer (owner)', 'Harb');
  await page.locator('#cnNjContract').fill('50,000');
  await press('Create Job');
  await page.getByRole('heading', { name: 'Hotel extension' }).waitFor();

  await page.getByRole('button', { name: 'Tag a Bill' }).click();
  await choose('Bill', 'Concrete');
  await choose('Cost code', '03-000');
  await press('Tag to Job');
  await page.getByRole('cell', { name: 'Concrete & Foundation' }).waitFor();
  await page.getByRole('button', { name: 'Tag Hours' }).click();
  await dialog.getByLabel('Select all').check();
  await press('Tag Hours');
  await page.getByRole('cell', { name: '620.00' }).waitFor();

  // The retainage field is left at its default of 10 %. The first application withholds 1,234.57
  // of 12,345.67, which leaves 11,111.10 to pay, and the second withholds 100.00 of 1,000.
  for (const [description, amount] of [
    ['Concrete', '12,345.67'],
    ['', '1000'],
  ] as const) {
    await page.getByRole('button', { name: 'New Pay Application' }).click();
    if (description) await dialog.getByLabel('Description of work').first().fill(description);
    await dialog.getByLabel('This period').first().fill(amount);
    if (description) await dialog.getByText('$11,111.10').waitFor();
    await press('Create Pay App & Draft Invoice');
    await press('Not now');
  }
  await page.getByRole('cell', { name: '1,234.57' }).waitFor();
  await page.getByRole('button', { name: 'Release retainage' }).click();
  await press('Release');
  // The release covers both applications: 1,234.57 + 100.00 = 1,334.57.
  await browser.notice('drafted for $1,334.57');
  await page.getByRole('button', { name: 'Retainage was released' }).waitFor();
  const [job] = (await books.get('/api/construction/jobs')).body;
  // Costs are the bill and the hours, 2,000 + 620. Billed is the work before retainage, 12,345.67
  // + 1,000, and the release does not add to it.
  assert.deepEqual([job.cost_to_date, job.billed_to_date], ['2620.00', '13345.67']);
});

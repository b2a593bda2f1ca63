import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });
const { keyboard } = page;
const books = await owner.createCompany();

const dialog = (id: string) => page.locator(`#${id}`);
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

test('trips are logged, imported and paid for', async () => {
  const { id: customer_id } = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  await signIn(books, '/?view=mileage');
  await page.getByText('No trips yet').waitFor();
  await screenshot('mileage-empty');
  await page.getByRole('button', { name: 'Log trip' }).last().click();
  await opened('mileageModal');
  await page.getByLabel('Date').fill('2026-12-30');
  await page.getByLabel('Miles one way').fill('10+2.5');
  await page.getByLabel('Round trip').check();
  await page.getByLabel('Purpose').fill('Measure the kitchen');
  await page.getByLabel('Customer').last().click();
  await keyboard.type('harb');
  await keyboard.press('Enter');
  assert.equal(await dialog('mileageDeductionPreview').innerText(), '$18.13');
  await screenshot('trip-form');
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Trip logged!');

  // The customer has gone since, but the trip keeps them.
  await books.put(`/api/customers/${customer_id}`, { customer_name: 'Harbour Hotel', is_active: false });
  await page.reload();
  await page.getByRole('button', { name: 'Dec 30, 2026' }).or(page.locator('.row-link')).first().click();
  await opened('mileageModal');
  assert.equal(await dialog('mileageDistance').inputValue(), '12.5');
  await page.getByLabel('Notes').fill('Gate code 12');
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Trip updated');
  const { logs } = (await books.get('/api/mileage')).body;
  assert.deepEqual([logs[0].customer_id, Number(logs[0].distance), logs[0].notes], [customer_id, 25, 'Gate code 12']);

  await page.getByRole('button', { name: 'Import' }).click();
  await opened('mileageImportModal');
  const lines = ['Date,Distance,Purpose,Start,End,Vehicle,Type'];
  for (let day = 1; day <= 28; day += 1)
    lines.push(
      `2/${day}/2026,${day * 3.5},Delivery to the restaurants at the old harbour,Bakery,Old harbour,Transit van,Business`,
    );
  lines.push('12/30/2026,25,Measure the kitchen,,,,Business', '3/1/2026,,Forgotten,,,,Business');
  const file = { name: 'trips.csv', mimeType: 'text/csv', buffer: Buffer.from(lines.join('\n')) };
  await page.locator('#mileageImportFile').setInputFiles(file);
  await page.getByText('30 trips, 1 already logged, 1 without date or distance').waitFor();
  await screenshot('mileage-import');
  await page.getByRole('button', { name: 'Import trips' }).click();
  await notice('Imported 28 trips, 1 failed (see console).');

  await page.locator('tbody tr').nth(28).waitFor();
  await page.locator('tbody tr').first().hover();
  await screenshot('mileage');
  await page
    .locator('tbody tr')
    .first()
    .getByRole('button', { name: /Create expense/ })
    .click();
  await opened('mileageExpenseModal');
  await keyboard.type('checking');
  await keyboard.press('Enter');
  await screenshot('trip-expense');
  await page.getByRole('button', { name: 'Create expense', exact: true }).last().click();
  await notice('Mileage expense of $18.13 recorded');
  assert.deepEqual(await readBalances(books.companyId), { 'Business Checking': -18.13, Travel: 18.13 });
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.evaluate(() => document.documentElement.setAttribute('data-theme', 'dark'));
  await page.setViewportSize({ width: 390, height: 800 });
  await screenshot('mileage-phone');
  await page.locator('.row-link').first().click();
  await opened('mileageModal');
  await screenshot('trip-form-phone');
  await keyboard.press('Escape');
});

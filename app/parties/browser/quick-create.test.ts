/*
 * Drives the quick-create form in a browser against a started test server, in a company that
 * already has one vendor. Page code opens the form, a first save fails on a duplicate name, and
 * the next succeeds although the list of vendors can't be reloaded. A second opening then creates
 * a customer. One array in the page collects what the callbacks are told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser();

const form = page.locator('#quickCreateModal');
const create = () => form.getByRole('button', { name: 'Create', exact: true }).click();

test('whoever asked for a new customer or vendor hears of it once', async () => {
  const books = await owner.createCompany();
  await books.post('/api/vendors', { vendorName: 'Rails Ltd' });
  await signIn(books);
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate(async () => {
    const window_ = window as any;
    window_.heard = [];
    // Both ways of hearing push into the same array, so its order and length show who was told and
    // how often.
    window_._onVendorCreated = (name: string) => window_.heard.push(name);
    window_.quickCreateCallback = (...created: unknown[]) => window_.heard.push(created);
    await window_.openModal('quickCreateModal', 'vendor', 'Rails Ltd');
  });
  assert.equal(await form.getByLabel('Name').inputValue(), 'Rails Ltd');
  await screenshot('quick-create');
  await create();
  await notice('Error: A vendor with this name already exists');

  // The list of vendors can't be read again: the vendor is on file all the same.
  await page.route('**/api/vendors', (route) =>
    route.request().method() === 'GET' ? route.abort() : route.continue(),
  );
  await form.getByLabel('Name').fill('Rails & Sons');
  await create();
  await notice('Vendor created successfully!');
  await form.waitFor({ state: 'hidden' });
  await page.unroute('**/api/vendors');
  const vendors: any[] = (await books.get('/api/vendors')).body;
  const { id } = vendors.find((vendor) => vendor.vendor_name === 'Rails & Sons');
  const heard = () => page.evaluate(() => (window as any).heard);
  // The one-time callback comes first with type, name and id, then the name alone. The refused
  // attempt left no entry.
  assert.deepEqual(await heard(), [['vendor', 'Rails & Sons', id], 'Rails & Sons']);

  await page.evaluate(() => (window as any).openModal('quickCreateModal'));
  await form.getByLabel('Name').fill('Ada');
  await create();
  await notice('Please enter a name and select entity type');
  await form.getByRole('button', { name: 'Customer' }).click();
  await create();
  await notice('Customer created successfully!');
  // Still two entries: the vendor used up the callback, and the customer adds none.
  assert.equal((await heard()).length, 2);
});

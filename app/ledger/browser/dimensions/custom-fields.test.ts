/*
 * Runs custom fields end to end: a browser page is driven against a started test server, and what
 * the server then holds is read back through its own API. The first test goes through the settings
 * form, from defining to deleting. The second calls functions that the page has on `window`, to
 * fill a form, save it and show the values. The setup gives every test a new company, so
 * definitions from one test don't show up in another.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * Name and arguments travel into the page as one serialized tuple, so they must be plain data. A
 * promise returned there is awaited, which makes `call` yield the settled result.
 */
const call = (name: string, ...args: unknown[]) =>
  page.evaluate(([name, args]) => (window as any)[name](...args), [name, args] as const);

let books: CompanySession;

beforeEach(async () => {
  books = await owner.createCompany();
  await openBooks(books.companyId);
  await signIn(books);
  // Signing in is not enough: until the page has recorded this performance entry, the functions
  // that `call` looks up on `window` may not be there yet.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
});

const define = async (fieldName: string, fieldType: string, fieldOptions?: string[]): Promise<number> =>
  (await books.post('/api/custom-fields/definitions', { entityType: 'customer', fieldName, fieldType, fieldOptions }))
    .body.id;

test('fields are defined in the settings, for one kind of record each', async () => {
  await call('showContent', 'settings', 'custom-fields');
  await page.getByText('No custom fields yet.').waitFor();
  await press('Add Custom Field');
  await page.locator('#cfEntityType').selectOption('Customer');
  // Quotes, an apostrophe and a tag in one name: it has to come back as literal text in the notice
  // and in the question before deleting.
  await page.locator('#cfFieldName').fill(`O'Neil's "<b>" & more`);
  assert.equal(await page.locator('#cfFieldOptions').isVisible(), false);
  await page.locator('#cfFieldType').selectOption('dropdown');
  // Options are typed one to a line. Spaces around them and the empty line are dropped, so this
  // text is stored as ['Web', 'Phone'].
  await page.locator('#cfFieldOptions').fill(' Web \n\n  Phone\n');
  await press('Save');
  await notice(`Custom field "O'Neil's "<b>" & more" saved`);
  const { body: definitions } = await books.get('/api/custom-fields/definitions');
  assert.deepEqual(definitions[0].field_options, ['Web', 'Phone']);

  await press('Add Custom Field');
  await page.locator('#cfEntityType').selectOption('Customer');
  await page.locator('#cfFieldName').fill(`O'Neil's "<b>" & more`);
  await press('Save');
  await notice('A custom field with that name already exists for this entity type');
  // The refused form is still open with its name filled in, so changing the kind of record alone
  // is enough for the same name to be accepted.
  await page.locator('#cfEntityType').selectOption('Vendor');
  await press('Save');
  const names = page.locator('#customFieldsList tbody tr');
  await names.nth(1).waitFor();
  await page.locator('#customFieldEntityFilter').selectOption('Vendor');
  // Two rows are listed before filtering. Waiting until the second is gone leaves a single Delete
  // button, which the next click by exact name needs.
  await names.nth(1).waitFor({ state: 'detached' });

  await press('Delete');
  await page
    .getByText(`Delete custom field "O'Neil's "<b>" & more"? This will also remove all saved values for this field.`)
    .waitFor();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await page.getByText('No custom fields yet.').waitFor();
});

test('a record keeps what its fields hold, and shows it', async () => {
  // Defined in alphabetical order, one after the other, which is also the order in which the
  // read-only text is expected below.
  const ids = {
    channel: await define('Channel', 'dropdown', ['Web']),
    due: await define('Due', 'date'),
    notes: await define('Notes', 'text'),
    shop: await define('Shop', 'url'),
    vip: await define('VIP', 'checkbox'),
    wary: await define('Wary', 'url'),
  };
  const { customerId } = (await books.post('/api/customers', { customerName: 'Meadow Farm' })).body;
  const values = {
    // Neither an option of the field, nor a date, nor a single line: what was stored before the field was changed.
    [ids.channel]: 'Fax',
    [ids.due]: 'next spring',
    [ids.notes]: 'two\nlines',
    [ids.shop]: 'https://example.com/?a=1&b=2',
    [ids.vip]: 'false',
    [ids.wary]: 'javascript:alert(1)',
  };
  const path = `/api/custom-fields/values/customer/${customerId}`;
  await books.post(path, { fields: Object.entries(values).map(([definitionId, value]) => ({ definitionId, value })) });
  const stored = async () =>
    Object.fromEntries((await books.get(path)).body.map((each: any) => [each.definition_id, each.field_value]));

  await page.evaluate(() =>
    document.body.insertAdjacentHTML('beforeend', '<form id="fields"></form><div id="shown"></div>'),
  );
  // Saving an untouched form must not alter anything: 'Fax' is added as an extra option, 'next
  // spring' gets a text input instead of a calendar, and the two lines get a textarea.
  await call('renderCustomFieldsForEntity', 'fields', 'customer', customerId);
  assert.equal(await call('saveCustomFieldValues', 'fields', 'customer', customerId), true);
  assert.deepEqual(await stored(), values);

  await call('renderCustomFieldValuesReadOnly', 'shown', 'customer', customerId);
  const shown = page.locator('#shown');
  // Runs of line breaks are squeezed because they depend on layout. The break inside the notes is
  // rendered as a space, and the stored 'false' of the checkbox reads No.
  assert.equal(
    (await shown.innerText()).replace(/\n+/g, '\n'),
    'Custom Fields\nChannel\nFax\nDue\nnext spring\nNotes\ntwo lines\nShop\nhttps://example.com/?a=1&b=2\nVIP\nNo\nWary\njavascript:alert(1)',
  );
  // Shop is the one link. Wary has the type url as well, but its value is neither http nor https
  // and so stays text.
  assert.equal(await shown.locator('a').count(), 1);

  // Fields that did not load send nothing; a failed save is told.
  await page.route('**/api/custom-fields/values/**', (route) =>
    route.fulfill({ status: 500, json: { error: 'The disk is full' } }),
  );
  assert.equal(await call('saveCustomFieldValues', 'fields', 'customer', customerId), false);
  await notice('The customer is saved, but its custom fields are not: The disk is full');
  // Reading the values fails too, which leaves the container without inputs. The save after it
  // finds nothing to send and answers true, and the stored values stay.
  await call('renderCustomFieldsForEntity', 'fields', 'customer', customerId);
  await page.unroute('**/api/custom-fields/values/**');
  assert.equal(await call('saveCustomFieldValues', 'fields', 'customer', customerId), true);
  assert.deepEqual(await stored(), values);
});

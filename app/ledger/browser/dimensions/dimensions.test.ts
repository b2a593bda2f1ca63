// The blocks of the settings for classes, locations and all other dimensions.
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { type CompanySession, startTestServer } from '../../../../tools/testing/server.ts';

/**
 * Both tests share this server, this user and the one page below. What keeps them apart is the new
 * company that beforeEach creates, so dimensions made in one test don't count in the other.
 */
const owner = await (await startTestServer()).register();
const { page, signIn, notice } = await openBrowser();

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * hasText finds its text anywhere in the row and ignores case. Once Repairs stands below Shop,
 * "Shop" is in both rows, which is why the row of Shop is later found by the dash in its parent
 * column.
 */
const classRow = (name: string) => page.locator('#classesListContainer tbody tr', { hasText: name });
const value = (name: string) => page.locator('.dimension-value', { hasText: name });
/**
 * Without exact, a name also matches as part of a longer one: "Delete" would find "Delete Mill"
 * too.
 */
const button = (name: string) => ({ name, exact: true });
const textsOf = (selector: string) => page.locator(selector).allInnerTexts();

let books: CompanySession;

beforeEach(async () => {
  books = await owner.createCompany();
  await signIn(books);
  // The global functions of the page are called only after its "usable" mark. Reading the recorded
  // entries also works when the mark was set before this wait began.
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0);
  await page.evaluate(() => (window as any).showContent('settings', 'tracking-dimensions'));
});

test('classes are listed where they are tracked; one that entries name is deactivated instead of deleted', async () => {
  await page.getByLabel('Class in use').check();
  await notice('Dimension enabled');
  await page.locator('#classesManagementSection').waitFor();
  assert.equal(await page.getByLabel('Track classes').isChecked(), true);
  // Opens the values of the class dimension in the block of all dimensions. The later checks with
  // value() look there, while classRow() looks into the list of the other block, so both must
  // follow each change.
  await press('Show Classes');
  await press('Add Class');
  await press('Save');
  // The complaint is read from the field itself, as the browser holds it for a custom validity
  // message.
  assert.equal(
    await page.locator('#classLocationName').evaluate((name: HTMLInputElement) => name.validationMessage),
    'Name is required',
  );
  await page.locator('#classLocationName').fill('Shop');
  await press('Save');
  await notice('Class created');
  await classRow('Shop').waitFor();
  await press('Add Class');
  await page.locator('#classLocationName').fill('Repairs');
  await page.locator('#classLocationParent').selectOption('Shop');
  await press('Save');
  await value('Repairs').waitFor();
  assert.match(await classRow('Repairs').innerText(), /^Repairs\s+Shop\s+Active/);

  // Neither a class nor what stands below it can be its parent.
  await classRow('—').getByRole('button', button('Edit')).click();
  // Shop is being edited and Repairs stands below it, so of the two classes none is left to
  // choose.
  assert.deepEqual(await textsOf('#classLocationParent option'), ['None (top-level)']);
  await page.keyboard.press('Escape');

  const { accounts } = await openBooks(books.companyId);
  const { body: classes } = await books.get('/api/classes');
  // The entry is posted past the page, 5 debited and 5 credited, so that Repairs is in use before
  // its deletion is tried.
  const { status } = await books.post('/api/transactions', {
    transactionDate: '2026-01-10',
    class_id: classes.find((each: { name: string }) => each.name === 'Repairs').id,
    entries: [
      { accountId: accounts.Rent, debitAmount: 5 },
      { accountId: accounts.Checking, creditAmount: 5 },
    ],
  });
  assert.equal(status, 201);
  await classRow('Repairs').getByRole('button', button('Delete')).click();
  await page.locator('#confirmModal').getByRole('button', button('Delete')).click();
  // The refusal comes only after the deletion was confirmed, and the same dialog then offers to
  // deactivate instead.
  await page.getByText('Cannot delete class that is assigned to transactions. Deactivate it instead.').waitFor();
  await page.locator('#confirmModal').getByRole('button', button('Deactivate')).click();
  await notice('Class deactivated');
  // "inactive" is matched whatever its case. This line waits for the block of all dimensions, the
  // next one for the list of classes.
  await value('inactive').waitFor();
  await classRow('Inactive').waitFor();
  assert.match(await classRow('Repairs').innerText(), /^Repairs\s+Shop\s+Inactive/);

  await page.getByLabel('Track classes').uncheck();
  await notice('Tracking settings saved');
  // Forms follow at once.
  await page.evaluate(() => (window as any).openEnhancedTransactionModal());
  // isVisible answers at once instead of waiting, so the field must already be hidden when the
  // form has opened.
  assert.equal(await page.locator('#enhancedTransactionClassField').isVisible(), false);
  await page.evaluate(() => (window as any).closeModal('enhancedTransactionModal'));
  await page.locator('#classesManagementSection').waitFor({ state: 'hidden' });
  // The switch was turned off in the block of classes and locations; the one in the block of all
  // dimensions has to follow.
  await page.getByRole('checkbox', { name: 'Class in use', checked: false }).waitFor();

  // Both switches are saved together: unread, one that is on would go off with the other.
  await page.route('/api/tracking-settings', (route) => route.fulfill({ status: 500, json: { error: 'Not now' } }));
  // Showing the section again makes it read the settings anew, this time with the answer 500 from
  // the route above.
  await page.evaluate(() => (window as any).showContent('settings', 'tracking-dimensions'));
  await page.locator('.message-error', { hasText: 'Not now' }).waitFor();
  assert.equal(await page.getByLabel('Track classes').count(), 0);
  // The page outlives this test, and the route would go on failing for the next one.
  await page.unroute('/api/tracking-settings');
});

test('a company defines dimensions of its own, with values on three levels', async () => {
  await press('Add Dimension');
  await page.locator('#customDimensionLabelSingular').fill('Region');
  await press('Save');
  // Only the singular was filled in, so "Regions" on this button is the plural that the form
  // derived from "Region".
  await press('Show Regions');
  await page.getByText('No values yet — add the first one.').waitFor();
  // The order matters: each value is the parent of the next one. From the second level on, a
  // parent is offered with its whole path, as in "North › York".
  for (const [name, parent] of [
    ['North', 'None (top-level)'],
    ['York', 'North'],
    ['Mill', 'North › York'],
  ] as const) {
    await press('Add Value');
    await page.locator('#dimensionValueName').fill(name);
    await page.locator('#dimensionValueParent').selectOption(parent);
    await press('Save');
    await value(name).waitFor();
  }
  assert.deepEqual(await textsOf('.dimension-value > .clip'), ['North', 'York', 'Mill']);

  await value('York').getByRole('button', button('Edit')).click();
  // York and Mill below it are left out, which leaves North and the top level.
  assert.deepEqual(await textsOf('#dimensionValueParent option'), ['None (top-level)', 'North']);
  await page.keyboard.press('Escape');
  await value('York').getByRole('button', button('Deactivate')).click();
  await value('York').getByRole('button', button('Reactivate')).waitFor();
  await page.getByRole('button', button('Delete Mill')).click();
  await page.locator('#confirmModal').getByRole('button', button('Delete')).click();
  await notice('Value deleted');

  // With Region these make five, which is the cap. They are posted past the page, so the list must
  // be read again before the page knows that the cap is reached.
  for (const label_singular of ['Project', 'Grant', 'Vehicle', 'Channel'])
    await books.post('/api/tracking-dimensions', { label_singular });
  await page.evaluate(() => (window as any).loadTrackingDimensions());
  await press('Add Dimension');
  await notice('Cap reached (5 custom dimensions). Disable one before adding another.');
  assert.equal(await page.locator('#customDimensionModal').isVisible(), false);

  // A switch that the server refuses goes back.
  await page.getByLabel('Grant in use').uncheck();
  await notice('Dimension disabled');
  // Turning off Grant left four in use, and Season is the fifth again. The page hasn't read that,
  // so it still sends the next click and the server has to refuse it.
  await books.post('/api/tracking-dimensions', { label_singular: 'Season' });
  // This is click and not check, because check fails when the box isn't ticked afterwards, and
  // here it goes back.
  await page.getByLabel('Grant in use').click();
  await notice('Cap reached: 5 enabled custom dimensions max. Disable one before adding another.');
  await page.getByText('5 of 5 dimensions of your own in use').waitFor();
  await page.getByRole('checkbox', { name: 'Grant in use', checked: false }).waitFor();
});

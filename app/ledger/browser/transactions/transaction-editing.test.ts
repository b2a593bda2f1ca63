/*
 * Runs the opening functions in a real page against a faked transactions address, to check that an
 * entry with an owner goes to its document, and that the refusal is shown where no screen is
 * registered for the owner.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../../tools/testing/component.ts';

const page = await openComponent(`
  import { addEntries } from './app/frame/browser/entries.ts';
  import { editTransaction, openTransactionByType } from './app/ledger/browser/transactions/transaction-editing.ts';
  const opened = [];
  addEntries([{ owners: { trip: (id) => opened.push(id) } }]);
  Object.assign(window, { editTransaction, openTransactionByType, opened });
`);

test('an entry leads to the document that owns it, where there is a screen for that', async () => {
  const owners = { 5: 'trip', 6: 'loan' };
  await page.route('**/api/transactions/*', (route) => {
    const id = Number(route.request().url().split('/').at(-1)) as 5 | 6;
    return route.fulfill({ json: { id, owner_type: owners[id], owner_id: id + 70, owner_refusal: 'It has an owner' } });
  });
  await page.evaluate(() => (window as any).editTransaction(5));
  await page.evaluate(() => (window as any).openTransactionByType('Trip', 5));
  // Transaction 5 has owner_id 5 + 70 = 75, and each of the two functions passes that on, not the
  // 5.
  assert.deepEqual(await page.evaluate(() => (window as any).opened), [75, 75]);
  // No owner function is registered for loan, so the refusal appears.
  await page.evaluate(() => (window as any).editTransaction(6));
  await page.getByText('It has an owner').waitFor();
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { draw, html } from './app/frame/browser/draw.ts';
  import { customerList } from './app/frame/browser/lists.ts';
  import { bulkBar } from './app/frame/browser/records/bulk-selection.ts';
  import { toggleMultiSelect } from './app/parties/browser/party-multi-select.ts';

  draw(document.body, html\`
    <button id="customersMultiSelectBtn" @click=\${() => toggleMultiSelect('customers')}>Multi-Select</button>
    \${bulkBar('customers')}
    <div id="customersNormalView">The usual list</div><div id="customersMultiSelectView"></div>\`);
  Object.assign(window, { customerList });
`);

test('customers are ticked in a table of their own and made inactive at once', async () => {
  const mode = page.locator('#customersMultiSelectBtn');
  const count = page.locator('#customersBulkCount');
  const box = (name: string) => page.getByRole('checkbox', { name, exact: true });
  const usualList = page.getByText('The usual list');

  await mode.click();
  await page.getByText('No clients found.').waitFor();
  await page.evaluate(() =>
    (window as any).customerList.replace([
      { id: 3, customer_name: 'Ann <b>Bold</b>', company_name: 'Bold & Co', is_active: false },
      { id: 5, customer_name: 'Zoë', email: 'zoe@example.com' },
      { id: 8, customer_name: 'Carl', is_active: true },
    ]),
  );
  assert.deepEqual(await page.locator('tbody tr').allInnerTexts(), [
    '\tAnn <b>Bold</b>\tBold & Co\t-\tInactive',
    '\tZoë\t-\tzoe@example.com\tActive',
    '\tCarl\t-\t-\tActive',
  ]);
  assert.equal(await usualList.isVisible(), false);

  await box('Select All').check();
  assert.equal(await count.innerText(), '3 selected');
  assert.equal(await page.locator('#customersSelectAll').isChecked(), true);
  await box('Zoë').uncheck();
  assert.equal(await page.locator('#customersSelectAll').isChecked(), false);

  let sent: unknown;
  await page.route('/api/customers/bulk-status', (route) => {
    sent = route.request().postDataJSON();
    return route.fulfill({ json: { message: '2 customers updated', updated: 2 } });
  });
  await page.getByRole('button', { name: 'Make inactive' }).click();
  await page.getByText('2 customers updated').waitFor();
  assert.deepEqual(sent, { ids: [3, 8], isActive: false });
  assert.equal(await count.innerText(), '0 selected');

  await box('Carl').check();
  await mode.click();
  assert.equal(await usualList.isVisible(), true);
  await mode.click();
  assert.equal(await count.innerText(), '0 selected');
  assert.equal(await box('Carl').isChecked(), false);
});

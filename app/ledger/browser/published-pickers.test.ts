/*
 * Loads the pickers into a bare page with small fixed lists and calls them through window, as
 * outside code does. One test compares the option texts that the selects end up showing; the other
 * follows a chosen record and a new name from a text field to the caller's callbacks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openComponent } from '../../../tools/testing/component.ts';

const page = await openComponent(`
  import { accountList, customerList, vendorList } from './app/frame/browser/lists.ts';
  import * as pickers from './app/ledger/browser/published-pickers.ts';

  accountList.replace([{ id: 1, account_name: 'Rent', account_type: 'Expense', parent_account_id: null }]);
  customerList.replace([{ id: 2, customer_name: 'Ada' }, { id: 3, customer_name: 'Grace & Co' }]);
  vendorList.replace([{ id: 4, vendor_name: 'Ada' }]);
  document.querySelector('main').innerHTML = '<select id="account"></select><select id="party"></select>' +
    '<input id="product"><div id="products"></div>';
  Object.assign(window, pickers, { calls: [] });
`);
// API requests fail on purpose, so what the tests see comes from the lists filled in above.
await page.route('/api/**', (route) => route.fulfill({ status: 500, json: { error: 'No server here' } }));

test('selects are filled and choose by name or id', async () => {
  const chosen = await page.evaluate(() => {
    const outside = window as any;
    const [account, party] = ['account', 'party'].map((id) => document.getElementById(id) as HTMLSelectElement);
    const values: string[] = [];
    const note = (select: HTMLSelectElement) => values.push(select.selectedOptions[0]!.text);
    outside.populateAccountDropdown('account');
    note(account!);
    outside.populateAccountDropdownGrouped(account, 'Rent');
    note(account!);
    outside.populateAccountDropdownGroupedForEdit(account, 1);
    note(account!);
    // An empty name matches no option, so the first one shows. Ada is both customer 2 and vendor
    // 4: both options are marked selected, and a single select keeps the last, which is the
    // vendor.
    for (const name of ['', 'Other', 'Grace & Co', 'Ada']) {
      outside.populateEntityDropdownGrouped(party, name);
      note(party!);
    }
    return values;
  });
  assert.deepEqual(chosen, [
    'Select Account...',
    'Rent',
    'Rent',
    'Select Entity...',
    'Other',
    'Grace & Co - Client',
    'Ada - Vendor',
  ]);
});

test('a text field suggests the records of its caller', async () => {
  await page.evaluate(() => {
    const outside = window as any;
    const products = [
      { id: 5, name: 'Desk', sku: 'D-1' },
      { id: 6, name: 'Chair', sku: 'C-1' },
    ];
    outside.setupGlobalAutocomplete({
      input: document.getElementById('product'),
      dropdownId: 'products',
      dataSource: () => products,
      displayField: 'name',
      searchFields: ['name', 'sku'],
      createOption: { enabled: true, label: 'Product', onClick: (typed: string) => outside.calls.push(typed) },
      onSelect: (product: { name: string }) => outside.calls.push(product.name),
    });
  });
  const field = page.locator('#product');
  // Finds the chair by its sku 'C-1', whatever the case, though the field then shows its name.
  await field.fill('c-1');
  await page.getByText('Chair').click();
  // The default idField 'id' makes the data key `idId`, and data attributes hold text, so 6 comes
  // back as '6'.
  assert.deepEqual(await field.evaluate((input: HTMLInputElement) => [input.value, input.dataset.idId]), [
    'Chair',
    '6',
  ]);
  await field.fill('Lamp');
  await page.getByText('+ New Product "Lamp"').click();
  // Both callbacks push to one array, so their order is checked too.
  assert.deepEqual(await page.evaluate(() => (window as any).calls), ['Chair', 'Lamp']);
});

// A shop receives parts at two places, builds gift baskets from them, counts, and looks at what it has.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';

/**
 * Server, owner and browser page are shared by both tests, which run one after the other. Each
 * test creates a company of its own, so stock doesn't mix and the numbering of records starts
 * afresh.
 */
const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

/**
 * A modal is ready when it is visible and no longer marked as busy. Typing earlier could be
 * overwritten while the form is still being filled.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();
const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click();
/**
 * Merely a locator: it is looked up anew at each use, so it can be kept before the modal opens and
 * after it closes.
 */
const modal = (id: string) => page.locator(`#${id}`);

// Goes the whole way through the browser, from locations and receipt to recipe and build, and
// compares stock and books by reading them directly.
test('ten gift baskets are built from parts at two locations, and shelf and books agree', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  await openBooks(companyId);
  const goods = { product_type: 'inventory', unit_price: 9, track_inventory: true };
  for (const [name, cost] of [
    ['Wicker basket, woven by hand, with two handles and a lid', 6],
    ['Coffee 12oz', 4],
  ])
    await books.post('/api/products', { ...goods, name, cost, reorder_point: 5 });
  await books.post('/api/vendors', { vendorName: 'Hopper Trading' });

  await signIn(books, '/?view=inventory');
  await page.getByText('No stock data found').waitFor();
  await tab('Locations');
  for (const name of ['Shop', 'Cellar']) {
    // The button may be in the page more than once. Restricting it to visible ones and taking the
    // first keeps the click from being ambiguous.
    await page.getByRole('button', { name: 'New location' }).locator('visible=true').first().click();
    await opened('inventoryLocationModal');
    await modal('inventoryLocationModal').getByLabel('Name').fill(name);
    if (name === 'Cellar') await screenshot('inventory-location-form');
    await page.getByRole('button', { name: 'Save Location' }).click();
    await notice('Location created successfully!');
    // The next round clicks a button behind this modal, so it has to be gone first.
    await modal('inventoryLocationModal').waitFor({ state: 'hidden' });
  }
  await page.getByRole('row', { name: /Cellar/ }).waitFor();
  await screenshot('inventory-locations');

  // Parts come in at both places. A line that lacks something stops the save.
  await tab('Receive');
  await page.getByRole('button', { name: 'Receive your first inventory' }).click();
  await opened('receiveInventoryModal');
  const receipt = modal('receiveInventoryModal');
  // Fills one line by its position. Part of the name is enough for the picker, and Enter takes the
  // match. Lines have to be filled from the top, since the next one is expected to stand below by
  // then.
  const receiptLine = async (index: number, [product, location, quantity, cost]: string[]) => {
    const line = receipt.locator('#receiptItems > tr').nth(index);
    await line.getByRole('combobox').first().fill(product!);
    await page.keyboard.press('Enter');
    await line.getByLabel('Location').selectOption(location!);
    await line.getByLabel('Quantity').fill(quantity!);
    await line.getByLabel('Unit cost').fill(cost!);
  };
  await receiptLine(0, ['Wicker', 'Cellar', '12', '6']);
  await receiptLine(1, ['Coffee', 'Shop', '8', '4']);
  // Coffee lies in two places at two costs, which later shows the order in which a build uses it
  // up.
  await receiptLine(2, ['Coffee', 'Cellar', '30', '4.50']);
  // The ribbon isn't on file yet.
  await receipt.locator('#receiptItems > tr').nth(3).getByRole('combobox').first().fill('Ribbon (ft)');
  // With no item of that name, Enter leads to the form for a new product. Once saved, the product
  // is chosen in the line that asked for it.
  await page.keyboard.press('Enter');
  await opened('productModal');
  await modal('productModal').getByLabel('Price', { exact: true }).fill('1');
  await page.getByRole('button', { name: 'Save Product/Service' }).click();
  await modal('productModal').waitFor({ state: 'hidden' });
  const ribbon = receipt.locator('#receiptItems > tr').nth(3);
  await ribbon.getByLabel('Location').selectOption('Shop');
  await ribbon.getByLabel('Unit cost').fill('0.335');
  // The ribbon still lacks its quantity. The three complete lines must not be saved without it,
  // which is checked on the server rather than by a message.
  await receipt.getByRole('button', { name: 'Receive' }).click();
  assert.deepEqual((await books.get('/api/inventory/receipts')).body, [], 'nothing is saved without its last line');
  await receipt.locator('#receiptItems > tr').nth(3).getByLabel('Quantity').fill('100');
  await screenshot('inventory-receipt-form');
  await receipt.getByRole('button', { name: 'Receive' }).click();
  await notice('Inventory received successfully! Reference: REC-0001');
  await receipt.waitFor({ state: 'hidden' });
  await page.getByRole('row', { name: /^Coffee 12oz Cellar/ }).waitFor();
  await tab('Receive');
  await page.getByRole('button', { name: 'REC-0001', exact: true }).click();
  await modal('stockRecordModal').getByText('Direct Stock').waitFor();
  await screenshot('inventory-receipt');
  // Quantity and value of coffee, ribbon and basket: 8 × 4 + 30 × 4.50 = 167, 100 × 0.335 = 33.50
  // and 12 × 6 = 72.
  assert.deepEqual(Object.values(await readStock(companyId)), [
    [38, 167],
    [100, 33.5],
    [12, 72],
  ]);

  // The assembly and its recipe are one form.
  await page.goto('/?view=products');
  await page.getByRole('button', { name: 'New item' }).click();
  await opened('productModal');
  const form = modal('productModal');
  await form.getByLabel('Type').selectOption('Assembly');
  await form.getByLabel('Name').fill('Deluxe gift basket');
  await form.getByLabel('Price', { exact: true }).fill('39');
  // The last number is the yield. At 95 percent, 3.5 feet of ribbon in a basket take 3.5 / 0.95 =
  // 3.6842 feet from stock.
  for (const [index, [product, quantity, share]] of [
    ['Wicker', '1', '100'],
    ['Coffee', '2', '100'],
    ['Ribbon', '3.5', '95'],
  ].entries()) {
    const line = form.locator('#productAssemblyBomList > tr').nth(index);
    await line.getByRole('combobox').fill(product!);
    await page.keyboard.press('Enter');
    await line.getByLabel('Qty per unit').fill(quantity!);
    await line.getByLabel('Yield %').fill(share!);
  }
  await screenshot('assembly-form');
  // An assembly that isn't saved yet can't be built, so the first click brings a hint. The same
  // button works once the stored item is opened again.
  await form.getByRole('button', { name: 'Build This Assembly' }).click();
  await notice('Save the assembly first, then click Build.');
  await form.getByRole('button', { name: 'Save Product/Service' }).click();
  await form.waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Deluxe gift basket', exact: true }).click();
  await opened('productModal');
  await form.getByRole('button', { name: 'Build This Assembly' }).click();
  const build = modal('buildAssemblyModal');
  await opened('buildAssemblyModal');
  // Twenty need 20 wicker baskets where 12 are there, hence 8 short, and the build is barred. Ten
  // need just 10, so the shortage goes away and the button can be used.
  await build.getByLabel('Quantity').fill('20');
  await build.getByText('8 short', { exact: true }).waitFor();
  await screenshot('assembly-build-short');
  assert.ok(await build.getByRole('button', { name: 'Build' }).isDisabled());
  await build.getByLabel('Quantity').fill('10');
  await build.getByText('8 short', { exact: true }).waitFor({ state: 'hidden' });
  await build.getByRole('button', { name: 'Build' }).click();
  // 10 baskets at 6, 8 coffees at 4 and 12 at 4.50, 36.8421 feet of ribbon at 0.335.
  await notice('Built 10 × @ $15.83');
  await build.waitFor({ state: 'hidden' });
  await form.getByRole('button', { name: 'Build history' }).click();
  await modal('buildHistoryModal').getByText('Built 10 × Deluxe gift basket').waitFor();
  await screenshot('assembly-history');
  await page.getByRole('button', { name: 'BLD-0001' }).click();
  await modal('stockRecordModal').getByText('Taken from').waitFor();
  await screenshot('assembly-build');

  // The parts cost 60 + 32 + 54 + 12.34 = 158.34, which is 15.83 for one basket. The 8 coffees at
  // 4 went first, so the 18 left are all worth 4.50 each, or 81.
  const stock = await readStock(companyId);
  assert.deepEqual(stock['Deluxe gift basket'], [10, 158.34]);
  assert.deepEqual(stock['Coffee 12oz'], [18, 81]);
  // 167 + 33.50 + 72 = 272.50 came in, and building merely moves value from parts to baskets.
  const { Inventory: inventory } = await readBalances(companyId);
  assert.equal(inventory, 272.5, 'a build leaves the value of the goods as it was');
});

// Follows a count whose posting is refused at first, then goes on through the reports, the costing
// method and the import of recipes with the same company.
test('what was counted is posted once, even after a refusal', async () => {
  const books = await owner.createCompany();
  const { companyId } = books;
  await openBooks(companyId);
  // Posts straight to the server and gives back the id, so that the stock is prepared without
  // clicking through forms.
  const add = async (path: string, body: object) => (await books.post(path, body)).body.id;
  const goods = { product_type: 'inventory', unit_price: 9, cost: 2, track_inventory: true };
  const [flour, salt] = [
    await add('/api/products', { ...goods, name: 'Flour', reorder_point: 10 }),
    await add('/api/products', { ...goods, name: 'Salt', sku: 'NaCl-5' }),
  ];
  // Shop is the default, and the new adjustment is expected to start there: the first number
  // awaited below is the shop's 7.6.
  const [shop, cellar] = [
    await add('/api/inventory/locations', { location_name: 'Shop', is_default: true }),
    await add('/api/inventory/locations', { location_name: 'Cellar' }),
  ];
  // Flour costs 2 in one place and 2.20 in the other, so the value of the correction tells which
  // stock was taken. Salt gives a long number to show.
  const items = [
    { product_id: flour, location_id: shop, quantity: 7.6, unit_cost: 2 },
    { product_id: flour, location_id: cellar, quantity: 50, unit_cost: 2.2 },
    { product_id: salt, location_id: shop, quantity: 1234.5, unit_cost: 1000 },
  ];
  await add('/api/inventory/receive', { items });
  await signIn(books, '/?view=inventory');
  await page.getByRole('row', { name: /^Flour Shop/ }).waitFor();
  await screenshot('inventory');

  await page.getByRole('button', { name: 'New adjustment' }).click();
  await opened('inventoryAdjustmentModal');
  const form = modal('inventoryAdjustmentModal');
  const line = (index: number) => form.locator('#adjustmentItems > tr').nth(index);
  // The second text is found by the SKU and in other letter case. Its option is awaited first, so
  // that Enter doesn't take something else.
  for (const [index, typed] of ['Flour', 'nacl'].entries()) {
    await line(index).getByRole('combobox').fill(typed);
    if (index === 1) await page.getByRole('option', { name: 'Salt (NaCl-5)' }).waitFor();
    await page.keyboard.press('Enter');
  }
  await line(0).getByText('7.6').waitFor();
  // Changing the location has to read the stock again for lines already chosen: 7.6 gives way to
  // 50, and 48.5 counted then makes −1.5. The sign awaited is a real minus, not a hyphen.
  await form.getByLabel('Location').selectOption('Cellar');
  await line(0).getByText('50').waitFor();
  await line(0).getByLabel('New quantity').fill('48.5');
  await line(0).getByText('−1.5').waitFor();
  await screenshot('inventory-adjustment-form');

  // A lock date far ahead makes the books refuse the posting, although the draft itself can be
  // saved. It is set in the database, behind the open form.
  await query("UPDATE companies SET lock_date = '2099-01-01' WHERE id = $1", [companyId]);
  const save = form.getByRole('button', { name: 'Save and post' });
  await save.click();
  await form.getByText(/lock date/).waitFor();
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [companyId]);
  // Another count after the refusal makes the form change the draft it has already saved. ADJ-0001
  // in the notice, and a list with that one entry, show that no second adjustment came about.
  await line(0).getByLabel('New quantity').fill('48');
  await save.click();
  await notice('Adjustment ADJ-0001 posted. 1 line without a new quantity left out.');
  const { body: adjustments } = await books.get('/api/inventory/adjustments');
  // Two fewer than the 50 in the cellar, at 2.20 each, are −4.40.
  assert.deepEqual(
    adjustments.map((each: any) => [each.adjustment_number, each.status, each.total_value]),
    [['ADJ-0001', 'posted', '-4.40']],
  );
  // Flour: 7.6 × 2 + 48 × 2.20 = 15.20 + 105.60 = 120.80 for 55.6 pieces. Salt was chosen but not
  // counted, so it stays as it was.
  assert.deepEqual(await readStock(companyId), { Flour: [55.6, 120.8], Salt: [1234.5, 1_234_500] });

  await form.waitFor({ state: 'hidden' });
  await tab('Adjustments');
  await page.getByRole('row', { name: /ADJ-0001/ }).waitFor();
  await screenshot('inventory-adjustments');
  await tab('Reports');
  await page.getByLabel('Report', { exact: true }).selectOption('Stock Status');
  await page.locator('#inventoryReportDisplay').getByText('Flour').first().waitFor();
  await screenshot('inventory-reports');

  await tab('Settings');
  const method = page.getByLabel('Costing method');
  await method.selectOption('AVERAGE');
  await page.getByText('Have you consulted with your accountant').waitFor();
  await screenshot('inventory-settings');
  // Cancelling has to put the select back to FIFO. Choosing AVERAGE once more must ask again,
  // because nothing was agreed to the first time.
  await page.locator('#confirmModal').getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await method.inputValue(), 'FIFO');
  await method.selectOption('AVERAGE');
  await page.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('button', { name: 'Save settings' }).click();
  await notice('Inventory settings saved successfully!');
  // Asks the server, since the select would show the new method even if it had not been saved.
  assert.equal((await books.get('/api/inventory/settings')).body.costing_method, 'AVERAGE');

  // F5 leads back to the tab, and the recipes of a file to their assemblies.
  await page.reload();
  await page.getByRole('tab', { name: 'Settings', selected: true }).waitFor();
  const dough = await add('/api/products', { ...goods, name: 'Dough', product_type: 'inventory_assembly' });
  await page.goto('/?view=products');
  await page.getByRole('button', { name: 'Dough', exact: true }).click();
  await opened('productModal');
  await modal('productModal').getByRole('button', { name: 'Import recipes' }).click();
  // The file is separated by semicolons, has an empty row between two lines of the same recipe,
  // and ends with an assembly that doesn't exist.
  const file =
    'FullName;ItemInventoryAssemblyLineItemRefFullName;ItemInventoryAssemblyLineQuantity\nDough;Flour;0.5\n;;\nDough;Salt;0.01\nBun;Dough;1\n';
  // The file is handed over from memory, so none has to lie on disk.
  await page
    .locator('#bomImportFile')
    .setInputFiles({ name: 'bom.csv', mimeType: 'text/csv', buffer: Buffer.from(file) });
  await page.getByRole('button', { name: 'Preview' }).click();
  // The preview names the unknown item but doesn't bar the import: the recipe for Dough goes in,
  // and the count of 1 shows that Bun was left out.
  await page.getByText('no item named "Bun"').waitFor();
  await screenshot('recipe-import');
  await page.getByRole('button', { name: 'Import', exact: true }).click();
  await notice('Imported 1 bill of materials.');
  const { body: recipe } = await books.get(`/api/products/${dough}/assembly-components`);
  // Both lines for Dough arrive in one recipe despite the empty row between them. The server gives
  // quantities with four decimals.
  assert.deepEqual(
    recipe.components.map((each: any) => [each.name, each.quantity_per_unit]),
    [
      ['Flour', '0.5000'],
      ['Salt', '0.0100'],
    ],
  );
  // More than one button in this modal is called Close, so the last one is named.
  await modal('assemblyBomImportModal').getByRole('button', { name: 'Close' }).last().click();
  // The form behind it reads the new recipe.
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('#productAssemblyBomList .as-qpu')?.value === '0.5',
  );

  // The same page is made as narrow as a phone, with the product form still open.
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('assembly-form-phone');
  await page.goto('/?view=inventory');
  await page.getByText('Flour').first().waitFor();
  // Sets the theme on the document itself, just for this picture, without going through a setting.
  await page.evaluate(() => (document.documentElement.dataset.theme = 'dark'));
  await screenshot('inventory-phone-dark');
});

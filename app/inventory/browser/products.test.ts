/*
 * Walks through the catalogue in a real browser, against a test server with a company of its own.
 * Records are prepared through the API, then the pages are used as a person would: changing a
 * group, adding an item, settling a conflict, deleting a category, searching and deactivating. It
 * is one long test in which later steps rely on what earlier ones saved, so the order can't be
 * changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../tools/testing/books.ts';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser({ width: 1280 });

const form = page.locator('#productModal');
/**
 * A form is filled asynchronously after it appears. Typing before `aria-busy` is gone could be
 * overwritten by that filling.
 */
const opened = (id: string) => page.locator(`#${id}:not([aria-busy])`).waitFor();

test('products are filed by category and take over what it starts them with', async () => {
  const books = await owner.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // The default account is what the form should take over once this category is chosen.
  await books.post('/api/product-categories', { name: 'Catering', default_income_account_id: accounts.Sales });
  const { id: roll } = (await books.post('/api/products', { name: 'Filled roll', unit_price: 4.5, sku: 'R-1' })).body;
  const group = (await books.post('/api/products', { name: 'Breakfast', unit_price: 0, product_type: 'group' })).body;
  await books.put(`/api/products/${group.id}/group-components`, {
    components: [{ member_product_id: roll, default_quantity: 2 }],
  });
  await signIn(books, '/?view=products');
  await page.getByText('2 × Filled roll').waitFor();
  // The exact name is needed, because other buttons of the row carry it within their labels, such
  // as "Members of Breakfast".
  await page.getByRole('button', { name: 'Breakfast', exact: true }).click();
  await opened('productModal');
  await form.getByLabel('Default qty').first().fill('3');
  await screenshot('group-form');
  await form.getByRole('button', { name: 'Update Product/Service' }).click();
  await page.getByText('3 × Filled roll').waitFor();

  await page.getByRole('button', { name: 'New item' }).click();
  await opened('productModal');
  await form.getByLabel('Name').fill('Buffet for weddings and conferences, with staff, tableware and everything else');
  // Typed with a thousands separator; the assertion below expects it stored as 1250.00.
  await form.getByLabel('Price', { exact: true }).fill('1,250');
  await form.getByLabel('Category').selectOption('Catering');
  // The hint shows that the account has been filled in, so the save can't come too early.
  await form.getByText('Filled in the income account from this category.').waitFor();
  await screenshot('product-form');
  await form.getByRole('button', { name: 'Save Product/Service' }).click();
  await notice('Product/Service created successfully');
  await form.waitFor({ state: 'hidden' });
  const buffet = page.getByRole('row', { name: /^Buffet/ });
  await buffet.waitFor();
  const listed: any[] = (await books.get('/api/products')).body;
  const saved = listed.find(({ name }) => name.startsWith('Buffet'));
  assert.deepEqual(
    [saved.unit_price, saved.income_account_id, saved.category_name],
    ['1250.00', accounts.Sales, 'Catering'],
  );

  // Another window has changed the price meanwhile: the form asks before it puts back the old one.
  await buffet.getByRole('button', { name: /^Buffet/ }).click();
  await opened('productModal');
  // Goes past the open form, which still holds the price of 1250 and the older `updated_at`.
  await books.put(`/api/products/${saved.id}`, { unit_price: 1300 });
  await form.getByLabel('SKU').fill('BUF');
  await form.getByRole('button', { name: 'Update Product/Service' }).click();
  await page.getByRole('button', { name: 'Save mine' }).click();
  await notice('Product/Service updated successfully');
  await screenshot('products');

  await page.getByRole('button', { name: 'Categories' }).click();
  await page.getByRole('button', { name: 'Add Category' }).click();
  await opened('productCategoryModal');
  await screenshot('category-form');
  await page.locator('#productCategoryModal').getByLabel('Name').fill('Weddings');
  await page.locator('#productCategoryModal').getByRole('button', { name: 'Save' }).click();
  await notice('Category created');
  await screenshot('categories');
  await page.getByRole('button', { name: 'Delete Catering' }).click();
  // Only the buffet was filed under Catering; the roll and the breakfast have no category.
  await page.getByText('1 item will become Uncategorized.').waitFor();
  await page.locator('#confirmModal').getByRole('button', { name: 'Delete' }).click();
  await notice('Category deleted — 1 item(s) moved to Uncategorized');
  await page.locator('#productCategoriesModal').getByRole('button', { name: 'Close' }).last().click();

  await page.getByLabel('Search products').fill('buf');
  // The roll stands in the list twice, by itself and as a member. Both rows go, since neither it
  // nor Breakfast contains "buf".
  await page.getByText('Filled roll').waitFor({ state: 'hidden' });
  await buffet.hover();
  await buffet.getByRole('button', { name: /^Deactivate/ }).click();
  await page.getByRole('button', { name: 'OK' }).click();
  // The row stays in sight because the status filter still lets inactive items through.
  await page.getByText('(inactive)').waitFor();
  await page.setViewportSize({ width: 390, height: 844 });
  await screenshot('products-phone');
});

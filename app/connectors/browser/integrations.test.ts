/*
 * Walks a browser through a Square connection from the first click to stock that moves with sales.
 * It is one long test, because each stage needs the one before: approval precedes the choice of
 * accounts, accounts precede the sync, and a skipped item must exist before it can be matched. The
 * relay plays the provider's side, and the notices on the page serve as waiting points between the
 * steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startIntegrationRelay } from '../../../tools/testing/integration-relay.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { addProduct, ShopRecords } from '../../../tools/testing/shop-records.ts';
import { readStock } from '../../../tools/testing/stock.ts';

const server = await startTestServer();
const owner = await server.register();
const relay = await startIntegrationRelay();

test('a shopkeeper connects Square, chooses accounts, and says which item a lamp is', async () => {
  const books = await owner.createCompany('Harbour Goods');
  // The product is called Desk lamp while the shop sells a Lamp, so the names differ and the item
  // has to be matched by hand.
  await addProduct(books.companyId, 'Desk lamp', null, 30);
  const { page, signIn, notice } = await openBrowser();
  // The provider's page opens in a window of its own, which isn't there.
  await page.context().route('https://square.example/**', (route) => route.fulfill({ body: 'Allow?' }));
  await signIn(books, '/?view=settings');
  await page.locator('[data-section-link=integrations]').click();
  await page.getByRole('button', { name: 'Connect Square' }).click();
  await notice('Approve the connection in the window that opened');
  // Approval has to come before the click on Finish connecting, which asks the server once for
  // completed connections. The returned value identifies this account when sales are added below.
  const square = relay.approve('square', { display_name: 'Harbour Goods, Pier 4' });
  await page.getByRole('button', { name: 'Finish connecting Square' }).click();
  await notice('1 connection completed.');

  await page.getByRole('button', { name: 'Choose accounts for Square' }).click();
  await page.getByRole('button', { name: 'Create a “Square Clearing” account' }).click();
  await notice('Square Clearing account created');
  // Saved too early on purpose: the question about inventory is still open, so the form must ask
  // for an answer and not store the mapping.
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Answer "Should Square sales update your inventory?" first').waitFor();
  await page.getByRole('radio', { name: 'Yes' }).check();
  await page.getByRole('button', { name: 'Save' }).click();
  await notice('Account mapping saved');

  const shop = new ShopRecords(relay, { square, woocommerce: '', stripe: 'none' });
  shop.sellAtCounter('2026-12-30', [{ name: 'Lamp', quantity: 2, cents: 8000 }]);
  await page.getByRole('button', { name: 'Sync Square now' }).click();
  // A single sale gives both counts: it is recorded, while its unmatched item is reported as
  // skipped.
  await notice('Square: 1 recorded, 1 skipped.');
  await page.getByRole('button', { name: '1 skipped item' }).click();
  await page.getByRole('combobox', { name: 'Item for Lamp' }).click();
  await page.getByRole('option', { name: /Desk lamp/ }).click();
  await page.getByRole('button', { name: /Save matches/ }).click();
  await notice('Matched. Future Square sales of this item update stock automatically');
  await page.getByText('Nothing was skipped').waitFor();
  await page.getByRole('button', { name: 'Close' }).last().click();
  await page.getByRole('button', { name: 'Sync Square now' }).click();
  await notice('Square is up to date');
  // Two lamps at 30 each give -2 pieces and -60 in value. The sale was made before the match, so
  // this also shows that matching reaches back to it and the second sync doesn't count it twice.
  assert.deepEqual(await readStock(books.companyId), { 'Desk lamp': [-2, -60] });

  // Not everything that is sold is kept in stock.
  shop.sellAtCounter('2026-12-30', [{ name: 'Gift wrapping', quantity: 1, cents: 500 }]);
  await page.getByRole('button', { name: 'Sync Square now' }).click();
  await page.getByRole('button', { name: '1 skipped item' }).click();
  // The pattern accepts a longer name that begins with these words, while the exact name on the
  // next line picks the button that confirms.
  await page.getByRole('button', { name: /^Put away/ }).click();
  await page.getByRole('button', { name: 'Put away', exact: true }).click();
  await page.getByText('Nothing was skipped').waitFor();
});

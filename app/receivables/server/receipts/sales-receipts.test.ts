/*
 * Checks sales receipts from the sale to its removal through HTTP calls to a started test server,
 * then looks at balances and stock with the testing helpers. The tests share one company. The
 * first one ends by expecting empty books, so sales left behind by a test placed before it would
 * make it fail.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';

const server = await startTestServer();
const books = await (await server.register()).createCompany();
const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
const cash = accounts.find((each) => each.account_name === 'Cash')!.id;
/**
 * The given fields are spread last and so can replace the defaults, the deposit account included.
 */
const sell = (items: object[], fields: object = {}) =>
  books.post('/api/sales-receipts', { receipt_date: '2026-03-05', deposit_account_id: cash, items, ...fields });

test('a cash sale goes straight into the till, with its tax and its goods, and comes out again', async () => {
  const product = { name: 'Chair', item_type: 'inventory', type: 'inventory', unit_price: 40, track_inventory: true };
  const { body: chair } = await books.post('/api/products', product);
  // The new product's id is accepted either at the top of the answer or under `product`.
  const items = [
    { description: 'Chair', unit_price: 40, quantity: 2, product_id: chair.id ?? chair.product?.id },
    { description: 'Delivery', unit_price: 10, tax_rate: 0 },
  ];
  // Two chairs make 80 and the delivery 10. Only the chairs are taxed, 8.25% of 80 being 6.60, and
  // the discount does not lower that tax. The total is 90 - 5 + 6.60 = 91.60.
  const sold = await sell(items, { tax_rate: 8.25, discount_amount: 5, customer_name: 'Ann' });
  assert.equal(sold.status, 201, sold.body.error);
  assert.deepEqual(
    [sold.body.receipt_number, sold.body.tax_amount, sold.body.total_amount],
    ['SR-0001', '6.60', '91.60'],
  );
  const balances = await readBalances(books.companyId);
  assert.equal(balances.Cash, 91.6);
  // Undefined and not 0: the sale must not pass through receivables even for a moment.
  assert.equal(balances['Accounts Receivable'], undefined);
  assert.equal(balances['Sales Tax Payable'], 6.6);
  // No chairs were bought before, so the stock goes below zero and the sale is still accepted.
  assert.deepEqual(
    Object.values(await readStock(books.companyId)).map(([quantity]) => quantity),
    [-2],
  );

  // The rate alone would give 1.65 on 20, so 1.60 shows that the typed tax wins.
  const typed = await sell([{ description: 'Stool', unit_price: 20 }], { tax_rate: 8.25, tax_amount: 1.6 });
  assert.deepEqual([typed.body.tax_amount, typed.body.total_amount], ['1.60', '21.60']);
  // The search ignores case, and the summary counts only what it found: the 21.60 of the second
  // sale is left out.
  const { receipts, summary } = (await books.get('/api/sales-receipts?search=ann')).body;
  assert.deepEqual([receipts.length, receipts[0].line_count, summary], [1, 2, { count: 1, collected: 91.6, tax: 6.6 }]);

  // The lock date is the day of the receipt itself, which shows that this day is locked too.
  await query("UPDATE companies SET lock_date = '2026-03-05' WHERE id = $1", [books.companyId]);
  const path = `/api/sales-receipts/${sold.body.id}`;
  await expectRefusal(books.delete(path), 403, /lock date/);
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [books.companyId]);
  assert.equal((await books.delete(path)).body.success, true);
  await expectRefusal(books.delete(path), 404, 'Sales receipt not found');
  // The second sale has to go as well before the balances can be empty.
  await books.delete(`/api/sales-receipts/${typed.body.id}`);
  assert.deepEqual(await readBalances(books.companyId), {});
  assert.deepEqual(
    Object.values(await readStock(books.companyId)).map(([quantity]) => quantity),
    [0],
  );
});

test('a sale needs a line and a place for its money', async () => {
  await expectRefusal(sell([]), 400, /at least one line/);
  // An undefined value replaces the default account and then drops out of the JSON, so the server
  // sees no such field.
  await expectRefusal(sell([{ unit_price: 5 }], { deposit_account_id: undefined }), 400, /where the money went/);
  await expectRefusal(sell([{ unit_price: 5 }], { discount_amount: 6 }), 400, /less than zero/);
});

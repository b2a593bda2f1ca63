/*
 * Runs bills end to end against a test server and checks what they leave in the ledger and in
 * stock, besides what the server answers. One server and one registered owner serve all tests,
 * while each test opens a company of its own, so balances, stock and bill numbers do not mix.
 * Within a test the requests build on each other: later expectations count what earlier bills,
 * sales and edits have posted, so steps cannot be reordered freely. The arithmetic of bill numbers
 * is also checked by calling it directly.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';
import { numberAfter } from './bill-numbers.ts';

const server = await startTestServer();
const owner = await server.register();

/**
 * A fresh company with one vendor and one expense account. `vendor` adds further vendors to the
 * same company.
 */
async function office() {
  const books = await owner.createCompany();
  const vendor = async (vendor_name: string) => (await books.post('/api/vendors', { vendor_name })).body.id as number;
  const vendorId = await vendor('Northern Paper');
  const account = { accountName: 'Printing Supplies', accountType: 'Expense' };
  const supplies = (await books.post('/api/accounts', account)).body.id as number;
  // The given fields are spread last, so a test can replace any default, even the vendor with
  // null.
  const bill = (fields: object) =>
    books.post('/api/bills', { vendor_id: vendorId, bill_date: '2026-03-05', status: 'unpaid', ...fields });
  return { books, vendor, vendorId, supplies, bill };
}

test('a bill is totalled and posted; an edit moves its entry, a deletion takes it back', async () => {
  const { books, supplies, bill, vendorId } = await office();
  const items = [
    { description: 'Paper', quantity: 2, unit_price: 10, account_id: supplies, account_name: 'Printing Supplies' },
    { description: 'Delivery', quantity: 1, unit_price: 5.5, account_id: supplies },
  ];
  // The lines come to 20 + 5.50 = 25.50. Tax is 8% of that, 2.04, taken before the discount, and
  // the total is 25.50 + 2.04 - 1 = 26.54.
  const saved = await bill({ bill_number: 'NP-77', items, tax_rate: 8, discount_amount: 1 });
  assert.deepEqual([saved.status, saved.body.total_amount], [201, '26.54'], JSON.stringify(saved.body));
  // Payable and discount are credits, the other two debits, yet all read above 0 here: 26.54 + 1
  // equals 25.50 + 2.04.
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Payable': 26.54,
    'Printing Supplies': 25.5,
    'Sales Tax Expense': 2.04,
    'Purchase Discounts': 1,
  });
  const path = `/api/bills/${saved.body.id}`;
  const stored = (await books.get(path)).body;
  assert.deepEqual(
    [stored.vendor_name, stored.status, stored.amount_paid, stored.payments, stored.attached_receipts],
    ['Northern Paper', 'unpaid', '0.00', [], []],
  );
  // Carries the `updated_at` that was read before the edit. The first save makes it stale, so the
  // same request sent again is answered with 409 and the balances stay at 20.
  const change = { items: [stored.items[0]], discount_amount: 0, tax_rate: 0, updated_at: stored.updated_at };
  assert.equal((await books.put(path, change)).body.total_amount, '20.00');
  assert.equal((await books.put(path, change)).status, 409);
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Payable': 20, 'Printing Supplies': 20 });
  const found = await books.get(`/api/bills/by-transaction/${stored.transaction_id}`);
  assert.equal(found.body.bill_id, saved.body.id);
  // The entry belongs to its bill and cannot be deleted on its own; only deleting the bill takes
  // it back, further down.
  assert.equal((await books.delete(`/api/transactions/${stored.transaction_id}`)).status, 400);
  // Another company of the same owner does not find the bill.
  assert.equal((await (await owner.createCompany()).get(path)).status, 404);

  assert.equal((await books.delete(path)).status, 200);
  assert.deepEqual(await readBalances(books.companyId), {});
  assert.equal((await books.delete(`/api/vendors/${vendorId}`)).status, 200);
});

test('an amount stands beside its quantity and price until one of them changes', async () => {
  const { books, supplies, bill } = await office();
  // 3 times 33.33 is 99.99, so the amount of 100 can only survive if it is stored and not worked
  // out again.
  const line = {
    description: 'Three for a hundred',
    quantity: 3,
    unit_price: 33.33,
    amount: 100,
    account_id: supplies,
  };
  const path = `/api/bills/${(await bill({ items: [line] })).body.id}`;
  const { items } = (await books.get(path)).body;
  // Each call starts from the line as it was first read, so changes do not add up from one call to
  // the next.
  const totalWith = async (change: object) => (await books.put(path, { items: [{ ...items[0], ...change }] })).body;
  assert.equal((await totalWith({ description: 'Paper' })).total_amount, '100.00');
  assert.equal((await totalWith({ amount: undefined })).total_amount, '100.00');
  // The old amount of 100 is sent along here too, but the new quantity wins: 2 times 33.33.
  assert.equal((await totalWith({ quantity: 2 })).total_amount, '66.66');
});

test('numbers: the next of the house follows its largest, and a vendor has each number once', async () => {
  // Nothing and '0000' both count as no number so far and start at four digits. '007' keeps its
  // three digits, and '999' grows to four, which also pads the last number to 'BILL-0999'.
  for (const [digits, nextNumber, lastNumber] of [
    [null, 'BILL-0001', null],
    ['0000', 'BILL-0001', null],
    ['007', 'BILL-008', 'BILL-007'],
    ['999', 'BILL-1000', 'BILL-0999'],
    ['5', 'BILL-6', 'BILL-5'],
  ] as const)
    assert.deepEqual(numberAfter(digits), { nextNumber, lastNumber });

  const { books, supplies, bill, vendor } = await office();
  const items = [{ description: 'Paper', unit_price: 1, account_id: supplies }];
  // A number of the vendor's own pattern does not count for the next of the house, which follows
  // 'BILL-0042' alone.
  const first = (await bill({ bill_number: 'INV-99231', items })).body;
  await bill({ bill_number: 'BILL-0042', items });
  assert.equal((await books.get('/api/bills/next-number')).body.nextNumber, 'BILL-0043');
  assert.equal((await bill({ items })).body.bill_number, 'BILL-0043');

  // Upper and lower case make no difference when numbers are compared.
  const again = await bill({ bill_number: 'inv-99231', items });
  assert.deepEqual([again.status, again.body.sameNumber.id], [409, first.id]);
  assert.equal((await bill({ bill_number: 'INV-99231', vendor_id: await vendor('Other'), items })).status, 201);
  assert.equal((await bill({ bill_number: 'INV-99231', allow_same_number: true, items })).status, 201);
  // Two bills of this vendor now bear the number, but sending back a bill's own number unchanged
  // is no conflict. No vendor is sent either, so the next line is compared under the stored one.
  assert.equal((await books.put(`/api/bills/${first.id}`, { bill_number: 'INV-99231', notes: 'Kept' })).status, 200);
  assert.equal((await books.put(`/api/bills/${first.id}`, { bill_number: 'BILL-0042' })).status, 409);
  // Both requests run at once. The lock in `takeBillNumber` lets the second look only after the
  // first is done, so one is refused; which one is open, hence the sorting.
  const twice = await Promise.all([1, 2].map(() => bill({ bill_number: 'INV-5', items })));
  assert.deepEqual(twice.map((answer) => answer.status).toSorted(), [201, 409]);
});

test('goods come into stock with the bill at their cost in dollars, and stay once they were sold', async () => {
  const { books, supplies, bill } = await office();
  const goods = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const mug = (await books.post('/api/products', goods)).body;
  const items = [
    { product_id: mug.id, quantity: 3, unit_price: 10.01, account_id: supplies },
    { description: 'Freight', unit_price: 5, account_id: supplies },
  ];
  // In dollars the total is 35.03 / 0.9 = 38.92, the mugs 33.37 and the freight 5.56, one cent too
  // many together. That cent comes off the freight, the line without a product, so the freight
  // costs 5.55 and the mugs keep 33.37.
  const saved = await bill({ currency: 'EUR', exchange_rate: 0.9, items });
  assert.equal(saved.status, 201, JSON.stringify(saved.body));
  assert.deepEqual(await readStock(books.companyId), { Mug: [3, 33.37] });
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Payable': 38.92,
    'Printing Supplies': 5.55,
    Inventory: 33.37,
  });
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  const sale = {
    customer_id: customer.id,
    invoice_date: '2026-03-06',
    items: [{ product_id: mug.id, unit_price: 12 }],
  };
  const sold = (await books.post('/api/invoices', sale)).body;
  const path = `/api/bills/${saved.body.id}`;
  const stored = (await books.get(path)).body.items;
  // Taking one mug off the bill is refused once a mug was sold, and so is deleting the bill.
  const less = { items: [{ ...stored[0], quantity: 2 }, stored[1]] };
  assert.match((await books.put(path, less)).body.error, /"Mug" was sold or used meanwhile/);
  assert.equal((await books.delete(path)).status, 400);
  // Dropping the freight is allowed, because the mugs keep their quantity and their cost: 30.03 /
  // 0.9 is 33.37 for line and total alike, which leaves no cent to spread.
  assert.equal((await books.put(path, { notes: 'Counted', items: [stored[0]] })).status, 200);
  // With the sale gone nothing holds the goods any more, and the bill can be deleted.
  await books.delete(`/api/invoices/${sold.id}`);
  assert.equal((await books.delete(path)).status, 200);
  assert.deepEqual(await readStock(books.companyId), { Mug: [0, 0] });
});

test('goods stay on the account that they were booked to when their bill is edited', async () => {
  const { books, supplies, bill } = await office();
  const add = async (accountName: string, accountType: string) =>
    (await books.post('/api/accounts', { accountName, accountType })).body.id as number;
  const goods = { unit_price: 12, product_type: 'inventory' };
  const mug = (await books.post('/api/products', { ...goods, name: 'Mug', track_inventory: true })).body.id;
  const { id } = (await bill({ items: [{ product_id: mug, quantity: 2, unit_price: 10 }] })).body;
  // Switched after the first bill was posted: its edits, even to a larger quantity, stay on
  // 'Inventory', while the next new bill goes to 'Stock in Trade'.
  await books.put('/api/inventory/settings', { inventory_asset_account_id: await add('Stock in Trade', 'Inventory') });
  for (const change of [{ notes: 'Counted' }, { items: [{ product_id: mug, quantity: 3, unit_price: 10 }] }])
    assert.equal((await books.put(`/api/bills/${id}`, change)).status, 200);
  assert.deepEqual(await readStock(books.companyId), { Mug: [3, 30] });
  await bill({ items: [{ product_id: mug, quantity: 1, unit_price: 10 }] });
  const before = { 'Accounts Payable': 40, Inventory: 30, 'Stock in Trade': 10 };
  assert.deepEqual(await readBalances(books.companyId), before);

  // What came with the books was counted by then.
  const pen = (await books.post('/api/products', { ...goods, name: 'Pen' })).body.id;
  // The pen is not tracked yet, so its 5 dollars stay on the expense account.
  const old = (await bill({ items: [{ product_id: pen, unit_price: 5, account_id: supplies }] })).body;
  // Set straight in the database to make the bill count as imported. `settleBill` then skips
  // `placeGoods`, so the edit below leaves the 5 dollars where they are although the pen is
  // tracked by then.
  await query('UPDATE bills SET import_batch_id = 1 WHERE id = $1', [old.id]);
  await books.put(`/api/products/${pen}`, { track_inventory: true });
  assert.equal((await books.put(`/api/bills/${old.id}`, { notes: 'Checked' })).status, 200);
  assert.deepEqual(await readBalances(books.companyId), {
    ...before,
    'Accounts Payable': 45,
    'Printing Supplies': 5,
  });
});

test('the list filters, sums up and pages; a bill needs a vendor and a line', async () => {
  const { books, supplies, bill, vendor } = await office();
  const items = [{ description: 'Paper', unit_price: 50, account_id: supplies }];
  await bill({ bill_number: 'A-1', due_date: '2026-04-01', items });
  await bill({ bill_number: 'A-2', bill_date: '2026-03-06', due_date: '2099-01-01', items });
  // 50 euros at 0.5 are 100 dollars. Without a due date the bill counts as due on its own date
  // when open bills are sorted.
  await bill({ bill_number: 'B-1', vendor_id: await vendor('Lamp & Co'), currency: 'EUR', exchange_rate: 0.5, items });
  const numbers = async (query: string) =>
    (await books.get(`/api/bills?${query}`)).body.map((each: any) => each.bill_number);
  // Newest first, and of two bills of the same day the one entered later. An empty `status`
  // filters nothing.
  assert.deepEqual(await numbers(''), ['A-2', 'B-1', 'A-1']);
  assert.deepEqual(await numbers('from_date=2026-03-06&to_date=2026-03-06&status='), ['A-2']);
  // Open bills come by what is due first, so the order turns round: B-1 by its bill date, then
  // A-1, and A-2 with its far-off due date last.
  assert.deepEqual(await numbers('status=open'), ['B-1', 'A-1', 'A-2']);
  assert.deepEqual(await numbers('search=lamp'), ['B-1']);
  // Asking for a page changes the answer from a bare array to an object with `bills` and
  // `summary`. Owed is 50 + 50 + 100 in dollars; only A-1 is overdue, since B-1 has no due date.
  const page = (await books.get('/api/bills?page=1&limit=10')).body;
  assert.deepEqual(page.summary, { count: 3, owed: 200, paid: 0, overdue: 50 });
  assert.equal(page.bills.length, 3);
  assert.equal((await bill({ items: [] })).status, 400);
  // A line at zero is enough, even without an account; no line at all is not.
  assert.equal((await bill({ items: [{ description: 'Sample', unit_price: 0 }] })).status, 201);
  assert.equal((await bill({ vendor_id: null, items })).status, 400);
});

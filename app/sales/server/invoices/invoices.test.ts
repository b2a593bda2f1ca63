/*
 * Drives invoices through the HTTP API of a running test server and checks what arrives in the
 * books and in stock. One server and one owner serve all tests, while `shop` gives each test a
 * company of its own, so numbers start afresh and balances start empty. `readBalances` shows
 * income as positive and a discount as negative, and leaves out accounts that come to zero, which
 * is why `{}` means that nothing is posted any more.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';

const server = await startTestServer();
const owner = await server.register();

async function shop() {
  const books = await owner.createCompany();
  const customer = (await books.post('/api/customers', { customer_name: 'Harbour Hotel' })).body;
  // `fields` comes last, so a test can replace the customer or the date as well as add to them.
  const invoice = (fields: object) =>
    books.post('/api/invoices', { customer_id: customer.id, invoice_date: '2026-03-05', ...fields });
  return { books, customerId: customer.id as number, invoice };
}

test('an invoice is numbered, totalled and posted; an edit moves its entry, a deletion takes it back', async () => {
  const { books, invoice, customerId } = await shop();
  const line = { description: 'Consulting', quantity: 3, unit_price: '33.335' };
  // The rate of 0 on the second line wins over the invoice's 8.25, so travel stays untaxed.
  const saved = await invoice({
    items: [line, { description: 'Travel', unit_price: 20, tax_rate: 0 }],
    tax_rate: 8.25,
  });
  assert.equal(saved.status, 201);
  assert.equal(saved.body.invoice_number, 'INV-0001');
  // 3 × 33.335 = 100.005, tax 8.25 % of 100.01 = 8.25
  assert.equal(saved.body.total_amount, '128.26');
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Receivable': 128.26,
    'Sales Revenue': 120.01,
    'Sales Tax Payable': 8.25,
  });

  const stored = (await books.get(`/api/invoices/${saved.body.id}`)).body;
  // The lines go back with their ids and only the first quantity changes: 1 × 33.335 rounds to
  // 33.34, and with travel the income is 53.34. The tax is 8.25 % of 33.34 = 2.75, not lowered by
  // the discount, so the total is 53.34 − 3.34 + 2.75 = 52.75.
  const items = stored.items.map((item: object, index: number) => (index === 0 ? { ...item, quantity: 1 } : item));
  const change = { items, discount_amount: 3.34, updated_at: stored.updated_at };
  const changed = await books.put(`/api/invoices/${saved.body.id}`, change);
  assert.equal(changed.body.total_amount, '52.75');
  // Lines sent with their ids are updated in place, so they keep them.
  assert.deepEqual(
    (await books.get(`/api/invoices/${saved.body.id}`)).body.items.map((item: { id: number }) => item.id),
    stored.items.map((item: { id: number }) => item.id),
  );
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Receivable': 52.75,
    'Sales Revenue': 53.34,
    'Sales Tax Payable': 2.75,
    'Sales Discounts': -3.34,
  });
  // The same body still carries the `updated_at` from before the first edit, so it now counts as
  // outdated.
  assert.equal((await books.put(`/api/invoices/${saved.body.id}`, change)).status, 409);
  const found = await books.get(`/api/invoices/by-transaction/${stored.transaction_id}`);
  assert.equal(found.body.invoice_id, saved.body.id);
  // The entry cannot be deleted by itself; it goes with its invoice.
  assert.equal((await books.delete(`/api/transactions/${stored.transaction_id}`)).status, 400);

  assert.equal((await books.delete(`/api/invoices/${saved.body.id}`)).status, 200);
  assert.deepEqual(await readBalances(books.companyId), {});
  // Works only after the invoice is deleted, so the order of these two steps matters.
  assert.equal((await books.delete(`/api/customers/${customerId}`)).status, 200);
});

test('a draft posts nothing until it is finalized, and never becomes one again', async () => {
  const { books, invoice } = await shop();
  const draft = await invoice({ status: 'draft', items: [{ description: 'Room', unit_price: 80 }] });
  assert.deepEqual(await readBalances(books.companyId), {});
  const path = `/api/invoices/${draft.body.id}`;
  assert.equal((await books.post(`${path}/send`, {})).body.status, 'sent');
  // A second send succeeds too, and the balances below show 80 once, not twice.
  assert.equal((await books.post(`${path}/send`, {})).status, 200);
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Receivable': 80, 'Sales Revenue': 80 });
  // Both are turned down by `refuseChange`, as the stored status is `sent` by now.
  for (const status of ['draft', 'void']) assert.equal((await books.put(path, { status })).status, 400);

  const income = (await books.get('/api/accounts')).body.find((each: any) => each.account_type === 'Income');
  const { items } = (await books.get(path)).body;
  // The invoice is already posted, so changing the line's account has to move its income in the
  // books too.
  await books.patch(`/api/invoice-items/${items[0].id}/account`, { account_id: income.id });
  assert.deepEqual(await readBalances(books.companyId), { 'Accounts Receivable': 80, [income.account_name]: 80 });
});

test('a euro invoice is booked in dollars, and its last cent goes to the largest income line', async () => {
  const { books, invoice } = await shop();
  const items = [10, 10, 10.01].map((unit_price) => ({ description: 'Night', unit_price }));
  // A foreign currency without a rate is refused, since nothing could be booked in dollars.
  assert.equal((await invoice({ currency: 'EUR', items })).status, 400);
  // The rate counts euros for one dollar, so amounts are divided: 30.01 / 0.9 = 33.344, booked as
  // 33.34.
  const saved = await invoice({ currency: 'EUR', exchange_rate: 0.9, items });
  assert.equal(saved.body.total_amount, '30.01');
  assert.deepEqual(await readBalances(books.companyId), {
    'Accounts Receivable': 33.34,
    'Sales Revenue': 33.34,
  });
  // A rate belongs to its currency.
  const path = `/api/invoices/${saved.body.id}`;
  // Changing the currency without naming a new rate is refused, whereas repeating the stored
  // currency keeps its rate, as the unchanged balance shows.
  assert.equal((await books.put(path, { currency: 'GBP' })).status, 400);
  assert.equal((await books.put(path, { currency: 'EUR', notes: 'Paid on arrival' })).status, 200);
  assert.equal((await readBalances(books.companyId))['Sales Revenue'], 33.34);
});

test('a line that only names its tax code bears the rate of that code', async () => {
  const { books, invoice } = await shop();
  const code = async (code: string, rate: number) =>
    (await books.post('/api/tax-codes', { code, name: code, components: [{ name: code, rate }] })).body.id as number;
  const items = [
    { description: 'Room', unit_price: 100 },
    { description: 'Minibar', unit_price: 10, tax_code_id: await code('DRINKS', 20) },
  ];
  // The room takes the invoice's code and the minibar its own: 100 + 7 and 10 + 2 make 119.00.
  const saved = await invoice({ tax_code_id: await code('ROOMS', 7), items });
  assert.equal(saved.body.total_amount, '119.00');
});

test('numbers follow the largest that ends in a counter, and are given once', async () => {
  const { invoice, books } = await shop();
  const items = [{ description: 'Room', unit_price: 1 }];
  const number = async (invoice_number?: string) => (await invoice({ invoice_number, items })).body.invoice_number;
  // The counter at the end, 41, is followed whatever stands before it, so the next number is
  // `INV-0042`. The long digits of the second number are not taken for a counter, or the next one
  // would follow them.
  assert.equal(await number('2026/0041'), '2026/0041');
  assert.equal(await number('A-20260101123'), 'A-20260101123');
  // Asking for the next number does not use it up; the invoice after it gets the same one.
  assert.equal((await books.get('/api/invoices/next-number')).body.invoice_number, 'INV-0042');
  assert.equal(await number(), 'INV-0042');
  assert.equal((await invoice({ invoice_number: 'INV-0042', items })).status, 400);
  // Twelve requests at once must get 43 to 54 without gaps or repeats. They are sorted because the
  // order in which they are served is open.
  const many = await Promise.all(Array.from({ length: 12 }, () => number()));
  assert.deepEqual(
    many.toSorted(),
    Array.from({ length: 12 }, (_, index) => `INV-00${43 + index}`),
  );
});

test('a form that is sent twice saves once; a batch names those it could not bill', async () => {
  const { books, invoice, customerId } = await shop();
  const form = { request_key: 'form-1-of-today', items: [{ description: 'Room', unit_price: 5 }] };
  // Both are sent at the same time with one `request_key`, so the second has to answer with the
  // invoice of the first.
  const answers = await Promise.all([invoice(form), invoice(form)]);
  assert.equal(answers[0]!.body.id, answers[1]!.body.id);
  const { id, updated_at } = answers[0]!.body;
  // Whoever corrects it after a lost answer is no colleague of theirs.
  const correction = { request_key: 'form-2-of-today', updated_at, notes: 'Corrected' };
  // All three carry the `updated_at` of the first answer. The first saves, the second repeats its
  // key and gets that success again, and the third has a new key, so its outdated time is a
  // conflict.
  const corrected = [correction, correction, { ...correction, request_key: 'form-3-of-today' }];
  const statuses = [];
  // One after another, because the expected statuses depend on the order.
  for (const body of corrected) statuses.push((await books.put(`/api/invoices/${id}`, body)).status);
  assert.deepEqual(statuses, [200, 200, 409]);

  // The second customer does not exist, yet the first is billed all the same. That invoice is
  // `INV-0002`, as the doubled form used up one number only.
  const batch = { customer_ids: [customerId, 999_999], invoice_date: '2026-03-31', tax_rate: 10, items: form.items };
  const { body } = await books.post('/api/invoices/batch', batch);
  assert.deepEqual(
    body.created.map((each: any) => each.invoice_number),
    ['INV-0002'],
  );
  assert.equal(body.failed[0].customer_id, 999_999);
  const page = (await books.get('/api/invoices?page=1&limit=10')).body;
  // 5.00 from the form and 5.50 from the batch with its 10 % tax.
  assert.deepEqual(page.summary, {
    count: 2,
    billed: 10.5,
    outstanding: 10.5,
    overdue: 0,
    paid: 0,
    open_invoices: 2,
  });
});

test('goods leave the shelf with the invoice that sells them, and return when it is corrected or deleted', async () => {
  const { books, invoice } = await shop();
  const goods = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const mug = (await books.post('/api/products', goods)).body;
  // Nothing was ever bought, so selling 6 is allowed with a warning and stock falls to −6 pieces,
  // worth −30 at a cost of 5.
  const sold = await invoice({ items: [{ product_id: mug.id, quantity: 6, unit_price: 12 }] });
  assert.equal(sold.body.inventory_warning, 'Mug: 6 of 6 were not in stock.');
  assert.deepEqual(await readStock(books.companyId), { Mug: [-6, -30] });
  const path = `/api/invoices/${sold.body.id}`;
  const { items } = (await books.get(path)).body;
  // Stock follows the corrected quantity rather than adding to the old one: 2 pieces at 5 leave −2
  // and −10, and the cost of goods sold is 10.
  await books.put(path, { items: [{ ...items[0], quantity: 2 }] });
  assert.deepEqual(await readStock(books.companyId), { Mug: [-2, -10] });
  assert.equal((await readBalances(books.companyId))['Cost of Goods Sold'], 10);
  await books.delete(path);
  assert.deepEqual(await readStock(books.companyId), { Mug: [0, 0] });
  assert.deepEqual(await readBalances(books.companyId), {});
});

test('what is given away is invoiced over 0.00, and its goods leave the shelf', async () => {
  const { books, invoice } = await shop();
  const goods = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const mug = (await books.post('/api/products', goods)).body;
  // A price of 0 has to count as given and not fall back to the product's 12. The quantity is left
  // out and counts as one, hence the cost of 5 below.
  const gift = await invoice({ items: [{ product_id: mug.id, unit_price: 0 }] });
  assert.deepEqual([gift.status, gift.body.total_amount], [201, '0.00'], gift.body.error);
  const visit = (await invoice({ items: [{ description: 'Visit', unit_price: 50 }] })).body;
  const { items } = (await books.get(`/api/invoices/${visit.id}`)).body;
  const price = (unit_price: number) =>
    books.put(`/api/invoices/${visit.id}`, { items: [{ ...items[0], unit_price }] });
  // At zero the visit leaves no balance behind, so only the cost of the mug remains.
  assert.equal((await price(0)).body.total_amount, '0.00');
  assert.deepEqual(await readBalances(books.companyId), { 'Cost of Goods Sold': 5, Inventory: -5 });
  // Here `refuseSurplus` steps in: −1 is below both the nothing that was paid and the stored total
  // of 0.
  assert.match((await price(-1)).body.error, /credit memo/);
  // An invoice that came down to zero can be raised again, and is posted anew.
  assert.equal((await price(60)).body.total_amount, '60.00');
  assert.equal((await readBalances(books.companyId))['Accounts Receivable'], 60);
});

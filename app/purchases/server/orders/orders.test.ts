/*
 * Runs purchase orders through the HTTP interface of a test server, from writing to billing and
 * back. Both tests share one server and one registered owner, but shop() gives each its own
 * company, so order numbers and stock start afresh. The first test is one long story in which each
 * step builds on the state that the last one left; its calls can't be reordered. The second covers
 * an order with a single tax rate, in a foreign currency.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { addDays } from '../../../frame/common/dates.ts';

const server = await startTestServer();
const owner = await server.register();

async function shop() {
  const books = await owner.createCompany();
  const vendor_id = (await books.post('/api/vendors', { vendor_name: 'Northern Paper', payment_terms: 'Net 15' })).body
    .id;
  // The cost of 5 differs from the ordered price on purpose of telling them apart: stock worth
  // 33.33 after billing can only come from the order's 3.333.
  const goods = { name: 'Mug', unit_price: 12, cost: 5, track_inventory: true, product_type: 'inventory' };
  const mug = (await books.post('/api/products', goods)).body.id;
  // Answers the body alone, whether the order was saved or refused, so the tests read both
  // total_amount and error from it.
  const order = async (fields: object) =>
    (await books.post('/api/purchase-orders', { vendor_id, po_date: '2026-03-05', ...fields })).body;
  return { books, mug, order };
}

test('an order arrives in parts and becomes one bill of its total, which brings the goods into stock', async () => {
  const { books, mug, order } = await shop();
  const items = [
    { product_id: mug, description: 'Mugs', quantity: 10, unit_price: 3.333, tax_rate: 0 },
    { description: 'Engraving', quantity: 1, unit_price: 20, tax_rate: 5 },
  ];
  // The lines come to 53.33, shipping adds 7.50 and the discount takes 1.00, which makes 59.83;
  // with 3.67 of tax that is 63.50. The mugs' rate of 0 stands for the order's 8.
  const saved = await order({ items, tax_rate: 8, shipping_amount: 7.5, discount_amount: 1 });
  // 33.33 at 8 % and 20.00 at 5 % are 3.6664 of tax.
  assert.deepEqual([saved.po_number, saved.status, saved.total_amount], ['PO-0001', 'draft', '63.50']);
  const path = `/api/purchase-orders/${saved.id}`;
  const [mugs, engraving] = (await books.get(path)).body.items;
  // The quantity is what has arrived in all, not what this delivery brought: 4 and later 10 mean
  // ten mugs, not fourteen.
  const receive = (quantity_received: number, further: object[] = []) =>
    books.patch(`${path}/receive`, { items: [{ id: mugs.id, quantity_received }, ...further] });
  assert.equal((await receive(11)).status, 400);
  assert.equal((await receive(4)).body.status, 'partial');
  assert.equal((await books.delete(path)).body.error, 'Cannot delete a partially received purchase order');
  assert.match((await books.put(path, { items: [{ ...mugs, quantity: 3 }] })).body.error, /4 of "Mugs" were received/);
  // The draft status that is sent along doesn't stick: with 4 mugs received the order stays
  // partial, and the quantity received survives the saving of the lines.
  assert.equal((await books.put(path, { items: [mugs, engraving], status: 'draft' })).body.status, 'partial');
  assert.equal((await books.get(path)).body.items[0].quantity_received, '4');
  // The engraving must be received too, since ten mugs alone leave a line open.
  assert.equal((await receive(10, [{ id: engraving.id, quantity_received: 1 }])).body.status, 'received');
  assert.deepEqual(await readStock(books.companyId), {});

  // Two conversions at once must give one bill. Either may win, hence the sorting.
  const converted = await Promise.all([1, 2].map(() => books.post(`${path}/convert`)));
  assert.deepEqual(converted.map((answer) => answer.status).toSorted(), [200, 400]);
  const { bill_id } = converted.find((answer) => answer.status === 200)!.body;
  const bill = (await books.get(`/api/bills/${bill_id}`)).body;
  assert.deepEqual([bill.total_amount, bill.reference_number], ['63.50', 'PO-0001']);
  assert.deepEqual([bill.payment_terms, bill.due_date], ['Net 15', addDays(bill.bill_date, 15)]);
  // Saving the bill with its own lines works the total out anew, which shows that the second tax
  // rate and the shipping live on in lines.
  assert.equal((await books.put(`/api/bills/${bill_id}`, { items: bill.items })).body.total_amount, '63.50');
  assert.deepEqual(await readStock(books.companyId), { Mug: [10, 33.33] });
  assert.equal((await books.put(path, { status: 'draft' })).status, 400);
  assert.equal((await books.delete(path)).body.error, 'Cannot delete a converted purchase order');

  // Without its bill the order can be billed once more.
  assert.equal((await books.delete(`/api/bills/${bill_id}`)).status, 200);
  const { status, bill_id: formerBill } = (await books.get(path)).body;
  // Deleting the bill takes the goods out again but leaves Mug listed with zero quantity and
  // value, unlike the empty stock before the first bill.
  assert.deepEqual([status, formerBill, await readStock(books.companyId)], ['received', null, { Mug: [0, 0] }]);
  assert.equal((await books.post(`${path}/convert`)).status, 200);
});

test('an order of one rate passes it on to the bill; numbers are given once', async () => {
  const { books, order } = await shop();
  const items = [
    { description: 'Paper', quantity: 2, unit_price: 10 },
    { description: 'Discount', line_type: 'discount_percent', unit_price: 10 },
  ];
  // The discount takes 2.00 off 20.00, but the tax is 8.875 % of the full 20.00, so 1.775:
  // together 19.775, rounded to 19.78.
  const saved = await order({ items, tax_rate: 8.875, currency: 'EUR', exchange_rate: 0.9 });
  assert.match((await order({ items, po_number: saved.po_number })).error, /is taken/);
  assert.match((await order({ items: [] })).error, /at least one line/);
  const { bill_id } = (await books.post(`/api/purchase-orders/${saved.id}/convert`)).body;
  const { tax_rate, total_amount, currency, items: lines } = (await books.get(`/api/bills/${bill_id}`)).body;
  assert.deepEqual([Number(tax_rate), total_amount, currency], [8.875, '19.78', 'EUR']);
  assert.deepEqual(
    lines.map((line: any) => line.line_type),
    ['item', 'discount_percent'],
  );
  const listed = (await books.get('/api/purchase-orders?status=converted')).body;
  assert.deepEqual(
    [listed[0].vendor_name, listed[0].currency_code, listed[0].po_date],
    ['Northern Paper', 'EUR', '2026-03-05'],
  );
});

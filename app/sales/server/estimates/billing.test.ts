/*
 * Bills estimates through the routes of a test server and compares invoices, balances and stock
 * with sums worked out by hand. One server and one registered owner serve the tests, but `shop`
 * opens a new company for each, so the figures of one test never mix with another's. Within a test
 * the order of calls counts: later figures rest on the invoices made or deleted before.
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
  // `fields` is spread last, so a test can replace the defaults. It gives back the estimate's
  // path, to which the tests append `/convert`, `/progress` and so on.
  const quote = async (fields: object) => {
    const saved = await books.post('/api/estimates', {
      customer_id: customer.id,
      estimate_date: '2026-03-05',
      ...fields,
    });
    assert.equal(saved.status, 201, JSON.stringify(saved.body));
    return `/api/estimates/${saved.body.id}`;
  };
  return { books, quote };
}

test('mugs that were quoted are billed half, then the rest: stock, taxes and income follow each invoice', async () => {
  const { books, quote } = await shop();
  const mug = (
    await books.post('/api/products', {
      name: 'Mug',
      unit_price: 12.5,
      cost: 5,
      track_inventory: true,
      product_type: 'inventory',
    })
  ).body;
  const path = await quote({
    discount_amount: 5,
    items: [
      { product_id: mug.id, quantity: 12, unit_price: 12.5, tax_rate: 7.25 },
      { description: 'Engraving', unit_price: 33.33, tax_rate: 5 },
      { description: 'Regulars', line_type: 'discount_percent', unit_price: 10 },
    ],
  });
  // 150 + 33.33 − 18.33 = 165.00; tax 10.875 + 1.6665 = 12.54; less 5
  assert.equal((await books.get(path)).body.total_amount, '172.54');
  assert.deepEqual(await readBalances(books.companyId), {});

  const half = await books.post(`${path}/progress-invoice`, { percent: 50, description: 'On order' });
  assert.equal(half.body.total_amount, '86.27');
  const invoice = (await books.get(`/api/invoices/${half.body.invoice_id}`)).body;
  // 75.00 + 16.67 − 9.17 = 82.50, tax 5.4375 + 0.8335 = 6.27, and less half the discount, 2.50,
  // that is 86.27. The percent line keeps its 10 % and shrinks by itself, as it is taken of 91.67.
  assert.deepEqual(
    invoice.items.map((item: any) => [item.description, item.quantity, item.amount]),
    [
      ['On order', '0', '0.00'],
      ['Mug', '6', '75.00'],
      ['Engraving', '0.5', '16.67'],
      ['Regulars', '1', '-9.17'],
    ],
  );
  // Tags and white space become single spaces, so that the pattern can run across table cells.
  const printed = (await books.get(`/api/invoices/${half.body.invoice_id}/print`)).body.replace(/(<[^>]+>|\s)+/g, ' ');
  assert.match(printed, /Mug 6\.00 \$12\.50 \$75\.00 Engraving 50 % of 1 \$33\.33 \$16\.67/);
  const unchanged = await books.put(`/api/invoices/${half.body.invoice_id}`, { items: invoice.items });
  assert.equal(unchanged.body.total_amount, '86.27');
  // Six mugs at a cost of 5 have left the shelf.
  assert.deepEqual(await readStock(books.companyId), { Mug: [-6, -30] });
  const { invoices, ...progress } = (await books.get(`${path}/progress`)).body;
  assert.deepEqual(progress, { total_amount: 172.54, total_invoiced: 86.27, remaining: 86.27, retainage_percent: 0 });
  assert.equal(invoices[0].invoice_number, half.body.invoice_number);

  assert.equal((await books.post(`${path}/convert`)).status, 400);
  // 51 % would be 88.00, but only 86.27 is left.
  assert.equal((await books.post(`${path}/progress-invoice`, { percent: 51 })).status, 400);
  const rest = await books.post(`${path}/progress-invoice`, { percent: 50 });
  assert.equal(rest.body.total_amount, '86.27');
  const balances = await readBalances(books.companyId);
  assert.equal(balances['Accounts Receivable'], 172.54);
  assert.equal(balances['Sales Tax Payable'], 12.54);
  assert.equal(balances['Sales Discounts'], -5);
  assert.deepEqual(await readStock(books.companyId), { Mug: [-12, -60] });
  // 0.006 % of 172.54 rounds to one cent, so it is not refused as an amount of nothing but because
  // nothing is left.
  assert.equal((await books.post(`${path}/progress-invoice`, { percent: 0.006 })).status, 400);

  await books.delete(`/api/invoices/${half.body.invoice_id}`);
  assert.equal((await books.get(`${path}/progress`)).body.remaining, 86.27);
  assert.deepEqual(await readStock(books.companyId), { Mug: [-6, -30] });
  // The deleted half is open again. Billed anew, it must bring each balance back to where it was,
  // though the halves now come in the other order.
  const again = await books.post(`${path}/progress-invoice`, { percent: 50 });
  assert.equal(again.body.total_amount, '86.27');
  assert.deepEqual(await readBalances(books.companyId), balances);
});

test('an estimate is converted once, and can be again when its invoice is deleted', async () => {
  const { books, quote } = await shop();
  const path = await quote({ tax_rate: 8, items: [{ description: 'Concert', quantity: 2, unit_price: 450.125 }] });
  await books.put(`${path}/status`, { status: 'accepted' });
  // Both calls carry one `request_key`, so they count as one request and get the same invoice. The
  // later call without a key is a new request and is refused.
  const form = { request_key: 'convert-once' };
  const answers = await Promise.all([books.post(`${path}/convert`, form), books.post(`${path}/convert`, form)]);
  const [first, second] = answers.map((answer) => answer.body);
  assert.equal(first.invoice_id, second.invoice_id);
  assert.equal(first.total_amount, '972.27');
  assert.equal((await books.get(path)).body.status, 'converted');
  assert.equal((await books.post(`${path}/convert`)).status, 400);
  const refused = await books.delete(path);
  assert.deepEqual([refused.status, refused.body.error], [400, 'Cannot delete a converted estimate']);

  assert.equal((await books.delete(`/api/invoices/${first.invoice_id}`)).status, 200);
  // The status from before the conversion is back; `linkInvoice` had kept it in `status_before`.
  assert.equal((await books.get(path)).body.status, 'accepted');
  assert.equal((await books.post(`${path}/convert`)).body.total_amount, '972.27');
});

test('draws come to their amounts to the cent, each is billed once, and is free again with its invoice', async () => {
  const { books, quote } = await shop();
  const path = await quote({
    tax_rate: 8.875,
    items: [
      { description: 'Frame', unit_price: 4999.99 },
      { description: 'Roof', quantity: 37.5, unit_price: 83.335 },
      { description: 'Permit', unit_price: 120, tax_rate: 0 },
    ],
    scheduleItems: [
      { label: 'Deposit', amount: 2000 },
      { label: 'Frame stands', amount: 3333.33, due_condition: 'Upon completion' },
      { label: 'Handover', amount: 3512.49 },
    ],
  });
  const stored = (await books.get(path)).body;
  const [deposit, frame, handover] = stored.scheduleItems;
  // 4999.99 + 3125.06 + 120 = 8245.05, and 8.875 % on all but the permit adds 721.10. The draws
  // come to 8845.82, which is 120.33 short of this.
  assert.equal(stored.total_amount, '8966.15');

  const first = await books.post(`${path}/invoice-draws`, { draw_ids: [deposit.id] });
  assert.equal(first.body.total_amount, '2000.00');
  assert.equal((await books.post(`${path}/invoice-draws`, { draw_ids: [deposit.id] })).status, 400);
  // The form saves its schedule without ids: what was billed stays billed.
  const { body: saved } = await books.post(`/api/payment-schedule/estimate/${stored.id}`, {
    items: [
      { label: 'Deposit', amount: 2000 },
      { label: 'Frame stands', amount: 3333.33 },
      { label: 'Handover', amount: 3632.82 },
    ],
  });
  // The handover has a new amount and so a new id. The first two are false in any case, since they
  // are compared with the handover's id; for them the invoice number is what counts.
  assert.deepEqual(
    saved.map((draw: any) => [draw.id === handover.id, draw.invoice_number]),
    [
      [false, first.body.invoice_number],
      [false, null],
      [false, null],
    ],
  );
  // `frame.id` was read before the schedule was saved. It still works because an unchanged draw
  // keeps its id; `billDraws` refuses ids that are gone. 3333.33 + 3632.82 = 6966.15.
  const second = await books.post(`${path}/invoice-draws`, { draw_ids: [frame.id, saved[2].id] });
  assert.equal(second.body.total_amount, '6966.15');
  assert.equal(second.body.draws_invoiced, 2);
  assert.equal((await readBalances(books.companyId))['Accounts Receivable'], 8966.15);

  await books.delete(`/api/invoices/${first.body.invoice_id}`);
  assert.equal((await books.post(`${path}/invoice-draws`, { draw_ids: [deposit.id] })).body.total_amount, '2000.00');
});

test('many who bill one estimate at once never bill more than its total', async () => {
  const { books, quote } = await shop();
  const path = await quote({ tax_rate: 10, items: [{ description: 'Fence', quantity: 3, unit_price: 33.35 }] });
  // 10 % of 110.06 is 11.01. Nine invoices leave 10.97, so the tenth bills less than it asks for
  // and two find nothing left. The statuses are sorted because any of the twelve may come last.
  const answers = await Promise.all(
    Array.from({ length: 12 }, () => books.post(`${path}/progress-invoice`, { percent: 10 })),
  );
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [
    ...Array.from({ length: 10 }, () => 201),
    400,
    400,
  ]);
  assert.equal((await books.get(`${path}/progress`)).body.remaining, 0);
  assert.equal((await readBalances(books.companyId))['Accounts Receivable'], 110.06);
});

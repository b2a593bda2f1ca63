/*
 * Tests locations, settings, receipts and adjustments through the HTTP API of a running test
 * server, with a database behind it. Each test opens a company of its own with openShop, so
 * numbers such as REC-0001 and the balances start afresh. Most checks compare three views of the
 * same goods: the API's answers, the stock and the account balances. SQL is used directly where a
 * test sets a company's lock date or reporting standard.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { moveDocumentGoods } from '../costing/document-goods.ts';

/**
 * One user owns every company here. The second one, elsewhere, is shared by the tests to show that
 * records of another company are out of reach, and the settings test leaves it under IFRS.
 */
const user = await (await startTestServer()).register();
const elsewhere = await user.createCompany();

/** A company with two locations and two products whose stock is kept. */
async function openShop() {
  const session = await user.createCompany();
  const { companyId } = session;
  // Fails with the server's own sentence when a step of the setup is refused, rather than later on
  // a missing id.
  const create = async (path: string, body: object) => {
    const { status, body: record } = await session.post(path, body);
    assert.ok(status < 300, record.error);
    return record;
  };
  const locations = '/api/inventory/locations';
  const shelf = (await create(locations, { location_name: 'Shelf', location_code: 'A', is_default: true })).id;
  const cellar = (await create(locations, { location_name: 'Cellar', location_code: '' })).id;
  // The cost given here is that of the product. Receipts below bring their own unit costs, and
  // those are what the expected values rest on.
  const productOf = async (name: string, cost: number) =>
    (await create('/api/products', { name, unit_price: 20, cost, track_inventory: true })).id;
  const [mug, pen] = [await productOf('Mug', 2.5), await productOf('Pen', 1)];
  return {
    ...{ session, companyId, shelf, cellar, mug, pen, create },
    // Returns the bare response without checking it, so a test can expect either a receipt or a
    // refusal. Quantity and cost are unknown in type to let bad values through, and more comes
    // after the date so that it can replace it.
    receive: (items: [product: number, location: number, quantity: unknown, unitCost: unknown][], more: object = {}) =>
      session.post('/api/inventory/receive', {
        ...{ receipt_date: '2025-03-01', ...more },
        items: items.map(([product_id, location_id, quantity, unit_cost]) => ({
          ...{ product_id, location_id, quantity, unit_cost },
        })),
      }),
    // Moves goods as an invoice would, without making one. The date is a day after the usual
    // receipt date, so goods are there before they are sold, and the missing user shows up as a
    // null name in the history.
    sell: (id: number, productId: number, quantity: number) =>
      journalTransaction((client) =>
        moveDocumentGoods(
          client,
          { companyId, userId: null, owner: { type: 'invoice', id }, number: `INV-${id}`, date: '2025-03-02' },
          'sold',
          quantity === 0 ? [] : [{ product_id: productId, quantity: String(quantity) }],
        ),
      ),
    stock: () => readStock(companyId),
    balances: () => readBalances(companyId),
  };
}

test('one location is the default, and names and codes are taken once', async () => {
  const { session, shelf, cellar, create, receive, mug } = await openShop();
  const path = '/api/inventory/locations';
  // Shelf was the default until now. Making Attic the default must take that from it, which the
  // list below shows.
  const attic = (await create(path, { location_name: 'Attic', is_default: true, phone: '1' })).id;
  const list = async () =>
    (await session.get(path)).body.map((each: any) => [each.id, each.is_default, each.is_active]);
  // The default comes first, then active ones by name, hence Cellar before Shelf.
  assert.deepEqual(await list(), [
    [attic, true, true],
    [cellar, false, true],
    [shelf, false, true],
  ]);

  await expectRefusal(session.post(path, { location_name: ' ' }), 400, 'Location name is required');
  await expectRefusal(session.post(path, { location_name: 'Attic' }), 400, 'Location name already exists');
  // Asks to be the default as well as reusing a code. Saving clears the old default before the
  // insert fails, so Attic keeps its place only if both are undone together.
  const sameCode = { location_name: 'New', location_code: 'A', is_default: true };
  await expectRefusal(session.post(path, sameCode), 400, 'Location code already exists');
  assert.equal((await elsewhere.post(path, sameCode)).status, 201);
  assert.deepEqual((await list())[0], [attic, true, true], 'a refused default takes nothing away');

  // A null phone keeps the stored '1', and the name, which is absent, stays too. Attic holds no
  // goods, so it may be deactivated.
  const { body: changed } = await session.put(`${path}/${attic}`, { is_active: false, phone: null });
  assert.deepEqual([changed.phone, changed.location_name, changed.is_active], ['1', 'Attic', false]);
  await receive([[mug, shelf, 1, 1]]);
  await expectRefusal(session.delete(`${path}/${shelf}`), 400, 'Cannot delete location with inventory on hand');
  const inactive = session.put(`${path}/${shelf}`, { is_active: false });
  await expectRefusal(inactive, 400, 'Cannot deactivate location with inventory on hand');
  assert.equal((await session.delete(`${path}/${cellar}`)).body.message, 'Location deleted successfully');
  // Attic is inactive but still the default, so it stays on top. Cellar was deleted and yet is
  // listed, as an inactive location.
  assert.deepEqual(await list(), [
    [attic, true, false],
    [shelf, false, true],
    [cellar, false, false],
  ]);
  // An unknown id, an id that is no number and an id of another company all look the same from
  // outside. Shelf holds a mug, but the other company is not told so: it gets 404 and not the 400
  // about stock.
  for (const call of [
    session.put(`${path}/999999`, {}),
    session.get(`${path}/x`),
    elsewhere.delete(`${path}/${shelf}`),
  ])
    await expectRefusal(call, 404, 'Location not found');
});

test('settings are for managers, and hold what the company may use', async () => {
  const { session, shelf } = await openShop();
  const path = '/api/inventory/settings';
  const bookkeeper = await session.addMember('bookkeeper');
  const managers = 'Only admins and managers can access inventory settings';
  await expectRefusal(bookkeeper.get(path), 403, managers);
  await expectRefusal(bookkeeper.put(path, {}), 403, managers);
  // Nothing has been saved yet, so these are the values a company starts with.
  const { body: first } = await (await session.addMember('manager')).get(path);
  assert.deepEqual(
    [first.costing_method, first.allow_negative_inventory, first.cogs_account_id],
    ['FIFO', false, null],
  );
  const { body: saved } = await session.put(path, { costing_method: 'LIFO', default_location_id: shelf });
  assert.deepEqual(
    [saved.costing_method, saved.default_location_id, saved.auto_calculate_reorder],
    ['LIFO', shelf, false],
  );

  // The shelf exists, but in the other company, so it cannot become the default location here.
  await expectRefusal(elsewhere.put(path, { default_location_id: shelf }), 404, 'Location not found');
  await expectRefusal(session.put(path, { costing_method: 'lifo' }), 400, /must be one of FIFO, LIFO, AVERAGE/);
  // LIFO was accepted above for a company with another standard; the same value must now be
  // refused.
  await query("UPDATE companies SET reporting_standard = 'ifrs' WHERE id = $1", [elsewhere.companyId]);
  await expectRefusal(elsewhere.put(path, { costing_method: 'LIFO' }), 400, /LIFO is not permitted under IFRS/);
});

test('goods come in with their value, are listed, and go again with their receipt', async () => {
  const { session, mug, pen, shelf, cellar, receive, sell, stock, balances } = await openShop();
  const { body: receipt } = await receive([
    [mug, shelf, 8, 2],
    [pen, cellar, '2.5', 1.2],
  ]);
  // 8 mugs at 2 make 16 and 2.5 pens at 1.2 make 3, together 19.00. No reference was typed, so the
  // first number of the series is taken.
  assert.deepEqual([receipt.reference_number, receipt.total_value], ['REC-0001', '19.00']);
  const vendor = (await session.post('/api/vendors', { vendorName: 'Potter' })).body.vendorId;
  const { body: billed } = await receive([[mug, shelf, 2, 3]], { vendor_id: vendor, reference_number: 'P-7' });
  // Inventory holds 19 + 6 = 25. The goods without a vendor are credited to Inventory Adjustments,
  // the 2 mugs at 3 from the vendor to what is received but not billed.
  const received = { Inventory: 25, 'Inventory Adjustments': 19, 'Received, not billed': 6 };
  assert.deepEqual(await balances(), received);

  const { body: rows } = await session.get(`/api/inventory/stock?location_id=${shelf}`);
  assert.deepEqual(
    rows.map((row: any) => [
      row.product_name,
      row.quantity_available,
      row.average_cost,
      row.total_value,
      row.needs_reorder,
    ]),
    [['Mug', '10.0000', '2.2000', 22, false]],
  );
  // Page 2 lies past the end: its list is empty, while the counts and the summary still cover both
  // products.
  const { body: paged } = await session.get('/api/inventory/stock?page=2&limit=10');
  assert.deepEqual(paged, {
    stock: [],
    pagination: { page: 2, pageSize: 10, totalCount: 2, totalPages: 1 },
    summary: { total_value: 25, products: 2, needing_reorder: 0, locations: 2 },
  });
  // There are exactly 10 mugs, so reaching the reorder point is enough to need a reorder.
  await session.patch(`/api/products/${mug}/inventory-tracking`, { reorder_point: 10 });
  const { body: short } = await session.get('/api/inventory/stock?needs_reorder=true');
  assert.deepEqual(
    short.map((row: any) => row.product_id),
    [mug],
  );

  // First in, first out: the 9 mugs take 8 at 2 and 1 at 3, which is 19, or 2.111111 apiece. The
  // sale is the latest movement and comes first in the history.
  await sell(1, mug, 9);
  const { body: history } = await session.get(`/api/inventory/movements?product_id=${mug}&start_date=2025-03-01`);
  assert.deepEqual(
    history.map((row: any) => [row.movement_type, row.quantity, row.unit_cost, row.created_by_username]),
    [
      ['sale', '-9.0000', '2.111111', null],
      ['receipt', '2.0000', '3.000000', user.username],
      ['receipt', '8.0000', '2.000000', user.username],
    ],
  );
  const { body: listed } = await session.get('/api/inventory/receipts');
  assert.deepEqual(
    listed.map((row: any) => [row.reference_number, row.vendor_name, row.item_count]),
    [
      ['P-7', 'Potter', 1],
      ['REC-0001', null, 2],
    ],
  );
  const { body: read } = await session.get(`/api/inventory/receipts/${receipt.id}`);
  assert.deepEqual(
    read.items.map((item: any) => [item.product_name, item.location_name, Number(item.quantity)]),
    [
      ['Mug', 'Shelf', 8],
      ['Pen', 'Cellar', 2.5],
    ],
  );

  const path = `/api/inventory/receipts/${receipt.id}`;
  // An entry that a receipt has made cannot be deleted by itself, or books and stock would part.
  const entry = session.delete(`/api/transactions/${receipt.transaction_id}`);
  await expectRefusal(entry, 400, /belongs to receipt REC-0001/);
  // The lock date is the very day of the receipt, which shows that the day itself is closed.
  // Neither deleting the receipt nor receiving more on that day may pass.
  await query("UPDATE companies SET lock_date = '2025-03-01' WHERE id = $1", [session.companyId]);
  await expectRefusal(session.delete(path), 403, /Cannot delete transactions on or before the lock date/);
  await expectRefusal(receive([[mug, shelf, 1, 0]]), 403, /lock date/);
  await query('UPDATE companies SET lock_date = NULL WHERE id = $1', [session.companyId]);
  assert.equal((await session.delete(path)).body.message, 'Receipt deleted successfully');
  // Of the nine mugs sold, two are those of the vendor now, and seven were sold short at what they had cost.
  assert.deepEqual(await stock(), { Mug: [-7, -14], Pen: [0, 0] });
  // The sale now costs 2 × 3 + 7 × 2 = 20 instead of 19. Inventory is 6 from the vendor less those
  // 20, which is -14, the same as the value of the stock.
  assert.deepEqual(await balances(), { Inventory: -14, 'Received, not billed': 6, 'Cost of Goods Sold': 20 });
  await expectRefusal(session.delete(path), 404, 'Receipt not found');
  await expectRefusal(elsewhere.get(`/api/inventory/receipts/${billed.id}`), 404, 'Receipt not found');
});

test('receipts with nothing sensible in them are refused whole', async () => {
  const { session, mug, pen, shelf, receive, stock } = await openShop();
  const advice = (await session.post('/api/products', { name: 'Advice', unit_price: 1 })).body.id;
  // Each case holds the parameters of receive, so the outer brackets are the parameter list, the
  // next ones the items and the innermost one line.
  const cases: [Parameters<typeof receive>, RegExp][] = [
    [[[]], /Please add at least one item/],
    [
      [
        [
          [pen, shelf, 1, 1],
          [mug, shelf, -1, 1],
        ],
      ],
      /must be above zero/,
    ],
    [[[[mug, shelf, '1.00001', 1]]], /at most four decimals/],
    [[[[mug, shelf, 1, -1]]], /unit cost must be a number/],
    [[[[advice, shelf, 1, 1]]], /Product not found or does not track inventory/],
    [[[[mug, shelf, 1, 1]], { receipt_date: '2025-02-30' }], /valid receipt date/],
  ];
  for (const [parameters, sentence] of cases) await expectRefusal(receive(...parameters), 400, sentence);
  // These are well formed but name records the company does not have, so they answer 404 rather
  // than 400.
  await expectRefusal(receive([[mug, 999, 1, 1]]), 404, 'Location not found');
  await expectRefusal(receive([[mug, shelf, 1, 1]], { vendor_id: 999 }), 404, 'Vendor not found');
  // No receipt is left behind, nor any stock, not even the valid pen line that stood beside a
  // negative one.
  assert.deepEqual([await stock(), (await session.get('/api/inventory/receipts')).body], [{}, []]);
});

test('an adjustment moves stock and books when it is posted, for good', async () => {
  const { session, mug, pen, shelf, create, receive, stock, balances } = await openShop();
  await receive([[mug, shelf, 10, 3]]);
  const path = '/api/inventory/adjustments';
  // The cost of 99 on the outgoing mugs is there to be ignored: goods that leave do so at what
  // they cost. The pens come in, so their 0.5 counts.
  const items = [
    { product_id: mug, quantity_change: -2, unit_cost: 99 },
    { product_id: pen, quantity_change: 4, unit_cost: 0.5 },
  ];
  const draft = await create(path, { location_id: shelf, adjustment_date: '2025-04-01', reason: 'Count', items });
  assert.deepEqual([draft.adjustmentId, draft.adjustment_number, draft.status], [draft.id, 'ADJ-0001', 'draft']);
  // Changes the draft and then changes it back, so the figures below come from the last version
  // saved and not from the sum of them.
  const lowered = { location_id: shelf, adjustment_date: '2025-04-02', items: [{ ...items[0], quantity_change: -3 }] };
  assert.equal((await session.put(`${path}/${draft.id}`, lowered)).body.adjustment_date, '2025-04-02');
  await session.put(`${path}/${draft.id}`, { location_id: shelf, adjustment_date: '2025-04-01', items });
  // Still the 10 mugs received at 3: the draft has moved nothing, and there are no pens yet.
  assert.deepEqual(await stock(), { Mug: [10, 30] });

  const { body: posted } = await session.post(`${path}/${draft.id}/post`);
  // 2 mugs leave at 3, which is -6, and 4 pens arrive at 0.5, which is 2, so the total is -4.00.
  assert.deepEqual([posted.adjustment.status, posted.adjustment.total_value], ['posted', '-4.00']);
  assert.deepEqual(await stock(), { Mug: [8, 24], Pen: [4, 2] });
  // The 30 in Inventory Adjustments come from the receipt. The net loss of 4 goes to Inventory
  // Shrinkage and leaves 30 - 4 = 26 in Inventory.
  assert.deepEqual(await balances(), { Inventory: 26, 'Inventory Adjustments': 30, 'Inventory Shrinkage': 4 });
  const permanent = 'Cannot delete posted adjustments. Posted adjustments are permanent and cannot be removed.';
  await expectRefusal(session.delete(`${path}/${draft.id}`), 400, permanent);
  for (const call of [session.post(`${path}/${draft.id}/post`), session.put(`${path}/${draft.id}`, lowered)])
    await expectRefusal(call, 400, 'This adjustment is posted already');

  // Left as a draft, to be filtered by status and then deleted, which the posted one refuses.
  const second = await create(path, { location_id: shelf, items });
  const numbers = async (filter: string) =>
    (await session.get(path + filter)).body.map((each: any) => each.adjustment_number);
  assert.deepEqual([await numbers(''), await numbers('?status=draft')], [['ADJ-0002', 'ADJ-0001'], ['ADJ-0002']]);
  const { body: read } = await session.get(`${path}/${second.id}`);
  assert.deepEqual([read.location_name, read.items.map((item: any) => item.product_name)], ['Shelf', ['Mug', 'Pen']]);
  assert.equal((await session.delete(`${path}/${second.id}`)).body.message, 'Adjustment deleted successfully');
  await expectRefusal(session.delete(`${path}/${second.id}`), 404, 'Adjustment not found');
});

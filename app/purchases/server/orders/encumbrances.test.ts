/*
 * Runs the encumbrance of purchase orders through the HTTP routes and compares it with the
 * balances in the books. One server and one owner serve the whole run, while openFund gives each
 * test a company of its own, so balances do not mix. Steps within a test build on each other: an
 * order is reserved, received, edited, billed and released, and the reserve is read in between.
 * Orders start from the same two lines, so the expected sums can be worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';

const owner = await (await startTestServer()).register();

async function openFund() {
  const books = await owner.createCompany('General Fund', { reporting_standard: 'gasb' });
  const vendor = (await books.post('/api/vendors', { vendor_name: 'Pumps Inc.' })).body;
  /** Two lines of 300 and 100, with 10 % tax and 40 of shipping: 480 in all. */
  const order = async (further: object = {}) => {
    const items = [
      { description: 'Pump', quantity: 4, unit_price: 75 },
      { description: 'Valve', quantity: 2, unit_price: 50 },
    ];
    // Both shapes of answer are taken for the vendor: the id at the top or nested under "vendor".
    const body = {
      vendor_id: vendor.id ?? vendor.vendor?.id,
      po_date: '2024-12-01',
      tax_rate: 10,
      shipping_amount: 40,
      items,
    };
    // Further fields are spread last, so a test can add a currency or replace any of the defaults.
    const made = await books.post('/api/purchase-orders', { ...body, ...further });
    assert.equal(made.status, 201, JSON.stringify(made.body));
    return made.body.id as number;
  };
  return { books, order };
}

const path = '/api/purchase-orders';
const read = async (books: CompanySession, id: number) => (await books.get(`${path}/${id}`)).body;
/**
 * The account is created with the first encumbrance. Until then the balances have no such name,
 * and that counts as 0.
 */
const reserved = async ({ companyId }: CompanySession) =>
  (await readBalances(companyId))['Reserve for Encumbrances'] ?? 0;

/**
 * Quantities go to the lines by position, as the order returns them: the first is for the pumps,
 * the second for the valves.
 */
async function receive(books: CompanySession, id: number, ...quantities: number[]) {
  const { items } = await read(books, id);
  const arrived = items.map((line: { id: number }, index: number) => ({
    id: line.id,
    quantity_received: quantities[index],
  }));
  const answer = await books.patch(`${path}/${id}/receive`, { items: arrived });
  assert.equal(answer.status, 200, JSON.stringify(answer.body));
}

test('the reserve follows an order from its encumbrance to its bill, and comes back when the bill is deleted', async () => {
  const { books, order } = await openFund();
  const id = await order();
  const answer = await books.post(`${path}/${id}/encumber`, {});
  assert.deepEqual([answer.status, answer.body.encumbered_amount], [200, 480]);
  assert.equal(await reserved(books), 480);
  await expectRefusal(books.post(`${path}/${id}/encumber`, {}), 400, 'Purchase order is already encumbered');
  await expectRefusal(books.delete(`${path}/${id}`), 400, /Cancel its encumbrance first/);
  // A quarter of the pumps with their part of tax and shipping: a quarter of 360.
  await receive(books, id, 1, 0);
  assert.equal(await reserved(books), 390);
  assert.equal((await read(books, id)).encumbrance_status, 'partially_received');
  // The stored lines are sent back with their ids. Without its id the pump line would count as
  // new, and the edit would be refused because one pump has arrived.
  const stored = await read(books, id);
  const items = [stored.items[0], { ...stored.items[1], unit_price: 150 }];
  const edited = await books.put(`${path}/${id}`, {
    vendor_id: stored.vendor_id,
    po_date: stored.po_date,
    tax_rate: 10,
    shipping_amount: 40,
    items,
  });
  assert.equal(edited.status, 200, JSON.stringify(edited.body));
  // 600 and 60 and 40: half of it for the pumps, of which a quarter is there.
  assert.equal(await reserved(books), 700 - 350 / 4);
  // The bill takes over the whole cost, so the remaining 612.50 is released. Deleting the bill has
  // to bring back that sum, not the full 700, as the one pump is still there.
  const bill = await books.post(`${path}/${id}/convert`);
  assert.equal(await reserved(books), 0);
  await books.delete(`/api/bills/${bill.body.bill_id}`);
  assert.equal(await reserved(books), 700 - 350 / 4);
  await receive(books, id, 4, 2);
  assert.equal(await reserved(books), 0);
  // Everything has arrived, yet the encumbrance still counts as open. Cancelling it is therefore
  // accepted and finds nothing left to release.
  assert.deepEqual((await books.post(`${path}/${id}/cancel-encumbrance`, {})).body.reversed_amount, 0);
  await expectRefusal(books.post(`${path}/${id}/encumber`, {}), 400, 'Purchase order is already cancelled');
});

test('orders in other currencies reserve dollars, and an account of an import is adopted', async () => {
  const { books, order } = await openFund();
  await books.post('/api/accounts', {
    accountName: 'Reserve for encumbrances',
    accountType: 'Equity',
    accountNumber: '3999',
  });
  // 480 euros at 0.8 euros to the dollar are 600 dollars, and the entry is made in dollars.
  const id = await order({ currency: 'EUR', exchange_rate: 0.8 });
  await books.post(`${path}/${id}/encumber`, { encumbrance_date: '2024-12-02' });
  // The balance stands under the imported spelling with its small "e": the existing account was
  // used and no second one was made.
  const balances = await readBalances(books.companyId);
  assert.deepEqual([balances['Reserve for encumbrances'], balances['Encumbrance Offset']], [600, -600]);
  assert.equal((await books.post(`${path}/${id}/cancel-encumbrance`, {})).body.reversed_amount, 600);
  assert.equal((await books.delete(`${path}/${id}`)).status, 200);
});

test('at the end of a year each encumbrance is kept or lapses, on the last day of that year', async () => {
  const { books, order } = await openFund();
  const [kept, lapsing] = [await order(), await order()];
  for (const id of [kept, lapsing]) await books.post(`${path}/${id}/encumber`, { encumbrance_date: '2024-12-05' });
  // All decisions of one call share the lapse date, which becomes the day of the releasing
  // entries.
  const decide = (lapse_date: string, ...decisions: object[]) =>
    books.post('/api/fiscal-year-close/encumbrance-decisions', { lapse_date, decisions });
  await expectRefusal(decide('2024-12-31'), 400, /decisions array is required/);
  const { body } = await decide(
    '2024-12-31',
    { po_id: kept, action: 'carryforward' },
    { po_id: lapsing, action: 'lapse' },
    { po_id: 999_999, action: 'lapse' },
    { po_id: kept, action: 'close' },
  );
  assert.deepEqual(
    body.results.map(({ po_id: _, action: __, ...result }: any) => result),
    [
      { note: 'Encumbrance carried into new fiscal year' },
      { reversed_amount: 480 },
      { error: 'Purchase order not found' },
      { error: 'Unknown action — use carryforward or lapse' },
    ],
  );
  // Of 960 reserved only the kept 480 remain on December 31, so the lapse was booked within the
  // old year.
  const sheet = (await books.get('/api/reports/balance-sheet?asOfDate=2024-12-31')).body;
  const held = sheet.equity.find((row: any) => row.accountName === 'Reserve for Encumbrances');
  assert.equal(held.balance, 480);
  await books.put('/api/settings/lock-date', { lock_date: '2024-12-31' });
  // A lapse has to post an entry, and its day is now locked. The whole request fails, and the
  // reserve stays as it was.
  assert.equal((await decide('2024-12-31', { po_id: kept, action: 'lapse' })).status, 403);
  assert.equal(await reserved(books), 480);
});

// Many people sell, correct, delete, receive, count and build the same goods at once. Afterwards every product's stock is the sum
// of its movements, and the inventory account holds what the open layers are worth less what was sold short.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { letCrowdWork } from '../../../../tools/testing/crowd.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { costingMethods } from '../../common/products.ts';
import { moveDocumentGoods } from './document-goods.ts';

const clients = 12;
const stepsEach = 15;

const user = await (await startTestServer()).register();

for (const method of costingMethods)
  test(`stock, layers and books agree whatever many clients do at once: ${method}`, async () => {
    // Every costing method gets a company of its own, and the method is set before any goods move,
    // so layers from one method never mix with another's.
    const session = await user.createCompany();
    const { companyId } = session;
    await session.put('/api/inventory/settings', { costing_method: method });
    const locationIds: number[] = [];
    for (const location_name of ['Shop', 'Store'])
      locationIds.push((await session.post('/api/inventory/locations', { location_name })).body.id);
    const productIds: number[] = [];
    for (const name of ['Cup', 'Mug', 'Pen', 'Pot'])
      productIds.push(
        (
          await session.post('/api/products', {
            name,
            product_type: 'inventory',
            unit_price: 9,
            cost: 3.33,
            track_inventory: true,
          })
        ).body.id,
      );

    // The order of this loop matters: Set is made of Cup and Mug while the list is still empty,
    // then Crate of Mug, Pen, Pot and the Set just created. So both compete for Mugs, and a Crate
    // needs Sets.
    const sets: number[] = [];
    for (const [name, parts] of [
      ['Set', productIds.slice(0, 2)],
      ['Crate', productIds.slice(1)],
    ] as const) {
      const components = [...parts, ...sets].map((component_product_id) => ({
        component_product_id,
        yield_percent: 90,
      }));
      const assembly = { name, unit_price: 9, product_type: 'inventory_assembly', track_inventory: true, components };
      sets.push((await session.post('/api/products', assembly)).body.id);
    }

    // Shared by all clients: a successful build takes its assembly out, and what is left is listed
    // for letCrowdWork below.
    const unbuilt = new Set(sets);
    const work = async (seed: number) => {
      const random = randomNumbers(seed);
      const receipts: number[] = [];
      // With random(n) giving 0 to n - 1, as the indexing needs, quantities run from 0.1 to 9 and
      // unit costs from 0.01 to 9. A product may come up twice in one document.
      const linesOf = (count: number) =>
        Array.from({ length: count }, () => ({
          product_id: productIds[random(productIds.length)]!,
          location_id: locationIds[random(locationIds.length)]!,
          quantity: String((random(90) + 1) / 10),
          unit_cost: (random(900) + 1) / 100,
        }));
      const sell = (number: number, lines: ReturnType<typeof linesOf>) => {
        // Numbers stay below 5, so clients with different seeds never share an invoice: seed 3 has
        // 300 to 304. A client that draws a number again moves the goods of the same invoice with
        // other lines, possibly none.
        const id = seed * 100 + number;
        const document = {
          companyId,
          userId: null,
          owner: { type: 'invoice', id },
          number: `INV-${id}`,
          date: '2025-03-02',
        };
        return journalTransaction((open) => moveDocumentGoods(open, document, 'sold', lines));
      };
      const expectSuccess = async (call: ReturnType<typeof session.post>) => {
        // Any other status fails the test with the server's own message, so a request that broke
        // in the crowd cannot go unnoticed.
        const { status, body } = await call;
        assert.ok(status < 300, `${status} ${body.error}`);
        return body;
      };
      for (let step = 0; step < stepsEach; step++) {
        // 0 to 4 sell, 5 to 7 receive, 8 deletes this client's oldest receipt, 10 and 11 build. 9
        // adjusts, and so does 8 when the client has no receipt left. Receipts are kept per client
        // and shift takes the id out, so none is deleted twice.
        const choice = random(12);
        if (choice < 5) await sell(random(5), linesOf(random(4)));
        else if (choice < 8)
          receipts.push((await expectSuccess(session.post('/api/inventory/receive', { items: linesOf(3) }))).id);
        else if (choice === 8 && receipts.length > 0)
          await expectSuccess(session.delete(`/api/inventory/receipts/${receipts.shift()}`));
        else if (choice > 9) {
          const set = sets[random(2)]!;
          // The only request that may be refused, and only for want of stock; the assembly then
          // stays in unbuilt.
          const built = await session.post(`/api/products/${set}/build`, { quantity: (random(30) + 1) / 10 });
          if (built.status !== 200) assert.match(built.body.error, /^Not enough in stock/);
          else unbuilt.delete(set);
        } else {
          const items = linesOf(2).map((line) => ({
            ...line,
            quantity_change: random(2) ? line.quantity : `-${line.quantity}`,
          }));
          const path = '/api/inventory/adjustments';
          const { id } = await expectSuccess(session.post(path, { location_id: locationIds[0], items }));
          await expectSuccess(session.post(`${path}/${id}/post`));
        }
      }
    };
    await letCrowdWork(clients, work, () => [...unbuilt].map((id) => `build ${id}`));

    const stock = await readStock(companyId);
    assert.equal(Object.keys(stock).length, productIds.length + sets.length);
    // Requests that open the same account at the same moment could leave two of one name; no rows
    // means that every name is there once.
    const { rows } = await query(
      `SELECT account_name, count(*) FROM accounts WHERE company_id = $1 GROUP BY account_name HAVING count(*) > 1`,
      [companyId],
    );
    assert.deepEqual(rows, []);
  });

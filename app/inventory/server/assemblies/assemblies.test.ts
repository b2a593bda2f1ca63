/*
 * Runs recipes, previews, builds and recipe import through the HTTP routes of one test server,
 * with real stock and ledger behind them. The tests share one registered user, while each opens
 * its own company through openShop, so that stock, build numbers and balances start afresh. The
 * helpers openShop returns are bound to that company and its basket. Within a test the steps build
 * on each other: recipes and receipts come first, and later figures depend on what earlier builds
 * and refusals left behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readBalances } from '../../../../tools/testing/books.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { checkReview } from '../../../../tools/testing/review.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';

const user = await (await startTestServer()).register();
/**
 * A second company of the same user, so a 404 from here shows that the company and not the login
 * hides a product.
 */
const elsewhere = await user.createCompany();

/** A shop that makes baskets of coffee and ribbon, with a main location and a cellar. */
async function openShop() {
  const session = await user.createCompany();
  // Turns a refused setup call into a failure that shows the server's own error text, instead of a
  // puzzling missing id further on.
  const succeed = async (call: ReturnType<typeof session.post>) => {
    const { status, body } = await call;
    assert.ok(status < 300, body.error);
    return body;
  };
  // What stands in `more` is spread last and so wins over the defaults, which is how a basket or a
  // service comes out of the same helper.
  const add = async (name: string, more: object = {}): Promise<number> => {
    const goods = { product_type: 'inventory', unit_price: 9, track_inventory: true };
    return (await succeed(session.post('/api/products', { name, ...goods, ...more }))).id;
  };
  const locate = async (location_name: string, is_default = false): Promise<number> =>
    (await succeed(session.post('/api/inventory/locations', { location_name, is_default }))).id;
  // The cellar is created first but the shop is the default, so a build that prefers the shop does
  // so for being the usual location and not for being the oldest.
  const [cellar, shop] = [await locate('Cellar'), await locate('Shop', true)];
  const [coffee, ribbon] = [await add('Coffee', { cost: 4 }), await add('Ribbon', { sku: 'R-1', cost: 0.5 })];
  const basket = await add('Basket', { product_type: 'inventory_assembly' });
  const path = `/api/products/${basket}`;
  return {
    ...{ session, companyId: session.companyId, cellar, shop, coffee, ribbon, basket, path, add, succeed },
    // The receipt date lies before the build date used below, so the parts are already there on
    // the day of the build.
    receive: (...items: [product: number, location: number, quantity: number, unitCost: number][]) =>
      succeed(
        session.post('/api/inventory/receive', {
          receipt_date: '2025-01-02',
          items: items.map(([product_id, location_id, quantity, unit_cost]) => ({
            ...{ product_id, location_id, quantity, unit_cost },
          })),
        }),
      ),
    // Hands back the raw response without checking it, because the same helper also serves recipes
    // that must be refused.
    setRecipe: (...lines: [component: number, quantity: unknown, yieldPercent?: unknown][]) =>
      session.put(`${path}/assembly-components`, {
        components: lines.map(([component_product_id, quantity_per_unit, yield_percent]) => ({
          ...{ component_product_id, quantity_per_unit, yield_percent },
        })),
      }),
    // The body is spread after the date, so a test may replace the date but need not give one.
    build: (body: object) => session.post(`${path}/build`, { build_date: '2025-02-01', ...body }),
    preview: async (quantity: string) => (await session.get(`${path}/build-preview?quantity=${quantity}`)).body,
  };
}

test('a recipe holds goods only, and never the assembly itself', async () => {
  const { session, path, basket, coffee, ribbon, add, setRecipe } = await openShop();
  const { status, body: recipe } = await setRecipe([ribbon, '3.5', 95], [coffee, 2]);
  assert.equal(status, 200, recipe.error);
  // Lines come back in the order they were sent, not by name, with quantities as text of four
  // decimals and null where no yield was given.
  assert.deepEqual(
    recipe.components.map((line: any) => [line.name, line.quantity_per_unit, line.yield_percent]),
    [
      ['Ribbon', '3.5000', '95.0000'],
      ['Coffee', '2.0000', null],
    ],
  );
  // Crate holds baskets, so putting a crate into the basket below closes a loop over two recipes
  // and not just one.
  const crate = await add('Crate', {
    product_type: 'inventory_assembly',
    components: [{ component_product_id: basket, quantity_per_unit: 4 }],
  });
  const advice = await add('Advice', { product_type: 'service' });
  // Each row pairs the argument list for setRecipe with the expected sentence; the outer brackets
  // are the list, the inner ones a single recipe line. The yield of 0.5 falls just outside the
  // permitted range.
  for (const [lines, sentence] of [
    [[[basket, 1]], /cannot contain itself/],
    [[[crate, 1]], /cannot contain itself, as it would with "Crate"/],
    [[[advice, 1]], /"Advice" is neither/],
    [[[coffee, 0]], /quantity above zero/],
    [[[coffee, 1, 0.5]], /from 1 to 100/],
  ] as [Parameters<typeof setRecipe>, RegExp][])
    await expectRefusal(setRecipe(...lines), 400, sentence);
  await expectRefusal(setRecipe([999_999, 1]), 404, 'Product not found');
  // The answer to the first PUT is the yardstick, so this also holds PUT and GET to the same
  // shape.
  assert.deepEqual((await session.get(`${path}/assembly-components`)).body, recipe, 'refused recipes change nothing');

  // Item and recipe are saved together or not at all.
  const sets = {
    name: 'Set',
    unit_price: 1,
    product_type: 'inventory_assembly',
    components: [{ quantity_per_unit: 1 }],
  };
  // The only line names no component. The item's own fields are fine, so a "Set" or "Renamed" in
  // the product list below would mean that the item was saved without its recipe.
  await expectRefusal(session.post('/api/products', sets), 404, 'Product not found');
  await expectRefusal(session.put(path, { name: 'Renamed', components: sets.components }), 404, 'Product not found');
  const { body: products } = await session.get('/api/products');
  assert.deepEqual(
    products.map((product: any) => product.name),
    ['Advice', 'Basket', 'Coffee', 'Crate', 'Ribbon'],
  );
  await expectRefusal(elsewhere.get(`${path}/assembly-components`), 404, 'Assembly product not found');
});

test('the preview tells what is needed, what is short and what it will cost', async () => {
  const { session, path, coffee, ribbon, shop, cellar, setRecipe, receive, preview } = await openShop();
  // Without a recipe nothing is short, yet can_build must still be false, and the costs are zero
  // instead of missing.
  assert.deepEqual(await preview('2'), {
    ...{ assembly_id: Number(path.split('/').at(-1)), assembly_name: 'Basket', build_quantity: 2, lines: [] },
    ...{ unit_cost: 0, total_cost: 0, can_build: false, shortages: [] },
  });
  // Three per basket at a yield of 50 percent means six each, so two baskets need 12.
  await setRecipe([coffee, 3, 50]);
  // With 11.9998 on hand 0.0002 is lacking and the line is short. Another 0.0001 leaves a gap of
  // exactly 0.0001, which still counts as enough.
  for (const [received, isShort, shortage] of [
    [11.9998, true, 0.0002],
    [0.0001, false, 0],
  ]) {
    // The second receipt goes to the other location, so it closes the gap only if stock is added
    // up over both.
    await receive([coffee, received === 0.0001 ? cellar : shop, received as number, 4]);
    const { lines, can_build: canBuild, total_cost: cost, unit_cost: unitCost } = await preview('2');
    const [line] = lines;
    // The cost is 12 × 4 = 48 for two baskets, hence 24 for one.
    assert.deepEqual(
      [line.quantity_needed, line.is_short, line.shortage_qty, canBuild, cost, unitCost],
      [12, isShort, shortage, !isShort, 48, 24],
    );
  }
  // Two lines of one component need it together.
  await setRecipe([coffee, 4], [ribbon, 1], [coffee, 3]);
  // The coffee lines need 8 and 6, with 11.9999 on hand. The first is covered; the second brings
  // the need to 14 and is short by 2.0001. Ribbon has no stock at all.
  const { shortages } = await preview('2');
  assert.deepEqual(
    shortages.map((line: any) => [line.name, line.quantity_needed, line.shortage_qty]),
    [
      ['Ribbon', 2, 2],
      ['Coffee', 6, 2.0001],
    ],
  );
  for (const quantity of ['abc', '0', '-1'])
    await expectRefusal(session.get(`${path}/build-preview?quantity=${quantity}`), 400, 'quantity must be > 0');
  // No quantity is given, so it counts as one and the refusal comes from the kind of product.
  await expectRefusal(session.get(`/api/products/${coffee}/build-preview`), 400, /not an Inventory Assembly/);
  await expectRefusal(elsewhere.get(`${path}/build-preview`), 404, 'Assembly not found');
});

test('a build moves parts and their cost from shelf to shelf, once and for good', async () => {
  const shop = await openShop();
  const { session, companyId, path, coffee, ribbon, cellar, setRecipe, receive, build } = shop;
  await setRecipe([coffee, 2], [ribbon, '0.5']);
  // Coffee lies in two places at two costs, so the total shows which shelf gave how much: 6 × 4 +
  // 30 × 5 = 174 in all.
  const first = await receive([coffee, shop.shop, 6, 4], [coffee, cellar, 30, 5], [ribbon, cellar, 10, 0.33]);
  // Taken after the receipt, so the later comparison covers the build alone.
  const before = await readBalances(companyId);

  // Twenty-one baskets need 42 coffee against 36 and 10.5 ribbon against 10. Both gaps must be
  // named in one answer.
  await expectRefusal(build({ quantity: 21 }), 400, 'Not enough in stock: 6 of "Coffee", 0.5 of "Ribbon" missing');
  assert.deepEqual(await readStock(companyId), { Coffee: [36, 174], Ribbon: [10, 3.3] });
  const form = { quantity: 10, notes: 'For Mother’s Day', request_key: 'build-0001' };
  const built = await shop.succeed(build(form));
  // Six of the shop's at 4, fourteen of the cellar's at 5, and five ribbons.
  assert.deepEqual([built.quantity_built, built.unit_cost, built.total_cost], [10, 9.57, 95.65]);
  assert.deepEqual((await build(form)).body.id, built.id, 'a request that comes twice builds once');
  assert.deepEqual(await readStock(companyId), { Basket: [10, 95.65], Coffee: [16, 80], Ribbon: [5, 1.65] });
  // The entry debits for the baskets what it credits for the parts, so no account balance may
  // move.
  assert.deepEqual(await readBalances(companyId), before);
  // The baskets stand in the default location although most of the coffee came out of the cellar.
  const { body: shelves } = await session.get(`/api/inventory/stock?product_id=${shop.basket}`);
  assert.deepEqual(
    shelves.map((row: any) => [row.location_name, Number(row.quantity_on_hand), row.total_value]),
    [['Shop', 10, 95.65]],
  );

  const { body: listed } = await session.get(`${path}/build-history`);
  // The number is still the first one, although a build was refused before: a refusal uses up no
  // number.
  assert.deepEqual(
    listed.history.map((entry: any) => [entry.id, entry.transaction_type, entry.reference_number, entry.notes]),
    [[built.transaction_id, 'Assembly Build', 'BLD-0001', 'For Mother’s Day']],
  );
  // Both requests are sent as the list is built and only then awaited in turn. Either one would
  // take the ledger entry away from under its build.
  for (const call of [
    session.delete(`/api/transactions/${built.transaction_id}`),
    session.post(`/api/transactions/${built.transaction_id}/void`),
  ])
    await expectRefusal(call, 400, /belongs to build BLD-0001/);

  // The receipt was wrong: what the parts really cost is a cost by now, and stock and books still agree.
  assert.equal((await session.delete(`/api/inventory/receipts/${first.id}`)).status, 200);
  // Exactly what the build took from each shelf is received again, now at 6 a piece for coffee,
  // which brings the parts to zero.
  await receive([coffee, shop.shop, 6, 6], [coffee, cellar, 14, 6], [ribbon, cellar, 5, 0.33]);
  assert.deepEqual(await readStock(companyId), { Basket: [10, 95.65], Coffee: [0, 0], Ribbon: [0, 0] });
  // Twenty coffee at 6 cost 120 instead of 94. The difference of 26 is an expense, while the
  // baskets keep their 95.65.
  assert.equal((await readBalances(companyId))['Cost of Goods Sold'], 26);

  await checkReview(companyId);
  // The lock date is the build date itself, so this shows that the locked period includes its last
  // day.
  await query("UPDATE companies SET lock_date = '2025-02-01' WHERE id = $1", [companyId]);
  // No parts are left either, but the date is checked before the stock, so the lock is what gets
  // reported.
  await expectRefusal(build({ quantity: 1 }), 403, /lock date/);
  await expectRefusal(elsewhere.post(`${path}/build`, { quantity: 1 }), 404, 'Assembly not found');
});

test('recipes of a file are matched by path, number or name, and written where all lines are good', async () => {
  const { session, path, coffee, basket, ribbon, add, setRecipe } = await openShop();
  const crate = await add('Crate', { product_type: 'inventory_assembly' });
  const box = await add('Box', { product_type: 'inventory_assembly' });
  // Its full name is "Crate:Coffee", so a plain "Coffee" still finds the first one by full name.
  await add('Coffee', { parent_id: crate, is_active: false });
  // Two active items share the full name "Tin", and the SKU of one does not settle which of them
  // is meant.
  await add('Tin', { sku: 'T-1' });
  await add('Tin');
  await setRecipe([coffee, 1]);
  const row = (assembly: string, component: string, quantity = '1', yield_percent: string | null = null) => ({
    ...{ assembly, component, quantity, yield_percent },
  });
  const send = (commit: boolean, ...rows: object[]) =>
    session.post('/api/assembly-components/import', { rows, commit });
  // Flattens an assembly to its label, readiness and own problem, followed by one entry for each
  // of its lines.
  const problems = ({ assemblies }: any) =>
    assemblies.map(({ label, ready, problem, lines }: any) => [
      ...[label, ready, problem],
      ...lines.map((line: any) => line.problem),
    ]);

  // The first two rows differ in case and blanks but must end up in one recipe. The line without a
  // name also has a zero quantity, and only the blank name is reported.
  const file = [
    row(' basket', 'r-1', '3.50', '95%'),
    row('BASKET', 'Coffee', '1,000'),
    row('Crate', 'Tin'),
    row('Crate', 'Bag'),
    row('Crate', '', '0'),
    row('Box', 'Coffee', '0'),
    row('Ribbon', 'Coffee'),
  ];
  const { body: tried } = await send(false, ...file);
  assert.deepEqual(problems(tried), [
    ['basket', true, null, null, null],
    [...['Crate', false, null, '"Tin" matches 2 items — use the full name'], ...['no item named "Bag"', 'blank name']],
    ['Box', false, null, 'Every component needs a quantity above zero, with at most four decimals'],
    ['Ribbon', false, '"Ribbon" is not an assembly', null],
  ]);
  assert.deepEqual([tried.imported, tried.summary.assemblies_ready], [false, 1]);
  // The comma in 0,125 is a decimal one, so the point in 1.250 groups thousands and gives 1250.
  // The missing yield is null, which Number turns into 0.
  const { body: european } = await send(
    false,
    row('Basket', 'Coffee', '0,125', '97,5 %'),
    row('Basket', 'r-1', '1.250'),
  );
  assert.deepEqual(
    european.assemblies[0].lines.map((line: any) => [Number(line.quantity), Number(line.yield_percent)]),
    [
      [0.125, 97.5],
      [1250, 0],
    ],
  );
  const recipe = async () =>
    (await session.get(`${path}/assembly-components`)).body.components.map((line: any) => [
      ...[line.component_product_id, Number(line.quantity_per_unit), line.yield_percent],
    ]);
  // Still the recipe set by hand: neither trial run above has written anything.
  assert.deepEqual(await recipe(), [[coffee, 1, null]]);
  // One good assembly is enough for the import to go ahead; those with problems are left out.
  assert.equal((await send(true, ...file)).body.imported, true);
  const imported = [
    [ribbon, 3.5, '95.0000'],
    [coffee, 1000, null],
  ];
  assert.deepEqual(await recipe(), imported);

  // Each is fine alone, but together they would hold each other.
  const { body: looped } = await send(true, row('Basket', 'Crate'), row('Crate', 'Box'), row('Box', 'Basket'));
  assert.deepEqual([looped.imported, typeof looped.error], [false, 'string']);
  assert.deepEqual(await recipe(), imported);
  // Makes Crate hold the basket, so that the next import must judge the recipes as they will be
  // and not as they are stored.
  await session.put(`/api/products/${crate}/assembly-components`, { components: [{ component_product_id: basket }] });
  // Crate no longer needs the basket, so that the basket may take it in.
  assert.equal((await send(true, row('Basket', 'Crate'), row('Crate', 'Box'))).body.summary.assemblies_ready, 2);
  // Basket now holds Crate and Crate holds Box, so a basket in Box would close a loop of three.
  await expectRefusal(
    session.put(`/api/products/${box}/assembly-components`, { components: [{ component_product_id: basket }] }),
    400,
    /cannot contain itself/,
  );
  await expectRefusal(send(false), 400, 'The file has no data rows.');
});

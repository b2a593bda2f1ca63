/*
 * Runs the goods of documents through real books in a test database and compares stock, cost and
 * entries with sums worked out by hand. Each test opens its own shop, whose helpers buy, sell and
 * take back under a document number. Calling a helper again with the same number edits that
 * document, and an empty list of lines takes its goods away. Stock reads as quantity and value in
 * whole currency, while `costCents` is in cents. The steps of a test build on each other, so their
 * order counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { readStock } from '../../../../tools/testing/stock.ts';
import { query } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { deleteEntriesOf, deleteTransaction } from '../../../ledger/server/journal/journal-delete.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import type { CostingMethod } from '../../common/products.ts';
import { area as inventory } from '../entry.ts';
import { moveDocumentGoods, relieveStockForConnectorSale } from './document-goods.ts';
import { readGoods } from './goods.ts';

useTestDatabase();

/**
 * The amount is for the whole line, not for one piece: 6 mugs for 60 cost 10 each. Sales and
 * returns leave it out, as their cost comes from the stock. Quantities may be text to give
 * decimals as a document would.
 */
type Lines = [product: string, quantity: number | string, amount?: number][];

/** A shop that sells mugs and pens; services are no goods. */
async function openShop(method: CostingMethod = 'FIFO') {
  // Mug and Pen have a standard cost of 9 and 0.5. The purchases below mostly use other prices, so
  // the results show which of the two was taken.
  const { companyId, accounts } = await openBooks();
  const { rows } = await query<{ id: number; name: string }>(
    `INSERT INTO products (company_id, name, unit_price, cost, track_inventory)
     VALUES ($1, 'Mug', 20, 9, true), ($1, 'Pen', 2, 0.5, true), ($1, 'Advice', 100, NULL, false) RETURNING id, name`,
    [companyId],
  );
  await query('INSERT INTO inventory_settings (company_id, costing_method) VALUES ($1, $2)', [companyId, method]);
  const products = Object.fromEntries(rows.map((product) => [product.name, product.id]));
  const linesOf = (lines: Lines) =>
    lines.map(([name, quantity, amount]) => ({
      product_id: products[name]!,
      quantity: String(quantity),
      amount: String(amount ?? 0),
    }));
  // The number is built from type and id, so invoice 7 is 'INVOICE-7' in the entries.
  const documentOf = (type: string, id: number, date: string) => ({
    ...{ companyId, userId: null, owner: { type, id }, number: `${type.toUpperCase()}-${id}`, date },
  });
  return {
    companyId,
    accounts,
    products,
    sell: (id: number, lines: Lines, date = '2025-03-01', class_id: number | null = null) =>
      journalTransaction((client) => {
        const document = { ...documentOf('invoice', id, date), tags: { class_id, location_id: null } };
        return moveDocumentGoods(client, document, 'sold', linesOf(lines));
      }),
    takeBack: (id: number, lines: Lines, date = '2025-03-01') =>
      journalTransaction((client) =>
        moveDocumentGoods(client, documentOf('credit memo', id, date), 'returned', linesOf(lines)),
      ),
    /** As a bill does: its own entry puts the goods on their inventory account. */
    buy: (id: number, lines: Lines, date = '2025-03-01') =>
      journalTransaction(async (client) => {
        // The goods are moved first and then the bill's entry is replaced. Only entries owned by
        // the bill are deleted, so corrections that the move posted for sales remain.
        const document = documentOf('bill', id, date);
        // Read anew for each purchase, because a product may have got another inventory account
        // since the last one.
        const goods = await readGoods(client, companyId, Object.values(products));
        await moveDocumentGoods(client, document, 'received', linesOf(lines));
        await deleteEntriesOf(client, companyId, document.owner);
        const entryLines = lines.flatMap(([name, , amount]) => [
          { account_id: goods.get(products[name]!)!.inventoryAccountId, debit: amount },
          { account_id: accounts.Checking, credit: amount },
        ]);
        const header = { transaction_date: date, owner: document.owner };
        // A bill without lines keeps no entry, which is how a test takes a purchase back.
        if (lines.length > 0) await createTransaction(companyId, null, header, entryLines, client);
      }),
    stock: () => readStock(companyId),
    // An account that nothing was posted to may be missing from the balances, hence the 0.
    costOfGoods: async () => (await readBalances(companyId))['Cost of Goods Sold'] ?? 0,
  };
}

test('goods leave by the costing method, and an edited sale changes only what it changes', async () => {
  // Two purchases of 6 mugs, at 10 and at 15. FIFO takes the first six for 60 and LIFO the last
  // six for 90. The average is 150 / 12 = 12.5 each, so 75.
  for (const [method, cost] of [
    ['FIFO', 60],
    ['LIFO', 90],
    ['AVERAGE', 75],
  ] as const) {
    const { buy, sell, stock, costOfGoods } = await openShop(method);
    await buy(1, [['Mug', 6, 60]], '2025-01-01');
    await buy(2, [['Mug', 6, 90]], '2025-02-01');
    // Mugs stand on two lines with a service between them: both lines must count as 6 together,
    // and the service must add neither cost nor a warning.
    const sale = await sell(1, [
      ['Mug', 4],
      ['Advice', 1],
      ['Mug', 2],
    ]);
    assert.deepEqual([sale.costCents, sale.warnings], [cost * 100, []], method);
    assert.deepEqual(await stock(), { Mug: [6, 150 - cost] });

    // Dearer mugs come in before the sale is edited. If its goods were picked anew, LIFO would now
    // take six at 20 and cost 120.
    await buy(3, [['Mug', 10, 200]]);
    await sell(1, [['Mug', 6]], '2025-03-02');
    assert.equal(await costOfGoods(), cost, 'the same goods keep their cost');
    // A pen joins the sale. None was ever bought, so it costs its standard 0.50, while the mugs
    // stay as they were.
    assert.equal(
      (
        await sell(1, [
          ['Mug', 6],
          ['Pen', 1],
        ])
      ).costCents,
      cost * 100 + 50,
    );
    await sell(1, []);
    // All 22 mugs are back at what was paid: 60 + 90 + 200 = 350.
    assert.deepEqual([await costOfGoods(), await stock()], [0, { Mug: [22, 350], Pen: [0, 0] }]);
  }
});

test('goods sold before they came in cost what the next ones do, in the books of their own sale', async () => {
  const { companyId, buy, sell, stock, costOfGoods } = await openShop();
  const { rows: classes } = await query<{ id: number }>(
    "INSERT INTO classes (company_id, name) VALUES ($1, 'Shop'), ($1, 'Online') RETURNING id",
    [companyId],
  );
  const [shop, online] = classes.map((each) => each.id) as [number, number];
  await buy(1, [['Mug', 3, 30]]);
  // Three of the 5.5 mugs are there for 30. The missing 2.5 are taken at the same 10 each, not at
  // the standard 9, which makes 55.00 and leaves the stock at -25.
  const { warnings, costCents } = await sell(7, [['Mug', '5.5']], '2025-03-01', shop);
  assert.deepEqual([warnings, costCents], [['Mug: 2.5 of 5.5 were not in stock.'], 5500]);
  assert.deepEqual(await stock(), { Mug: [-2.5, -25] });
  await buy(2, [['Mug', 2, 24]], '2025-04-01');
  await buy(3, [['Mug', 4, 40]], '2025-04-02');
  // The first bill covers 2 missing mugs at 12 instead of 10, so the sale costs 4 more. The second
  // covers the last half at 10, which changes nothing, and 3.5 mugs remain for 35. Of the 94 paid,
  // 59 is cost.
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [3.5, 35] }, 59]);

  const costEntries = async () => {
    const { rows } = await query(
      `SELECT transaction_date, reference_number, total_amount, class_id FROM transactions
       WHERE company_id = $1 AND owner_type = 'invoice' ORDER BY id`,
      [companyId],
    );
    return rows.map((entry) => Object.values(entry));
  };
  // The correction is an entry of its own, on the day of the bill but with the number and class of
  // the sale. The bill that changed no cost left none.
  assert.deepEqual(await costEntries(), [
    ['2025-03-01', 'INVOICE-7', '55.00', shop],
    ['2025-04-01', 'INVOICE-7', '4.00', shop],
  ]);
  // The bill was dated wrongly: what it corrects moves along, never to before the sale.
  for (const [billed, corrected] of [
    ['2025-05-10', '2025-05-10'],
    ['2025-02-10', '2025-03-01'],
  ] as const) {
    // Buying under number 2 again only gives the same bill another date. The second date lies
    // before the sale, so the correction stops at 2025-03-01.
    await buy(2, [['Mug', 2, 24]], billed);
    assert.equal((await costEntries())[1]![0], corrected);
  }
  await sell(7, [['Mug', '5.5']], '2025-03-02', online);
  // Editing the sale sums its cost up afresh, so the correction is now part of its one entry, with
  // the new day and class.
  assert.deepEqual(await costEntries(), [['2025-03-02', 'INVOICE-7', '59.00', online]]);
  await sell(7, []);
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [9, 94] }, 0]);
});

test('what comes back is worth its standard cost; exchanged goods do not move', async () => {
  const { buy, sell, takeBack, stock, costOfGoods } = await openShop();
  await buy(1, [['Mug', 10, 100]]);
  // Three out and three back in one document come to nothing, so stock and cost must stay
  // untouched.
  await sell(1, [
    ['Mug', 3],
    ['Mug', -3],
  ]);
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [10, 100] }, 0]);
  await sell(1, [['Mug', 10]]);
  // The mugs were bought at 10 but come back at the standard 9: 2 x 9 = 18, which leaves 100 - 18
  // = 82 as cost.
  assert.equal((await takeBack(1, [['Mug', 2]])).costCents, -1800);
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [2, 18] }, 82]);
  // The same number of another kind of document.
  await sell(1, []);
  // Invoice 1 gives back its 10 mugs for 100, while credit memo 1 keeps its 2 for 18. Documents
  // must be told apart by type as well as by number.
  assert.deepEqual(await stock(), { Mug: [12, 118] });
  await takeBack(1, []);
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [10, 100] }, 0]);
});

test('an average leaves every inventory account with what its own goods are worth', async () => {
  const { companyId, products, buy, sell, stock } = await openShop('AVERAGE');
  await buy(1, [['Mug', 10, 10]]);
  // The product gets a new inventory account between two purchases. The first ten mugs were booked
  // on the old one and the next ten go to the new one.
  await query(
    `WITH account AS (
       INSERT INTO accounts (company_id, account_name, account_type) VALUES ($1, 'Mugs', 'Inventory') RETURNING id
     ) UPDATE products SET asset_account_id = account.id FROM account WHERE products.id = $2`,
    [companyId, products.Mug],
  );
  await buy(2, [['Mug', 10, 30]]);
  await sell(1, [['Mug', 5]]);
  assert.deepEqual(await stock(), { Mug: [15, 30] });
  const { Inventory: before, Mugs: since } = await readBalances(companyId);
  // The average is 40 / 20 = 2 each. The five sold came from the first ten, so the old account
  // holds 5 x 2 = 10 and the new one 10 x 2 = 20, though 10 and 30 had been paid into them.
  assert.deepEqual([before, since], [10, 20]);
});

test('a bill keeps the lines whose goods were sold meanwhile', async () => {
  const { buy, sell, stock } = await openShop();
  await buy(1, [
    ['Mug', 2, 20],
    ['Pen', 4, 1],
  ]);
  await sell(1, [['Mug', 1]]);
  // Three ways to touch the line of a mug that is already sold: removing it, changing its amount
  // and changing its quantity. Each must be refused.
  for (const lines of [[], [['Mug', 2, 30]], [['Mug', 3, 20]]] as Lines[])
    await assert.rejects(buy(1, lines), /"Mug" was sold or used meanwhile/);
  // The mug line is the same but now comes second, and only the pens change. The edit must pass,
  // so lines cannot be compared by their position.
  await buy(1, [
    ['Pen', 5, 2],
    ['Mug', 2, 20],
  ]);
  assert.deepEqual(await stock(), { Mug: [1, 10], Pen: [5, 2] });
  await assert.rejects(buy(2, [['Mug', -1, 5]]), /needs a quantity above zero/);
});

test('a sale of a connector relieves stock on its own, and its goods come back with its entry', async () => {
  // Must run before the sales: at the end of the test, entries are voided and deleted through the
  // ledger alone, and the goods are expected to come back with them.
  inventory.connect!();
  const { companyId, accounts, products, buy, stock, costOfGoods } = await openShop();
  await buy(1, [['Mug', 2, 20]]);
  // The entry is made first, because its id is the reference under which the goods leave. Null
  // stands for a sale without goods, which must be answered with no cost and no warning.
  const sellAtCounter = async (quantity: string | null) => {
    const { id: referenceId } = await createTransaction(companyId, null, { transaction_date: '2025-03-02' }, [
      { account_id: accounts.Checking, debit: 60 },
      { account_id: accounts.Sales, credit: 60 },
    ]);
    const items = quantity === null ? [] : [{ product_id: products.Mug!, quantity }];
    const sale = { companyId, userId: null, referenceType: 'square_sale', referenceId, referencePrefix: 'SQ-', items };
    return { id: referenceId, answer: await relieveStockForConnectorSale(sale) };
  };
  const first = await sellAtCounter('3');
  // Two mugs are there at 10 and the missing one is taken at 10 as well, so the cost is 30. Here
  // `cogs` is in whole currency, not in cents.
  assert.deepEqual(first.answer, { cogs: 30, warnings: ['Mug: 1 of 3 were not in stock.'] });
  assert.deepEqual((await sellAtCounter(null)).answer, { cogs: 0, warnings: [] });
  const second = await sellAtCounter('1');
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [-2, -20] }, 40]);

  await journalTransaction((client) => voidEntry(client, companyId, null, first.id));
  // The three mugs of the first sale return. The second sale, which had found nothing in stock, is
  // now covered, so one mug for 10 is left and 10 remains as cost.
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [1, 10] }, 10]);
  await deleteTransaction(second.id, companyId);
  // This entry was voided already. Deleting it must not bring its goods back a second time, so the
  // stock ends at the 2 mugs bought.
  await deleteTransaction(first.id, companyId);
  assert.deepEqual([await stock(), await costOfGoods()], [{ Mug: [2, 20] }, 0]);
});

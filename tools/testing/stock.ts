// What must always hold of a company's goods, for tests of whatever moves them.
import assert from 'node:assert/strict';
import { query } from '../../app/frame/server/database.ts';
import { stockOnDaySql } from '../../app/inventory/server/stock/stock-on-day.ts';
import { readBalances } from './books.ts';

/**
 * Goods on hand and what they are worth, by product. Fails unless stock is the sum of its movements, and the inventory
 * accounts hold what the open layers are worth less what was sold short.
 */
export async function readStock(companyId: number): Promise<Record<string, [quantity: number, value: number]>> {
  await readBalances(companyId);
  // One row for each product and location. A use without a layer is a quantity sold short; its
  // quantity and cost are subtracted from the layers below. The casts to float make the driver
  // return numbers.
  const { rows: stock } = await query(
    `SELECT product_id, location_id, product.name, quantity_on_hand::float AS quantity, value_on_hand::float AS value,
       COALESCE((SELECT sum(quantity) FROM inventory_movements movement
         WHERE movement.product_id = stock.product_id AND movement.location_id = stock.location_id), 0)::float AS moved,
       COALESCE((SELECT sum(quantity_remaining) FROM inventory_layers layer
         WHERE layer.product_id = stock.product_id AND layer.location_id = stock.location_id), 0)::float AS layered,
       COALESCE((SELECT sum(value_remaining) FROM inventory_layers layer
         WHERE layer.product_id = stock.product_id AND layer.location_id = stock.location_id), 0)::float AS layers_value,
       COALESCE((SELECT sum(quantity) FROM inventory_layer_uses use
         WHERE use.product_id = stock.product_id AND use.location_id = stock.location_id AND layer_id IS NULL), 0)::float AS short,
       COALESCE((SELECT sum(cost) FROM inventory_layer_uses use
         WHERE use.product_id = stock.product_id AND use.location_id = stock.location_id AND layer_id IS NULL), 0)::float AS short_cost
     FROM inventory_stock stock JOIN products product ON product.id = stock.product_id
     WHERE stock.company_id = $1 ORDER BY product.name, location_id`,
    [companyId],
  );
  // With two sold short and no open layer, `layered` is 0 and `short` is 2, so the stock must be
  // -2. Rounding takes away what subtracting floats leaves behind, as in 0.3 - 0.1.
  for (const row of stock) {
    assert.equal(row.quantity, row.moved, `${row.name}: stock is the sum of its movements`);
    assert.equal(row.quantity, round(row.layered - row.short), `${row.name}: stock lies in layers`);
    assert.equal(row.value, round(row.layers_value - row.short_cost), `${row.name}: its value lies in layers`);
    assert.ok(row.layered === 0 || row.short === 0, `${row.name}: nothing is sold short while there is some`);
  }
  // The left join keeps inventory accounts without any layer, which must then have a balance of 0.
  // Costs of short sales enter as negative worth.
  const { rows: accounts } = await query(
    `SELECT account_name, balance::float, COALESCE(sum(worth), 0)::float AS worth
     FROM accounts LEFT JOIN (
       SELECT asset_account_id, value_remaining AS worth FROM inventory_layers
       UNION ALL
       SELECT asset_account_id, -cost FROM inventory_layer_uses WHERE layer_id IS NULL
     ) part ON part.asset_account_id = accounts.id
     WHERE company_id = $1 AND account_type = 'Inventory' GROUP BY accounts.id`,
    [companyId],
  );
  for (const { account_name: name, balance, worth } of accounts)
    assert.equal(balance, worth, `${name} holds the open layers less what was sold short`);
  await checkPastDays(companyId);
  // Adds up the locations of a product. The key is the name, so products of the same name in one
  // company would be summed together.
  const sums: Record<string, [number, number]> = {};
  for (const { name, quantity, value } of stock) {
    const [known, worth] = sums[name] ?? [0, 0];
    sums[name] = [round(known + quantity), round(worth + value)];
  }
  return sums;
}

/** What lay there on each day was worth what the inventory accounts held then. */
async function checkPastDays(companyId: number): Promise<void> {
  // Looks at days with a movement only and returns just those where the two values differ. The
  // ledger side sums all entries up to and including that day.
  const { rows } = await query(
    `SELECT day::text, worth::float, held::float
     FROM (SELECT DISTINCT movement_date AS day FROM inventory_movements WHERE company_id = $1) moved
     CROSS JOIN LATERAL (SELECT sum(value_on_hand) AS worth FROM ${stockOnDaySql('moved.day')} stock) valued
     CROSS JOIN LATERAL (
       SELECT COALESCE(sum(debit - credit), 0) AS held
       FROM transaction_entries line JOIN accounts account ON account.id = line.account_id
       WHERE account.company_id = $1 AND account_type = 'Inventory' AND transaction_date <= moved.day
     ) ledger
     WHERE worth <> held`,
    [companyId],
  );
  // Comparing with an empty list makes a failure print each differing day with both values.
  assert.deepEqual(rows, [], 'The stock of each day is worth what the books said then');
}

/**
 * Four decimals, enough to hide float noise while fractions of a cent still count.
 */
const round = (value: number) => Math.round(value * 10_000) / 10_000;

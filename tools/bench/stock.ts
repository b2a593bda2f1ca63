// How long a sale takes when its goods have a long history, and how soon people see what is in stock.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { timeClick } from './ledger-pages.ts';
import { measureInBrowser, openPage } from './pages.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

/**
 * Three goods with 200,000 movements each make 600,000 rows of history.
 */
const goodsCount = 3;
const movementsEach = 200_000;
const lineCount = 10;

/**
 * One after the other, so that neither measurement slows the other down.
 */
export async function run(): Promise<void> {
  await measureSale();
  await measureView();
}

/** The stock of 2,000 products at 5 locations. */
function measureView(): Promise<void> {
  // Fills the stock with SQL, then times the click in a browser. Each product is joined with each
  // location, which gives 10,000 rows. A product with id 2042 has 42 pieces at every location,
  // worth 42 × 7.25 = 304.50 there; an id that ends in 00 has none.
  return measureInBrowser(async (browser, url) => {
    const company = await (await register(url)).createCompany();
    await query(
      `WITH location AS (
         INSERT INTO inventory_locations (company_id, location_name) SELECT $1, 'Store ' || number FROM generate_series(1, 5) number
         RETURNING id
       ), product AS (
         INSERT INTO products (company_id, name, unit_price, track_inventory, reorder_point)
         SELECT $1, 'Part ' || number, 12.5, true, 10 FROM generate_series(1, 2000) number RETURNING id
       )
       INSERT INTO inventory_stock (company_id, product_id, location_id, quantity_on_hand, value_on_hand)
       SELECT $1, product.id, location.id, product.id % 100, product.id % 100 * 7.25 FROM product, location`,
      [company.companyId],
    );
    // Gives the planner current statistics for the tables just filled.
    await query('VACUUM ANALYZE');
    const times: number[] = [];
    // Each round opens a page on the settings and closes its whole browser context afterwards, so
    // no round finds the stock already loaded by the one before. The median is the fifth of nine
    // times.
    for (let run = 0; run < 9; run++) {
      const page = await openPage(browser, `${url}/?view=settings`, company);
      // A row counts once its table body is no longer marked aria-busy, so rows shown during
      // loading don't stop the clock.
      const rows = '#inventoryDashboardView tbody:not([aria-busy]) tr[data-id]';
      times.push(await timeClick(page, '.sidebar-item[data-section="inventory"]', rows));
      await page.context().close();
    }
    const what = 'From the click to the stock of 2,000 products at 5 locations';
    report({ what, value: median(times), unit: 'ms', atMost: 300 });
  });
}

/**
 * Products, their history and the customer are all in place before the clock starts; what is timed
 * is the posting of the same invoice again and again. Its ten lines are three goods and seven
 * services, each 2 × 10, so 200 in all.
 */
async function measureSale(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  const goods = await createProducts(company, goodsCount, true);
  const services = await createProducts(company, lineCount - goodsCount, false);
  await fillStock(company, goods);

  const { id: customerId } = (await company.post('/api/customers', { customerName: 'Regular' })).body;
  const items = [...goods, ...services].map((product_id) => ({ product_id, quantity: 2, unit_price: 10 }));
  const invoice = { customer_id: customerId, invoice_date: today, items };
  const what = `Posting an invoice of ${lineCount} lines, ${goodsCount} of them goods with ${movementsEach} movements each`;
  report({
    what,
    value: await medianMs(30, () => succeed(company.post('/api/invoices', invoice))),
    unit: 'ms',
    atMost: 150,
  });
  await closeDatabase();
  await stop();
}

/**
 * The date in UTC, set when the module loads and so before run can be called.
 */
const today = new Date().toISOString().slice(0, 10);

/**
 * Creates the products one by one and returns their ids in that order. The flag is part of the
 * name because both calls count from 0: "Product true 0" and "Product false 0" stay apart.
 */
async function createProducts(company: CompanySession, count: number, track_inventory: boolean): Promise<number[]> {
  const ids: number[] = [];
  for (let number = 0; number < count; number++) {
    const product = { name: `Product ${track_inventory} ${number}`, unit_price: 10, cost: 5, track_inventory };
    ids.push((await succeed(company.post('/api/products', product))).id);
  }
  return ids;
}

/**
 * Returns the body of an answer below 300 and throws otherwise, so that a refused invoice isn't
 * timed as a posted one.
 */
async function succeed(call: ReturnType<CompanySession['post']>): Promise<any> {
  const { status, body } = await call;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}

/** Gives each product a receipt and a sale in turns, and at the end a thousand receipts that are still on the shelf. */
async function fillStock(company: CompanySession, productIds: readonly number[]): Promise<void> {
  const { companyId } = company;
  const { id: locationId } = await succeed(company.post('/api/inventory/locations', { location_name: 'Shop' }));
  const items = productIds.map((product_id) => ({ product_id, location_id: locationId, quantity: 1, unit_cost: 5 }));
  // Must come before the UPDATE below, which adds to rows of stock but creates none. This first
  // receipt goes through the API, one piece of each product at 5.
  await succeed(company.post('/api/inventory/receive', { items }));
  await query(fillStatement, [companyId, productIds, locationId, movementsEach]);
  // Brings the stock in line with the movements written past the API. Of 200,000 per product, the
  // first 199,000 cancel out in pairs; the last 1,000 are receipts of 10, so 10,000 pieces at 5
  // make 50,000.
  await query(
    `UPDATE inventory_stock SET quantity_on_hand = quantity_on_hand + 10000, value_on_hand = value_on_hand + 50000
     WHERE company_id = $1`,
    [companyId],
  );
  await settleBooks();
}

/**
 * One statement writes movements, layers and uses, each part reading the RETURNING rows of the one
 * before, since new rows can't be seen in the tables until it ends. Even numbers receive 10 and
 * odd ones take 10 out, up to the last thousand. The reference is the negative number, which pairs
 * each sale with the receipt before it: sale 5 has -5, and -5 + 1 = -4 is receipt 4. A thousand
 * movements share a date, from 1,000 to 801 days ago.
 */
const fillStatement = `
  WITH movement AS (
    INSERT INTO inventory_movements (
      company_id, product_id, location_id, movement_type, quantity, unit_cost, value, reference_type, reference_id, movement_date
    )
    SELECT $1, product_id, $3, 'receipt', CASE WHEN number % 2 = 0 OR number > $4::integer - 1000 THEN 10 ELSE -10 END, 5, 50,
      'receipt', -number, current_date - 1000 + number / 1000
    FROM unnest($2::integer[]) AS product_id, generate_series(0, $4::integer - 1) AS number
    RETURNING *
  ), layer AS (
    INSERT INTO inventory_layers (
      company_id, product_id, location_id, receipt_date, layer_date, original_quantity, quantity_remaining, unit_cost,
      value_remaining, asset_account_id, reference_type, reference_id, movement_id
    )
    SELECT company_id, product_id, location_id, movement_date, movement_date, 10, is_open * 10, 5, is_open * 50,
      (SELECT inventory_asset_account_id FROM inventory_settings WHERE company_id = $1), reference_type, reference_id, id
    FROM movement CROSS JOIN LATERAL (SELECT CASE WHEN -reference_id > $4::integer - 1000 THEN 1 ELSE 0 END AS is_open) state
    WHERE quantity > 0
    RETURNING *
  )
  INSERT INTO inventory_layer_uses (company_id, movement_id, product_id, location_id, layer_id, quantity, cost, asset_account_id)
  SELECT sale.company_id, sale.id, sale.product_id, sale.location_id, layer.id, 10, 50, layer.asset_account_id
  FROM movement sale JOIN layer ON layer.product_id = sale.product_id AND layer.reference_id = sale.reference_id + 1
  WHERE sale.quantity < 0`;

// What is in stock, what it is worth, and how adjustments changed it.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { stockOnDaySql } from '../../../inventory/server/stock/stock-on-day.ts';
import { type ReportCall, readPeriod, readReportDate } from '../engine/report-scope.ts';

/**
 * One product at one location. `unitCost` is the value divided by the quantity, to four decimals,
 * and not the cost noted on the product: 9.50 for 4 pieces gives 2.375.
 */
interface ValuedProduct {
  productId: number;
  productName: string;
  sku: string | null;
  quantity: number;
  unitCost: number;
  totalValue: number;
}

/** The stock of that day at what it had cost: the sum is that of the inventory accounts. */
export async function inventoryValuationHandler(call: ReportCall) {
  const { companyId, query } = call;
  const day = readReportDate(call, 'asOfDate');
  // There is no default day here: a valuation without a date is refused.
  if (!day) throw badRequest('As-of date (asOfDate) is required');
  // A quantity of 0 would divide by zero; NULLIF makes that NULL and COALESCE a unit cost of 0,
  // while the value still counts. Locations that are closed and products whose stock isn't tracked
  // are left out.
  const { rows } = await database.query<ValuedProduct & { locationId: number; locationName: string }>(
    `SELECT location.id AS "locationId", location_name AS "locationName", product.id AS "productId", name AS "productName", sku,
       quantity_on_hand::float8 AS quantity, COALESCE(round(value_on_hand / NULLIF(quantity_on_hand, 0), 4), 0)::float8 AS "unitCost",
       value_on_hand::float8 AS "totalValue"
     FROM ${stockOnDaySql('$2::date')} stock
     JOIN inventory_locations location ON location.id = stock.location_id AND location.is_active
     JOIN products product ON product.id = stock.product_id AND track_inventory
     -- Until goods came in that were sold before, their estimated cost may leave a value without a quantity.
     WHERE stock.company_id = $1 AND (quantity_on_hand <> 0 OR value_on_hand <> 0)
     ORDER BY location_name, location.id, name, product.id`,
    [companyId, day],
  );
  // Grouped by id, as two locations may bear the same name. The groups keep the order of the
  // query, and each has at least one row, so `stock[0]` exists.
  const locations = [...Map.groupBy(rows, (row) => row.locationId).values()].map((stock) => ({
    locationId: stock[0]!.locationId,
    locationName: stock[0]!.locationName,
    products: stock.map(({ locationId: _id, locationName: _name, ...product }) => product),
    subtotal: sumOf(stock),
  }));
  return { asOfDate: query.asOfDate, locations, totalValue: sumOf(rows) };
}

/**
 * Added up in whole cents, so that fractions don't drift: 0.10 and 0.20 are 10 + 20 = 30 cents,
 * exactly 0.30.
 */
const sumOf = (products: readonly ValuedProduct[]) =>
  centsToNumber(products.reduce((sum, product) => sum + toCents(product.totalValue)!, 0));

interface StockRow {
  quantityOnHand: number;
  reorderPoint: number | null;
  locationName: string;
}

/** Every product that is kept in stock at every active location, also where there is none of it. */
export async function stockStatusHandler({ companyId, query }: ReportCall) {
  // null stands for all locations. An id that can't be read becomes 0 instead, so that a mistyped
  // one doesn't widen the report to every location.
  const locationId = query.locationId ? (readId(query.locationId) ?? 0) : null;
  // Products are paired with locations first and stock is joined on the left, which gives a pair
  // without a stock row the quantity 0.
  const { rows: products } = await database.query<StockRow>(
    `SELECT product.id AS "productId", product.name AS "productName", sku, COALESCE(sum(quantity_on_hand), 0)::float8 AS "quantityOnHand",
       product.reorder_point::float8 AS "reorderPoint", reorder_quantity::float8 AS "reorderQuantity",
       location_name AS "locationName"
     FROM products product JOIN inventory_locations location ON location.company_id = product.company_id AND location.is_active
     LEFT JOIN inventory_stock stock ON stock.product_id = product.id AND stock.location_id = location.id
     WHERE product.company_id = $1 AND track_inventory AND ($2::integer IS NULL OR location.id = $2)
     GROUP BY product.id, location_name ORDER BY product.name, product.id, location_name`,
    [companyId, locationId],
  );
  // Without a reorder point, or with 0, nothing is ever low. Reaching the point is enough: 10
  // pieces at a point of 10 count.
  const isLow = ({ reorderPoint, quantityOnHand }: StockRow) =>
    (reorderPoint ?? 0) > 0 && quantityOnHand <= reorderPoint!;
  // With one location chosen all rows bear its name, so the first will do; without rows there is
  // none to take it from.
  return {
    locationName: locationId === null ? null : (products[0]?.locationName ?? 'Unknown'),
    products,
    summary: { totalProducts: products.length, productsNeedingReorder: products.filter(isLow).length },
  };
}

export async function inventoryActivityHandler(call: ReportCall) {
  const { dateFrom, dateTo } = call.query;
  // Checked on the raw query before `readPeriod`. The answer repeats the dates as they were sent,
  // the statement gets those that were read.
  if (!dateFrom || !dateTo) throw badRequest('Date range (dateFrom and dateTo) is required');
  const { from, to } = readPeriod(call);
  // One row for each item, so an adjustment of three products gives three. Only posted ones count,
  // and both end days belong to the period.
  const { rows: activities } = await database.query(
    `SELECT adjustment_date AS "adjustmentDate", adjustment_type AS "adjustmentType", reason,
       quantity_change::float8 AS "quantityChange", name AS "productName", sku, location_name AS "locationName"
     FROM inventory_adjustments adjustment
     JOIN inventory_adjustment_items item ON item.adjustment_id = adjustment.id
     JOIN products product ON product.id = item.product_id
     JOIN inventory_locations location ON location.id = adjustment.location_id
     WHERE adjustment.company_id = $1 AND status = 'posted' AND adjustment_date BETWEEN $2 AND $3
     ORDER BY adjustment_date DESC, adjustment.id DESC, item.id`,
    [call.companyId, from, to],
  );
  return { dateFrom, dateTo, activities };
}

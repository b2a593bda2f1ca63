// What lies where, and how it came and went.
import { isEmptyField, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { paginationOf, readPaging } from '../../../frame/server/paging.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { StockMovement, StockPage, StockRow, StockSummary } from '../../common/stock.ts';
import { stockOnDaySql } from './stock-on-day.ts';

type Filters = Record<string, string | undefined>;

/** A filter's id: null when there is none, 0 when it is nobody's. */
const idOf = (value: string | undefined) => (value ? (readId(value) ?? 0) : null);

/** Those of a day where the filters name one as `asOfDate`. All rows, or with `page` or `limit` some of them and the sums over all. Goods are worth what they had cost. */
export async function readStock(client: Runner, companyId: number, filters: Filters): Promise<StockRow[] | StockPage> {
  // The order is that of $1 to $5 in `listedStock`. The full list, the page and the sums all take
  // these same values, so the sums describe the same rows that the pages are cut from.
  const wanted = [
    companyId,
    idOf(filters.location_id),
    idOf(filters.product_id),
    filters.needs_reorder === 'true',
    readDay(filters.asOfDate),
  ];
  if (!filters.page && !filters.limit) {
    const { rows } = await client.query<StockRow>(`${listedStock} SELECT * FROM listed ${stockOrder}`, wanted);
    return rows;
  }
  const paging = readPaging(filters);
  // $6 and $7 follow the five shared values. Page 3 with 50 rows a page skips (3 - 1) * 50 = 100
  // rows.
  const { rows: stock } = await client.query<StockRow>(
    `${listedStock} SELECT * FROM listed ${stockOrder} LIMIT $6 OFFSET $7`,
    [...wanted, paging.pageSize, (paging.page - 1) * paging.pageSize],
  );
  // There is no LIMIT here, so the sums cover every page. A product that lies in two locations
  // counts as two rows but as one product. `locations` counts all locations of the company,
  // whatever the filters say.
  const { rows: sums } = await client.query<StockSummary & { row_count: number }>(
    `${listedStock}
     SELECT count(*)::integer AS row_count, COALESCE(round(sum(total_value)::numeric, 2), 0)::float8 AS total_value,
       count(DISTINCT product_id)::integer AS products, count(*) FILTER (WHERE needs_reorder)::integer AS needing_reorder,
       (SELECT count(*) FROM inventory_locations WHERE company_id = $1)::integer AS locations
     FROM listed`,
    wanted,
  );
  // An aggregate without GROUP BY returns one row even when nothing matches, so `sums[0]` exists,
  // and COALESCE makes its total 0 instead of null. The row count goes to the pagination and stays
  // out of the summary.
  const { row_count: count, ...summary } = sums[0]!;
  return { stock, pagination: paginationOf(paging, count), summary };
}

/**
 * A blank filter gives null, which means the stock as it stands now. Only the first ten characters
 * are handed on, the day without a time.
 */
function readDay(value: string | undefined): string | null {
  if (isEmptyField(value)) return null;
  if (validateDate(value, todayLocal())) return value!.slice(0, 10);
  throw badRequest('asOfDate must be a day of the calendar');
}

/**
 * `needs_reorder` is worked out in a first step because a WHERE can't use a name from its own
 * select list. A location's reorder point goes before the product's, even when it is 0: 0 at the
 * location and 20 at the product give no warning. The average is 0 for an empty shelf, which
 * avoids dividing by zero; 7 pieces worth 10.00 give 1.4286. With $5 null no movement counts as
 * later, so nothing is taken off today's stock.
 */
const listedStock = `
  WITH compared AS (
    SELECT stock.company_id, stock.product_id, stock.location_id, stock.quantity_on_hand, stock.reorder_point,
      stock.last_movement_date, stock.updated_at,
      product.name AS product_name, product.sku, product.track_inventory, location.location_name, location.location_code,
      CASE WHEN quantity_on_hand = 0 THEN 0 ELSE round(value_on_hand / quantity_on_hand, 4) END AS average_cost,
      value_on_hand::float8 AS total_value,
      0 AS quantity_allocated, quantity_on_hand AS quantity_available, 0 AS quantity_on_order,
      COALESCE(stock.reorder_point, product.reorder_point, 0) > 0
        AND quantity_on_hand <= COALESCE(stock.reorder_point, product.reorder_point) AS needs_reorder
    FROM ${stockOnDaySql('$5::date')} stock
    JOIN products product ON product.id = stock.product_id
    JOIN inventory_locations location ON location.id = stock.location_id
    WHERE stock.company_id = $1 AND ($2::integer IS NULL OR stock.location_id = $2)
      AND ($3::integer IS NULL OR stock.product_id = $3)
  ), listed AS (
    SELECT * FROM compared WHERE needs_reorder OR NOT $4
  )`;
/**
 * `product_id` settles the order of products that share a name, so that they don't change places
 * between one page and the next.
 */
const stockOrder = 'ORDER BY product_name, location_name, product_id';

/**
 * The limit applies after the filters. Where more movements match, the oldest are left out, and a
 * narrower range of days brings them back.
 */
const mostMovements = 1000;

/** The newest movements first. */
export async function readMovementHistory(
  client: Runner,
  companyId: number,
  filters: Filters,
): Promise<StockMovement[]> {
  // Users are joined with LEFT JOIN so that a movement without a known user still appears. Both
  // ends of the date range are included. Movements of the same day are ordered by id, the later
  // one first. An empty text in a filter becomes null and then filters nothing.
  const { rows } = await client.query<StockMovement>(
    `SELECT movement.*, product.name AS product_name, product.sku, location.location_name,
       person.username AS created_by_username
     FROM inventory_movements movement
     JOIN products product ON product.id = movement.product_id
     JOIN inventory_locations location ON location.id = movement.location_id
     LEFT JOIN users person ON person.id = movement.created_by
     WHERE movement.company_id = $1 AND ($2::integer IS NULL OR movement.location_id = $2)
       AND ($3::integer IS NULL OR movement.product_id = $3) AND ($4::text IS NULL OR movement.movement_type = $4)
       AND ($5::date IS NULL OR movement.movement_date >= $5) AND ($6::date IS NULL OR movement.movement_date <= $6)
     ORDER BY movement.movement_date DESC, movement.id DESC LIMIT ${mostMovements}`,
    [
      companyId,
      idOf(filters.location_id),
      idOf(filters.product_id),
      filters.movement_type || null,
      filters.start_date || null,
      filters.end_date || null,
    ],
  );
  return rows;
}

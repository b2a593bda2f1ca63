// What lies where, and how it came and went.
import type { Runner } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';

type Filters = Record<string, string | undefined>;

/** A filter's id: null when there is none, 0 when it is nobody's. */
const idOf = (value: string | undefined) => (value ? (readId(value) ?? 0) : null);

/** Goods are valued at the standard cost of their product, which people know and can set. */
export async function readStock(client: Runner, companyId: number, filters: Filters): Promise<object[]> {
  const { rows } = await client.query(
    `SELECT * FROM (
       SELECT stock.company_id, stock.product_id, stock.location_id, stock.quantity_on_hand, stock.reorder_point,
         stock.last_movement_date, stock.updated_at,
         product.name AS product_name, product.sku, product.track_inventory, location.location_name, location.location_code,
         COALESCE(product.cost, 0) AS average_cost,
         round(stock.quantity_on_hand * COALESCE(product.cost, 0), 2)::float AS total_value,
         0 AS quantity_allocated, stock.quantity_on_hand AS quantity_available, 0 AS quantity_on_order,
         COALESCE(stock.reorder_point, product.reorder_point, 0) > 0
           AND stock.quantity_on_hand <= COALESCE(stock.reorder_point, product.reorder_point) AS needs_reorder
       FROM inventory_stock stock
       JOIN products product ON product.id = stock.product_id
       JOIN inventory_locations location ON location.id = stock.location_id
       WHERE stock.company_id = $1 AND ($2::integer IS NULL OR stock.location_id = $2)
         AND ($3::integer IS NULL OR stock.product_id = $3)
     ) listed
     WHERE needs_reorder OR NOT $4
     ORDER BY product_name, location_name, product_id`,
    [companyId, idOf(filters.location_id), idOf(filters.product_id), filters.needs_reorder === 'true'],
  );
  return rows;
}

const mostMovements = 1000;

/** The newest movements first. */
export async function readMovementHistory(client: Runner, companyId: number, filters: Filters): Promise<object[]> {
  const { rows } = await client.query(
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

// What building an assembly takes out of stock, and what that will cost.
import { readDecimal } from '../../../frame/common/body-columns.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { BuildLine, BuildPreview } from '../../common/assemblies.ts';

/**
 * Only reads and locks nothing, so its answer holds for the moment; a build looks at the stock
 * again after locking it.
 */
export async function previewBuild(
  client: Runner,
  companyId: number,
  id: number,
  wanted: unknown,
): Promise<BuildPreview> {
  // Only a missing quantity becomes one. An empty text is not nullish, counts as 0 and is refused.
  const quantity = readBuildQuantity(wanted ?? '1');
  const { name } = await readAssembly(client, companyId, id);
  const { lines, totalCost, unitCost } = await readBuildLines(client, id, quantity);
  const shortages = lines.filter((line) => line.is_short);
  return {
    assembly_id: id,
    assembly_name: name,
    build_quantity: Number(quantity),
    lines,
    unit_cost: unitCost,
    total_cost: totalCost,
    can_build: lines.length > 0 && shortages.length === 0,
    shortages,
  };
}

/** A decimal of at most four places, as stock is kept. */
export function readBuildQuantity(value: unknown): string {
  // Written as a negation so that NaN, as from "abc", is refused together with zero and negative
  // numbers.
  if (!(Number(value) > 0)) throw badRequest('quantity must be > 0');
  const quantity = readDecimal(value, { digits: 15, decimals: 4 });
  if (quantity === null) throw badRequest('A quantity can have at most four decimals');
  return quantity;
}

/**
 * A product of another company is reported as missing, one of another kind as a bad request.
 */
export async function readAssembly(client: Runner, companyId: number, id: number): Promise<{ name: string }> {
  const { rows } = await client.query<{ name: string; product_type: string }>(
    'SELECT name, product_type FROM products WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw assemblyIsMissing;
  if (rows[0].product_type !== 'inventory_assembly') throw badRequest('Product is not an Inventory Assembly');
  return rows[0];
}

/**
 * One error object, made at load time and thrown from several places, so whoever catches it must
 * not alter it.
 */
export const assemblyIsMissing = notFound('Assembly not found');

/** What stands on two lines is short as soon as both together need more than there is. */
export async function readBuildLines(
  client: Runner,
  assemblyId: number,
  quantity: string,
): Promise<{ lines: BuildLine[]; totalCost: number; unitCost: number }> {
  // The need is the quantity per unit times the units, divided by the yield: 3 × 2 / 0.5 = 12. No
  // yield counts as 100 percent, and the floor of 0.01 rules out a division by zero. `lacking`
  // runs on over the lines of one component, and a shortage is capped at what its own line needs.
  // Totals are rounded once, from unrounded costs, so they can differ from the sum of line_cost.
  // The company is not checked here; callers go through readAssembly first.
  const { rows } = await client.query<BuildLine & { total_cost: number; cost_of_one: number }>(
    `WITH line AS (
       SELECT item.id, item.sort_order, component_product_id, component.name, component.track_inventory, quantity_per_unit,
         quantity_per_unit * $2::numeric / GREATEST(COALESCE(yield_percent, 100) / 100, 0.01) AS needed,
         COALESCE((SELECT sum(quantity_on_hand) FROM inventory_stock WHERE product_id = component.id), 0) AS on_hand,
         COALESCE(component.cost, component.current_cost, 0) AS cost
       FROM product_assembly_items item JOIN products component ON component.id = component_product_id
       WHERE assembly_product_id = $1
     ), compared AS (
       SELECT line.*, sum(needed) OVER (PARTITION BY component_product_id ORDER BY sort_order, id) - on_hand AS lacking
       FROM line
     )
     SELECT component_product_id, name, track_inventory, quantity_per_unit::float8, round(needed, 4)::float8 AS quantity_needed,
       on_hand::float8, cost::float8 AS unit_cost, round(cost * needed, 2)::float8 AS line_cost,
       lacking > 0.0001 AS is_short,
       CASE WHEN lacking > 0.0001 THEN round(LEAST(lacking, needed), 4) ELSE 0 END::float8 AS shortage_qty,
       round(sum(cost * needed) OVER (), 2)::float8 AS total_cost,
       round(sum(cost * needed) OVER () / $2::numeric, 2)::float8 AS cost_of_one
     FROM compared ORDER BY sort_order, id`,
    [assemblyId, quantity],
  );
  // The totals repeat on every row, so the first row supplies them and they are taken off the
  // lines. A recipe without lines gives zeros.
  return {
    lines: rows.map(({ total_cost: _total, cost_of_one: _one, ...line }) => line),
    totalCost: rows[0]?.total_cost ?? 0,
    unitCost: rows[0]?.cost_of_one ?? 0,
  };
}

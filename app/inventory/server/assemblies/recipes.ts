// Recipes: which goods an assembly is built from.
import { readDecimal } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { lockHierarchies } from '../../../ledger/server/hierarchy.ts';
import type { AssemblyComponent, AssemblyComponents } from '../../common/assemblies.ts';

/** Only goods are built from, and only these types are goods. */
export const componentTypes = ['inventory', 'inventory_assembly'];

export async function readAssemblyComponents(
  client: Runner,
  companyId: number,
  id: number,
): Promise<AssemblyComponents> {
  // This query also checks that the assembly is the company's. The one for the components asks by
  // assembly alone and relies on it.
  const { rows: assemblies } = await client.query<{ name: string }>(
    'SELECT name FROM products WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!assemblies[0]) throw notFound('Assembly product not found');
  const { rows: components } = await client.query<AssemblyComponent>(
    `SELECT item.id, item.component_product_id, item.quantity_per_unit, item.yield_percent, item.sort_order,
       component.name, component.product_type, component.unit_price, component.cost, component.track_inventory
     FROM product_assembly_items item JOIN products component ON component.id = item.component_product_id
     WHERE item.assembly_product_id = $1
     ORDER BY item.sort_order, item.id`,
    [id],
  );
  return { assembly_id: id, name: assemblies[0].name, components };
}

/** Replaces the recipe by `components`, in the order given. */
export function replaceAssemblyComponents(companyId: number, id: number, body: unknown): Promise<AssemblyComponents> {
  const { components } = fieldsOf(body);
  return transaction(async (client) => {
    // Taken before anything is read or written, as writeRecipe demands it of its caller.
    await lockHierarchies(client, companyId);
    // One statement marks the product as changed, checks that the company owns it and tells its
    // type. No row back means there is no such product here.
    const { rows } = await client.query<{ product_type: string }>(
      'UPDATE products SET updated_at = now() WHERE id = $1 AND company_id = $2 RETURNING product_type',
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Assembly product not found');
    if (rows[0].product_type !== 'inventory_assembly') throw badRequest('Only assemblies have a recipe');
    await writeRecipe(client, companyId, id, components);
    // Read through the same client, because the new recipe is visible only inside this transaction
    // until it is committed.
    return readAssemblyComponents(client, companyId, id);
  });
}

/** The caller has locked the company's hierarchies: two assemblies could take each other in at the same moment. */
export async function writeRecipe(client: Transaction, companyId: number, id: number, given: unknown): Promise<void> {
  // The order matters: the old recipe is deleted only by the last step, after the lines have been
  // read and admitted.
  const lines = readRecipeLines(given);
  await admitComponents(client, companyId, id, lines);
  await storeRecipes(client, companyId, new Map([[id, lines]]));
}

/**
 * Quantity and yield are decimal texts, as they go to numeric columns and need no detour through
 * floating point. A null yield means that none was given.
 */
export interface RecipeLine {
  componentId: number;
  quantity: string;
  yieldPercent: string | null;
}

/**
 * A line without a quantity counts as 1. One without a readable product becomes 0 instead of being
 * dropped, so that it still reaches the check of ownership. An empty list is allowed and leaves
 * the assembly without components.
 */
function readRecipeLines(components: unknown): RecipeLine[] {
  if (!Array.isArray(components)) throw badRequest('components must be a list of products with their quantities');
  return components.map(fieldsOf).map((line) => ({
    componentId: readId(line.component_product_id) ?? 0,
    quantity: readRecipeQuantity(line.quantity_per_unit ?? 1),
    yieldPercent: readYield(line.yield_percent),
  }));
}

/**
 * Counts in whole ten-thousandths, so 2.5 is compared as 25000 and written back as text. The
 * import calls this too and shows the message of the refusal as the problem of a line.
 */
export function readRecipeQuantity(value: unknown): string {
  const quantity = toTenThousandths(value);
  if (quantity === null || quantity <= 0)
    throw badRequest('Every component needs a quantity above zero, with at most four decimals');
  return quantityText(quantity);
}

export function readYield(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  const percent = readDecimal(value, { digits: 7, decimals: 4 });
  // Both ends are allowed. A yield written as a fraction, such as 0.95, is below 1 and refused
  // instead of being taken for 95 percent.
  if (percent === null || Number(percent) < 1 || Number(percent) > 100)
    throw badRequest('A yield is a percentage from 1 to 100');
  return percent;
}

async function admitComponents(
  client: Runner,
  companyId: number,
  id: number,
  lines: readonly RecipeLine[],
): Promise<void> {
  const componentIds = lines.map((line) => line.componentId);
  // Comes first because the query below looks products up by id alone, without the company.
  await requireOwn(client, companyId, { products: componentIds });
  // Walks down from each new component through the stored recipes. With 2 offered to assembly 1, 2
  // made of 3 and 3 of 1, the pairs are (2, 2), (2, 3) and (2, 1), and the last one is the loop.
  // As each component starts with itself, an assembly offered to itself is found as well. UNION
  // drops pairs it has already seen, without which a loop would never end. One row is enough, as
  // the refusal names one product.
  const { rows } = await client.query<{ name: string; contains_assembly: boolean }>(
    `WITH RECURSIVE inside AS (
       SELECT id AS component_id, id FROM products WHERE id = ANY ($2)
       UNION
       SELECT component_id, item.component_product_id
       FROM inside JOIN product_assembly_items item ON item.assembly_product_id = inside.id
     )
     SELECT name, contains_assembly FROM (
       SELECT name, product_type, id IN (SELECT component_id FROM inside WHERE id = $1) AS contains_assembly
       FROM products WHERE id = ANY ($2)
     ) component
     WHERE contains_assembly OR product_type <> ALL ($3)
     LIMIT 1`,
    [id, componentIds, componentTypes],
  );
  const [refused] = rows;
  if (refused?.contains_assembly)
    throw badRequest(`An assembly cannot contain itself, as it would with "${refused.name}"`);
  // Without a loop, the row can only be here for its type.
  if (refused) throw badRequest(notGoodsSentence(refused.name));
}

export const notGoodsSentence = (name: string): string =>
  `"${name}" is neither an inventory part nor an assembly, which alone can be built from`;

/** Puts these recipes in the place of what the assemblies have. */
export async function storeRecipes(
  client: Transaction,
  companyId: number,
  recipes: ReadonlyMap<number, readonly RecipeLine[]>,
): Promise<void> {
  // All old lines go first, so an assembly with an empty list ends up with no recipe. The ids are
  // not checked against the company here: callers pass only assemblies they have looked up for it.
  await client.query('DELETE FROM product_assembly_items WHERE assembly_product_id = ANY ($1)', [[...recipes.keys()]]);
  // The position in the list becomes `sort_order`, counted from 0 anew for each assembly.
  // readAssemblyComponents sorts by it.
  const lines = [...recipes].flatMap(([assembly_id, recipe]) =>
    recipe.map(({ componentId, quantity, yieldPercent }, sort_order) => ({
      ...{ assembly_id, component_id: componentId, quantity, yield_percent: yieldPercent, sort_order },
    })),
  );
  // All recipes go in with one statement, however many lines they have. The lines travel as JSON,
  // and the column list turns the decimal texts into numeric values. No lines at all insert
  // nothing.
  await client.query(
    `INSERT INTO product_assembly_items (
       company_id, assembly_product_id, component_product_id, quantity_per_unit, yield_percent, sort_order
     )
     SELECT $1, assembly_id, component_id, quantity, yield_percent, sort_order
     FROM json_to_recordset($2) AS line (
       assembly_id integer, component_id integer, quantity numeric, yield_percent numeric, sort_order integer
     )
     ORDER BY assembly_id, sort_order`,
    [companyId, JSON.stringify(lines)],
  );
}

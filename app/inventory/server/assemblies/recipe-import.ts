// Recipes of many assemblies from one file. Each assembly in it gets a new recipe, if all of its lines are good.
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type DecimalSign, findDecimalSign } from '../../../frame/common/written-amounts.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { lockHierarchies } from '../../../ledger/server/hierarchy.ts';
import type { ImportedRecipe, ImportedRecipeLine, RecipeImport } from '../../common/assemblies.ts';
import { type Resolved, readItemLabels } from './item-labels.ts';
import { componentTypes, notGoodsSentence, readRecipeQuantity, readYield, storeRecipes } from './recipes.ts';

/** Without `commit` it only tells what would become of the file. */
export function importRecipes(companyId: number, body: unknown, actor: Actor): Promise<RecipeImport> {
  const { rows, commit } = fieldsOf(body);
  if (!Array.isArray(rows) || rows.length === 0) throw badRequest('The file has no data rows.');
  return transaction(async (client) => {
    // The lock comes before the first read. The loop check compares the file with the stored
    // recipes, and its result must still hold when writeReady replaces them further down.
    await lockHierarchies(client, companyId);
    const assemblies = groupRows(rows.map(fieldsOf), await readItemLabels(client, companyId));
    // Works by changing the recipes in place: a looping one loses `ready`. The filter below
    // therefore has to come after it.
    await refuseLoops(client, companyId, assemblies);
    const ready = assemblies.filter((assembly) => assembly.ready);
    // `lines` counts the rows of the file, also those of assemblies that are refused. `imported`
    // needs a `commit` that is exactly true, so the text 'true' gives a preview only.
    const answer = {
      assemblies,
      summary: { assemblies: assemblies.length, assemblies_ready: ready.length, lines: rows.length },
      imported: commit === true && ready.length > 0,
    };
    if (answer.imported) await writeReady(client, companyId, ready, actor);
    else if (commit === true) return { ...answer, error: 'Nothing was imported: no recipe is without problems.' };
    return answer;
  });
}

/** One recipe for each assembly, however its rows call it. */
function groupRows(rows: readonly Record<string, unknown>[], resolve: (label: string) => Resolved): ImportedRecipe[] {
  // The key is the item's id, or the label where no item was found. Two spellings of one assembly
  // thus share a recipe, while unknown labels stay apart by their text. A label '12' cannot meet
  // the id 12, as a Map tells strings from numbers.
  const recipes = new Map<string | number, ImportedRecipe>();
  // One sign for the whole file, found from all its amounts together: '1,250' alone could be read
  // either way.
  const sign = findDecimalSign(rows.flatMap((row) => [textOf(row.quantity), textOf(row.yield_percent)]));
  for (const row of rows) {
    const label = textOf(row.assembly);
    const resolved = resolve(label);
    const key = resolved.item?.id ?? label;
    const recipe = recipes.get(key) ?? startRecipe(label, resolved);
    recipes.set(key, recipe);
    const line = readLine(row, resolve, sign);
    recipe.lines.push(line);
    // One bad line bars the whole assembly, and no later good line makes it ready again. The rows
    // after it are still read, so the answer shows the problem of each line.
    recipe.ready &&= line.problem === null;
  }
  return [...recipes.values()];
}

function startRecipe(label: string, { item, problem }: Resolved): ImportedRecipe {
  const isOther = item !== null && item.product_type !== 'inventory_assembly';
  const found = isOther ? `"${item.name}" is not an assembly` : problem;
  const named = { assembly_id: item?.id ?? null, name: item?.name ?? null };
  // `ready` and `problem` start out in step. The code after this takes a ready recipe to have an
  // `assembly_id`, which holds as long as a label without an item comes with a problem.
  return { label, ...named, ready: found === null, problem: found, lines: [] };
}

/**
 * A bad row does not stop the import: its problem is returned with the line. Such a line keeps
 * quantity and yield as the file has them, a good one gets them in their normal form.
 */
function readLine(
  row: Record<string, unknown>,
  resolve: (label: string) => Resolved,
  sign: DecimalSign,
): ImportedRecipeLine {
  const label = textOf(row.component);
  const { item, problem } = resolve(label);
  const line = {
    ...{ label, component_id: item?.id ?? null, name: item?.name ?? null },
    ...{ quantity: textOf(row.quantity), yield_percent: textOf(row.yield_percent) || null },
  };
  if (problem !== null) return { ...line, problem };
  if (!componentTypes.includes(item!.product_type)) return { ...line, problem: notGoodsSentence(item!.name) };
  try {
    const quantity = readRecipeQuantity(withPoint(line.quantity, sign));
    // '95 %' is read as '95', and with a decimal comma '97,5%' becomes '97.5'. An absent yield
    // stays null and is no problem.
    const yieldPercent = readYield(line.yield_percent && withPoint(line.yield_percent.replace(/\s*%$/, ''), sign));
    return { ...line, quantity, yield_percent: yieldPercent, problem: null };
  } catch (error) {
    // Only refusals of a value belong to the line. Any other error is a failure of the program and
    // must end the transaction.
    if (!(error instanceof Refusal)) throw error;
    return { ...line, problem: error.message };
  }
}

/** '1,250.5' or '1.250,5' as '1250.5'. */
const withPoint = (text: string, sign: DecimalSign): string =>
  sign === '.' ? text.replace(/,(?=\d{3}\b)/g, '') : text.replace(/\.(?=\d{3}\b)/g, '').replace(',', '.');

const textOf = (value: unknown) => (isEmptyField(value) ? '' : String(value).trim());

/**
 * Refuses assemblies that would contain themselves, through recipes of the file or stored ones. Those that are refused
 * keep their recipe, which may close another loop.
 */
async function refuseLoops(client: Transaction, companyId: number, assemblies: readonly ImportedRecipe[]) {
  // The stored recipes of the whole company are needed, since a loop may run through assemblies
  // that the file does not mention.
  const { rows } = await client.query<{ assembly_id: number; component_ids: number[] }>(
    `SELECT assembly_product_id AS assembly_id, array_agg(component_product_id) AS component_ids
     FROM product_assembly_items WHERE company_id = $1 GROUP BY assembly_product_id`,
    [companyId],
  );
  const stored = new Map(rows.map((row) => [row.assembly_id, row.component_ids]));
  let looped: ImportedRecipe[];
  // One round is not enough. Say A is stored with B inside, and the file gives A to A and A to B.
  // The first round refuses only A, which falls back to its stored recipe. Now A holds B and B
  // holds A, so the second round refuses B. Each further round needs a newly refused assembly, so
  // this ends.
  do {
    const ready = assemblies.filter((assembly) => assembly.ready);
    const given = ready.map(({ assembly_id: id, lines }) => [id!, lines.map((line) => line.component_id!)] as const);
    // Later entries win in a Map: a ready recipe of the file hides the stored one of the same
    // assembly.
    const recipes = new Map([...stored, ...given]);
    // All are tested against the same recipes before one is refused, so every ready member of a
    // loop gets the problem, not just the first.
    looped = ready.filter((assembly) => isInside(recipes, assembly.assembly_id!));
    for (const assembly of looped)
      Object.assign(assembly, { ready: false, problem: 'This assembly would contain itself' });
  } while (looped.length > 0);
}

function isInside(recipes: ReadonlyMap<number, readonly number[]>, id: number): boolean {
  const found = new Set(recipes.get(id));
  // A Set also hands out what is added while it is walked, so this goes down to the deepest level.
  // With 1 made of 2, 2 of 3 and 3 of 1, it finds 2, 3 and then 1 itself. Each id is visited once,
  // so loops that do not touch `id` end too.
  for (const componentId of found) for (const deeper of recipes.get(componentId) ?? []) found.add(deeper);
  return found.has(id);
}

async function writeReady(client: Transaction, companyId: number, ready: readonly ImportedRecipe[], actor: Actor) {
  const recipes = ready.map(({ assembly_id: id, lines }) => {
    const recipe = lines.map((line) => ({
      ...{ componentId: line.component_id!, quantity: line.quantity, yieldPercent: line.yield_percent },
    }));
    return [id!, recipe] as const;
  });
  // No recipe gets lost in the Map, since groupRows made one for each assembly id. The lines stay
  // in the order of the rows, which becomes their sort order.
  await storeRecipes(client, companyId, new Map(recipes));
  await client.query('UPDATE products SET updated_at = now() WHERE id = ANY ($1)', [recipes.map(([id]) => id)]);
  for (const { assembly_id: id, name } of ready)
    auditChange(client, companyId, actor, 'product', id!, 'update', `Recipe imported: ${name}`);
}

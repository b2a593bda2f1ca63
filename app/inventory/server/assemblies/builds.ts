// Builds: parts leave the shelves, and what was made of them comes in at what they had cost. Stock and its value only
// change places, so a build stays for good: a wrong one is corrected by an adjustment.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber, shareCents, toCents } from '../../../frame/common/money.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { PostedEntry } from '../../../ledger/server/journal/posting.ts';
import { assertPeriodOpenForDate, localUserId } from '../../../ledger/server/year-end/period-lock.ts';
import type { BuildHistoryEntry, BuildLine, RecordedBuild, StoredBuild } from '../../common/assemblies.ts';
import { findUsualLocation, type Goods, readGoods } from '../costing/goods.ts';
import { type Move, moveGoods } from '../costing/moves.ts';
import { holdStock, type Place } from '../costing/shelf-store.ts';
import type { StockDocument } from '../costing/stock-document.ts';
import { takeNextNumber } from '../stock/numbers.ts';
import { readStockDate } from '../stock/stock-lines.ts';
import { assemblyIsMissing, readAssembly, readBuildLines, readBuildQuantity } from './build-lines.ts';

/**
 * The id from the path is spread last and overrides an id in the body, so postOnce is given the
 * assembly that is really built. A form sent twice with its request_key gets the first build back.
 */
export function buildAssembly(
  companyId: number,
  id: number,
  body: unknown,
  actor: Actor,
): Promise<RecordedBuild & { reopenedYears: ReopenedYear[] }> {
  return postOnce(companyId, { ...fieldsOf(body), id }, (client) => build(client, companyId, id, body, actor));
}

/**
 * The order matters: the build row comes first because moves and entry refer to its id, the parts
 * leave next because only then is their cost known, and the product and the ledger entry take that
 * cost over. It all runs on one transaction, so a refusal midway leaves no build, no moves and no
 * used number.
 */
async function build(client: Transaction, companyId: number, id: number, body: unknown, actor: Actor) {
  const fields = fieldsOf(body);
  const quantity = readBuildQuantity(fields.quantity);
  const { name } = await readAssembly(client, companyId, id);
  const document = await insertBuild(client, companyId, id, quantity, fields, actor);
  const { assembly, parts, locationId } = await readBuildGoods(client, companyId, id);
  const used = await moveGoods(
    client,
    document,
    await takeParts(client, companyId, { id, quantity, parts, locationId }),
  );
  // The cost is read back from what the moves used up, not from the cost kept on the product,
  // which the preview uses. The total can therefore differ from the preview: 20 coffee taken as 6
  // at 4 and 14 at 5 cost 94, not 80.
  const costs = await readPartCosts(client, document.owner.id);
  const cents = costs.reduce((sum, cost) => sum + cost.cents, 0);
  const place = { productId: id, locationId, goods: assembly, movementType: 'build' };
  // The value comes in as a total in cents, not as a price for one. Ten baskets for 95.65 would
  // become 95.70 if 9.57 each were multiplied back. The quantity has passed readBuildQuantity, so
  // it has at most four decimals and converts without loss.
  const value = { quantity: toTenThousandths(quantity)!, cents, unitCost: null, costAccountId: null };
  const built = await moveGoods(client, document, [{ ...place, ...value }]);
  const entry = await postBuild(client, document, `Built ${quantity} × ${name}`, assembly, costs);
  const summary = `Assembly built: ${quantity} × ${name} (${centsToDecimal(cents)})`;
  auditChange(client, companyId, actor, 'inventory_build', document.owner.id, 'create', summary);
  // The unit cost is only a rounded share for display: 9565 cents over 10 gives 956.5, shown as
  // 9.57. Both stock moves and the entry can reopen years, so all three lists are joined.
  return {
    id: document.owner.id,
    reference_number: document.number!,
    quantity_built: Number(quantity),
    unit_cost: centsToNumber(shareCents(cents, 1, Number(quantity))),
    total_cost: centsToNumber(cents),
    transaction_id: entry.id,
    reopenedYears: [...used.reopenedYears, ...built.reopenedYears, ...entry.reopenedYears],
  };
}

/**
 * Writes the build without total_cost and transaction_id, as neither is known yet; postBuild fills
 * them in. The document it returns ties the moves and the entry to this row.
 */
async function insertBuild(
  client: Transaction,
  companyId: number,
  assemblyId: number,
  quantity: string,
  fields: Record<string, unknown>,
  actor: Actor,
): Promise<StockDocument> {
  const date = readStockDate(fields.build_date, 'build');
  // Comes before a number is taken and before any stock is touched, so a locked date is reported
  // even when parts are short as well.
  await assertPeriodOpenForDate(companyId, date, client);
  const userId = localUserId(actor.id);
  const series = { table: 'inventory_builds', column: 'build_number', prefix: 'BLD-' } as const;
  const number = await takeNextNumber(client, companyId, series);
  const { id } = await insertRow<{ id: number }>(client, 'inventory_builds', companyId, {
    build_number: number,
    assembly_product_id: assemblyId,
    build_date: date,
    quantity,
    notes: readText(fields.notes),
    created_by: userId,
  });
  // The type "build" together with the id is what readPartCosts and readBuild later search the
  // movements by.
  return { companyId, userId, owner: { type: 'build', id }, number, date };
}

/** Moves what the parts had cost to the account of the assembly. */
async function postBuild(
  client: Transaction,
  { companyId, userId, owner, number, date }: StockDocument,
  description: string,
  assembly: Goods,
  costs: readonly PartCost[],
): Promise<PostedEntry> {
  // Adds up the same cents that are credited line by line, so both sides agree to the cent: 95.65
  // against 94.00 and 1.65.
  const total = centsToDecimal(costs.reduce((sum, cost) => sum + cost.cents, 0));
  // The owner marks the entry as part of the build, and the transaction routes refuse to delete or
  // void it. Where parts and product share an inventory account, debit and credit cancel out and
  // only the memos tell them apart.
  const entry = await postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: date,
      transaction_type: 'Assembly Build',
      reference_number: number,
      description,
      owner,
    },
    lines: [
      { account_id: assembly.inventoryAccountId, debit: total, memo: assembly.name },
      ...costs.map(({ accountId, cents, name }) => ({
        account_id: accountId,
        credit: centsToDecimal(cents),
        memo: name,
      })),
    ],
  });
  // readBuildHistory joins builds to entries by transaction_id, so without this link the build's
  // notes and id would be absent there.
  await client.query('UPDATE inventory_builds SET total_cost = $2, transaction_id = $3 WHERE id = $1', [
    owner.id,
    total,
    entry.id,
  ]);
  return entry;
}

/**
 * `parts` is the whole map that was read, so it contains the assembly under its own id as well;
 * takeParts leaves that id out.
 */
interface BuildGoods {
  assembly: Goods;
  parts: Map<number, Goods>;
  /** Takes in what is built, and gives its parts first. */
  locationId: number;
}

/** Asked for before stock is locked, as it may create the first accounts. */
async function readBuildGoods(client: Transaction, companyId: number, id: number): Promise<BuildGoods> {
  // False sorts before true, so the assembly itself comes first and its parts follow by id. It is
  // part of the result, which is why fewer than two rows mean an empty recipe.
  const { rows } = await client.query<{ id: number; name: string }>(
    `SELECT id, name FROM products
     WHERE id = $1 OR id IN (SELECT component_product_id FROM product_assembly_items WHERE assembly_product_id = $1)
     ORDER BY id <> $1, id`,
    [id],
  );
  if (rows.length < 2) throw badRequest('This assembly has no components yet');
  const ids = rows.map((product) => product.id);
  const goods = await readGoods(client, companyId, ids);
  // A product that readGoods does not return has no stock kept. The assembly is checked along with
  // its parts, as it needs a shelf too, and so the lookup of its goods below cannot fail.
  const untracked = rows.find((product) => !goods.has(product.id));
  if (untracked) throw badRequest(`No stock is kept of "${untracked.name}". Tick "Track stock" in its form first.`);
  return { assembly: goods.get(id)!, parts: goods, locationId: await findUsualLocation(client, companyId) };
}

/** Locks the parts wherever they lie, and the place of the assembly, before it looks how many there are. */
async function takeParts(
  client: Transaction,
  companyId: number,
  { id, quantity, parts, locationId }: { id: number; quantity: string } & Omit<BuildGoods, 'assembly'>,
): Promise<Move[]> {
  const partIds = [...parts.keys()].filter((partId) => partId !== id);
  // Empty places are included, unlike in the later query, since the lock is meant for wherever a
  // part is recorded and not only for where some is left.
  const { rows: places } = await client.query<Place>(
    'SELECT product_id AS "productId", location_id AS "locationId" FROM inventory_stock WHERE product_id = ANY ($1)',
    [partIds],
  );
  // The place of the product is added by hand because a first build has no stock row there yet.
  await holdStock(client, companyId, [...places, { productId: id, locationId }]);
  // Read only after the lock, so that the shortage check and the taking below see the same stock.
  // The recipe may have changed since readBuildGoods: a part added meanwhile has no goods in the
  // map and stops the build, while one removed is simply not needed any more.
  const { lines } = await readBuildLines(client, id, quantity);
  if (!lines.every((line) => parts.has(line.component_product_id)))
    throw badRequest('Somebody has just changed the recipe. Look at it again before you build.');
  refuseShortage(lines);
  // Sets the order of emptying: the usual location first, then active ones, then inactive ones,
  // and by id among equals.
  const { rows: stock } = await client.query<Place & { quantity: string }>(
    `SELECT product_id AS "productId", location_id AS "locationId", quantity_on_hand AS quantity
     FROM inventory_stock stock JOIN inventory_locations location ON location.id = location_id
     WHERE product_id = ANY ($1) AND quantity_on_hand > 0
     ORDER BY location_id <> $2, NOT is_active, location_id`,
    [partIds, locationId],
  );
  // Counted in whole ten-thousandths so that subtracting stays exact. Two lines of one component
  // are added up: 8 and 6 become 140000.
  const needed = new Map<number, number>();
  for (const { component_product_id: partId, quantity_needed: amount } of lines)
    needed.set(partId, (needed.get(partId) ?? 0) + toTenThousandths(amount)!);
  // Goes through the shelves in the order of the query and lowers the open need each time. For 20
  // coffee with 6 in the shop and 30 in the cellar, the shop gives 6, the cellar 14 and further
  // shelves nothing. A gap of up to 0.0001, which does not count as short, remains in `needed` and
  // is dropped.
  return stock.flatMap((shelf) => {
    const wanted = needed.get(shelf.productId) ?? 0;
    const taken = Math.min(wanted, toTenThousandths(shelf.quantity)!);
    needed.set(shelf.productId, wanted - taken);
    const goods = parts.get(shelf.productId)!;
    // What the parts turn out to have cost later, because their receipt was corrected, is a cost and no stock any more.
    const costs = { cents: 0, unitCost: null, costAccountId: goods.cogsAccountId };
    const { productId, locationId: from } = shelf;
    // A negative quantity means leaving the shelf, and readBuild recognises the parts by that
    // sign. Shelves that give nothing yield no move.
    return taken > 0
      ? [{ productId, locationId: from, goods, movementType: 'build_part', quantity: -taken, ...costs }]
      : [];
  });
}

function refuseShortage(lines: readonly BuildLine[]): void {
  const short = lines.filter((line) => line.is_short);
  if (short.length === 0) return;
  // A component on two short lines is named twice, with amounts that add up to its whole gap:
  // lines of 8 and 6 against 5 on hand give 3 and 6.
  const missing = short.map((line) => `${quantityText(toTenThousandths(line.shortage_qty)!)} of "${line.name}"`);
  throw badRequest(`Not enough in stock: ${missing.join(', ')} missing`);
}

/**
 * One credit line of the ledger entry, with its amount in whole cents.
 */
interface PartCost {
  name: string;
  accountId: number;
  cents: number;
}

/** What the parts had cost, by the account that carried them. */
async function readPartCosts(client: Transaction, buildId: number): Promise<PartCost[]> {
  // Grouped by account as well as by product, so a part whose layers were carried on two accounts
  // gives two rows and each account is credited with its own share. It relies on the part moves
  // being recorded already, and build calls it before the product comes in.
  const { rows } = await client.query<{ name: string; account_id: number; cost: string }>(
    `SELECT product.name, use.asset_account_id AS account_id, sum(use.cost) AS cost
     FROM inventory_movements movement
     JOIN inventory_layer_uses use ON use.movement_id = movement.id
     JOIN products product ON product.id = movement.product_id
     WHERE movement.reference_id = $1 AND movement.reference_type = 'build'
     GROUP BY product.id, use.asset_account_id ORDER BY product.name, product.id`,
    [buildId],
  );
  return rows.map((row) => ({ name: row.name, accountId: row.account_id, cents: toCents(row.cost)! }));
}

/**
 * Only the first query checks the company. The second goes by the build id alone, so it must not
 * run before the first has found a row.
 */
export async function readBuild(client: Runner, companyId: number, id: number): Promise<StoredBuild> {
  const { rows: builds } = await client.query<Omit<StoredBuild, 'parts'>>(
    `SELECT build.id, build_number, build_date, assembly_product_id, assembly.name AS assembly_name, quantity, total_cost,
       build.notes, person.username AS created_by_name
     FROM inventory_builds build JOIN products assembly ON assembly.id = assembly_product_id
     LEFT JOIN users person ON person.id = build.created_by
     WHERE build.id = $1 AND build.company_id = $2`,
    [id, companyId],
  );
  if (!builds[0]) throw notFound('Build not found');
  // One row for each movement, so a part taken from two shelves appears twice, each with its
  // location and cost. The condition on negative quantities leaves out the product itself, and the
  // sign is turned so that amounts read as positive.
  const { rows: parts } = await client.query<StoredBuild['parts'][number]>(
    `SELECT part.name, location_name, -movement.quantity AS quantity, 
       (SELECT sum(cost) FROM inventory_layer_uses WHERE movement_id = movement.id) AS cost
     FROM inventory_movements movement
     JOIN products part ON part.id = movement.product_id
     JOIN inventory_locations location ON location.id = movement.location_id
     WHERE reference_id = $1 AND reference_type = 'build' AND movement.quantity < 0
     ORDER BY part.name, movement.id`,
    [id],
  );
  return { ...builds[0], parts };
}

/** The newest first. Builds that came with imported books have no row here and are known by the assembly's name. */
export async function readBuildHistory(
  client: Runner,
  companyId: number,
  id: number,
  limit: string | undefined,
): Promise<BuildHistoryEntry[]> {
  // Checks that the assembly belongs to the company and fetches the name that the next query
  // searches for.
  const { rows: assemblies } = await client.query<{ name: string }>(
    'SELECT name FROM products WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!assemblies[0]) throw assemblyIsMissing;
  // AND binds before OR, so an entry counts if its build is of this assembly, or if it has no
  // build and its description contains the name. strpos compares plain text, so a percent sign in
  // a name is no wildcard. An absent, unreadable or zero limit becomes 20, a negative one 1, and
  // 1000 is cut to 500.
  const { rows } = await client.query<BuildHistoryEntry>(
    `SELECT entry.id, transaction_date, transaction_type, entry.description, reference_number, entry.created_at,
       build.id AS build_id, build.notes
     FROM transactions entry LEFT JOIN inventory_builds build ON build.transaction_id = entry.id
     WHERE entry.company_id = $1 AND transaction_type IN ('Assembly Build', 'Assembly Unbuild')
       AND (build.assembly_product_id = $2 OR build.id IS NULL AND strpos(entry.description, $3) > 0)
     ORDER BY transaction_date DESC, entry.id DESC LIMIT $4`,
    [companyId, id, assemblies[0].name, Math.min(Math.max(Number.parseInt(limit ?? '', 10) || 20, 1), 500)],
  );
  return rows;
}

// Moves the goods of a whole document at once: stock, layers and what the goods cost, on the caller's transaction. Whatever
// moves goods comes through here.
import { centsToDecimal } from '../../../frame/common/money.ts';
import { quantityText } from '../../../frame/common/quantities.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { localUserId } from '../../../ledger/server/year-end/period-lock.ts';
import { postCorrections, redateCorrections } from './cost-entries.ts';
import { type Goods, worthOf } from './goods.ts';
import type { Layer, Movement } from './shelf.ts';
import { holdStock, openShelves, type Place, placeKey, writeShelves } from './shelf-store.ts';
import { type DocumentMark, markOf, type StockDocument } from './stock-document.ts';

/**
 * Planned, but not yet stored. The object itself is the key in `Moved.missing`, so whoever copies
 * a move loses its entry there.
 */
export interface Move extends Place {
  goods: Goods;
  movementType: string;
  /** In ten-thousandths, above 0 into the location. */
  quantity: number;
  /** What goods that come in are worth, and the cost of one when it was given. */
  cents: number;
  /**
   * When this is null, `storeMoves` works out the cost of one as value / quantity, so a move
   * without it needs a quantity other than 0. `planPurchase` sees to that by refusing anything not
   * above zero.
   */
  unitCost: string | null;
  /** Carries what the goods cost; none where the document's own entry does. */
  costAccountId: number | null;
}

export interface Moved {
  /** Otherwise every movement stands as it was, and so do the cost entries. */
  isChanged: boolean;
  /** Goods that left without being there: how many, in ten-thousandths. */
  missing: Map<Move, number>;
  /**
   * Years from redated corrections come first, then those from newly posted ones.
   */
  reopenedYears: ReopenedYear[];
}

/**
 * Puts these moves in the place of the document's stored movements. Those that stay the same keep their layers and costs:
 * whoever corrects a memo doesn't change what goods had cost.
 */
export async function moveGoods(
  client: Transaction,
  document: StockDocument,
  moves: readonly Move[],
  stored: readonly Movement[] = [],
  { refusesSoldGoods = false } = {},
): Promise<Moved> {
  const mark = markOf(document);
  // Every later step works on these three lists: moves to store, movements to take back, and
  // movements that stay but carry an outdated mark.
  const { added, undone, remarked } = compare(moves, stored, mark);
  const missing = new Map<Move, number>();
  if (added.length + undone.length + remarked.length === 0) return { isChanged: false, missing, reopenedYears: [] };

  // The stock rows are locked before `openShelves` reads any layer. Remarked movements are
  // included because their layers may change date, and the date decides which layer is used up
  // first.
  await holdStock(client, document.companyId, [...added, ...undone, ...remarked]);
  // Done before the shelves are opened, so that layers are read in the order of their new dates.
  if (remarked.length > 0) await remarkMovements(client, remarked, mark);
  // The movement objects still hold the old date here: `remarkMovements` changes only the database
  // rows.
  const isRedated = remarked.some((movement) => movement.date !== mark.date);
  const redated = isRedated ? await redateCorrections(client, document) : [];
  // With only marks changed, no quantity or cost differs, so no shelf needs to be opened or
  // written.
  if (added.length + undone.length === 0) return { isChanged: true, missing, reopenedYears: redated };
  const shelves = await openShelves(client, added, undone);
  const shelfOf = (place: Place) => shelves.get(placeKey(place))!.shelf;
  // Checked for all undone movements before the first one is undone, so a refusal never meets
  // half-changed shelves. Purchases ask for this; sales and returns don't.
  const sold = refusesSoldGoods ? undone.find((each) => shelfOf(each).isTouched(each)) : undefined;
  if (sold) throw await soldGoodsRefusal(client, sold);
  // Undoing comes before taking. A sale line edited from 5 to 6 is one undone movement of -5 and
  // one added move of -6, and the 6 should find the shelf as if the 5 had never left.
  for (const movement of undone) shelfOf(movement).undo(movement);
  // The moves are stored before the shelves change, because layers and uses refer to the ids of
  // their movements. Goods that come in have a layer to add; those that leave have none and are
  // taken from the shelf.
  for (const { move, movement, layer } of await storeMoves(client, document, added)) {
    const { lastCost, inventoryAccountId } = move.goods;
    const estimate = (quantity: number) => worthOf(quantity, lastCost);
    if (layer) shelfOf(move).add(layer);
    else missing.set(move, shelfOf(move).take(movement, inventoryAccountId, estimate));
  }
  // Until here, undoing, adding and taking have changed the shelves only in memory. All opened
  // shelves are passed on, including those of undone movements that have no new move.
  await writeShelves(client, document.companyId, [...shelves.values()], undone);
  await noteLastCosts(client, added);
  const reopenedYears = await postCorrections(client, document, [...shelves.values()]);
  return { isChanged: true, missing, reopenedYears: [...redated, ...reopenedYears] };
}

/**
 * Pairs moves with stored movements one to one. With moves of 3 and 3 against a single stored 3,
 * the first move keeps the stored movement and the second is added. Stored movements left without
 * a partner are undone.
 */
function compare(moves: readonly Move[], stored: readonly Movement[], mark: DocumentMark) {
  const undone = new Set(stored);
  // Cents count only where the document's own entry carries the cost. A purchase of 2 that goes
  // from 1000 to 1200 cents is undone and stored anew, while a return of 2 stored at 1000 cents
  // stays as it is even if the product's cost would now make it 1200.
  const isSame = (move: Move, movement: Movement) =>
    placeKey(move) === placeKey(movement) &&
    move.quantity === movement.quantity &&
    (move.cents === movement.cents || move.costAccountId !== null);
  const added = moves.filter((move) => {
    const same = undone.values().find((movement) => isSame(move, movement));
    // `delete` returns true for a member, so this both drops the move from the added ones and
    // takes its partner out of the set, where no later move can claim it.
    return !same || !undone.delete(same);
  });
  const isRemarked = (movement: Movement) =>
    Object.entries(mark).some(([name, value]) => movement[name as keyof DocumentMark] !== value);
  // Only movements that found a partner can be remarked. Undone ones are deleted later, so their
  // marks no longer matter.
  const remarked = stored.filter((movement) => !undone.has(movement) && isRemarked(movement));
  return { added, undone: [...undone], remarked };
}

/** The document has another date, number or tag now. */
async function remarkMovements(
  client: Transaction,
  movements: readonly Movement[],
  { date, referenceNumber, classId, trackingLocationId }: DocumentMark,
): Promise<void> {
  const ids = movements.map((movement) => movement.id);
  await client.query(
    `UPDATE inventory_movements SET movement_date = $2, reference_number = $3, class_id = $4, tracking_location_id = $5
     WHERE id = ANY ($1)`,
    [ids, date, referenceNumber, classId, trackingLocationId],
  );
  // Layers follow the date of the movement that opened them, since open layers are read by
  // `layer_date`. What has been taken from them already stays as it is.
  await client.query('UPDATE inventory_layers SET receipt_date = $2, layer_date = $2 WHERE movement_id = ANY ($1)', [
    ids,
    date,
  ]);
}

/**
 * The movement has the same shape as one read by `readMovements`, so a shelf can treat new and
 * stored movements alike.
 */
interface StoredMove {
  move: Move;
  movement: Movement;
  /** Opened by goods that come in. */
  layer: Layer | null;
}

/**
 * Stores all moves and opens their layers in one statement. The ids are drawn first, in `given`,
 * so that movement, layer and result share them; it is materialized because drawing them again
 * would give other ids. Four bought for 10.00 without a given unit cost get 10.00 / 4 = 2.50. For
 * goods that leave, the unit cost written here is provisional: `writeUses` replaces it with what
 * the uses really cost.
 */
async function storeMoves(client: Transaction, document: StockDocument, moves: readonly Move[]): Promise<StoredMove[]> {
  const mark = markOf(document);
  const { rows } = await client.query<{ id: number; layer_id: number | null }>(
    `WITH given AS MATERIALIZED (
       SELECT nextval('inventory_movements_id_seq')::integer AS id,
         CASE WHEN quantity > 0 THEN nextval('inventory_layers_id_seq')::integer END AS layer_id,
         COALESCE(unit_given, value / quantity) AS unit_cost, given.*
       FROM json_to_recordset($1) AS given (
         position integer, product_id integer, location_id integer, movement_type text, quantity numeric,
         unit_given numeric, value numeric, cost_account_id integer, asset_account_id integer
       )
     ), movement AS (
       INSERT INTO inventory_movements (
         id, company_id, product_id, location_id, movement_type, quantity, unit_cost, value, cost_account_id,
         reference_type, reference_id, reference_number, movement_date, class_id, tracking_location_id, created_by, entry_id
       )
       SELECT id, $2, product_id, location_id, movement_type, quantity, unit_cost, value, cost_account_id,
         $3, $4, $5, $6, $7, $8, $9, $10
       FROM given
     ), layer AS (
       INSERT INTO inventory_layers (
         id, company_id, product_id, location_id, receipt_date, layer_date, original_quantity, quantity_remaining,
         unit_cost, value_remaining, asset_account_id, reference_type, reference_id, movement_id
       )
       SELECT layer_id, $2, product_id, location_id, $6, $6, quantity, quantity, unit_cost, value, asset_account_id, $3, $4, id
       FROM given WHERE layer_id IS NOT NULL
     )
     SELECT id, layer_id FROM given ORDER BY position`,
    [
      JSON.stringify(moves.map(moveRecord)),
      document.companyId,
      mark.referenceType,
      mark.referenceId,
      mark.referenceNumber,
      mark.date,
      mark.classId,
      mark.trackingLocationId,
      localUserId(document.userId),
      document.entryId ?? null,
    ],
  );
  // Rows are matched to moves by index, which relies on the statement's `ORDER BY position`.
  return moves.map((move, index) => {
    const { id, layer_id: layerId } = rows[index]!;
    const { productId, locationId, quantity, cents, costAccountId } = move;
    const movement = { id, productId, locationId, quantity, cents, costAccountId, ...mark };
    const assetAccountId = move.goods.inventoryAccountId;
    // A new layer starts full: all of the move's quantity and cents remain in it, on the inventory
    // account that the goods had when they moved.
    const layer = layerId ? { id: layerId, movementId: id, date: mark.date, quantity, cents, assetAccountId } : null;
    return { move, movement, layer };
  });
}

/**
 * Turns whole ten-thousandths and cents into decimals for the numeric columns, so 15000 becomes
 * 1.5. `noteLastCosts` uses the same record and reads only product, quantity and value from it.
 */
function moveRecord(move: Move, position: number) {
  return {
    position,
    product_id: move.productId,
    location_id: move.locationId,
    movement_type: move.movementType,
    quantity: quantityText(move.quantity),
    unit_given: move.unitCost,
    value: centsToDecimal(move.cents),
    cost_account_id: move.costAccountId,
    asset_account_id: move.goods.inventoryAccountId,
  };
}

/** What one cost last stands for goods that are sold before they come in. */
async function noteLastCosts(client: Transaction, moves: readonly Move[]): Promise<void> {
  // Only purchases have no cost account, so goods that customers return don't change the last
  // cost. Purchases that stay unchanged aren't among the added moves and don't set it again
  // either.
  const bought = moves.filter((move) => move.quantity > 0 && move.costAccountId === null);
  if (bought.length === 0) return;
  const ids = bought.map((move) => move.productId);
  // Locks the products in order of id, so that two purchases of the same products wait for each
  // other instead of deadlocking. This lock gets along with the key share locks that `readGoods`
  // takes.
  await client.query('SELECT FROM products WHERE id = ANY ($1) ORDER BY id FOR NO KEY UPDATE', [ids]);
  await client.query(
    `UPDATE products SET current_cost = bought.value / bought.quantity
     FROM json_to_recordset($1) AS bought (product_id integer, quantity numeric, value numeric)
     WHERE products.id = bought.product_id`,
    [JSON.stringify(bought.map(moveRecord))],
  );
}

/**
 * Returns the refusal for the caller to throw. The name has to be looked up because a stored
 * movement knows its product only by id.
 */
async function soldGoodsRefusal(client: Transaction, { productId }: Place): Promise<Refusal> {
  const { rows } = await client.query<{ name: string }>('SELECT name FROM products WHERE id = $1', [productId]);
  return badRequest(
    `"${rows[0]!.name}" was sold or used meanwhile. Its line keeps product, quantity and cost, and the document can't be deleted.`,
  );
}

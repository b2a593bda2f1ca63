// Reads shelves from the database and writes them back. Whoever moves goods locks their stock rows first, by product and
// location, and reads layers in a later statement: otherwise two sales would take the same goods.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { CostingMethod } from '../../common/products.ts';
import { type Layer, type LayerUse, type Movement, Shelf } from './shelf.ts';
import { markOf, type StockDocument } from './stock-document.ts';

/**
 * Stock rows, layers and shelves are all kept per product and location, so this pair is what
 * everything here is grouped and locked by.
 */
export interface Place {
  productId: number;
  locationId: number;
}

/** Goods that are about to move, in ten-thousandths: below 0 when they leave. */
export interface PlannedMove extends Place {
  quantity: number;
}

export interface OpenShelf extends Place {
  shelf: Shelf;
  /** What the stock row says. */
  stored: { quantity: number; cents: number };
}

/**
 * Maps compare objects by identity, so places need a text as key. The space keeps product 1 at
 * location 23 apart from product 12 at location 3.
 */
export const placeKey = ({ productId, locationId }: Place): string => `${productId} ${locationId}`;

/** The places as parameters of statements that unnest them. */
const columnsOf = (places: readonly Place[]) => [
  places.map((place) => place.productId),
  places.map((place) => place.locationId),
];

/** Locks the stock rows of these places until the transaction ends, and creates those that are missing. */
export async function holdStock(client: Transaction, companyId: number, places: readonly Place[]): Promise<void> {
  // Creates missing rows first, as a row that doesn't exist can't be locked. Several moves of one
  // product at one location collapse to one row through DISTINCT, and the fixed order keeps
  // concurrent transactions from deadlocking.
  await client.query(
    `INSERT INTO inventory_stock (company_id, product_id, location_id)
     SELECT DISTINCT $1::integer, product_id, location_id
     FROM unnest($2::integer[], $3::integer[]) AS place (product_id, location_id)
     ORDER BY product_id, location_id
     ON CONFLICT DO NOTHING`,
    [companyId, ...columnsOf(places)],
  );
  // A second statement is needed because `ON CONFLICT DO NOTHING` leaves rows that existed before
  // unlocked. It locks in the same order as the insert.
  await client.query(
    `SELECT FROM inventory_stock
     WHERE (product_id, location_id) IN (SELECT * FROM unnest($1::integer[], $2::integer[]))
     ORDER BY product_id, location_id FOR NO KEY UPDATE`,
    columnsOf(places),
  );
}

/**
 * The shelves of these places by `placeKey`, with all that is needed to make the planned moves and to undo the stored
 * ones. Their stock rows are held already.
 */
export async function openShelves(
  client: Transaction,
  planned: readonly PlannedMove[],
  undone: readonly Movement[],
): Promise<Map<string, OpenShelf>> {
  // Each read builds on the one before: the places say which uses matter, and the uses say which
  // layers are needed besides the open ones.
  const wanted = await readWanted(client, planned, undone);
  const uses = await readUses(client, wanted, undone);
  const layers = await readLayers(client, wanted, undone, uses);
  const layersByPlace = Map.groupBy(layers.values(), placeKey);
  const usesByPlace = Map.groupBy(uses, ({ use }) => placeKey(use.movement));
  const shelves = new Map<string, OpenShelf>();
  for (const { productId, locationId, method } of wanted) {
    const key = placeKey({ productId, locationId });
    // Links each use to the same layer object that the shelf gets, so a change to a layer shows
    // through its uses too. The layer is there: uses with a layer are read only for undone
    // movements, and `readLayers` then fetches their layers by id.
    const itsUses = (usesByPlace.get(key) ?? []).map(({ use, layerId }) =>
      Object.assign(use, { layer: layerId === null ? null : layers.get(layerId)! }),
    );
    const shelf = new Shelf(method, layersByPlace.get(key) ?? [], itsUses);
    // The total is taken before anything moves, so that `stockChange` can work out the difference
    // later. It covers only the layers and uses that were read, which needn't be all there are at
    // this place.
    shelves.set(key, { productId, locationId, shelf, stored: shelf.total() });
  }
  return shelves;
}

interface WantedShelf extends Place {
  /**
   * The product's own method wins, then the company's, then FIFO.
   */
  method: CostingMethod;
  /** How much may leave it. */
  leaving: number;
}

async function readWanted(
  client: Transaction,
  planned: readonly PlannedMove[],
  undone: readonly Movement[],
): Promise<WantedShelf[]> {
  // Planned and undone moves at the same place share one entry. Which of them stays in the map
  // doesn't matter, as only product and location are read from it.
  const places = new Map([...planned, ...undone].map((place) => [placeKey(place), place]));
  const { rows } = await client.query<{ id: number; method: CostingMethod }>(
    `SELECT product.id, COALESCE(product.costing_method, settings.costing_method, 'FIFO') AS method
     FROM products product LEFT JOIN inventory_settings settings ON settings.company_id = product.company_id
     WHERE product.id = ANY ($1)`,
    [[...new Set([...places.values()].map((place) => place.productId))]],
  );
  const methods = new Map(rows.map((row) => [row.id, row.method]));
  const leaving = Map.groupBy(
    planned.filter((move) => move.quantity < 0),
    placeKey,
  );
  // Quantities that leave are negative, so the sum is turned around: moves of -30000 and -20000
  // make 50000 leaving. Goods that come in don't offset this, and a place that only receives or
  // undoes has 0.
  return [...places].map(([key, { productId, locationId }]) => ({
    productId,
    locationId,
    method: methods.get(productId)!,
    leaving: -sumQuantities(leaving.get(key) ?? []),
  }));
}

/**
 * Layers are read after the uses, so `use.layer` is null at first and the id is kept beside it
 * until `openShelves` joins them.
 */
interface StoredUse {
  use: LayerUse;
  layerId: number | null;
}

/** What was sold short at these places, what the movements took, and what others took of the goods they brought. */
async function readUses(
  client: Transaction,
  places: readonly Place[],
  undone: readonly Movement[],
): Promise<StoredUse[]> {
  // UNION drops duplicates, so a use that fits several of the three conditions still comes once.
  // `id` and `quantity` in a row belong to the movement; those of the use have the names `use_id`
  // and `used`.
  const { rows } = await client.query(
    `SELECT use.id AS use_id, use.layer_id, use.quantity AS used, use.cost, use.asset_account_id, movement.*
     FROM (
       SELECT id FROM inventory_layer_uses
       WHERE layer_id IS NULL AND (product_id, location_id) IN (SELECT * FROM unnest($1::integer[], $2::integer[]))
       UNION
       SELECT id FROM inventory_layer_uses WHERE movement_id = ANY ($3)
       UNION
       SELECT use.id FROM inventory_layers layer JOIN inventory_layer_uses use ON use.layer_id = layer.id
       WHERE layer.movement_id = ANY ($3)
     ) wanted
     JOIN inventory_layer_uses use ON use.id = wanted.id
     JOIN inventory_movements movement ON movement.id = use.movement_id
     ORDER BY use.id`,
    [...columnsOf(places), undone.map((movement) => movement.id)],
  );
  // All uses of one movement share one object, and for undone movements it is the very object that
  // `moveGoods` passes to the shelf's `undo`. A second copy would break any comparison by
  // identity.
  const movements = new Map(undone.map((movement) => [movement.id, movement]));
  return rows.map((row) => {
    const movement = movements.get(row.id) ?? movementOf(row);
    movements.set(movement.id, movement);
    const [quantity, cents] = [toTenThousandths(row.used)!, toCents(row.cost)!];
    const use = { id: row.use_id, movement, layer: null, quantity, cents, assetAccountId: row.asset_account_id };
    return { use, layerId: row.layer_id };
  });
}

/** The movements that a document made. */
export async function readMovements(client: Transaction, document: StockDocument): Promise<Movement[]> {
  // Type and id make up the reference, so a document that has been given another number or date
  // still finds its movements. In order of id, the first one decides the location that
  // `moveDocumentGoods` goes on using.
  const { referenceId, referenceType } = markOf(document);
  const { rows } = await client.query(
    'SELECT * FROM inventory_movements WHERE reference_id = $1 AND reference_type = $2 AND company_id = $3 ORDER BY id',
    [referenceId, referenceType, document.companyId],
  );
  return rows.map(movementOf);
}

/**
 * Decimals become whole ten-thousandths and cents, 1.5 becoming 15000, so that sums are exact and
 * `compare` can use strict equality.
 */
function movementOf(row: any): Movement {
  return {
    id: row.id,
    productId: row.product_id,
    locationId: row.location_id,
    quantity: toTenThousandths(row.quantity)!,
    cents: toCents(row.value)!,
    costAccountId: row.cost_account_id,
    referenceType: row.reference_type,
    referenceId: row.reference_id,
    referenceNumber: row.reference_number,
    date: row.movement_date,
    classId: row.class_id,
    trackingLocationId: row.tracking_location_id,
  };
}

/**
 * The place is kept only to group layers by `placeKey`.
 */
type PlacedLayer = Layer & Place;

/** So many open layers are read at first. More are only needed when their goods don't suffice. */
const layersAtFirst = 50;

/** The open layers that may be needed, and those that the movements took from or opened. */
async function readLayers(
  client: Transaction,
  wanted: readonly WantedShelf[],
  undone: readonly Movement[],
  uses: readonly StoredUse[],
): Promise<Map<number, PlacedLayer>> {
  const layers = new Map<number, PlacedLayer>();
  // The first object found for an id stays. The reads below overlap, and two objects for one layer
  // would each hold only part of its changes.
  const add = (found: PlacedLayer[]) => {
    for (const layer of found) if (!layers.has(layer.id)) layers.set(layer.id, layer);
  };
  if (undone.length > 0) {
    // Layers that the undone movements used up have nothing left and would be missing among the
    // open ones, so they are fetched by id. Null ids of goods sold short match no row.
    const { rows } = await client.query(
      'SELECT * FROM inventory_layers WHERE id = ANY ($1) OR movement_id = ANY ($2)',
      [uses.map(({ layerId }) => layerId), undone.map((movement) => movement.id)],
    );
    add(rows.map(layerOf));
  }
  const first = await readOpenLayers(client, wanted, layersAtFirst);
  add(first);
  const found = Map.groupBy(first, placeKey);
  // Fewer than 50 open layers means that all were read. With exactly 50, their goods must cover
  // what leaves and also all uses read for this place, which may need goods anew. If 50 layers
  // hold 500000 and 450000 leave while uses make up 80000, the need is 530000 and the rest is
  // read. At worst this reads more than is needed.
  const tooFew = wanted.filter((place) => {
    const open = found.get(placeKey(place)) ?? [];
    const loose = uses.filter(({ use }) => placeKey(use.movement) === placeKey(place)).map(({ use }) => use);
    return open.length === layersAtFirst && sumQuantities(open) < place.leaving + sumQuantities(loose);
  });
  // Reads these places again without a limit; `add` passes over the layers that are there already.
  if (tooFew.length > 0) add(await readOpenLayers(client, tooFew, null));
  return layers;
}

/** Open layers in the order in which they are used up, at most so many of each place. Averages need all of them. */
async function readOpenLayers(
  client: Transaction,
  wanted: readonly WantedShelf[],
  most: number | null,
): Promise<PlacedLayer[]> {
  // The direction of an ORDER BY can't be a parameter, so there is one branch for LIFO and one for
  // the other methods, and the one that doesn't fit yields no rows. A null limit means no limit.
  // Layers of the same date go by id.
  const { rows } = await client.query(
    `SELECT layer.*
     FROM unnest($1::integer[], $2::integer[], $3::text[], $4::integer[]) AS shelf (product_id, location_id, method, most)
     CROSS JOIN LATERAL (
       (SELECT * FROM inventory_layers open
        WHERE shelf.method <> 'LIFO' AND quantity_remaining > 0
          AND open.product_id = shelf.product_id AND open.location_id = shelf.location_id
        ORDER BY layer_date, id LIMIT shelf.most)
       UNION ALL
       (SELECT * FROM inventory_layers open
        WHERE shelf.method = 'LIFO' AND quantity_remaining > 0
          AND open.product_id = shelf.product_id AND open.location_id = shelf.location_id
        ORDER BY layer_date DESC, id DESC LIMIT shelf.most)
     ) layer`,
    [
      ...columnsOf(wanted),
      wanted.map((place) => place.method),
      wanted.map((place) => (place.method === 'AVERAGE' ? null : most)),
    ],
  );
  return rows.map(layerOf);
}

/**
 * Quantity and cents are what remains in the layer, not what it was opened with.
 */
function layerOf(row: any): PlacedLayer {
  return {
    id: row.id,
    movementId: row.movement_id,
    productId: row.product_id,
    locationId: row.location_id,
    date: row.layer_date,
    quantity: toTenThousandths(row.quantity_remaining)!,
    cents: toCents(row.value_remaining)!,
    assetAccountId: row.asset_account_id,
  };
}

function sumQuantities(parts: readonly { quantity: number }[]): number {
  return parts.reduce((sum, part) => sum + part.quantity, 0);
}

/** Writes what changed on the shelves and forgets the movements that were undone. */
export async function writeShelves(
  client: Transaction,
  companyId: number,
  shelves: readonly OpenShelf[],
  undone: readonly Movement[],
): Promise<void> {
  // Shelves note what they changed, so layers that were merely read aren't written.
  const layers = shelves.flatMap(({ shelf }) => [...shelf.changedLayers]);
  const uses = shelves.flatMap(({ shelf }) => [...shelf.changedUses]);
  if (layers.length > 0) await writeLayers(client, layers);
  if (uses.length > 0) await writeUses(client, companyId, uses);
  // Deleted after the uses are written: a use that the shelf has given another layer no longer
  // points to one of the undone movement when that goes.
  if (undone.length > 0)
    await client.query('DELETE FROM inventory_movements WHERE id = ANY ($1)', [undone.map((movement) => movement.id)]);
  // Adds the difference instead of setting a total, because a shelf may have read only some of the
  // layers. This relies on the rows that `holdStock` has created and locked.
  await client.query(
    `UPDATE inventory_stock stock
     SET quantity_on_hand = quantity_on_hand + quantity, value_on_hand = value_on_hand + value,
       last_movement_date = now(), updated_at = now()
     FROM json_to_recordset($1) AS change (product_id integer, location_id integer, quantity numeric, value numeric)
     WHERE stock.product_id = change.product_id AND stock.location_id = change.location_id`,
    [JSON.stringify(shelves.map(stockChange))],
  );
}

/**
 * Updates only, since `storeMoves` has inserted new layers already. With a unit cost of 2.00 and 3
 * left, a value of 6.01 is rounding and the cost stays; a value of 7.50 makes it 2.50. A layer
 * emptied to quantity 0 and value 0 keeps its unit cost, so nothing is divided by zero.
 */
async function writeLayers(client: Transaction, layers: readonly Layer[]): Promise<void> {
  await client.query(
    `UPDATE inventory_layers layer
     SET quantity_remaining = given.quantity, value_remaining = given.value, updated_at = now(),
       -- Only averages change what one is worth by more than rounding.
       unit_cost = CASE WHEN abs(unit_cost * given.quantity - given.value) > 0.02 THEN given.value / given.quantity ELSE unit_cost END
     FROM json_to_recordset($1) AS given (id integer, quantity numeric, value numeric)
     WHERE layer.id = given.id`,
    [
      JSON.stringify(
        layers.map(({ id, quantity, cents }) => ({
          id,
          quantity: quantityText(quantity),
          value: centsToDecimal(cents),
        })),
      ),
    ],
  );
}

async function writeUses(client: Transaction, companyId: number, uses: readonly LayerUse[]): Promise<void> {
  // A use at 0 has given back all its goods. One without an id was never stored, so there is
  // nothing to delete.
  const ended = uses.filter((use) => use.quantity === 0 && use.id !== null).map((use) => use.id);
  if (ended.length > 0) await client.query('DELETE FROM inventory_layer_uses WHERE id = ANY ($1)', [ended]);
  const kept = uses.filter((use) => use.quantity > 0);
  // New uses have no id and draw one from the sequence. Stored ones run into the conflict and
  // change only layer, quantity and cost; their movement, place and asset account stay as first
  // written.
  await client.query(
    `INSERT INTO inventory_layer_uses (
       id, company_id, movement_id, product_id, location_id, layer_id, quantity, cost, asset_account_id
     )
     SELECT COALESCE(id, nextval('inventory_layer_uses_id_seq')), $1, movement_id, product_id, location_id, layer_id,
       quantity, cost, asset_account_id
     FROM json_to_recordset($2) AS given (
       id integer, movement_id integer, product_id integer, location_id integer, layer_id integer,
       quantity numeric, cost numeric, asset_account_id integer
     )
     ON CONFLICT (id) DO UPDATE
       SET layer_id = excluded.layer_id, quantity = excluded.quantity, cost = excluded.cost`,
    [companyId, JSON.stringify(kept.map(useRecord))],
  );
  // Sums up all stored uses of each movement, not just those that changed now, so it must run
  // after the insert. Uses of 2 for 4.00 and 1 for 3.50 give 7.50 / 3 = 2.50. Only uses above 0
  // are stored here, which keeps the divisor above 0.
  await client.query(
    `UPDATE inventory_movements movement SET unit_cost = used.cost / used.quantity
     FROM (
       SELECT movement_id, sum(cost) AS cost, sum(quantity) AS quantity
       FROM inventory_layer_uses WHERE movement_id = ANY ($1) GROUP BY movement_id
     ) used
     WHERE movement.id = used.movement_id`,
    [[...new Set(kept.map((use) => use.movement.id))]],
  );
}

/**
 * Goods sold short have no layer: `layer?.id` is then undefined, JSON leaves the field out, and
 * the column becomes null, which is what `readUses` looks for.
 */
function useRecord({ id, movement, layer, quantity, cents, assetAccountId }: LayerUse) {
  return {
    id,
    movement_id: movement.id,
    product_id: movement.productId,
    location_id: movement.locationId,
    layer_id: layer?.id,
    quantity: quantityText(quantity),
    cost: centsToDecimal(cents),
    asset_account_id: assetAccountId,
  };
}

/**
 * Compares the shelf now with its total when it was opened. From 100000 worth 5000 cents to 70000
 * worth 3500, the change is -3 and -15.00. A shelf that ends as it began adds 0.
 */
function stockChange({ productId, locationId, shelf, stored }: OpenShelf) {
  const { quantity, cents } = shelf.total();
  return {
    product_id: productId,
    location_id: locationId,
    quantity: quantityText(quantity - stored.quantity),
    value: centsToDecimal(cents - stored.cents),
  };
}

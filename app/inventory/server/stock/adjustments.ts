// Corrections of what was counted at one location. A draft moves nothing; posting it moves stock and books for good.

import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { assertPeriodOpenForDate, localUserId } from '../../../ledger/server/year-end/period-lock.ts';
import type { InventoryAdjustment, ListedAdjustment, StoredAdjustment } from '../../common/stock.ts';
import { replaceCostEntry } from '../costing/cost-entries.ts';
import { moveGoods } from '../costing/moves.ts';
import { readLocation } from './locations.ts';
import { takeNextNumber } from './numbers.ts';
import { lineRecords, readStockDate, readStockLines, type StockLine } from './stock-lines.ts';

/**
 * Thrown by both holdAdjustment and readAdjustment. An id that belongs to another company gets the
 * same answer as one that doesn't exist.
 */
const adjustmentIsMissing = notFound('Adjustment not found');

/** Saves a draft. */
export function adjustInventory(companyId: number, body: unknown, actor: Actor): Promise<InventoryAdjustment> {
  // The header row, its number and its items are all written through the client of this callback,
  // so they belong to one transaction.
  return saveOnce(companyId, body, async (client) => {
    // The body is read in full before takeNextNumber runs, so a body that is refused never gets as
    // far as taking a number.
    const { columns, lines } = await readDraft(client, companyId, body);
    const series = { table: 'inventory_adjustments', column: 'adjustment_number', prefix: 'ADJ-' } as const;
    const adjustment = await insertRow<InventoryAdjustment>(client, 'inventory_adjustments', companyId, {
      ...columns,
      adjustment_number: await takeNextNumber(client, companyId, series),
      created_by: localUserId(actor.id),
    });
    await insertItems(client, adjustment.id, lines);
    return adjustment;
  });
}

/** Replaces what a draft says: it may wait because it couldn't be posted as it was. */
export function changeAdjustment(companyId: number, id: number, body: unknown): Promise<InventoryAdjustment> {
  // The id comes last in the spread, so the id passed by the caller wins over one in the body.
  return saveOnce(companyId, { ...fieldsOf(body), id }, async (client) => {
    // The row stays locked from here on, so the adjustment can't be posted between the status
    // check and the writes below.
    const { status } = await holdAdjustment(client, companyId, id);
    if (status === 'posted') throw isPosted;
    const { columns, lines } = await readDraft(client, companyId, body);
    const changes = { ...columns, updated_at: new Date() };
    const adjustment = await updateRow<InventoryAdjustment>(client, 'inventory_adjustments', companyId, id, changes);
    // Lines aren't matched with the old ones: all stored rows go and the new set is inserted. The
    // delete needs no company filter because holdAdjustment has already matched the id with the
    // company.
    await client.query('DELETE FROM inventory_adjustment_items WHERE adjustment_id = $1', [id]);
    await insertItems(client, id, lines);
    return adjustment!;
  });
}

const isPosted = badRequest('This adjustment is posted already');

/**
 * Shared by creating and changing, so both apply the same rules to a body. The lines are returned
 * apart from the columns because they go to their own table, which needs the adjustment's id
 * first.
 */
async function readDraft(client: Transaction, companyId: number, body: unknown) {
  const fields = fieldsOf(body);
  // An id that can't be read becomes 0, so the lookup still runs with a number. The column below
  // takes the id of the location found, not the value from the body.
  const location = await readLocation(client, companyId, readId(fields.location_id) ?? 0);
  const lines = await readStockLines(client, companyId, fields.items, 'quantity_change');
  const columns = {
    adjustment_date: readStockDate(fields.adjustment_date, 'adjustment'),
    location_id: location.id,
    adjustment_type: readText(fields.adjustment_type),
    reason: readText(fields.reason),
    reference_number: readText(fields.reference_number),
    notes: readText(fields.notes),
    total_value: centsToDecimal(lines.reduce((sum, line) => sum + line.cents, 0)),
  };
  return { columns, lines };
}

/**
 * Writes all lines in one statement, with the signed quantity of each going into quantity_change.
 * Sorting by position keeps the order of the request, and postAdjustment reads the rows back by
 * id.
 */
async function insertItems(client: Transaction, adjustmentId: number, lines: readonly StockLine[]): Promise<void> {
  await client.query(
    `INSERT INTO inventory_adjustment_items (adjustment_id, product_id, quantity_change, unit_cost)
     SELECT $1, product_id, quantity, unit_cost FROM json_to_recordset($2)
       AS line (position integer, product_id integer, quantity numeric, unit_cost numeric)
     ORDER BY position`,
    [adjustmentId, lineRecords(lines)],
  );
}

/** Goods that were found are worth the cost of their line, those that are missing what their layers say. */
export function postAdjustment(
  companyId: number,
  id: number,
  body: unknown,
  actor: Actor,
): Promise<{ id: number; adjustment: InventoryAdjustment; reopenedYears: ReopenedYear[] }> {
  return postOnce(companyId, { ...fieldsOf(body), id }, async (client) => {
    const adjustment = await holdAdjustment(client, companyId, id);
    if (adjustment.status === 'posted') throw isPosted;
    // The stored date is checked, not one from the body, and the check runs on the same client,
    // before any stock moves.
    await assertPeriodOpenForDate(companyId, adjustment.adjustment_date, client);
    const { rows: items } = await client.query(
      'SELECT product_id, quantity_change, unit_cost FROM inventory_adjustment_items WHERE adjustment_id = $1 ORDER BY id',
      [id],
    );
    // Stored rows pass through the same reader as the items of a request, because the moves need
    // its StockLine form, with the cents worked out.
    const lines = await readStockLines(client, companyId, items, 'quantity_change');
    const accounts = await findAdjustmentAccounts(client, companyId);
    const { location_id: locationId, adjustment_number: number, adjustment_date: date } = adjustment;
    // The moves and the cost entry both get this same object, so they share one owner, number and
    // date.
    const document = { companyId, userId: localUserId(actor.id), owner: { type: 'adjustment', id }, number, date };
    // The sign of the quantity picks the account, and a negative amount is cut to 0. A line of 3
    // with 600 cents keeps 600 and uses the found account; a line of -2 with -1000 cents passes 0
    // and uses the missing account, as its value isn't taken from the line.
    const moves = lines.map((line) => ({
      ...{ ...line, locationId, movementType: 'adjustment', cents: Math.max(line.cents, 0) },
      costAccountId: line.quantity > 0 ? accounts.found : accounts.missing,
    }));
    const moved = await moveGoods(client, document, moves);
    const description = adjustment.reason ?? 'Inventory adjustment';
    // This has to follow moveGoods, since the cost booked depends on what the moves took from or
    // added to the layers.
    const { costCents, reopenedYears } = await replaceCostEntry(client, document, description);
    // The sign is turned because a cost is a loss of stock value: costCents of 500 is stored as
    // the decimal for -500 cents, while a negative cost gives a positive total.
    const { rows } = await client.query<InventoryAdjustment>(
      `UPDATE inventory_adjustments SET status = 'posted', total_value = $2, updated_at = now() WHERE id = $1 RETURNING *`,
      [id, centsToDecimal(-costCents)],
    );
    const summary = `Inventory adjustment posted: ${number} (${rows[0]!.total_value})`;
    auditChange(client, companyId, actor, 'inventory_adjustment', id, 'post', summary);
    // Both steps can reopen years. The lists are simply joined, so a year named by both appears
    // twice.
    return { id, adjustment: rows[0]!, reopenedYears: [...moved.reopenedYears, ...reopenedYears] };
  });
}

/** The settings say where found and missing goods are booked; each stands in for the other. */
async function findAdjustmentAccounts(
  client: Transaction,
  companyId: number,
): Promise<{ found: number; missing: number }> {
  // The active test sits in the join conditions, so an inactive account counts as not set without
  // losing the settings row; a null is_active counts as active. With adjustment account 3 and
  // shrinkage account 7, found is 3 and missing is 7; with only 7 usable, both are 7. With
  // neither, no row comes back and the fallback below applies.
  const { rows } = await client.query<{ found: number; missing: number }>(
    `SELECT COALESCE(adjustment.id, shrinkage.id) AS found, COALESCE(shrinkage.id, adjustment.id) AS missing
     FROM inventory_settings settings
     LEFT JOIN accounts adjustment
       ON adjustment.id = settings.inventory_adjustment_account_id AND adjustment.is_active IS NOT FALSE
     LEFT JOIN accounts shrinkage
       ON shrinkage.id = settings.inventory_shrinkage_account_id AND shrinkage.is_active IS NOT FALSE
     WHERE settings.company_id = $1 AND COALESCE(adjustment.id, shrinkage.id) IS NOT NULL`,
    [companyId],
  );
  if (rows[0]) return rows[0];
  const usual = { name: 'Inventory Shrinkage', type: 'Cost of Goods Sold', number: 5100 } as const;
  const accountId = await findOrCreateAccount(client, companyId, usual);
  return { found: accountId, missing: accountId };
}

/** Only drafts go. */
export async function deleteAdjustment(companyId: number, id: number): Promise<void> {
  await transaction(async (client) => {
    const { status, adjustment_number: number } = await holdAdjustment(client, companyId, id);
    if (status === 'posted')
      throw badRequest('Cannot delete posted adjustments. Posted adjustments are permanent and cannot be removed.');
    await client.query('DELETE FROM inventory_adjustments WHERE id = $1', [id]);
    // Logged only once the delete is committed, so a rollback leaves no false message.
    client.afterCommit(() => console.log(`Deleted draft adjustment ${number}`));
  });
}

/**
 * Changing, posting and deleting all start here. FOR UPDATE makes a second one wait until the
 * first one's transaction ends, so each decides on a status that can't change under it.
 */
async function holdAdjustment(client: Transaction, companyId: number, id: number): Promise<InventoryAdjustment> {
  const { rows } = await client.query<InventoryAdjustment>(
    'SELECT * FROM inventory_adjustments WHERE id = $1 AND company_id = $2 FOR UPDATE',
    [id, companyId],
  );
  if (!rows[0]) throw adjustmentIsMissing;
  return rows[0];
}

export async function readAdjustments(
  client: Runner,
  companyId: number,
  { status, location_id: locationId }: Record<string, string | undefined>,
): Promise<ListedAdjustment[]> {
  // A null parameter switches its filter off, and an empty string counts as null. A location id
  // that is given but can't be read becomes 0 instead, so it doesn't widen the list to all
  // locations. The left join keeps adjustments without a known creator.
  const { rows } = await client.query<ListedAdjustment>(
    `SELECT adjustment.*, location.location_name, person.username AS created_by_username
     FROM inventory_adjustments adjustment
     JOIN inventory_locations location ON location.id = adjustment.location_id
     LEFT JOIN users person ON person.id = adjustment.created_by
     WHERE adjustment.company_id = $1 AND ($2::text IS NULL OR adjustment.status = $2)
       AND ($3::integer IS NULL OR adjustment.location_id = $3)
     ORDER BY adjustment.adjustment_date DESC, adjustment.id DESC`,
    [companyId, status || null, locationId ? (readId(locationId) ?? 0) : null],
  );
  return rows;
}

/**
 * Takes no lock, so it suits display only. The items are gathered in a subquery, which keeps the
 * result to one row and gives an empty array when there are none. They are sorted by product name,
 * not in the order they were entered.
 */
export async function readAdjustment(client: Runner, companyId: number, id: number): Promise<StoredAdjustment> {
  const { rows } = await client.query<StoredAdjustment>(
    `SELECT adjustment.*, location.location_name, person.username AS created_by_username, ARRAY(
       SELECT to_json(line) FROM (
         SELECT item.*, product.name AS product_name, product.sku
         FROM inventory_adjustment_items item JOIN products product ON product.id = item.product_id
         WHERE item.adjustment_id = adjustment.id ORDER BY product.name, item.id
       ) line
     ) AS items
     FROM inventory_adjustments adjustment
     JOIN inventory_locations location ON location.id = adjustment.location_id
     LEFT JOIN users person ON person.id = adjustment.created_by
     WHERE adjustment.id = $1 AND adjustment.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw adjustmentIsMissing;
  return rows[0];
}

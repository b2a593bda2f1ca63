// Goods that come in without a bill: they are on the shelf and in the books at once.

import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { deleteEntriesOf } from '../../../ledger/server/journal/journal-delete.ts';
import { assertPeriodOpenForDate, localUserId } from '../../../ledger/server/year-end/period-lock.ts';
import {
  type InventoryReceipt,
  type ListedReceipt,
  receivedNotBilled,
  type StoredReceipt,
} from '../../common/stock.ts';
import { moveGoods } from '../costing/moves.ts';
import { readMovements } from '../costing/shelf-store.ts';
import type { StockDocument } from '../costing/stock-document.ts';
import { takeNextNumber } from './numbers.ts';
import { lineRecords, readStockDate, readStockLines, type StockLine } from './stock-lines.ts';

/**
 * The work runs on the one client that postOnce supplies, so a refusal at any step leaves no
 * receipt, stock or entry behind.
 */
export function receiveInventory(
  companyId: number,
  body: unknown,
  actor: Actor,
): Promise<InventoryReceipt & { reopenedYears: ReopenedYear[] }> {
  return postOnce(companyId, body, (client) => receive(client, companyId, body, actor));
}

/**
 * The location belongs to the line, so one receipt can fill several places.
 */
interface ReceivedLine extends StockLine {
  locationId: number;
}

/**
 * The order matters: lines are checked before anything is stored, and the receipt is stored before
 * goods move, because movements and entry name it by its id as their owner. For 8 mugs at 2 and
 * 2.5 pens at 1.2 this makes one receipt of 19.00, two moves and one entry.
 */
async function receive(client: Transaction, companyId: number, body: unknown, actor: Actor) {
  const fields = fieldsOf(body);
  const number = await readNumber(client, companyId, fields.reference_number);
  const lines = await readReceivedLines(client, companyId, fields.items);
  const receipt = await insertReceipt(client, companyId, number, fields, lines, actor);
  const creditAccountId = await findCreditAccount(client, companyId, receipt);
  const document = documentOf(receipt, actor);
  // No cost account is named, as the receipt's own debits and credit are written by postReceipt.
  const moves = lines.map((line) => ({ ...line, movementType: 'receipt', costAccountId: null }));
  const moved = await moveGoods(client, document, moves);
  const entry = await postReceipt(client, document, receipt, lines, creditAccountId);
  const reopenedYears = [...moved.reopenedYears, ...(entry?.reopenedYears ?? [])];
  noteChange(client, receipt, actor, 'create');
  // The receipt was read back before it had an entry, so the id is laid over it here. It stays
  // null for goods that cost nothing.
  return { ...receipt, transaction_id: entry?.id ?? null, reopenedYears };
}

/** Asked for first of all, since a new number keeps others waiting. */
async function readNumber(client: Transaction, companyId: number, value: unknown): Promise<string> {
  // A blank reference counts as none and gets the next number. One that is typed is kept and makes
  // nobody wait.
  const typed = readText(value);
  if (typed && typed.length > 100) throw badRequest('A reference can have at most 100 characters');
  return (
    typed ??
    takeNextNumber(client, companyId, { table: 'inventory_receipts', column: 'reference_number', prefix: 'REC-' })
  );
}

async function readReceivedLines(client: Transaction, companyId: number, items: unknown): Promise<ReceivedLine[]> {
  // A location that cannot be read becomes 0 and not null: requireOwn lets null pass, as it does
  // for a receipt without a vendor, but must refuse this.
  const lines = (await readStockLines(client, companyId, items, 'quantity')).map(({ fields, ...line }) => ({
    ...line,
    locationId: readId(fields.location_id) ?? 0,
  }));
  // One negative line refuses the receipt, however good the others are.
  if (lines.some((line) => line.quantity < 0)) throw badRequest('Every quantity must be above zero');
  await requireOwn(client, companyId, { inventory_locations: lines.map((line) => line.locationId) });
  return lines;
}

async function insertReceipt(
  client: Transaction,
  companyId: number,
  number: string,
  fields: Record<string, unknown>,
  lines: readonly ReceivedLine[],
  actor: Actor,
): Promise<InventoryReceipt> {
  const receiptDate = readStockDate(fields.receipt_date, 'receipt');
  // Checked on this client before the first row is written, so a closed day stops the receipt, its
  // goods and its entry alike.
  await assertPeriodOpenForDate(companyId, receiptDate, client);
  const vendorId = readReference(fields.vendor_id);
  await requireOwn(client, companyId, { vendors: [vendorId] });
  // The total is summed in whole cents, 1600 + 300 = 1900 for '19.00', so it agrees with the
  // entry, which adds up the same cents.
  const receipt = await insertRow<InventoryReceipt>(client, 'inventory_receipts', companyId, {
    vendor_id: vendorId,
    receipt_date: receiptDate,
    reference_number: number,
    notes: readText(fields.notes),
    total_value: centsToDecimal(lines.reduce((sum, line) => sum + line.cents, 0)),
    created_by: localUserId(actor.id),
  });
  // Inserted in one statement and in the order of the lines, so that ids rise with it; readReceipt
  // sorts by id to show them as they were entered.
  await client.query(
    `INSERT INTO inventory_receipt_items (company_id, receipt_id, product_id, location_id, quantity, unit_cost)
     SELECT $1, $2, product_id, location_id, quantity, unit_cost FROM json_to_recordset($3)
       AS line (position integer, product_id integer, location_id integer, quantity numeric, unit_cost numeric)
     ORDER BY position`,
    [companyId, receipt.id, lineRecords(lines)],
  );
  return receipt;
}

/**
 * Goods of a vendor wait there for their bill, which debits the account; payables would never be paid off. Others raise
 * what the owners have put in.
 */
function findCreditAccount(client: Transaction, companyId: number, receipt: InventoryReceipt): Promise<number> {
  // A receipt worth 19 without a vendor credits 19 to equity; 2 mugs at 3 from a vendor credit 6
  // to the liability.
  return findOrCreateAccount(
    client,
    companyId,
    receipt.vendor_id === null
      ? { name: 'Inventory Adjustments', type: 'Equity', number: 3200 }
      : { name: receivedNotBilled, type: 'Other Current Liability', number: 2050 },
  );
}

/**
 * Creating and deleting both build the document here, so a deletion looks under the same owner
 * that the movements and the entry were stored with.
 */
const documentOf = (receipt: InventoryReceipt, actor: Actor): StockDocument => ({
  companyId: receipt.company_id,
  userId: localUserId(actor.id),
  owner: { type: 'receipt', id: receipt.id },
  number: receipt.reference_number,
  date: receipt.receipt_date,
});

/** Goods that cost nothing need no entry. */
async function postReceipt(
  client: Transaction,
  { companyId, userId, owner, number, date }: StockDocument,
  receipt: InventoryReceipt,
  lines: readonly ReceivedLine[],
  creditAccountId: number,
) {
  if (lines.every((line) => line.cents === 0)) return null;
  // The vendor goes on the header and on the credit line, but not on the debits to inventory.
  const party = receipt.vendor_id === null ? {} : { entity_type: 'vendor', entity_id: receipt.vendor_id };
  const header = {
    ...{ transaction_date: date, transaction_type: 'Inventory Receipt', reference_number: number },
    ...{ description: 'Inventory received', owner, ...party },
  };
  // One debit for each inventory account. A line falls into just one group, so the debits add up
  // to the credit below.
  const debits = Map.groupBy(lines, (line) => line.goods.inventoryAccountId);
  const entry = await postEntry(client, {
    companyId,
    userId,
    header,
    lines: [
      ...[...debits].map(([account_id, its]) => ({ account_id, debit: sumUp(its) })),
      { account_id: creditAccountId, credit: sumUp(lines), ...party },
    ],
  });
  // Stored afterwards, since the entry needs the receipt's id as owner and the receipt needs the
  // entry's id.
  await client.query('UPDATE inventory_receipts SET transaction_id = $2 WHERE id = $1', [receipt.id, entry.id]);
  return entry;
}

const sumUp = (lines: readonly StockLine[]) => centsToDecimal(lines.reduce((sum, line) => sum + line.cents, 0));

export async function readReceipts(client: Runner, companyId: number): Promise<ListedReceipt[]> {
  // The lines are counted in a subquery, so a receipt stays one row. The cast makes the count a
  // number, as the driver gives a bigint as text. Receipts of one day are listed with the latest
  // first.
  const { rows } = await client.query<ListedReceipt>(
    `SELECT receipt.*, vendor.vendor_name,
       (SELECT count(*) FROM inventory_receipt_items WHERE receipt_id = receipt.id)::integer AS item_count
     FROM inventory_receipts receipt LEFT JOIN vendors vendor ON vendor.id = receipt.vendor_id
     WHERE receipt.company_id = $1
     ORDER BY receipt.receipt_date DESC, receipt.id DESC`,
    [companyId],
  );
  return rows;
}

const receiptIsMissing = notFound('Receipt not found');

export async function readReceipt(client: Runner, companyId: number, id: number): Promise<StoredReceipt> {
  // Fetches the lines with the receipt in one query, as an array that is empty if there are none.
  // Being JSON, their quantities arrive as numbers, while total_value stays text such as '19.00'.
  // Vendor and user are left joins, because a receipt may lack either.
  const { rows } = await client.query<StoredReceipt>(
    `SELECT receipt.*, vendor.vendor_name, person.username AS created_by_name, ARRAY(
       SELECT to_json(line) FROM (
         SELECT item.*, product.name AS product_name, product.sku, location.location_name
         FROM inventory_receipt_items item
         JOIN products product ON product.id = item.product_id
         JOIN inventory_locations location ON location.id = item.location_id
         WHERE item.receipt_id = receipt.id ORDER BY item.id
       ) line
     ) AS items
     FROM inventory_receipts receipt
     LEFT JOIN vendors vendor ON vendor.id = receipt.vendor_id
     LEFT JOIN users person ON person.id = receipt.created_by
     WHERE receipt.id = $1 AND receipt.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw receiptIsMissing;
  return rows[0];
}

/** What was sold of its goods meanwhile was sold short then. */
export function deleteReceipt(companyId: number, id: number, actor: Actor): Promise<ReopenedYear[]> {
  return journalTransaction(async (client) => {
    // The row is locked, so of two deletions at once the second waits, finds nothing and gets the
    // 404.
    const { rows } = await client.query<InventoryReceipt>(
      'SELECT * FROM inventory_receipts WHERE id = $1 AND company_id = $2 FOR UPDATE',
      [id, companyId],
    );
    const [receipt] = rows;
    if (!receipt) throw receiptIsMissing;
    // The stored date counts here: a receipt within a closed period stays, whatever day it is
    // deleted on.
    await assertPeriodOpenForDate(companyId, receipt.receipt_date, client, 'delete');
    const document = documentOf(receipt, actor);
    // No new moves are given, just the stored ones to be taken back. With 10 mugs received and 9
    // sold, undoing a receipt of 8 leaves 1 - 8 = -7. The movements are read while the receipt
    // still exists.
    const moved = await moveGoods(client, document, [], await readMovements(client, document));
    await client.query('DELETE FROM inventory_receipts WHERE id = $1', [id]);
    // Needs no more than the owner, which the document still holds after the row is gone.
    const deleted = await deleteEntriesOf(client, companyId, document.owner);
    noteChange(client, receipt, actor, 'delete');
    return [...moved.reopenedYears, ...deleted];
  });
}

function noteChange(
  client: Transaction,
  { id, company_id: companyId, reference_number: number, total_value: value }: InventoryReceipt,
  actor: Actor,
  action: 'create' | 'delete',
): void {
  // The ending fits because both actions end in e, giving 'Inventory receipt created: REC-0001
  // (19.00)'. Another action might need its own wording.
  const summary = `Inventory receipt ${action}d: ${number} (${value})`;
  auditChange(client, companyId, actor, 'inventory_receipt', id, action, summary);
}

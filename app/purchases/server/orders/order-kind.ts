// Purchase orders among the kinds of documents. They post nothing. Goods that arrived keep their line and what was ordered.

import { dollarCents } from '../../../documents/common/totals.ts';
import type { DocumentKind, DocumentRow, WrittenDocument } from '../../../documents/server/document-kind.ts';
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { decimalColumn } from '../../../frame/server/routes.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { deleteEntriesOf } from '../../../ledger/server/journal/journal-delete.ts';
import { isOpenEncumbrance } from '../../common/encumbrances.ts';
import { settleEncumbrance } from './encumbrances.ts';

/**
 * "converted" is missing on purpose of the rule below: nobody can choose it in a form, since it
 * goes with a bill.
 */
const chosenStatuses = ['draft', 'sent', 'partial', 'received', 'cancelled'];

const readShipping = decimalColumn('Shipping', { digits: 15, decimals: 2 });

export const orderKind: DocumentKind = {
  type: 'purchase order',
  tagged: null,
  table: 'purchase_orders',
  itemTable: 'purchase_order_items',
  itemOwner: 'purchase_order_id',
  number: { column: 'po_number', prefix: 'PO-' },
  dateColumn: 'po_date',
  party: { column: 'vendor_id', table: 'vendors', type: 'vendor' },
  columns: {
    expected_date: [readDate],
    notes: [readText],
    ship_to_address: [readText],
    shipping_amount: [(value) => readShipping(value) ?? '0'],
  },
  itemColumns: {},
  references: {},
  // An unknown or forbidden choice is ignored, not refused: "converted" asked for a sent order
  // leaves it "sent", and for a new one gives "draft". settleOrder may still replace the result by
  // what has arrived.
  statusAfter: (asked, stored) => (chosenStatuses.includes(String(asked)) ? String(asked) : (stored ?? 'draft')),
  refuseChange: ({ status }) => {
    if (status === 'converted') throw badRequest('This order was turned into a bill and cannot be changed');
  },
  settle: settleOrder,
  // An order with an open encumbrance must be cancelled first, because deleting its entries would
  // remove a reserve without releasing it. After cancelling, entries such as 600 and -600 cancel
  // out and can go without changing a balance.
  release: async (client, companyId, { id, status, encumbrance_status }) => {
    if (status === 'converted') throw badRequest('Cannot delete a converted purchase order');
    if (status === 'partial') throw badRequest('Cannot delete a partially received purchase order');
    if (isOpenEncumbrance(encumbrance_status))
      throw badRequest('Budget is reserved for this purchase order. Cancel its encumbrance first.');
    // They add up to nothing by now.
    await deleteEntriesOf(client, companyId, { type: 'encumbrance', id });
  },
};

async function settleOrder(
  client: Transaction,
  _companyId: number,
  { row, lines }: WrittenDocument,
  stored: DocumentRow | null,
): Promise<void> {
  if (lines.length === 0) throw badRequest('Please add at least one line item');
  // Shipping is added here to the total of lines and tax: 440 and 40 give 480. At a rate of 0.8
  // the total in dollars is 600. Both go into the row as well as the table, so whoever holds the
  // row sees the same totals.
  const totalCents = toCents(row.total_amount)! + toCents(row.shipping_amount)!;
  row.total_amount = centsToDecimal(totalCents);
  row.base_currency_total = centsToDecimal(dollarCents(totalCents, row.exchange_rate));
  const received = stored ? await readReceived(client, row.id) : [];
  // Received lines are matched by id, so an edit must send the ids back. With one of four pumps
  // received, the quantity may drop to 1 but not to 0.5, and the line cannot be removed.
  for (const { id, description, quantity_received } of received) {
    const line = lines.find((each) => each.id === id);
    if (!line || Number(line.quantity) < Number(quantity_received))
      throw badRequest(`${Number(quantity_received)} of "${description}" were received: the order keeps them`);
  }
  // Once goods have arrived, the receipts decide the status and the user's choice gives way,
  // except for "cancelled". Raising the quantity of a fully received line makes the order
  // "partial" again. New lines have no id and count as not received.
  if (received.length > 0 && row.status !== 'cancelled') {
    const arrived = new Map(received.map((line) => [line.id, line.quantity_received]));
    row.status = statusOfReceipt(
      lines.map((line) => ({ quantity: line.quantity, quantity_received: arrived.get(line.id ?? 0) ?? '0' })),
    );
  }
  await client.query(
    'UPDATE purchase_orders SET total_amount = $2, base_currency_total = $3, status = $4 WHERE id = $1',
    [row.id, row.total_amount, row.base_currency_total, row.status],
  );
}

async function readReceived(client: Runner, orderId: number) {
  const { rows } = await client.query<{ id: number; description: string | null; quantity_received: string }>(
    `SELECT id, description, quantity_received FROM purchase_order_items
     WHERE purchase_order_id = $1 AND quantity_received > 0`,
    [orderId],
  );
  return rows;
}

/** Of an order whose goods began to arrive; 'sent' when all of that was taken back. */
export function statusOfReceipt(lines: readonly { quantity: string; quantity_received: string }[]): string {
  // This must be asked first: an order without lines would otherwise pass the next test and count
  // as received. More than was ordered also counts as received. One of four pumps and none of the
  // valves give "partial".
  if (lines.every((line) => Number(line.quantity_received) === 0)) return 'sent';
  return lines.every((line) => Number(line.quantity_received) >= Number(line.quantity)) ? 'received' : 'partial';
}

/** An order whose bill is deleted waits for another one. */
export async function reopenOrders(client: Transaction, author: Author, billId: number): Promise<void> {
  const { companyId } = author;
  // Locking in the order of ids keeps two such calls from waiting on each other.
  const { rows: orders } = await client.query<{ id: number }>(
    'SELECT id FROM purchase_orders WHERE bill_id = $1 AND company_id = $2 ORDER BY id FOR UPDATE',
    [billId, companyId],
  );
  for (const { id } of orders) {
    const { rows: lines } = await client.query<{ quantity: string; quantity_received: string }>(
      'SELECT quantity, quantity_received FROM purchase_order_items WHERE purchase_order_id = $1',
      [id],
    );
    // The status before the bill is not remembered but worked out from the lines, so an order with
    // no receipts becomes "sent", even if it was a draft.
    const status = statusOfReceipt(lines);
    await updateRow(client, 'purchase_orders', companyId, id, { status, bill_id: null, updated_at: new Date() });
    // This has to follow the update, as settleEncumbrance reads the stored order. It reserves
    // again only what has not arrived: 612.50 of 700 if a quarter of a 350 share is there. Orders
    // never encumbered pass through unchanged.
    await settleEncumbrance(client, author, id, { day: todayLocal(), reason: 'Encumbrance restored without bill' });
  }
}

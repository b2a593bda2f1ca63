// What documents do to stock: invoices and receipts sell goods, credit memos take them back, bills receive them.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import { replaceCostEntry } from './cost-entries.ts';
import { findUsualLocation, type Goods, readGoods, readReceivedGoods, worthOf } from './goods.ts';
import { type Move, type Moved, moveGoods } from './moves.ts';
import { readMovements } from './shelf-store.ts';
import type { StockDocument } from './stock-document.ts';

export type { StockDocument } from './stock-document.ts';

/** A document's line. Those that name no goods are passed over. */
export interface GoodsLine {
  product_id: number | null;
  /** Below 0 for the opposite: returned with an invoice, sent back with a bill. */
  quantity: string;
  /** What received goods cost, in the books' currency. The document's own entry debits it to their inventory account. */
  amount?: string;
}

/** Where the cost of goods goes that leave without being sold, such as those that a vendor takes back. */
export interface CostPlace {
  accountId: number;
  description: string;
}

export interface MovedGoods {
  /** Of what was sold; below 0 when more came back. */
  costCents: number;
  /** Names goods that were sold without being in stock, which never refuses a sale. */
  warnings: string[];
  reopenedYears: ReopenedYear[];
}

/**
 * Brings stock and costs in line with the document's lines as they are now: for a new document, an edited one, and
 * without lines for one that is deleted. Runs on the caller's transaction, after the document is locked and before its
 * own entry is posted.
 */
export async function moveDocumentGoods(
  client: Transaction,
  document: StockDocument,
  direction: 'sold' | 'returned' | 'received',
  lines: readonly GoodsLine[],
  costs?: CostPlace,
): Promise<MovedGoods> {
  const stored = await readMovements(client, document);
  const productIds = lines.map((line) => line.product_id).filter((id) => id !== null);
  if (stored.length + productIds.length === 0) return nothingMoved;
  const isPurchase = direction === 'received';
  const movedIds = stored.map((movement) => movement.productId);
  const goods = isPurchase
    ? await readReceivedGoods(client, document, productIds)
    : await readGoods(client, document.companyId, productIds, movedIds);
  if (goods.size === 0) return nothingMoved;

  const locationId = stored[0]?.locationId ?? (await findUsualLocation(client, document.companyId));
  const moves = isPurchase
    ? planPurchase(lines, goods, locationId)
    : planSale(lines, goods, locationId, direction === 'sold' ? -1 : 1, costs);
  const moved = await moveGoods(client, document, moves, stored, { refusesSoldGoods: isPurchase });
  if (isPurchase || !moved.isChanged) return { ...nothingMoved, reopenedYears: moved.reopenedYears };
  const { costCents, reopenedYears } = await replaceCostEntry(client, document, costs?.description);
  return { costCents, warnings: describeMissing(moved), reopenedYears: [...moved.reopenedYears, ...reopenedYears] };
}

const nothingMoved: MovedGoods = { costCents: 0, warnings: [], reopenedYears: [] };

export interface ConnectorSale {
  companyId: number;
  userId: number | null;
  /** The connector's kind of sale, such as 'square_sale', and the journal entry of this one. */
  referenceType: string;
  referenceId: number;
  referencePrefix: string;
  date?: string | null;
  items: readonly GoodsLine[];
}

/** For sales whose money is booked already: a transaction of its own, so that a failure here never takes that back. */
export async function relieveStockForConnectorSale(sale: ConnectorSale): Promise<{ cogs: number; warnings: string[] }> {
  const { costCents, warnings } = await journalTransaction((client) => moveGoodsOfSale(client, sale));
  return { cogs: centsToNumber(costCents), warnings };
}

/**
 * The same on the caller's transaction, for whoever notes there which lines have moved. The items are always the whole sale: what
 * an earlier call has moved and this one leaves out comes back.
 */
export async function moveGoodsOfSale(client: Transaction, sale: ConnectorSale): Promise<MovedGoods> {
  const { companyId, userId, referenceType, referenceId, referencePrefix } = sale;
  const { date } = await openPostingDate(companyId, sale.date, client);
  const owner = { type: referenceType.replaceAll('_', ' '), id: referenceId };
  const number = `${referencePrefix}${referenceId}`;
  const document = { companyId, userId, owner, number, date, entryId: referenceId };
  return moveDocumentGoods(client, document, 'sold', sale.items);
}

/** Sales without a document are plain entries, which people delete and void: their goods come back with that. */
export async function returnGoodsOfEntries(
  client: Transaction,
  { companyId, entryIds }: EntriesThatGo,
): Promise<ReopenedYear[]> {
  const { rows } = await client.query<{ type: string; id: number; number: string; date: string }>(
    `SELECT DISTINCT reference_type AS type, reference_id AS id, reference_number AS number, movement_date AS date
     FROM inventory_movements WHERE entry_id = ANY ($1) ORDER BY id`,
    [entryIds],
  );
  const reopenedYears: ReopenedYear[] = [];
  for (const { type, id, number, date } of rows) {
    const owner = { type: type.replaceAll('_', ' '), id };
    const moved = await moveDocumentGoods(client, { companyId, userId: null, owner, number, date }, 'sold', []);
    reopenedYears.push(...moved.reopenedYears);
  }
  return reopenedYears;
}

/** One move for each product: what is exchanged for the same goods neither leaves nor returns. */
function planSale(
  lines: readonly GoodsLine[],
  goods: ReadonlyMap<number, Goods>,
  locationId: number,
  sign: 1 | -1,
  costs?: CostPlace,
): Move[] {
  const quantities = new Map<number, number>();
  for (const { product_id: id, quantity } of lines)
    if (id !== null && goods.has(id)) quantities.set(id, (quantities.get(id) ?? 0) + sign * readQuantity(quantity));
  return [...quantities]
    .filter(([, quantity]) => quantity !== 0)
    .map(([productId, quantity]) => {
      const sold = goods.get(productId)!;
      const { standardCost: unitCost } = sold;
      const costAccountId = costs?.accountId ?? sold.cogsAccountId;
      const kind =
        quantity < 0
          ? { movementType: 'sale', cents: 0 }
          : { movementType: 'return', cents: worthOf(quantity, unitCost) };
      return { productId, locationId, goods: sold, quantity, unitCost, costAccountId, ...kind };
    });
}

function planPurchase(lines: readonly GoodsLine[], goods: ReadonlyMap<number, Goods>, locationId: number): Move[] {
  return lines.flatMap(({ product_id: id, quantity: given, amount }) => {
    const received = id === null ? undefined : goods.get(id);
    if (!received) return [];
    const quantity = readQuantity(given);
    const cents = toCents(amount) ?? 0;
    if (quantity === 0 && cents === 0) return [];
    if (quantity <= 0 || cents < 0)
      throw badRequest(`"${received.name}" needs a quantity above zero and a cost to come into stock`);
    const cost = { unitCost: null, cents, costAccountId: null };
    return [
      { productId: received.id, locationId, goods: received, movementType: 'purchase_receive', quantity, ...cost },
    ];
  });
}

function readQuantity(text: string): number {
  const quantity = toTenThousandths(text);
  if (quantity === null) throw badRequest('A quantity must be a number with at most four decimals');
  return quantity;
}

function describeMissing({ missing }: Moved): string[] {
  const short = [...missing].filter(([, quantity]) => quantity > 0);
  return short.map(
    ([{ goods, quantity }, gone]) =>
      `${goods.name}: ${quantityText(gone)} of ${quantityText(-quantity)} were not in stock.`,
  );
}

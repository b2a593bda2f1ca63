// Goods that a service has sold leave the shelf, and come back with returns. Which product a sold line is, people may have to say.
import { reasonOf } from '../../../automation/server/due.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database, isConnectionError, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { type GoodsLine, moveGoodsOfSale } from '../../../inventory/server/costing/document-goods.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { findLinkedIds, findLinkedObject, linkObject } from '../records/object-links.ts';
import type { ConnectionRow, Connector, SaleLine, StockSale } from './connector.ts';
import { takeConnectorTurn } from './payment-list.ts';

export interface RecordedSale {
  connector: Connector;
  connection: ConnectionRow;
  author: Author;
  /** The kind of record that reported it. */
  kind: string;
  sale: StockSale;
  /** The sale's entry in the books. */
  transactionId: number;
}

/**
 * A note without unmatchedLines means that the movement itself failed. With them, the lines that
 * did match have already moved.
 */
export interface StockNote {
  message: string;
  unmatchedLines?: readonly SaleLine[];
}

/** Answers null when every line has found its goods, else what people are asked to do. */
export async function relieveSale(recorded: RecordedSale): Promise<StockNote | null> {
  const { connector, connection, sale } = recorded;
  // Equal lines are merged first because the uid becomes part of the link's key in moveGoods,
  // where two lines with the same uid would claim one link.
  const lines = addEqualLines(sale.lines);
  if (lines.length === 0) return null;
  try {
    const matches = await matchLines(database, connection, lines);
    // Goods move even when only some lines have a match, so one unknown item does not hold back
    // the rest. The matching above runs on the plain database, outside this transaction.
    await journalTransaction((client) => moveGoods(client, recorded, matches));
    const unmatchedLines = matches.filter(({ product }) => !product).map(({ line }) => line);
    if (unmatchedLines.length === 0) return null;
    return { message: unmatchedMessage(connector.label, unmatchedLines), unmatchedLines };
  } catch (error) {
    // A lost connection goes on to the caller as an error, while other failures are turned into a
    // note for people.
    if (isConnectionError(error)) throw error;
    return { message: `The sale was recorded, but stock was not updated: ${reasonOf(error)}` };
  }
}

/** Lines that share their identity, such as two coffees known by their name alone, are one. */
function addEqualLines(lines: readonly SaleLine[]): SaleLine[] {
  // The first line of a group lends its name, SKU and other fields, and only the quantities are
  // summed: 2 and 1 under one uid become a single line of 3.
  return [...Map.groupBy(lines, (line) => line.uid).values()].map((equal) => ({
    ...equal[0]!,
    quantity: equal.reduce((sum, line) => sum + line.quantity, 0),
  }));
}

/** Each line keeps the product with which it has moved. Stock is made to agree with all of them, so none moves twice. */
async function moveGoods(client: Transaction, recorded: RecordedSale, matches: readonly Match[]): Promise<void> {
  const { connector, connection, author, kind, sale } = recorded;
  const { companyId, userId } = author;
  await takeConnectorTurn(client, companyId);
  const entry = await findFirstEntry(client, recorded);
  if (!entry) return;
  const placeOf = (line: SaleLine) => `${sale.key}:${line.uid}`;
  const keys = matches.map(({ line }) => placeOf(line));
  const moved = await findLinkedIds(client, connection.id, `${kind}_stock`, 'product', keys);
  const items: GoodsLine[] = [];
  for (const { line, product } of matches) {
    const known = moved.get(placeOf(line));
    // An earlier link outranks today's match: a line that moved as product 7 stays with 7 even if
    // it now matches 9 or nothing. Whether inventory is tracked is asked only of a product that is
    // new to the line.
    const productId = known ?? (product?.track_inventory ? product.id : null);
    if (productId === null) continue;
    items.push({ product_id: productId, quantity: line.quantity.toFixed(4) });
    // The link is written with the same client as the movement, so both are kept or undone
    // together.
    if (!known)
      await linkObject(client, {
        connectionId: connection.id,
        companyId,
        externalType: `${kind}_stock`,
        externalId: placeOf(line),
        localType: 'product',
        localId: productId,
      });
  }
  if (items.length === 0) return;
  // The list holds lines from earlier runs as well as new ones. If A moved before and B has just
  // been matched, both are passed under the same first entry.
  await moveGoodsOfSale(client, {
    companyId,
    userId,
    referenceType: `${connector.slug}_${kind}`,
    referencePrefix: connector.stockPrefix ?? '',
    referenceId: entry.id,
    date: entry.transaction_date,
    items,
  });
}

/** Several refunds may pay for one return: its goods belong to the first. Null once somebody has taken that entry back. */
async function findFirstEntry(
  client: Transaction,
  { connection, kind, sale, transactionId }: RecordedSale,
): Promise<{ id: number; transaction_date: string } | null> {
  const place = { connectionId: connection.id, externalType: `${kind}_stock`, externalId: sale.key };
  // Linking is tried first, and the lookup follows only if the key was taken. With refunds 51 and
  // 52 for one return, 51 claims the key, and 52 then finds 51 and works with its entry and date.
  const isFirst = await linkObject(client, {
    ...place,
    companyId: connection.company_id,
    localType: 'transaction',
    localId: transactionId,
  });
  const first = isFirst ? null : await findLinkedObject(client, connection.id, place.externalType, sale.key);
  // The row lock keeps the entry from being deleted until the transaction ends. A voided entry
  // yields no row, hence null.
  const { rows } = await client.query<{ id: number; transaction_date: string }>(
    'SELECT id, transaction_date FROM transactions WHERE id = $1 AND NOT is_voided FOR KEY SHARE',
    [first?.local_id ?? transactionId],
  );
  return rows[0] ?? null;
}

export interface Match {
  line: SaleLine;
  product: MatchedProduct | null;
  found: 'mapped' | 'sku' | 'barcode' | 'name' | null;
}

interface MatchedProduct {
  id: number;
  name: string;
  sku: string | null;
  barcode: string | null;
  track_inventory: boolean;
}

const plain = (text: string | null | undefined) => (text ?? '').trim().toLowerCase();

/** Which product each line is: the one that somebody has chosen for it, else that of its SKU, barcode or unmistakable name. */
export async function matchLines(
  client: Runner,
  { id: connectionId, company_id: companyId }: Pick<ConnectionRow, 'id' | 'company_id'>,
  lines: readonly SaleLine[],
): Promise<Match[]> {
  if (lines.length === 0) return [];
  const { rows: products } = await client.query<MatchedProduct>(
    `SELECT id, name, sku, barcode, COALESCE(track_inventory, FALSE) AS track_inventory
     FROM products WHERE company_id = $1 AND is_active IS NOT FALSE ORDER BY id`,
    [companyId],
  );
  const outsideIds = lines.flatMap((line) => line.external_id ?? []);
  const chosen = await findLinkedIds(client, connectionId, 'catalog_item', 'product', outsideIds);
  const byId = new Map(products.map((product) => [product.id, product]));
  // Later pairs overwrite earlier ones in a Map, and the query sorts by id, so of products 3 and 8
  // with the same SKU, 8 is found. Products without a SKU share the empty key, which is why the
  // lookup below first asks whether the line has one.
  const bySku = new Map(products.map((product) => [plain(product.sku), product]));
  const byBarcode = new Map(products.map((product) => [plain(product.barcode), product]));
  const byName = Map.groupBy(products, (product) => plain(product.name));
  const named = (name: string) => {
    // A name shared by two of the loaded products counts as no match, and so does a blank one.
    const same = plain(name) ? byName.get(plain(name)) : undefined;
    return same?.length === 1 ? same[0] : undefined;
  };
  return lines.map((line): Match => {
    const sku = plain(line.sku);
    // The order is the precedence, since the first way with a product wins. A chosen product that
    // is no longer active is absent from byId, so the line falls through to its SKU, which is
    // compared with barcodes too, and then to its names.
    const ways: [Match['found'], MatchedProduct | undefined][] = [
      ['mapped', byId.get(chosen.get(line.external_id ?? '') ?? 0)],
      ['sku', sku ? bySku.get(sku) : undefined],
      ['barcode', sku ? byBarcode.get(sku) : undefined],
      ...[line.name, ...line.alt_names].map((name): [Match['found'], MatchedProduct | undefined] => [
        'name',
        named(name),
      ]),
    ];
    const [found, product] = ways.find(([, product]) => product) ?? [null, null];
    return { line, product: product ?? null, found };
  });
}

const mostNamed = 5;

export function unmatchedMessage(label: string, lines: readonly SaleLine[]): string {
  // Seven lines give five names and "and 2 more". A quantity of -2 reads as ×2 returned.
  const named = lines.slice(0, mostNamed).map(({ name, external_id, quantity }) => {
    return `"${name || external_id}" ×${Math.abs(quantity)}${quantity < 0 ? ' returned' : ''}`;
  });
  const rest = lines.length - named.length;
  const all = named.join(', ') + (rest > 0 ? ` and ${rest} more` : '');
  const they = lines.length === 1 ? 'it does not' : 'they do not';
  return `The sale was recorded, but stock was not updated for ${all}: ${they} match an item in Products & Services. Choose the matching item below, or give the product the same SKU or name it has in ${label} and press Retry.`;
}

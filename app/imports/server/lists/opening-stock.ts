// Goods that a company has when it moves in. Their value is in the opening balances, so nothing is posted for them; without
// cost and quantity here, the first sale would cost nothing.
import { centsToDecimal, priceLine } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { moveDocumentGoods } from '../../../inventory/server/costing/document-goods.ts';

export interface OpeningGoods {
  productId: number;
  /** Decimals. */
  quantity: string;
  unitCost: string;
}

const documentOf = ({ companyId, userId }: Author, batchId: number, date: string) => ({
  ...{ companyId, userId, date },
  owner: { type: 'import batch', id: batchId },
  number: 'Opening stock',
});

export async function openShelves(
  client: Transaction,
  author: Author,
  batchId: number,
  date: string,
  goods: readonly OpeningGoods[],
): Promise<void> {
  const lines = goods.map(({ productId, quantity, unitCost }) => {
    return { product_id: productId, quantity, amount: centsToDecimal(priceLine(quantity, unitCost) ?? 0) };
  });
  if (lines.length > 0) await moveDocumentGoods(client, documentOf(author, batchId, date), 'received', lines);
}

/** Refuses when some of the goods were sold since. */
export async function closeOpenedShelves(client: Transaction, author: Author, batchId: number): Promise<void> {
  const { rows } = await client.query<{ day: string }>(
    "SELECT movement_date AS day FROM inventory_movements WHERE reference_type = 'import_batch' AND reference_id = $1 LIMIT 1",
    [batchId],
  );
  if (rows[0]) await moveDocumentGoods(client, documentOf(author, batchId, rows[0].day), 'received', []);
}

/** What the goods of the shelves are worth beside what the books hold for them, account by account. */
export async function compareStock(
  client: Transaction,
  companyId: number,
): Promise<{ account_name: string; in_books: string; on_shelves: string }[]> {
  const { rows } = await client.query(
    `SELECT account_name, account.balance AS in_books, COALESCE(stock.value, 0) AS on_shelves
     FROM accounts account LEFT JOIN (
       SELECT asset_account_id, sum(value_remaining) AS value FROM inventory_layers WHERE company_id = $1 GROUP BY asset_account_id
     ) stock ON asset_account_id = account.id
     WHERE account.company_id = $1 AND (account_type = 'Inventory' OR asset_account_id IS NOT NULL)
       AND account.balance <> COALESCE(stock.value, 0)
     ORDER BY account_name`,
    [companyId],
  );
  return rows;
}

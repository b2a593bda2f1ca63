// Sales whose goods never left the stock, so that neither their cost nor the smaller stock is in the books.
import type { DocumentKind } from '../../../documents/server/document-kind.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { holdRecord } from '../../../frame/server/rows.ts';
import {
  type GoodsLine,
  type MovedGoods,
  moveDocumentGoods,
} from '../../../inventory/server/costing/document-goods.ts';
import { readTags } from '../../../ledger/server/dimensions/tags.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { auditPostings } from '../../../ledger/server/journal/posting-audit.ts';
import { receiptKind } from '../../../receivables/server/receipts/receipt-kind.ts';
import { invoiceKind, unissuedStatuses } from '../../../sales/server/invoices/invoice-kind.ts';
import { type RepairAnswer, repairEach } from './repair-run.ts';

/**
 * What repairEach tells of locked sales, errors and reopened years is passed on under the same
 * names. Its message is dropped and its fixed becomes repaired.
 */
export interface CostRepair extends Omit<RepairAnswer, 'message' | 'fixed'> {
  /** How many sales lack their cost, and of how many it was posted. */
  documents: number;
  repaired: number;
  /**
   * In whole currency units, not cents; 0 for a dry run.
   */
  cogsPosted: number;
  /**
   * Lists each sale found, including those that were then locked or failed.
   */
  sales: { type: string; number: string; date: string }[];
  /** Name goods that were sold without being in stock. */
  warnings: string[];
}

/** Posts what the goods of these sales cost, on the day of each sale; with `dryRun` they are only listed. */
export async function repairMissingCogs({ dryRun, ...author }: Author & { dryRun: boolean }): Promise<CostRepair> {
  const kinds = [invoiceKind, receiptKind];
  // Invoices come first and receipts after them, each group by day; the repairs run in that order.
  const found = (await Promise.all(kinds.map((kind) => findSales(kind, author.companyId)))).flat();
  const sales = found.map(({ kind, number, day }) => ({ type: kind.type, number, date: day }));
  const result = { documents: found.length, repaired: 0, cogsPosted: 0, sales, warnings: [] };
  if (dryRun) return result;
  // repairEach takes nothing but reopened years from a run, so the costs and warnings are gathered
  // here on the side.
  const moved: MovedGoods[] = [];
  const repairs = found.map((sale) => ({
    ...sale,
    names: { type: sale.kind.type, number: sale.number },
    run: async () => {
      const goods = await relieve(author, sale);
      // Reached once the sale's transaction has succeeded, so a failed sale adds neither cost nor
      // warnings.
      moved.push(goods);
      return goods.reopenedYears;
    },
  }));
  // The sentence is thrown away, so String will do to build it. Leaving message in the rest would
  // replace the one the route writes.
  const { message: _, fixed, ...rest } = await repairEach(author.companyId, repairs, String);
  return {
    ...result,
    ...rest,
    repaired: fixed,
    cogsPosted: centsToNumber(moved.reduce((sum, { costCents }) => sum + costCents, 0)),
    warnings: moved.flatMap(({ warnings }) => warnings),
  };
}

interface Sale {
  kind: DocumentKind;
  id: number;
  number: string;
  /**
   * Decides whether the lock date covers the sale and becomes the date of the posting.
   */
  day: string;
  lines: GoodsLine[];
}

/** What was sold before its goods were first counted is missing in that count already. */
async function findSales(kind: DocumentKind, companyId: number): Promise<Sale[]> {
  // Quantities are netted per sale and product, and a net of zero drops out. A product whose
  // earliest movement is an adjustment after the sale is left out, while one with no movement yet
  // stays in through COALESCE. One movement that names the sale is enough to pass over the whole
  // sale, so a second run finds nothing to repeat. The type is compared too because an invoice and
  // a receipt can have the same id. Quantities travel as text to keep their exact decimals through
  // JSON.
  const { rows } = await database.query<Omit<Sale, 'kind'>>(
    `SELECT sale.id, sale.${kind.number.column} AS number, sale.${kind.dateColumn} AS day,
       json_agg(json_build_object('product_id', product_id, 'quantity', sold::text) ORDER BY product_id) AS lines
     FROM (
       SELECT ${kind.itemOwner} AS sale_id, product_id, sum(quantity) AS sold
       FROM ${kind.itemTable} item JOIN products product ON product.id = product_id AND track_inventory
       WHERE item.company_id = $1 GROUP BY 1, product_id HAVING sum(quantity) <> 0
     ) goods
     JOIN ${kind.table} sale ON sale.id = sale_id
     LEFT JOIN LATERAL (
       SELECT movement_type, movement_date FROM inventory_movements movement
       WHERE movement.product_id = goods.product_id ORDER BY movement_date, id LIMIT 1
     ) earliest ON TRUE
     WHERE lower(sale.status) <> ALL ($2)
       AND NOT COALESCE(movement_type = 'adjustment' AND movement_date > sale.${kind.dateColumn}, FALSE)
       AND NOT EXISTS (SELECT FROM inventory_movements WHERE reference_id = sale.id AND reference_type = $3)
     GROUP BY sale.id ORDER BY day, sale.id`,
    [companyId, unissuedStatuses, kind.type.replaceAll(' ', '_')],
  );
  return rows.map((sale) => ({ ...sale, kind }));
}

/**
 * Does one sale in one transaction: if any step throws, nothing of it is kept, and repairEach
 * notes the error and goes on to the next sale.
 */
function relieve({ companyId, userId, actor }: Author, { kind, id, number, day, lines }: Sale): Promise<MovedGoods> {
  // Makes the sale the owner of the posting, so the cost can be found by the invoice's type and
  // id.
  const owner = { type: kind.type, id };
  const summary = `Cost of the goods of ${kind.type} ${number} posted`;
  return journalTransaction(async (client) => {
    // Comes first, so that the tags are read and the goods moved with the sale's record already
    // held.
    await holdRecord(client, kind.table, companyId, id);
    const tags = kind.tagged ? await readTags(client, companyId, kind.tagged, id) : undefined;
    // The goods are moved inside the callback, so that their postings fall within what is audited
    // for this sale.
    return auditPostings(client, companyId, actor, { ...owner, ids: [id], action: 'update', summary }, () =>
      moveDocumentGoods(client, { companyId, userId, owner, number, date: day, tags }, 'sold', lines),
    );
  });
}

// What an issued document does to stock and journal. An edit changes both in place, so that reconciliation marks, cost
// layers and whatever else refers to them stay.
import type { Author } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';
import { moveDocumentGoods, type StockDocument } from '../../inventory/server/costing/document-goods.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import type { ClassAndLocation } from '../../ledger/server/dimensions/tags.ts';
import { createTransaction } from '../../ledger/server/journal/journal.ts';
import { deleteEntriesOf, deleteTransaction } from '../../ledger/server/journal/journal-delete.ts';
import { editEntry } from '../../ledger/server/journal/journal-edit.ts';
import type { PostedEntry } from '../../ledger/server/journal/posting.ts';
import type { DocumentKind, DocumentRow, WrittenDocument } from './document-kind.ts';

export interface PostedDocument {
  /** Closed fiscal years that the document's entry opened again. */
  reopenedYears: ReopenedYear[];
  /** What the user should know of goods that were sold without being in stock. */
  inventory_warning: string | null;
}

/** Brings stock and journal in line with an issued document. */
export async function postDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  { row, lines, tags, isNew }: WrittenDocument & { tags: ClassAndLocation; isNew: boolean },
): Promise<PostedDocument> {
  const { posting } = kind;
  if (!posting?.isIssued(row.status) || row.journal_line_id) return { reopenedYears: [], inventory_warning: null };
  const { companyId, userId } = author;
  // Accounts before stock: whoever creates one may have to wait.
  const entryLines = await posting.journalLines(client, companyId, { row, lines });
  const goods = posting.goodsLines?.({ row, lines }) ?? lines;
  const hasNoGoods = isNew && goods.every((line) => line.product_id === null);
  const moved =
    hasNoGoods || isImported(row)
      ? nothingMoved
      : await moveDocumentGoods(client, { ...stockDocument(kind, author, row), tags }, posting.goods, goods);
  const header = {
    transaction_date: row[kind.dateColumn],
    reference_number: row[kind.number.column],
    transaction_type: posting.entryType,
    entity_type: kind.party.type,
    entity_id: row[kind.party.column],
    ...tags,
  };
  const owner = { type: kind.type, id: row.id };
  const years = row.transaction_id
    ? await editEntry(client, companyId, row.transaction_id, header, entryLines, owner)
    : await postFirst(client, kind, row, () =>
        createTransaction(companyId, userId, { ...header, owner }, entryLines, client),
      );
  return { reopenedYears: joinYears(moved.reopenedYears, years), inventory_warning: moved.warnings.join(' ') || null };
}

/** Takes the document out of stock and journal. */
export async function unpostDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  row: DocumentRow,
): Promise<ReopenedYear[]> {
  if (!kind.posting) return [];
  if (isImported(row)) return unpostImported(client, kind, author, row);
  const moved = await moveDocumentGoods(client, stockDocument(kind, author, row), kind.posting.goods, []);
  if (!row.transaction_id) return moved.reopenedYears;
  await client.query(`UPDATE ${kind.table} SET transaction_id = NULL WHERE id = $1`, [row.id]);
  const owner = { type: kind.type, id: row.id };
  const years = await deleteTransaction(row.transaction_id, author.companyId, { owner, client });
  return joinYears(moved.reopenedYears, years);
}

/** Its goods had come and gone before the company moved in: what is in stock was counted then. */
export const isImported = (row: DocumentRow): boolean => Boolean(row.import_batch_id);
const nothingMoved = { reopenedYears: [], warnings: [] };

/** What its goods cost stands in an entry that came with it. */
async function unpostImported(
  client: Transaction,
  { table, type }: DocumentKind,
  { companyId }: Author,
  row: DocumentRow,
): Promise<ReopenedYear[]> {
  await client.query(`UPDATE ${table} SET transaction_id = NULL WHERE id = $1`, [row.id]);
  return deleteEntriesOf(client, companyId, { type, id: row.id });
}

async function postFirst(
  client: Transaction,
  { table }: DocumentKind,
  row: DocumentRow,
  post: () => Promise<PostedEntry>,
): Promise<ReopenedYear[]> {
  const entry = await post();
  await client.query(`UPDATE ${table} SET transaction_id = $2 WHERE id = $1`, [row.id, entry.id]);
  row.transaction_id = entry.id;
  return entry.reopenedYears;
}

function stockDocument(kind: DocumentKind, { companyId, userId }: Author, row: DocumentRow): StockDocument {
  const owner = { type: kind.type, id: row.id };
  return { companyId, userId, owner, number: row[kind.number.column], date: row[kind.dateColumn] };
}

function joinYears(...lists: ReopenedYear[][]): ReopenedYear[] {
  return [...new Map(lists.flat().map((year) => [year.fiscalYearEnd, year])).values()];
}

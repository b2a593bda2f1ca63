// The one way in which documents are saved, whoever makes them: forms, batches, conversions, schedules and imports. Number,
// lines, tags, stock and journal entry are written in the caller's transaction, or nothing is. A document that isn't
// issued yet posts nothing. Locks are taken in the order that the whole house keeps: number series, document, stock,
// then the journal's end.
import { readText } from '../../frame/common/body-columns.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import { type Author, auditChange } from '../../frame/server/audit.ts';
import type { Transaction } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { type Columns, holdRecord, insertRow, isChanged, updateRow } from '../../frame/server/rows.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import { type ClassAndLocation, readTags, saveTags, type WrittenBy } from '../../ledger/server/dimensions/tags.ts';
import { auditPostings } from '../../ledger/server/journal/posting-audit.ts';
import { postedLines } from '../common/line-types.ts';
import { documentTotals, dollarCents } from '../common/totals.ts';
import { announceDocument } from './document-events.ts';
import { readHeader } from './document-header.ts';
import { type DocumentKind, type DocumentLine, type DocumentRow, titleOf } from './document-kind.ts';
import {
  completeLines,
  priceLines,
  readChangedLines,
  readLines,
  readStoredLines,
  storeAccounts,
  storeLines,
} from './document-lines.ts';
import { type PostedDocument, postDocument, unpostDocument } from './document-posting.ts';
import { tellBeforeDocumentGoes, tellDocumentChanged } from './documents-that-go.ts';
import { changeLineDocument, lineRefusal } from './line-documents.ts';
import { takeNumber } from './numbers.ts';

export interface SavedDocument extends PostedDocument {
  id: number;
  number: string;
  row: DocumentRow;
}

const untagged: ClassAndLocation = { class_id: null, location_id: null };

/** What a save is about to write, of the document as it is `stored`, and the fields that it was read from. */
interface Draft {
  stored: DocumentRow | null;
  header: Columns;
  lines: DocumentLine[];
  fields: Record<string, unknown>;
  by?: WrittenBy;
}

/** Saves a new document from a body with the kind's columns, `items` and tags. */
export async function createDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  body: unknown,
  by?: WrittenBy,
): Promise<SavedDocument> {
  const fields = fieldsOf(body);
  const header = await readHeader(client, kind, author.companyId, fields, null);
  header[kind.number.column] = await numberFor(client, author.companyId, kind, fields, typedNumber(kind, fields));
  const lines = readLines(fields.items ?? [], kind);
  const saved = await write(client, kind, author, { stored: null, header, lines, fields, by });
  const summary = summaryOf(kind, saved.row, 'created');
  auditChange(client, author.companyId, author.actor, kind.type.replaceAll(' ', '_'), saved.id, 'create', summary);
  announceDocument(client, kind, author.companyId, saved.row, 'created');
  return saved;
}

/**
 * Changes a document. Columns that the body leaves out keep their value, and without `items` the lines stay. `updated_at`
 * tells which version the form has read.
 */
export async function changeDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  id: number,
  body: unknown,
): Promise<SavedDocument> {
  const fields = fieldsOf(body);
  const { companyId } = author;
  const typed = typedNumber(kind, fields);
  // The series comes before the document, as for new ones: otherwise the two could wait for each other.
  const number = typed && (await numberFor(client, companyId, kind, fields, typed, id));
  const stored = await holdRecord<DocumentRow>(client, kind.table, companyId, id, fields.updated_at);
  kind.refuseChange?.(stored, fields);
  const header = await readHeader(client, kind, companyId, fields, stored);
  if (number) header[kind.number.column] = number;
  if (stored.journal_line_id) {
    const row = await audited(client, kind, author, stored, 'update', 'updated', () =>
      changeLineDocument(client, kind, stored, header, fields.items),
    );
    return { id, number: row[kind.number.column], row, reopenedYears: [], inventory_warning: null };
  }
  const lines = await readChangedLines(client, kind, id, fields.items);
  const saved = await audited(client, kind, author, stored, 'update', 'updated', () =>
    write(client, kind, author, { stored, header, lines, fields }),
  );
  await tellDocumentChanged(client, kind.type, saved.row);
  if (fields.items !== undefined || isChanged(stored, saved.row))
    announceDocument(client, kind, companyId, saved.row, 'updated');
  return saved;
}

/** Brings stock and journal in line with a stored document whose status or accounts have changed, but no amount. */
export async function repostDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  changed: DocumentRow,
): Promise<SavedDocument> {
  const saved = await audited(client, kind, author, changed, 'update', 'brought in line with the books', () =>
    repost(client, kind, author, changed),
  );
  announceDocument(client, kind, author.companyId, saved.row, 'updated');
  return saved;
}

async function repost(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  changed: DocumentRow,
): Promise<SavedDocument> {
  const { companyId } = author;
  const row = (await updateRow<DocumentRow>(client, kind.table, companyId, changed.id, {
    status: changed.status,
    updated_at: new Date(),
  }))!;
  const lines = await readStoredLines(client, kind, row.id);
  const unplaced = linesWithoutAccount(kind, row, lines);
  if (unplaced.length > 0) {
    await kind.posting!.findAccounts(client, companyId, unplaced, row);
    await storeAccounts(client, kind, unplaced);
  }
  const tags = kind.tagged ? await readTags(client, companyId, kind.tagged, row.id) : untagged;
  const posted = await postDocument(client, kind, author, { row, lines, tags, isNew: false });
  return { id: row.id, number: row[kind.number.column], row, ...posted };
}

function numberFor(
  client: Transaction,
  companyId: number,
  kind: DocumentKind,
  fields: Record<string, unknown>,
  typed: string | null,
  ownId = 0,
): Promise<string> {
  if (kind.takeNumber) return kind.takeNumber(client, companyId, { fields, typed, ownId });
  return takeNumber(client, companyId, kind, typed, ownId);
}

const longestNumber = 50;

function typedNumber({ number, type }: DocumentKind, fields: Record<string, unknown>): string | null {
  const typed = readText(fields[number.column]);
  if (typed && typed.length > longestNumber)
    throw badRequest(`A number (${type}) has at most ${longestNumber} characters`);
  return typed;
}

async function write(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  { stored, header, lines, fields, by }: Draft,
): Promise<SavedDocument> {
  const { companyId } = author;
  await completeLines(client, companyId, kind, lines);
  const row = await writeHeader(client, kind, companyId, stored, header, lines);
  await kind.settle?.(client, companyId, { row, lines }, stored);
  const unplaced = linesWithoutAccount(kind, row, lines);
  if (unplaced.length > 0) await kind.posting!.findAccounts(client, companyId, unplaced, row);
  await storeLines(client, companyId, kind, row.id, lines, !stored);
  const tags = kind.tagged
    ? await saveTags(client, companyId, kind.tagged, row.id, fields, stored ? 'edit' : 'create', by)
    : untagged;
  const posted = await postDocument(client, kind, author, { row, lines, tags, isNew: !stored });
  return { id: row.id, number: row[kind.number.column], row, ...posted };
}

function linesWithoutAccount({ posting }: DocumentKind, row: DocumentRow, lines: DocumentLine[]): DocumentLine[] {
  return posting?.isIssued(row.status) ? postedLines(lines).filter((line) => !line.account_id) : [];
}

/** Writes the header with the sums that its lines come to. */
async function writeHeader(
  client: Transaction,
  kind: DocumentKind,
  companyId: number,
  stored: DocumentRow | null,
  header: Columns,
  lines: DocumentLine[],
): Promise<DocumentRow> {
  const { tax_rate, discount_amount, exchange_rate } = { ...stored, ...header } as Record<string, string | null>;
  const totals = documentTotals(lines, tax_rate, toCents(discount_amount) ?? 0);
  priceLines(lines, totals);
  const columns = {
    ...header,
    subtotal: centsToDecimal(totals.subtotalCents),
    tax_amount: centsToDecimal(totals.taxCents),
    total_amount: centsToDecimal(totals.totalCents),
    base_currency_total: centsToDecimal(dollarCents(totals.totalCents, exchange_rate)),
  };
  if (!stored) return insertRow<DocumentRow>(client, kind.table, companyId, columns);
  return (await updateRow<DocumentRow>(client, kind.table, companyId, stored.id, {
    ...columns,
    updated_at: new Date(),
  }))!;
}

/** Takes a document out of the books, the stock and the table. Answers the years that this reopened. */
export async function deleteDocument(
  client: Transaction,
  kind: DocumentKind,
  author: Author,
  stored: DocumentRow,
): Promise<ReopenedYear[]> {
  if (stored.journal_line_id) throw await lineRefusal(client, kind, stored);
  await tellBeforeDocumentGoes(client, kind.type, stored);
  await kind.release?.(client, author.companyId, stored, author);
  return audited(client, kind, author, stored, 'delete', 'deleted', async () => {
    const reopenedYears = await unpostDocument(client, kind, author, stored);
    await client.query(`DELETE FROM ${kind.table} WHERE id = $1`, [stored.id]);
    if (kind.tagged)
      await client.query(
        'DELETE FROM tracking_assignments WHERE company_id = $1 AND entity_type = $2 AND entity_id = $3',
        [author.companyId, kind.tagged, stored.id],
      );
    return reopenedYears;
  });
}

/** Records a change with the document's journal entries before and after it. */
function audited<T>(
  client: Transaction,
  kind: DocumentKind,
  { companyId, actor }: Author,
  row: DocumentRow,
  action: string,
  done: string,
  work: () => Promise<T>,
): Promise<T> {
  const change = { type: kind.type, ids: [row.id], action, summary: summaryOf(kind, row, done) };
  return auditPostings(client, companyId, actor, change, work);
}

/** 'Invoice INV-1050 deleted'. */
function summaryOf(kind: DocumentKind, row: DocumentRow, done: string): string {
  return `${titleOf(kind)} ${row[kind.number.column]} ${done}`;
}

// The lines of a document: read from a body, completed from the products that they name, and stored so that a line that
// stays keeps its row, and with it whatever refers to it.

import { readColumns, readDecimal, readText } from '../../frame/common/body-columns.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import type { Runner, Transaction } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { requireOwn } from '../../frame/server/rows.ts';
import { getTaxCodeTotalRate } from '../../tax/server/tax-split.ts';
import { isTextLine, lineTypeOf } from '../common/line-types.ts';
import type { DocumentTotals } from '../common/totals.ts';
import { namedRecords } from './document-header.ts';
import type { DocumentKind, DocumentLine } from './document-kind.ts';

/** What a line of any kind of document has. */
const sharedColumns = ['line_type', 'description', 'quantity', 'unit_price', 'tax_rate', 'product_id', 'account_id'];

/** More would keep everybody waiting who posts, and nobody reads such a document. */
const mostLines = 5000;

export function readLines(items: unknown, kind: DocumentKind): DocumentLine[] {
  if (!Array.isArray(items)) throw badRequest('items must be an array');
  if (items.length > mostLines) throw badRequest(`A document can have at most ${mostLines} lines`);
  return items.map((item, index) => readLine(fieldsOf(item), index, kind));
}

function readLine(item: Record<string, unknown>, index: number, kind: DocumentKind): DocumentLine {
  const type = lineTypeOf(item.line_type);
  const refuse = (what: string) => badRequest(`Line ${index + 1}: ${what}`);
  const figure = (name: string, usual: string, decimals: number) => {
    const value = item[name];
    if (value === undefined || value === null || value === '') return usual;
    const text = readDecimal(value, { digits: 15, decimals });
    if (text === null) throw refuse(`${name.replaceAll('_', ' ')} must be a number with at most ${decimals} decimals`);
    return text;
  };
  const hasPrice = !isTextLine(type);
  return {
    ...Object.fromEntries(Object.keys(kind.itemColumns).map((column) => [column, null])),
    ...readColumns(item, kind.itemColumns),
    id: readId(item.id),
    line_type: type,
    description: readText(item.description),
    // A heading keeps how many times its group was taken.
    quantity: hasPrice || type === 'group_header' ? figure('quantity', '1', 4) : '0',
    unit_price: hasPrice ? figure('unit_price', '0', 4) : '0',
    tax_rate: type === 'item' ? figure('tax_rate', '', 4) || null : '0',
    product_id: readId(item.product_id),
    account_id: isTextLine(type) ? null : readId(item.account_id),
    amount: '0',
    given_amount: kind.keepsAmounts && type === 'item' ? figure('amount', '', 2) || null : null,
  };
}

/** The lines of a body that changes a stored document; without any, those that are stored. */
export async function readChangedLines(
  client: Runner,
  kind: DocumentKind,
  documentId: number,
  items: unknown,
): Promise<DocumentLine[]> {
  const lines = items === undefined ? null : readLines(items, kind);
  if (lines && !kind.keepsAmounts) return lines;
  const stored = await readStoredLines(client, kind, documentId);
  if (!lines) return stored;
  const storedById = new Map(stored.map((line) => [line.id, line]));
  for (const line of lines) keepAmount(line, storedById.get(line.id));
  return lines;
}

/** Whoever sends a line back with another quantity or price often sends its former amount along. */
function keepAmount(line: DocumentLine, stored: DocumentLine | undefined): void {
  if (!stored || line.line_type !== 'item') return;
  const isSame = (['quantity', 'unit_price'] as const).every((name) => Number(line[name]) === Number(stored[name]));
  if (isSame) line.given_amount ??= stored.amount;
  else if (Number(line.given_amount) === Number(stored.amount)) line.given_amount = null;
}

/**
 * Refuses products, accounts and other records of others. A line takes its product's name where it has no text. It takes
 * the rate of its own tax code, and is untaxed where its product is, unless it says something else of its tax.
 */
export async function completeLines(
  client: Runner,
  companyId: number,
  kind: DocumentKind,
  lines: DocumentLine[],
): Promise<void> {
  const references = { account_id: 'accounts', product_id: 'products', ...kind.references };
  await requireOwn(client, companyId, namedRecords(lines, references));
  for (const line of lines)
    if (line.id === null && line.line_type === 'item' && line.tax_rate === null && line.tax_code_id)
      line.tax_rate = String(await getTaxCodeTotalRate(client, companyId, line.tax_code_id as number));
  const unclear = lines.filter((line) => line.product_id && (line.description === null || line.tax_rate === null));
  if (unclear.length === 0) return;
  const { rows } = await client.query<{ id: number; name: string; is_taxable: boolean }>(
    'SELECT id, name, is_taxable FROM products WHERE id = ANY ($1)',
    [unclear.map((line) => line.product_id)],
  );
  const products = new Map(rows.map((product) => [product.id, product]));
  for (const line of unclear) {
    const product = products.get(line.product_id!)!;
    line.description ??= product.name;
    // Whether a product is taxed when it is sold says nothing of what its vendor charges.
    if (!product.is_taxable && kind.party.type === 'customer') line.tax_rate ??= '0';
  }
}

/** The lines as they are stored, for saves that leave them alone. */
export async function readStoredLines(client: Runner, kind: DocumentKind, documentId: number): Promise<DocumentLine[]> {
  const { rows } = await client.query<DocumentLine>(
    `SELECT * FROM ${kind.itemTable} WHERE ${kind.itemOwner} = $1 ORDER BY sort_order, id`,
    [documentId],
  );
  return kind.keepsAmounts ? rows.map((line) => ({ ...line, given_amount: line.amount })) : rows;
}

/** Writes the worked-out amounts into the lines, in place. */
export function priceLines(lines: DocumentLine[], { lineCents }: DocumentTotals): void {
  for (const [index, line] of lines.entries()) line.amount = centsToDecimal(lineCents[index]!);
}

/** Makes these the document's lines; they carry their ids afterwards. */
export async function storeLines(
  client: Transaction,
  companyId: number,
  kind: DocumentKind,
  documentId: number,
  lines: DocumentLine[],
  isNew: boolean,
): Promise<void> {
  const stored = isNew ? [] : await readStoredIds(client, kind, documentId);
  for (const line of lines) if (line.id !== null && !stored.includes(line.id)) line.id = null;
  const kept = lines.map((line) => line.id).filter((id) => id !== null);
  if (new Set(kept).size < kept.length) throw badRequest('Two lines carry the same id');
  if (stored.length > kept.length)
    await client.query(`DELETE FROM ${kind.itemTable} WHERE ${kind.itemOwner} = $1 AND id <> ALL ($2)`, [
      documentId,
      kept,
    ]);
  if (lines.length === 0) return;
  const columns = [...sharedColumns, ...Object.keys(kind.itemColumns), 'amount', 'sort_order'];
  const { rows } = await client.query<{ id: number }>(
    `INSERT INTO ${kind.itemTable} (id, company_id, ${kind.itemOwner}, ${columns.join(', ')})
     SELECT COALESCE(id, nextval('${kind.itemTable}_id_seq')), $1, $2, ${columns.join(', ')}
     FROM json_populate_recordset(NULL::${kind.itemTable}, $3) ORDER BY sort_order
     ON CONFLICT (id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}
     RETURNING id`,
    [companyId, documentId, JSON.stringify(lines.map((line, index) => ({ ...line, sort_order: index })))],
  );
  for (const [index, { id }] of rows.entries()) lines[index]!.id = id;
}

export async function storeAccounts(
  client: Runner,
  { itemTable }: DocumentKind,
  lines: readonly DocumentLine[],
): Promise<void> {
  await client.query(
    `UPDATE ${itemTable} item SET account_id = given.account_id
     FROM unnest($1::integer[], $2::integer[]) AS given (id, account_id) WHERE item.id = given.id`,
    [lines.map((line) => line.id), lines.map((line) => line.account_id)],
  );
}

async function readStoredIds(client: Runner, kind: DocumentKind, documentId: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(`SELECT id FROM ${kind.itemTable} WHERE ${kind.itemOwner} = $1`, [
    documentId,
  ]);
  return rows.map((row) => row.id);
}

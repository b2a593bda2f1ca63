// Documents as lists, forms and views get them, whatever their kind: with their customer or vendor, lines and tags.
import type { Pagination } from '../../frame/common/pagination.ts';
import { database, type Runner, readSnapshot } from '../../frame/server/database.ts';
import { containing } from '../../frame/server/filters.ts';
import { paginationOf, readPaging } from '../../frame/server/paging.ts';
import { notFound } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { readTags } from '../../ledger/server/dimensions/tags.ts';
import { type DocumentKind, missingSentence } from './document-kind.ts';

/** What a request asks of a list, by the names of the list's fields. */
export type ListQuery = Record<string, string | undefined>;

/** The documents that a list is narrowed down to: a condition, and the values of its parameters. */
export interface Matching {
  condition: string;
  values: readonly unknown[];
}

/** Where the list of a kind asks for more than others. What it names in SQL may refer to the party as `party`. */
export interface DocumentListing {
  /** Columns that only its rows have, or that they are better without. */
  columns?: string;
  /** What the status 'open' stands for. */
  isOpen?: string;
  /** What the query asks for beyond the filters that all kinds have. */
  conditionOf?(query: ListQuery): string | null;
  /** Newest first, unless this says otherwise. */
  orderOf?(query: ListQuery): string | null;
  /** Other sums over all that match than their number and what they are worth. */
  summarize?(client: Runner, matching: Matching): Promise<{ count: number }>;
}

/** In US dollars. */
export interface ListSummary {
  count: number;
  total: number;
}

export type DocumentPage = { pagination: Pagination; summary: { count: number } } & Record<string, unknown>;

/** One document with all that every kind has. `readMore` adds what belongs to this one, as things stand at the same moment. */
export function readDocument<Document extends object>(
  kind: DocumentKind,
  companyId: number,
  id: number,
  readMore?: (client: Runner) => Promise<Partial<Document>>,
): Promise<Document> {
  const { table } = kind;
  return readSnapshot(async (client) => {
    const { rows } = await client.query<Document>(
      `SELECT party.company_name AS ${kind.party.type}_company, party.phone AS ${kind.party.type}_phone,
         party.address AS ${kind.party.type}_address, party.city AS ${kind.party.type}_city,
         party.state AS ${kind.party.type}_state, party.zip AS ${kind.party.type}_zip,
         party.country AS ${kind.party.type}_country, ${listedColumns(kind)}
       FROM ${table} LEFT JOIN ${kind.party.table} party ON party.id = ${table}.${kind.party.column}
       WHERE ${table}.id = $1 AND ${table}.company_id = $2`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound(missingSentence(kind));
    return {
      ...rows[0],
      ...(kind.tagged && (await readTags(client, companyId, kind.tagged, id))),
      items: await readDocumentLines(client, kind, id),
      ...(await readMore?.(client)),
    };
  });
}

/** The lines with the names of what they sell or buy. */
export async function readDocumentLines<Line>(client: Runner, kind: DocumentKind, documentId: number): Promise<Line[]> {
  const { rows } = await client.query<Line>(
    `SELECT item.*, product.name AS product_name, account_name, account_number
     FROM ${kind.itemTable} item LEFT JOIN products product ON product.id = item.product_id
       LEFT JOIN accounts account ON account.id = item.account_id
     WHERE ${kind.itemOwner} = $1 ORDER BY sort_order, item.id`,
    [documentId],
  );
  return rows;
}

/**
 * The documents that match `status`, `from_date`, `to_date`, `search` and the id of the party: one page of them, below the
 * name of their table, with sums over all. Whoever names no page gets every row and nothing else.
 */
export function listDocuments(
  kind: DocumentKind,
  companyId: number,
  query: ListQuery,
  listing: DocumentListing = {},
): Promise<DocumentPage | object[]> {
  const matching = matchingDocuments(kind, companyId, query, listing);
  if (!query.page && !query.limit) return readRows(database, kind, matching, query, listing);
  const asked = readPaging(query, 100);
  return readSnapshot(async (client) => {
    // Further processes of the database would take as long to start as the sums take.
    await client.query('SET LOCAL parallel_setup_cost = 10000');
    const summary = await (listing.summarize?.(client, matching) ?? sumDocuments(client, kind, matching));
    const pagination = paginationOf(asked, summary.count);
    const page = Math.min(asked.page, Math.max(pagination.totalPages, 1));
    const rows = await readRows(client, kind, matching, query, listing, { ...asked, page });
    return { [kind.table]: rows, pagination: { ...pagination, page }, summary };
  });
}

async function readRows(
  client: Runner,
  kind: DocumentKind,
  { condition, values }: Matching,
  query: ListQuery,
  { columns, orderOf }: DocumentListing,
  paging?: { page: number; pageSize: number },
): Promise<object[]> {
  const { table, party, dateColumn, number } = kind;
  const order = orderOf?.(query) ?? `${dateColumn} DESC, ${number.column} DESC`;
  const { rows } = await client.query<object>(
    `SELECT ${listedColumns(kind)}${columns ? `, ${columns}` : ''}
     FROM ${table} LEFT JOIN ${party.table} party ON party.id = ${table}.${party.column}
     WHERE ${condition} ORDER BY ${order}
     LIMIT $${values.length + 1} OFFSET $${values.length + 2}`,
    [...values, paging?.pageSize ?? null, paging ? (paging.page - 1) * paging.pageSize : 0],
  );
  return rows;
}

/** The document's own columns come last: a name that it keeps itself stands in place of the party's. */
function listedColumns({ table, party, columnsOfReaders }: DocumentKind): string {
  return `party.${party.type}_name, party.email AS ${party.type}_email, ${table}.*${columnsOfReaders ? `, ${columnsOfReaders}` : ''}`;
}

function matchingDocuments(
  { table, party, dateColumn, number }: DocumentKind,
  companyId: number,
  query: ListQuery,
  { isOpen = 'FALSE', conditionOf }: DocumentListing,
): Matching {
  const more = conditionOf?.(query);
  const partyId = query[party.column];
  return {
    condition: `${table}.company_id = $1
       AND ($2::text IS NULL OR ${table}.status = $2 OR ($2 = 'open' AND ${isOpen}))
       AND ($3::integer IS NULL OR ${table}.${party.column} = $3)
       AND ($4::date IS NULL OR ${dateColumn} >= $4) AND ($5::date IS NULL OR ${dateColumn} <= $5)
       AND ($6::text IS NULL OR ${number.column} ILIKE $6 OR ${table}.notes ILIKE $6
         OR ${table}.${party.column} IN (
           SELECT id FROM ${party.table} WHERE company_id = $1 AND ${party.type}_name ILIKE $6))
       ${more ? `AND ${more}` : ''}`,
    values: [
      companyId,
      query.status || null,
      partyId ? (readId(partyId) ?? 0) : null,
      query.from_date || null,
      query.to_date || null,
      containing(query.search),
    ],
  };
}

async function sumDocuments(
  client: Runner,
  { table }: DocumentKind,
  { condition, values }: Matching,
): Promise<ListSummary> {
  const { rows } = await client.query<ListSummary>(
    `SELECT count(*)::integer AS count, COALESCE(sum(COALESCE(base_currency_total, total_amount)), 0)::float AS total
     FROM ${table} WHERE ${condition}`,
    [...values],
  );
  return rows[0]!;
}

/** The document that a journal entry belongs to. */
export async function findDocumentOfEntry(
  { table, type }: DocumentKind,
  companyId: number,
  transactionId: number | null,
): Promise<number> {
  const { rows } = await database.query<{ id: number }>(
    `SELECT id FROM ${table} WHERE company_id = $1 AND transaction_id = $2 ORDER BY id LIMIT 1`,
    [companyId, transactionId],
  );
  if (!rows[0]) throw notFound(`No ${type} found for this transaction`);
  return rows[0].id;
}

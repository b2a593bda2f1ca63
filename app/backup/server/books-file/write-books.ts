// Writes rows of many tables as one JSON text: the file of a company that moves, and the backup of installations whose
// PostgreSQL has no tools of its own. It leaves piece by piece, since large books are longer than any text may be.
import type { Runner } from '../../../frame/server/database.ts';
import type { CatalogColumn, CatalogTable } from '../tables/catalog.ts';

/** The rows of one table that are to be written. */
export interface Selection {
  table: CatalogTable;
  /** In SQL. */
  condition: string;
  params: readonly unknown[];
}

export interface Extent {
  table_count: number;
  total_records: number;
}

/** Of the file's form: readers also take a file without one. */
export const backupVersion = '1.0';

/** Tells a file whose lines are as they were written here: each row, and what opens and ends a table, has one. */
export const ownBeginning = '{\n"metadata":';

/**
 * `{ "metadata": …, "tables": { "accounts": [ … ] } }`, from the one snapshot that the client reads. Tables without rows
 * are left out. `measured` gets to know how much it will be, before anything is written.
 */
export async function* writeBooks(
  client: Runner,
  metadata: object,
  selections: readonly Selection[],
  measured: (extent: Extent) => void = () => {},
): AsyncGenerator<string> {
  const filled: FilledSelection[] = [];
  for (const selection of selections) {
    const content = await findContent(client, selection);
    if (content.rowCount > 0) filled.push(content);
  }
  const total_records = filled.reduce((sum, { rowCount }) => sum + rowCount, 0);
  const extent = { table_count: filled.length, total_records };
  measured(extent);
  yield `${ownBeginning}${JSON.stringify({ ...metadata, ...extent, backup_version: backupVersion })},\n"tables":{`;
  for (const [index, selection] of filled.entries()) {
    yield `${index > 0 ? ',' : ''}\n"${selection.table.name}":[\n`;
    yield* writeRows(client, selection);
    yield '\n]';
  }
  yield '\n}}\n';
}

interface FilledSelection extends Selection {
  rowCount: number;
  /** Those in which any row holds something. Most features are used by few companies. */
  columns: CatalogColumn[];
  /** Whether some rows leave one of these columns empty. */
  hasGaps: boolean;
}

async function findContent(client: Runner, selection: Selection): Promise<FilledSelection> {
  const { table, condition, params } = selection;
  const { rows } = await client.query<{ counts: string[] }>(
    `SELECT ARRAY[count(*), ${table.columns.map(({ name }) => `count(${name})`).join(', ')}] AS counts
     FROM ${table.name} WHERE ${condition}`,
    params,
  );
  const [rowCount, ...filled] = rows[0]!.counts.map(Number) as [number, ...number[]];
  const columns = table.columns.filter((_, index) => filled[index]! > 0);
  const hasGaps = filled.some((count) => count > 0 && count < rowCount);
  return { ...selection, rowCount, columns, hasGaps };
}

/** What is fetched at once: little enough that nobody else has to wait for it, also where each row holds a file. */
const pieceLength = 1_000_000;
const mostRows = 8000;

/**
 * Empty columns are half of the text, and readers know them without. Within a text the quotation marks would have another
 * sign in front, and within JSONB there would be spaces.
 */
const emptyColumns = /,"\w+":null/g;

async function* writeRows(
  client: Runner,
  { table, condition, params, columns, hasGaps }: FilledSelection,
): AsyncGenerator<string> {
  const order = table.columns.some(({ name }) => name === 'id') ? 'ORDER BY id' : '';
  await client.query(
    `DECLARE rows_of_books NO SCROLL CURSOR FOR
     SELECT row_to_json(written)::text AS json
     FROM (SELECT ${columns.map(exactly).join(', ')} FROM ${table.name} WHERE ${condition} ${order}) written`,
    params,
  );
  const fetch = (rowCount: number) => client.query<{ json: string }>(`FETCH ${rowCount} FROM rows_of_books`);
  // The size of one file says nothing of the next one's.
  const most = columns.some(({ type }) => type === 'bytea') ? 1 : mostRows;
  const saysNull = hasGaps && !columns.some(({ type }) => type === 'json');
  let separator = '';
  for (let { rows } = await fetch(1); rows.length > 0; ) {
    const { length } = rows;
    const text = rows.map((row) => row.json).join(',\n');
    // Garbage that hangs together stays until all memory is looked through: with the rows it would be most of the books.
    rows.length = 0;
    const piece = separator + (saysNull ? text.replaceAll(emptyColumns, '') : text);
    separator = ',\n';
    const fitting = Math.floor((pieceLength * length) / text.length);
    // The database works on the next piece while this one is written.
    const next = fetch(Math.max(1, Math.min(fitting, length * 10, most)));
    next.catch(() => {});
    yield piece;
    ({ rows } = await next);
  }
  await client.query('CLOSE rows_of_books');
}

/**
 * What JSON would change on the way is written as text: decimals, which become floating-point numbers when they are read,
 * and those JSON values that can't be told from an empty column or from a text. Lines within other JSON values are joined.
 */
function exactly({ name, type }: CatalogColumn): string {
  if (/^(numeric|bigint)/.test(type)) return `${name}::text`;
  if (!/^jsonb?$/.test(type)) return name;
  const [typeOf, toJson, value] =
    type === 'json'
      ? ['json_typeof', 'to_json', `translate(${name}::text, E'\\n', ' ')::json`]
      : ['jsonb_typeof', 'to_jsonb', name];
  return `CASE WHEN ${typeOf}(${name}) IN ('null', 'string') THEN ${toJson}(${name}::text) ELSE ${value} END AS ${name}`;
}

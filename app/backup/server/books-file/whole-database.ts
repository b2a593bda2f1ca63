// All companies' data as one JSON text, for installations whose PostgreSQL has no tools of its own. What belongs to the
// installation itself, such as users and sessions, is neither written nor read.
import type { Runner } from '../../../frame/server/database.ts';
import { readCatalog } from '../tables/catalog.ts';
import { isCompanyDataTable } from '../tables/table-registry.ts';
import { type BooksPart, invalidFile, type Metadata, refuseDamaged } from './read-books.ts';
import { columnList, storedValues } from './stored-rows.ts';
import { type Extent, writeBooks } from './write-books.ts';

/** From one `readSnapshot`. */
export async function* databaseAsJson(
  client: Runner,
  metadata: object,
  measured?: (extent: Extent) => void,
): AsyncGenerator<string> {
  const { tables } = await readCatalog(client);
  const selections = [...tables.values()]
    .filter(({ name }) => isCompanyDataTable(name))
    .map((table) => ({ table, condition: 'true', params: [] }));
  yield* writeBooks(client, metadata, selections, measured);
}

export interface LoadedDatabase {
  metadata: Metadata;
  records: number;
  /** Tables of the file that this version doesn't have. */
  unknown: string[];
}

/**
 * Fills the tables, which the caller has emptied, with the rows of the file under their own ids, and lets each table's
 * numbers go on behind them. Constraints have to wait, since rows come before those that they name: `prepare` is called
 * before the first rows of each table.
 */
export async function loadDatabase(
  client: Runner,
  parts: AsyncIterable<BooksPart>,
  prepare: (table: string) => Promise<void> = async () => {},
): Promise<LoadedDatabase> {
  const { tables } = await readCatalog(client);
  const unknown = new Set<string>();
  const prepared = new Set<string>();
  let metadata: Metadata | undefined;
  let records = 0;
  let storing: Promise<unknown> = Promise.resolve();
  for await (const part of parts) {
    // The database stores one part while the next one is read.
    await storing;
    if ('metadata' in part) {
      metadata = part.metadata;
      continue;
    }
    const table = tables.get(part.table);
    if (!table) unknown.add(part.table);
    if (!table || !isCompanyDataTable(table.name)) continue;
    if (!prepared.has(table.name)) await prepare(table.name);
    prepared.add(table.name);
    storing = client
      .query(
        `INSERT INTO ${table.name} (${columnList(table)})
         SELECT ${storedValues(table)} FROM json_populate_recordset(NULL::${table.name}, $1)`,
        [part.rows],
      )
      .catch(refuseDamaged);
    storing.catch(() => {});
    records += part.count;
  }
  await storing;
  if (!metadata) throw invalidFile();
  for (const { name, columns } of tables.values()) {
    const sequence = columns.find((column) => column.sequence)?.sequence;
    if (!sequence || !isCompanyDataTable(name)) continue;
    await client.query(
      `SELECT setval('${sequence}', GREATEST(max(id), (SELECT last_value FROM ${sequence}))) FROM ${name} HAVING max(id) > 0`,
    );
  }
  return { metadata, records, unknown: [...unknown] };
}

// The rows of a company's file on their way into the database: temporary tables take them in as they are, each row with
// the id that it will have here, so that every reference can follow.
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type BooksPart, invalidFile, type Metadata, refuseDamaged } from '../books-file/read-books.ts';
import { columnList, storedValues } from '../books-file/stored-rows.ts';
import type { Catalog, CatalogTable } from '../tables/catalog.ts';

export interface Incoming {
  metadata: Metadata;
  /** The tables of which the file has rows. */
  tables: Map<string, CatalogTable>;
}

/** The temporary table. Beside the columns of the real one it has `new_id`, and `is_known` for rows that aren't added. */
export const incomingName = (table: string) => `incoming_${table}`;

/** Takes in the rows of the accepted tables, and leaves out whatever else the file holds. */
export async function takeIn(
  client: Runner,
  catalog: Catalog,
  parts: AsyncIterable<BooksPart>,
  accepted: readonly CatalogTable[],
): Promise<Incoming> {
  const tables = new Map<string, CatalogTable>();
  let metadata: Metadata | undefined;
  let storing: Promise<unknown> = Promise.resolve();
  for await (const part of parts) {
    // The database stores one part while the next one is read.
    await storing;
    if ('metadata' in part) {
      metadata = part.metadata;
      continue;
    }
    const table = catalog.tables.get(part.table);
    if (!table || !accepted.includes(table)) continue;
    if (!tables.has(table.name)) await createIncoming(client, table);
    tables.set(table.name, table);
    storing = store(client, table, part.rows).catch(refuseDamaged);
    storing.catch(() => {});
  }
  await storing;
  if (!metadata) throw invalidFile();
  for (const table of tables.values()) await index(client, table);
  return { metadata, tables };
}

async function createIncoming(client: Runner, table: CatalogTable): Promise<void> {
  await client.query(
    `CREATE TEMP TABLE ${incomingName(table.name)} ON COMMIT DROP AS
     SELECT ${columnList(table)}, 0::bigint AS new_id, false AS is_known FROM ${table.name} LIMIT 0`,
  );
}

async function store(client: Runner, table: CatalogTable, rows: string): Promise<void> {
  const sequence = table.columns.find((column) => column.sequence)?.sequence;
  await client.query(
    `INSERT INTO ${incomingName(table.name)} (${columnList(table)}, new_id, is_known)
     SELECT ${storedValues(table)}, ${sequence ? `nextval('${sequence}')` : 'NULL'}, false
     FROM json_populate_recordset(NULL::${incomingName(table.name)}, $1)`,
    [rows],
  );
}

/** An id that stands twice in the file would have two meanings. */
async function index(client: Runner, { name, columns }: CatalogTable): Promise<void> {
  if (columns.some((column) => column.name === 'id')) {
    await client.query(`ALTER TABLE ${incomingName(name)} ADD UNIQUE (id)`).catch((error) => {
      throw error.code === '23505' ? badRequest(`Two ${name.replaceAll('_', ' ')} of the file have one id.`) : error;
    });
  }
  await client.query(`ANALYZE ${incomingName(name)}`);
}

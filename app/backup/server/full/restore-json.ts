// Puts a backup in the JSON form in place of the companies' data, in one transaction.
import { transaction } from '../../../frame/server/database.ts';
import { openBooks, readBooks } from '../books-file/read-books.ts';
import { loadDatabase } from '../books-file/whole-database.ts';
import type { Catalog } from '../tables/catalog.ts';
import { isCompanyDataTable } from '../tables/table-registry.ts';
import {
  addKey,
  addKeyForNewRows,
  dropKey,
  type ForeignKey,
  type Index,
  readForeignKeys,
  readIndexes,
} from './foreign-keys.ts';
import { comparedTables } from './settling.ts';

/** Answers the tables of the file that this version doesn't have. */
export async function restoreJsonFallback(path: string, catalog: Catalog, settling: string): Promise<string[]> {
  const data = [...catalog.tables.keys()].filter(isCompanyDataTable);
  return transaction(async (client) => {
    const run = (...statements: string[]) => client.query(statements.join(';\n'));
    const keys = await readForeignKeys(client);
    const keysOfKept = keys.filter(({ table, target }) => !isCompanyDataTable(table) && isCompanyDataTable(target));
    const indexes = await readIndexes(client);
    await run(
      'CREATE SCHEMA held',
      ...comparedTables(catalog).map((name) => `CREATE TABLE held.${name} AS TABLE ${name}`),
      ...keysOfKept.map(dropKey),
      `TRUNCATE ${data.join(', ')}`,
    );
    // Rows come before those that they name, and checking all at the end is quicker than one by one. Most companies leave
    // most tables empty: without theirs, PostgreSQL has room for all the locks.
    const dropped = { keys: [] as ForeignKey[], indexes: [] as Index[] };
    const { unknown } = await loadDatabase(client, readBooks(openBooks(path)), async (name) => {
      const own = {
        keys: keys.filter(({ table }) => table === name),
        indexes: indexes.filter(({ table }) => table === name),
      };
      await run(...own.keys.map(dropKey), ...own.indexes.map((index) => `DROP INDEX ${index.name}`));
      dropped.keys.push(...own.keys);
      dropped.indexes.push(...own.indexes);
    });
    await run(...dropped.indexes.map(({ definition }) => definition));
    await run(settling);
    await run(...dropped.keys.map(addKey), ...keysOfKept.map(addKeyForNewRows));
    await run('DROP SCHEMA held CASCADE');
    return unknown;
  });
}

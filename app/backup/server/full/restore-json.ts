// Puts a backup in the JSON form in place of the companies' data, in one transaction.
import { transaction } from '../../../frame/server/database.ts';
import { openBooks, readBooks } from '../books-file/read-books.ts';
import { loadDatabase } from '../books-file/whole-database.ts';
import type { Catalog } from '../tables/catalog.ts';
import { isCompanyDataTable } from '../tables/table-registry.ts';
import { addKey, addKeyForNewRows, dropKey, readForeignKeys, readIndexes } from './foreign-keys.ts';
import { comparedTables } from './settling.ts';

/** Answers the tables of the file that this version doesn't have. */
export async function restoreJsonFallback(path: string, catalog: Catalog, settling: string): Promise<string[]> {
  const data = [...catalog.tables.keys()].filter(isCompanyDataTable);
  return transaction(async (client) => {
    const run = (...statements: string[]) => client.query(statements.join(';\n'));
    const keys = (await readForeignKeys(client)).filter(
      ({ table, target }) => isCompanyDataTable(table) || isCompanyDataTable(target),
    );
    const indexes = (await readIndexes(client)).filter(({ table }) => isCompanyDataTable(table));
    await run(
      'CREATE SCHEMA held',
      ...comparedTables(catalog).map((name) => `CREATE TABLE held.${name} AS TABLE ${name}`),
      // Rows come before those that they name, and checking all at the end is quicker than one by one.
      ...keys.map(dropKey),
      ...indexes.map(({ name }) => `DROP INDEX ${name}`),
      `TRUNCATE ${data.join(', ')}`,
    );
    const { unknown } = await loadDatabase(client, readBooks(openBooks(path)));
    await run(...indexes.map(({ definition }) => definition));
    await run(settling);
    await run(...keys.map((key) => (isCompanyDataTable(key.table) ? addKey(key) : addKeyForNewRows(key))));
    await run('DROP SCHEMA held CASCADE');
    return unknown;
  });
}

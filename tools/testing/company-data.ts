// All that backups hold, for tests that compare it with what comes back.
import { readCatalog } from '../../app/backup/server/tables/catalog.ts';
import { isCompanyDataTable } from '../../app/backup/server/tables/table-registry.ts';
import { database, query } from '../../app/frame/server/database.ts';

/** Every row of the companies' data as text, by table. */
export async function readCompanyData(): Promise<Record<string, string[]>> {
  const { tables } = await readCatalog(database);
  const data: Record<string, string[]> = {};
  for (const name of [...tables.keys()].filter(isCompanyDataTable)) {
    const { rows } = await query<{ row: string }>(`SELECT entry::text AS row FROM ${name} entry ORDER BY 1`);
    data[name] = rows.map(({ row }) => row);
  }
  return data;
}

import { query } from '../../app/frame/server/database.ts';
import { reportTables } from '../../app/support/server/reports/report-tables.ts';

/** Gives the test database the tables of the maker's support store, which no installation has in its own. */
export async function createSupportStore(): Promise<void> {
  await query(reportTables);
}

/** The test database's own address, for the setting that names the store. */
export function supportStoreAddress(): string {
  const { DB_USER, DB_PASSWORD, DB_HOST, DB_PORT, DB_NAME } = process.env;
  return `postgres://${DB_USER}:${DB_PASSWORD}@${DB_HOST}:${DB_PORT}/${DB_NAME}`;
}

// The tables that a restored archive has replaced, in the schema `held`. They go after the restore and few at a time: in its
// own transaction this would take more locks than PostgreSQL has room for.
import { database } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';

const tablesAtOnce = 50;

export async function removeReplacedTables(): Promise<void> {
  for (;;) {
    const { rows } = await database.query<{ name: string }>(
      `SELECT oid::regclass::text AS name FROM pg_class
       WHERE relnamespace = to_regnamespace('held') AND relkind = 'r' ORDER BY oid LIMIT $1`,
      [tablesAtOnce],
    );
    if (rows.length === 0) break;
    await database.query(`DROP TABLE IF EXISTS ${rows.map(({ name }) => name).join(', ')} CASCADE`);
  }
  await database.query('DROP SCHEMA IF EXISTS held CASCADE');
}

/** For a restore whose server ended before it could tidy up. */
export const replacedTablesJob: Job = {
  name: 'Removal of what a restore has replaced',
  schedule: '15 3 * * *',
  run: removeReplacedTables,
};

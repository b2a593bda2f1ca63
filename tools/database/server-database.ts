// The database of the server, for tools that an operator runs by hand: the one that the DB_* settings name, else the one of
// `npm start`, which is started when nobody has.
import { join } from 'node:path';
import { query } from '../../app/frame/server/database.ts';
import { startPostgres } from '../postgres.ts';

/** Ends the tool where the settings lead to the tables of another program, of which some have the same names. */
export async function useServerDatabase(): Promise<() => Promise<void>> {
  if (Object.keys(process.env).some((name) => name.startsWith('DB_'))) {
    await refuseForeignTables().catch((error: Error) => {
      console.error(`✗ ${error.message}`);
      process.exit(1);
    });
    return async () => {};
  }
  const server = await startPostgres(join(import.meta.dirname, '../../data/postgres'));
  Object.assign(process.env, server.environment);
  return async () => {
    if (!(await server.isInUse())) await server.stop();
  };
}

async function refuseForeignTables(): Promise<void> {
  const { rows } = await query<{ name: string; is_foreign: boolean }>(
    `SELECT current_database() AS name, EXISTS (SELECT FROM pg_tables WHERE schemaname = 'public')
       AND (to_regclass('public.companies') IS NULL OR to_regclass('public.company_users') IS NULL) AS is_foreign`,
  );
  if (rows[0]!.is_foreign)
    throw new Error(
      `The database "${rows[0]!.name}" belongs to another program, so nothing was changed. Check DB_NAME.`,
    );
}

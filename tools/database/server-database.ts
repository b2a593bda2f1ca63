// The database of the server, for tools that an operator runs by hand: the one that the DB_* settings name, else the one of
// `npm start`, which is started when nobody has.
import { join } from 'node:path';
import { startPostgres } from '../postgres.ts';

export async function useServerDatabase(): Promise<() => Promise<void>> {
  if (Object.keys(process.env).some((name) => name.startsWith('DB_'))) return async () => {};
  const server = await startPostgres(join(import.meta.dirname, '../../data/postgres'));
  Object.assign(process.env, server.environment);
  return async () => {
    if (!(await server.isInUse())) await server.stop();
  };
}

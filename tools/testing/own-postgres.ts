import { rmSync } from 'node:fs';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { startPostgres } from '../postgres.ts';
import { makeTestFolder } from './folder.ts';
import { releaseAfterTests } from './release.ts';

export interface OwnPostgres {
  /** Ends the server as a power cut would: nothing is written any more. */
  crash(): Promise<void>;
  /** Starts it again at the same address, with what had been confirmed. */
  start(): Promise<void>;
}

/** Half of what PostgreSQL usually has room for: whole databases that are replaced must not come close to its limit. */
const fewLocks = { max_locks_per_transaction: '32' };

/**
 * A crash-safe PostgreSQL for this test file alone, for tests of what happens when the database goes away. Its database
 * is empty: a server that starts on it prepares it.
 */
export async function useOwnPostgres(): Promise<OwnPostgres> {
  const folder = makeTestFolder();
  let server = await startPostgres(folder, fewLocks);
  const port = server.environment.DB_PORT;
  Object.assign(process.env, server.environment);
  releaseAfterTests(async () => {
    await closeDatabase();
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    crash: () => server.stop('immediate'),
    start: async () => {
      server = await startPostgres(folder, { ...fewLocks, port });
    },
  };
}

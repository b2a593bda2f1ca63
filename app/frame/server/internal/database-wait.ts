import { setTimeout } from 'node:timers/promises';
import { databaseWaitMark, oldestPostgres } from '../../common/start-problems.ts';
import { isConnectionError, query } from '../database.ts';

const pauseMs = 2000;
/** The error's code; its message is the version. */
export const oldVersion = 'OLD_POSTGRES';

/**
 * After a power cut the database needs longer than this server, and after a reboot so does the network. Fails with the
 * last reason when the time is over, and at once when waiting is no help.
 */
export async function waitForDatabase(patienceMs = 60_000): Promise<void> {
  const end = Date.now() + patienceMs;
  for (let isFirst = true; ; isFirst = false) {
    try {
      const { rows } = await query<{ version: number }>(
        "SELECT current_setting('server_version_num')::integer / 10000 AS version",
      );
      return requireVersion(rows[0]!.version);
    } catch (error) {
      if (!isConnectionError(error) || Date.now() >= end) throw error;
      if (isFirst) console.log(`${databaseWaitMark} for up to ${patienceMs / 1000} seconds…`);
    }
    await setTimeout(pauseMs);
  }
}

export function requireVersion(version: number): void {
  if (version < oldestPostgres) throw Object.assign(new Error(String(version)), { code: oldVersion });
}

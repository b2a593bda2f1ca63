import { setTimeout as delay } from 'node:timers/promises';
import { query } from '../../app/frame/server/database.ts';

const patienceMs = 60_000;

/**
 * After books were filled: tells PostgreSQL what it has, and writes it down, so that what is measured next doesn't share the
 * disk with it. Rows that a job of the server still reads would stay unmarked, and each report would look at them one by one.
 */
export async function settleBooks(): Promise<void> {
  for (const end = Date.now() + patienceMs; Date.now() < end; await delay(100)) {
    const { rowCount } = await query(
      `SELECT FROM pg_stat_activity
       WHERE datname = current_database() AND pid <> pg_backend_pid() AND backend_type = 'client backend'
         AND xact_start IS NOT NULL AND state <> 'idle'`,
    );
    if (rowCount === 0) break;
  }
  await query('VACUUM ANALYZE');
  await query('CHECKPOINT');
}

import { setTimeout } from 'node:timers/promises';
import { databaseWaitMark } from '../../common/start-problems.ts';
import { isConnectionError, query } from '../database.ts';

const pauseMs = 2000;

/**
 * After a power cut the database needs longer than this server, and after a reboot so does the network. Fails with the
 * last reason when the time is over, and at once when waiting is no help.
 */
export async function waitForDatabase(patienceMs = 60_000): Promise<void> {
  const end = Date.now() + patienceMs;
  for (let isFirst = true; ; isFirst = false) {
    try {
      await query('SELECT 1');
      return;
    } catch (error) {
      if (!isConnectionError(error) || Date.now() >= end) throw error;
      if (isFirst) console.log(`${databaseWaitMark} for up to ${patienceMs / 1000} seconds…`);
    }
    await setTimeout(pauseMs);
  }
}

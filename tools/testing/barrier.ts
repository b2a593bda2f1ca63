// Stops work of the server at a certain place, so that a test can end it exactly there, however fast the machine is.
import { setTimeout as delay } from 'node:timers/promises';
import { openConnection, query } from '../../app/frame/server/database.ts';

export interface Barrier {
  /** Waits until the work can't go on, and answers the process of the database that waits for it. */
  reachedBy(work: Promise<unknown>): Promise<number>;
  lift(): Promise<void>;
}

/** `lock` is SQL that takes what the work needs there: 'LOCK TABLE accounts IN SHARE MODE' lets it read them, and not write. */
export async function raiseBarrier(lock: string): Promise<Barrier> {
  const holder = await openConnection();
  await holder.query(`BEGIN; ${lock}`);
  const { rows } = await holder.query('SELECT pg_backend_pid() AS pid');
  const waiting = `SELECT pid FROM pg_stat_activity
    WHERE datname = current_database() AND backend_type = 'client backend' AND ${rows[0].pid} = ANY (pg_blocking_pids(pid))`;
  return {
    async reachedBy(work) {
      let isOver = false;
      const end = () => {
        isOver = true;
      };
      work.then(end, end);
      while (!isOver) {
        const [found] = (await query<{ pid: number }>(waiting)).rows;
        if (found) return found.pid;
        await delay(5);
      }
      throw new Error(`The work was over before it came to this: ${lock}`);
    },
    lift: () => holder.end().catch(() => {}),
  };
}

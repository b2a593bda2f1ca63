import { AsyncLocalStorage } from 'node:async_hooks';
import { type Runner, readSnapshot } from '../../../frame/server/database.ts';

interface OpenSnapshot {
  client: Runner;
  isOver: boolean;
  /** Of the reports that joined it. */
  latest: Promise<unknown>;
}

const snapshots = new AsyncLocalStorage<OpenSnapshot>();

/**
 * One state of the books for all reads of a report, and for all reports that are made within the work: those join the
 * snapshot that is open around them. So whoever puts several reports beside each other runs them in one of these.
 *
 * They go through much at once: sorting and joining stay in memory, single entries are looked up in the indexes, and no
 * statement is compiled for longer than it runs, or waits for further processes of the database for longer than they help.
 */
export function reportSnapshot<T>(work: (client: Runner) => Promise<T>): Promise<T> {
  const around = snapshots.getStore();
  if (around && !around.isOver) return joinSnapshot(around, work);
  return readSnapshot(async (client) => {
    await client.query(
      `SELECT set_config('work_mem', '64MB', TRUE), set_config('random_page_cost', '1.1', TRUE),
         set_config('jit', 'off', TRUE), set_config('parallel_setup_cost', '10000', TRUE)`,
    );
    return runWithin(client, work);
  });
}

/** One after the other, as savepoints ask for it: the failure of one report leaves the snapshot to the others. */
function joinSnapshot<T>(around: OpenSnapshot, work: (client: Runner) => Promise<T>): Promise<T> {
  const { client } = around;
  const report = around.latest.then(async () => {
    await client.query('SAVEPOINT report');
    try {
      return await runWithin(client, work);
    } catch (error) {
      await client.query('ROLLBACK TO SAVEPOINT report');
      throw error;
    } finally {
      await client.query('RELEASE SAVEPOINT report');
    }
  });
  around.latest = report.catch(() => {});
  return report;
}

async function runWithin<T>(client: Runner, work: (client: Runner) => Promise<T>): Promise<T> {
  const snapshot: OpenSnapshot = { client, isOver: false, latest: Promise.resolve() };
  try {
    return await snapshots.run(snapshot, () => work(client));
  } finally {
    snapshot.isOver = true;
  }
}

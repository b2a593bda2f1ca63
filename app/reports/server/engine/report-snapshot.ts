import { type Runner, readSnapshot } from '../../../frame/server/database.ts';

/**
 * One state of the books for all reads of a report. They go through much at once: sorting and joining stay in memory,
 * single entries are looked up in the indexes, and no statement is compiled for longer than it runs.
 */
export function reportSnapshot<T>(work: (client: Runner) => Promise<T>): Promise<T> {
  return readSnapshot(async (client) => {
    await client.query(
      `SELECT set_config('work_mem', '64MB', TRUE), set_config('random_page_cost', '1.1', TRUE), set_config('jit', 'off', TRUE)`,
    );
    return work(client);
  });
}

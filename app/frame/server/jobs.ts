// Work that runs by itself. Each area lists its jobs, and the servers of one database share them.
import { setTimeout as delay } from 'node:timers/promises';
import { Cron } from 'croner';
import { withOwnConnection } from './database.ts';
import { afterPause } from './pause.ts';

export interface Job {
  /** Locks the job against other servers, so it is the same in every version. */
  name: string;
  /** A cron pattern, with seconds in front where minutes are too coarse. */
  schedule: string;
  /** Of the schedule; absent: that of the computer. */
  timeZone?: string;
  /**
   * Finds out by itself what is due: runs are missed while a computer sleeps, and another server may just have done
   * the work.
   */
  run(): Promise<void>;
}

const jobLocks = 7_301_002;
const usualFirstPassMs = 15_000;
const patienceMs = 5000;

/**
 * Runs each job by its schedule, and all of them once soon after the start for what was missed. Answers the function
 * that ends this and waits a moment for what is running.
 */
export function startJobs(jobs: readonly Job[], firstPassAfterMs = usualFirstPassMs): () => Promise<void> {
  const running = new Map<Job, Promise<void>>();
  const start = (job: Job): Promise<void> => {
    const run = running.get(job) ?? runOnOneServer(job).finally(() => running.delete(job));
    running.set(job, run);
    return run;
  };
  const timers = jobs.map((job) => new Cron(job.schedule, { timezone: job.timeZone, unref: true }, () => start(job)));
  let isStopped = false;
  const firstPass = setTimeout(async () => {
    for (const job of jobs) if (!isStopped) await start(job);
  }, firstPassAfterMs).unref();
  return async () => {
    isStopped = true;
    clearTimeout(firstPass);
    for (const timer of timers) timer.stop();
    await Promise.race([Promise.all(running.values()), delay(patienceMs, undefined, { ref: false })]);
  };
}

/** A failure is logged; the job's next run finds the work still due. */
async function runOnOneServer(job: Job): Promise<void> {
  try {
    await withOwnConnection(async (client) => {
      const { rows } = await client.query<{ is_free: boolean }>(
        'SELECT pg_try_advisory_lock($1, hashtext($2)) AS is_free',
        [jobLocks, job.name],
      );
      if (rows[0]?.is_free) await afterPause(() => job.run());
    });
  } catch (error) {
    console.error(`The job "${job.name}" failed:`, error);
  }
}

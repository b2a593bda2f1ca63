import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { type Job, startJobs } from './jobs.ts';

await useTestDatabase();

const never = '0 0 31 2 *';

test('what was missed is done soon after the start, and a failure stops nothing else', async () => {
  const done: string[] = [];
  const job = (name: string, work: () => void): Job => ({
    name,
    schedule: never,
    run: async () => {
      done.push(name);
      work();
    },
  });
  const stop = startJobs([job('fails', () => assert.fail('no money left')), job('works', () => {})], 10);
  while (done.length < 2) await delay(5);
  await stop();
  assert.deepEqual(done, ['fails', 'works']);
});

test('servers share a job: while one does it, no other does', async () => {
  let running = 0;
  let most = 0;
  let runs = 0;
  const job: Job = {
    name: 'shared',
    schedule: '* * * * * *',
    run: async () => {
      runs += 1;
      running += 1;
      most = Math.max(most, running);
      await delay(300);
      running -= 1;
    },
  };
  // Copies, since a server knows its own jobs by the object.
  const servers = [startJobs([{ ...job }], 0), startJobs([{ ...job }], 0), startJobs([{ ...job }], 0)];
  while (runs < 2) await delay(20);
  await Promise.all(servers.map((stop) => stop()));
  assert.deepEqual([most, running], [1, 0], 'stopping waits for what is running');
  const runsWhenStopped = runs;
  await delay(1100);
  assert.equal(runs, runsWhenStopped);
});

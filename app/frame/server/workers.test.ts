/*
 * Runs real worker processes through `runInWorker` and checks what comes back: answers, refusals
 * and other errors, an end for work that asks too much, a free place for a second person, and no
 * worker outliving a killed server. The work is named by strings that pick functions in
 * `tasks-worker.ts`. Two tests mock `setTimeout`, so that a time limit passes when the test says
 * so, while the ticks follow the real clock.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import { setInterval as ticks } from 'node:timers/promises';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { releaseAfterTests } from '../../../tools/testing/release.ts';
import type * as tasks from '../../../tools/testing/tasks-worker.ts';
import { actAs } from './audit.ts';
import { Refusal } from './refusal.ts';
import { runInWorker } from './workers.ts';

const file = join(import.meta.dirname, '../../../tools/testing/tasks-worker.ts');
const limits = { timeoutMs: 20_000, tooMuch: 'This file is too large.' };

test('a worker answers what its function does, and refuses as it does', async () => {
  // With 8 processors one asker gets 6 of the 7 workers, so 34 of these 40 calls wait for their
  // turn.
  const numbers = Array.from({ length: 40 }, (_, index) => index);
  const squares = await Promise.all(
    numbers.map((number) => runInWorker<typeof tasks.square>(file, 'square', number, limits)),
  );
  assert.deepEqual(
    squares,
    numbers.map((number) => number ** 2),
  );
  const refused = new Refusal(409, 'Not this one', { code: 'odd' });
  await assert.rejects(runInWorker<typeof tasks.refuse>(file, 'refuse', 'Not this one', limits), refused);
  await assert.rejects(runInWorker(file, 'fail', null, limits), /^TypeError: Broken$/);
});

test('whoever takes too much time or memory is ended, while the server goes on', { timeout: 60_000 }, async (t) => {
  // Its time is up when the server has gone on beside it, however slowly.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const spinning = assert.rejects(runInWorker(file, 'spin', null, limits), /^Refusal: This file is too/);
  let tickCount = 0;
  // Leaves at the 21st tick, after some 420 ms. By then the worker's timer is armed, without which
  // the mocked tick would end nothing.
  for await (const _ of ticks(20)) if (++tickCount > 20) break;
  t.mock.timers.tick(limits.timeoutMs);
  await spinning;
  t.mock.timers.reset();
  await assert.rejects(runInWorker(file, 'hoard', null, limits), /^Refusal: This file is too/);
  // Its limit is as long as the whole test's, so a refusal in time means that the process ended by
  // itself.
  await assert.rejects(
    runInWorker(file, 'unpack', null, { ...limits, timeoutMs: 60_000 }),
    /^Refusal: This file is too/,
  );
  await assert.rejects(runInWorker(file, 'leave', null, limits), /^Refusal: This file is too/);
  assert.equal(await runInWorker<typeof tasks.square>(file, 'square', 3, limits), 9);
});

test('whoever sends many files at once keeps nobody else waiting', { timeout: 60_000 }, async (t) => {
  // Nobody's time is up before the other has an answer, however long a worker takes to begin.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let endedCount = 0;
  // With 8 processors these are 9 calls: 6 begin, 3 wait, and the seventh worker is left for the
  // other person.
  const endless = actAs({ id: 1, ip: '' }, () =>
    Array.from({ length: availableParallelism() + 1 }, () =>
      runInWorker(file, 'rest', null, limits).catch(() => (endedCount += 1)),
    ),
  );
  const answer = await actAs({ id: 2, ip: '' }, () => runInWorker<typeof tasks.square>(file, 'square', 3, limits));
  assert.deepEqual([answer, endedCount], [9, 0]);
  // A waiting call arms its timer only once it has a place, so a single tick can't end them all.
  for await (const _ of ticks(20)) {
    if (endedCount === endless.length) break;
    t.mock.timers.tick(limits.timeoutMs);
  }
});

test('a worker ends with its server, even if that was killed', { timeout: 60_000 }, async () => {
  const folder = makeTestFolder();
  releaseAfterTests(() => rmSync(folder, { recursive: true }));
  const note = join(folder, 'worker');
  const program = `
    import { runInWorker } from ${JSON.stringify(import.meta.resolve('./workers.ts'))};
    void runInWorker(${JSON.stringify(file)}, 'spinKnown', ${JSON.stringify(note)}, { timeoutMs: 60_000 });`;
  const server = spawn(process.execPath, ['--input-type=module', '--eval', program], { stdio: 'inherit' });
  // The file may exist before the id is written to it, so its content is awaited too.
  for await (const _ of ticks(20)) if (existsSync(note) && readFileSync(note, 'utf8')) break;
  const worker = Number(readFileSync(note, 'utf8'));
  // SIGKILL leaves the server no chance to run its exit handler, so that can't be what ends the
  // worker.
  server.kill('SIGKILL');
  for await (const _ of ticks(20)) if (!isRunning(worker)) break;
});

function isRunning(id: number): boolean {
  try {
    // Signal 0 sends nothing: the call only asks whether the process exists, and throws when it
    // doesn't.
    return process.kill(id, 0);
  } catch {
    return false;
  }
}

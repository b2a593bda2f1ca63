// What runs in each process of `workers.ts`: it does one task after the other.
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';
import type { Refusal } from '../refusal.ts';
import type { Outcome, Task } from '../workers.ts';

const answer = (outcome: Outcome) => process.send!(outcome);

process.on('message', async ({ file, name, input }: Task) => {
  try {
    const module = await import(pathToFileURL(file).href);
    answer({ answer: await module[name](input) });
  } catch (error) {
    answer(describe(error));
  }
});

/**
 * The limit of `workers.ts` holds for objects only, while a packed file may unfold into any number of bytes. What this process
 * has in all is watched by a thread of its own, since nothing else here gets its turn while a file is unpacked. The thread
 * also sees when the server is gone, however that went: nobody waits for the answer then.
 */
const mostMegabytes = 1024;
const watch = `
const server = ${process.ppid};
function isServerGone() {
  if (process.ppid !== server) return true;
  // On Windows it stays the parent.
  try {
    return !process.kill(server, 0);
  } catch {
    return true;
  }
}
setInterval(() => {
  if (process.memoryUsage.rss() > ${mostMegabytes * 1024 ** 2} || isServerGone()) process.kill(process.pid, 'SIGKILL');
}, 50)`;
new Worker(watch, { eval: true }).unref();

/** By its name, since the packaged program has the class once in each of its files. */
function describe(error: unknown): Outcome {
  if (!(error instanceof Error)) return { failure: new Error(String(error)) };
  if (error.name !== 'Refusal') return { failure: error };
  const { status, message, flags } = error as Refusal;
  return { refusal: { status, message, flags } };
}

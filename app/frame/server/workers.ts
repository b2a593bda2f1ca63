// Work that would keep everybody's requests waiting, or that reads files which nobody has to trust, in a process of its
// own. Threads won't do: when one asks for too much memory, the whole server goes down with it.
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { currentActor } from './audit.ts';
import { workerFlag } from './internal/worker-flag.ts';
import { badRequest, Refusal } from './refusal.ts';

export interface WorkLimits {
  /** Of the work itself; waiting for a free worker isn't counted. */
  timeoutMs: number;
  /** Told to the caller when the work takes more time or memory than it may. */
  tooMuch?: string;
}

/** What a worker is asked to do, and what it answers. */
export interface Task {
  file: string;
  name: string;
  input: unknown;
}

export type Outcome =
  | { answer: unknown }
  | { refusal: { status: number; message: string; flags: Record<string, unknown> } }
  | { failure: Error };

const mostWorkers = Math.max(2, availableParallelism() - 1);
const memoryMb = 512;
/** A worker needs a moment to begin and to load its modules, so it waits for more to do. */
const idleMs = 60_000;

const running = new Set<ChildProcess>();
process.once('exit', () => {
  for (const worker of running) worker.kill('SIGKILL');
});

/** Whose work it is; null where nobody is signed in. */
type Asker = number | null;

/** However much one person sends, a worker is left to the others. */
const mostOfOne = mostWorkers - 1;
/** Once for each busy worker. */
const served: Asker[] = [];
const waiting: { asker: Asker; begin: () => void }[] = [];
const idle = new Map<ChildProcess, NodeJS.Timeout>();

/**
 * Calls the function of that name in the module, whose file is named `…-worker.ts`: so the packaged program has it too.
 * Input and answer are copied, whatever `structuredClone` copies. Workers have no database: read before, and write what
 * comes back. A `Refusal` that the function throws is thrown here.
 */
export async function runInWorker<Work extends (input: any) => unknown>(
  file: string,
  name: string,
  input: Parameters<Work>[0],
  { timeoutMs, tooMuch = 'This is too much for the server to work through at once.' }: WorkLimits,
): Promise<Awaited<ReturnType<Work>>> {
  const outcome = await doTask({ file: built(file), name, input }, timeoutMs);
  if (!outcome) throw badRequest(tooMuch);
  if ('answer' in outcome) return outcome.answer as Awaited<ReturnType<Work>>;
  if ('failure' in outcome) throw outcome.failure;
  throw new Refusal(outcome.refusal.status, outcome.refusal.message, outcome.refusal.flags);
}

/** Null when the worker came to its end instead, by itself or for the time that it took. */
async function doTask(task: Task, timeoutMs: number): Promise<Outcome | null> {
  const asker = currentActor()?.id ?? null;
  await takeTurn(asker);
  const worker = takeWorker();
  const timer = setTimeout(() => worker.kill('SIGKILL'), timeoutMs);
  const settled = new AbortController();
  const { signal } = settled;
  try {
    worker.send(task);
    const ended = once(worker, 'exit', { signal }).then(() => null);
    const outcome = await Promise.race([once(worker, 'message', { signal }), ended]);
    if (outcome) keep(worker);
    return outcome?.[0] ?? null;
  } catch (error) {
    worker.kill('SIGKILL');
    throw error;
  } finally {
    settled.abort();
    clearTimeout(timer);
    endTurn(asker);
  }
}

/** The packaged program has its files as JavaScript, all in one folder. */
function built(file: string): string {
  const self = import.meta.filename;
  return self.endsWith('.ts') ? file : join(dirname(self), `${basename(file, '.ts')}.mjs`);
}

const countOf = (asker: Asker) => served.filter((each) => each === asker).length;

async function takeTurn(asker: Asker): Promise<void> {
  if (served.length < mostWorkers && countOf(asker) < mostOfOne) served.push(asker);
  else await new Promise<void>((begin) => waiting.push({ asker, begin }));
}

/** Next comes whoever has the least work under way. */
function endTurn(asker: Asker): void {
  served.splice(served.indexOf(asker), 1);
  const [next] = waiting.toSorted((one, other) => countOf(one.asker) - countOf(other.asker));
  if (!next || countOf(next.asker) >= mostOfOne) return;
  waiting.splice(waiting.indexOf(next), 1);
  served.push(next.asker);
  next.begin();
}

function takeWorker(): ChildProcess {
  const [rested] = idle.keys();
  if (rested) {
    clearTimeout(idle.get(rested));
    idle.delete(rested);
    rested.ref();
    rested.channel?.ref();
    return rested;
  }
  const worker = fork(built(join(import.meta.dirname, 'internal/task-worker.ts')), [workerFlag], {
    serialization: 'advanced',
    execArgv: [`--max-old-space-size=${memoryMb}`],
  });
  running.add(worker);
  worker.on('exit', () => {
    running.delete(worker);
    idle.delete(worker);
  });
  return worker;
}

/** It ends with the server, which doesn't wait for it. */
function keep(worker: ChildProcess): void {
  const end = () => {
    idle.delete(worker);
    worker.kill();
  };
  idle.set(worker, setTimeout(end, idleMs).unref());
  worker.unref();
  worker.channel?.unref();
}

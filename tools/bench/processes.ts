/*
 * Starts a module as a separate Node process and hands back the first message it sends over the
 * IPC channel, with its pid and a way to stop it. The wait for that message races against the exit
 * of the child, so a module that dies while starting gives an error instead of a wait without end.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..', '..');

export interface BenchServer {
  url: string;
  stop(): Promise<void>;
}

/** Runs a module in a process of its own, as a server does, and waits until it tells its addresses. */
export async function startProcess<Addresses>(
  modulePath: string,
): Promise<{ addresses: Addresses; pid: number; stop(): Promise<void> }> {
  const child = spawn(process.execPath, [modulePath], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: { ...process.env, NODE_ENV: 'production', NIGHTLY_BACKUPS: 'off' },
  });
  // A later exit, through stop, still makes failOnExit reject; the race has already attached its
  // handlers to that promise, so it does not count as unhandled.
  const [addresses] = await Promise.race([once(child, 'message'), failOnExit(child, modulePath)]);
  return {
    addresses,
    pid: child.pid!,
    stop: async () => {
      // Listens before the signal is sent, so the exit can't be missed, and stop resolves once the
      // process is gone.
      const ended = once(child, 'exit');
      child.kill('SIGTERM');
      await ended;
    },
  };
}

async function failOnExit(child: ChildProcess, modulePath: string): Promise<never> {
  await once(child, 'exit');
  throw new Error(`${modulePath} ended before it was ready.`);
}

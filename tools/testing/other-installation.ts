// A second installation beside the test's own server: a process and a database of its own.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { releaseAfterTests } from './release.ts';
import { register, type Session } from './session.ts';

export interface OtherInstallation {
  url: string;
  /** The first one is its primary administrator. */
  register(username?: string): Promise<Session>;
}

/** `settings` are further ones of its environment. */
export async function startOtherInstallation(settings: Record<string, string> = {}): Promise<OtherInstallation> {
  const { NODE_TEST_CONTEXT: _, ...environment } = process.env;
  const worker = fork(join(import.meta.dirname, 'installation-worker.ts'), {
    env: { ...environment, ...settings },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  releaseAfterTests(async () => {
    if (worker.exitCode !== null) return;
    worker.send('end');
    await once(worker, 'exit');
  });
  const [url] = (await once(worker, 'message')) as [string];
  return { url, register: (username) => register(url, username) };
}

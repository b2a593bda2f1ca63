// How long the books of a company take into a file and out of it, and what that costs the server and everybody else.
import { readFileSync } from 'node:fs';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { makeTestFolder } from '../testing/folder.ts';
import { register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

export async function run(): Promise<void> {
  process.env.HOME = makeTestFolder();
  const { addresses, stop, pid } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const original = await owner.createCompany();
  await fillBooks(original.companyId);
  const readPage = () => original.get('/api/accounts');

  const measure = async (what: string, atMostS: number, work: () => Promise<{ status: number; body: any }>) => {
    const usualMs = median(await timesWhile(readPage, new Promise((resolve) => setTimeout(resolve, 2000))));
    const before = memoryOf(pid);
    const startedAt = performance.now();
    const answer = work();
    const memory = watchMemory(pid);
    const busyMs = median(await timesWhile(readPage, answer));
    const { status, body } = await answer;
    const seconds = (performance.now() - startedAt) / 1000;
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    report({ what: `${what} of 1,000,000 lines`, value: seconds, unit: 's', atMost: atMostS });
    report({ what: `${what}: more memory in the server`, value: memory() - before, unit: 'MB', atMost: 200 });
    report({ what: `${what}: other requests take`, value: busyMs / usualMs, unit: 'times as long', atMost: 2 });
    return body;
  };

  const exported = await measure('Export', 20, () =>
    original.post(`/api/companies/${original.companyId}/backup/export`, {}),
  );
  console.log(exported.result.file_path);
  await query('SELECT 1');
  await closeDatabase();
  await stop();
}

/** Asks again and again until the work is done. */
async function timesWhile(ask: () => Promise<unknown>, work: Promise<unknown>): Promise<number[]> {
  let isDone = false;
  work.finally(() => {
    isDone = true;
  });
  const times: number[] = [];
  while (!isDone) {
    const startedAt = performance.now();
    await ask();
    times.push(performance.now() - startedAt);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return times;
}

/** In megabytes, without what the process shares with others. */
function memoryOf(pid: number): number {
  return Number(/^RssAnon:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;
}

function watchMemory(pid: number): () => number {
  let most = 0;
  const timer = setInterval(() => {
    most = Math.max(most, memoryOf(pid));
  }, 50);
  return () => {
    clearInterval(timer);
    return most;
  };
}

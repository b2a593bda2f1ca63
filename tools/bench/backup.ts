// How long backups of large books take, and a company on its way into a file and out of it; and what that costs the server
// and everybody else.
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { closeDatabase } from '../../app/frame/server/database.ts';
import { makeTestFolder } from '../testing/folder.ts';
import { type Answer, type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { timesWhile } from './load.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

export async function run(): Promise<void> {
  process.env.HOME = makeTestFolder();
  process.env.BACKUP_FOLDER = makeTestFolder();
  const { addresses, stop, pid } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const original = await owner.createCompany();
  await fillBooks(original.companyId);
  const readPage = () => original.get('/api/accounts');

  const measure = async (what: string, atMost: number, work: () => Promise<Answer>) => {
    const before = memoryOf(pid);
    const startedAt = performance.now();
    const answer = work();
    const mostMemory = watchMemory(pid, answer);
    const otherMs = median(await timesWhile(readPage, answer));
    const { status, body } = await answer;
    if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    const seconds = (performance.now() - startedAt) / 1000;
    report({ what: `${what} of 1,000,000 lines`, value: seconds, unit: 's', atMost });
    report({ what: `${what}: more memory in the server`, value: (await mostMemory) - before, unit: 'MB', atMost: 200 });
    return { body, otherMs };
  };

  const usualMs = median(await timesWhile(readPage, delay(2000)));
  const saved = await measure('Backup', 10, () => owner.post('/api/backups/create', {}));
  report({ what: 'Other requests meanwhile', value: saved.otherMs / usualMs, unit: 'times as long', atMost: 2 });
  await measure('Restore, with its safety backup,', 30, () =>
    owner.post('/api/backups/restore', { backupPath: saved.body.backup.path }),
  );
  const backup = (company: CompanySession) => `/api/companies/${company.companyId}/backup`;
  const { body, otherMs } = await measure('Export', 20, () => original.post(`${backup(original)}/export`));
  report({ what: 'Other requests meanwhile', value: otherMs / usualMs, unit: 'times as long', atMost: 2 });
  const copy = await owner.createCompany();
  const file = { filePath: body.result.file_path, overwriteExisting: true };
  await measure('Import', 60, () => copy.post(`${backup(copy)}/import`, file));
  await measure('Import in place of books', 60, () => copy.post(`${backup(copy)}/import`, file));
  await closeDatabase();
  await stop();
}

/** In megabytes, without what the process shares with others. */
function memoryOf(pid: number): number {
  return Number(/^RssAnon:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;
}

/** The most that the process holds until the work is done. */
async function watchMemory(pid: number, work: Promise<unknown>): Promise<number> {
  let most = 0;
  const timer = setInterval(() => {
    most = Math.max(most, memoryOf(pid));
  }, 50);
  await work.finally(() => clearInterval(timer));
  return most;
}

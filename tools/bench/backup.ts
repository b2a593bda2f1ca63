// How long a backup of a whole installation takes, and bringing it back; and what that costs the server and everybody else.
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { makeTestFolder } from '../testing/folder.ts';
import { type Answer, type CompanySession, register, type Session } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { timesWhile } from './load.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

export async function run(): Promise<void> {
  // A backup holds the books of all companies.
  await query('TRUNCATE companies CASCADE');
  await measureLargeBooks(async ({ owner, measure }) => {
    const { backup } = await measure('Backup', 10, () => owner.post('/api/backups/create', {}), true);
    const restore = () => owner.post('/api/backups/restore', { backupPath: backup.path });
    await measure('Restore, with its safety backup,', 30, restore);
  });
}

interface LargeCompany {
  owner: Session;
  company: CompanySession;
  /** Answers what the work has answered. What others wait meanwhile counts only where `isBeside` says so. */
  measure(what: string, atMost: number, work: () => Promise<Answer>, isBeside?: boolean): Promise<any>;
}

/** Gives the work a company with 1,000,000 journal lines, on a server of its own. */
export async function measureLargeBooks(work: (books: LargeCompany) => Promise<void>): Promise<void> {
  process.env.HOME = makeTestFolder();
  process.env.BACKUP_FOLDER = makeTestFolder();
  const { addresses, stop, pid } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const { company } = await filledCompany(owner, fillBooks);
  const readPage = () => company.get('/api/accounts');
  const usualMs = median(await timesWhile(readPage, delay(2000)));

  const measure: LargeCompany['measure'] = async (what, atMost, work, isBeside = false) => {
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
    if (isBeside)
      report({ what: '  other requests meanwhile', value: otherMs / usualMs, unit: 'times as long', atMost: 2 });
    return body;
  };

  await work({ owner, company, measure });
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

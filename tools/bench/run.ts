// `npm run bench [-- parts…]`: how fast the system is, beside the same work done by hand in the same run. It runs on a
// PostgreSQL of its own with the usual, crash-safe settings. Each part has a database, in which at least two other companies
// have 1,000,000 journal lines each.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { startPostgres, withMaintenanceClient } from '../postgres.ts';
import { makeTestFolder, removeAbandonedFolders } from '../testing/folder.ts';
import { parts } from './part.ts';

const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !(name in parts));
if (unknown.length > 0) {
  console.error(`There is no part ${unknown.join(', ')}. Parts: ${Object.keys(parts).join(', ')}`);
  process.exit(1);
}

removeAbandonedFolders();
const folder = makeTestFolder();
const postgres = await startPostgres(folder);
const environment = {
  ...process.env,
  ...postgres.environment,
  FILLED_COMPANIES: join(folder, 'filled-companies.json'),
  DB_POOL_MAX: String(availableParallelism()),
  // Filling the books is slow and nobody's fault.
  SLOW_QUERY_THRESHOLD_MS: process.env.SLOW_QUERY_THRESHOLD_MS ?? '600000',
};
const missed: string[] = [];
try {
  if (!(await runPart('neighbours', postgres.environment.DB_NAME))) throw new Error('There are no neighbours.');
  for (const name of wanted.length > 0 ? wanted : Object.keys(parts))
    if (!(await withOwnDatabase((database) => runPart(name, database)))) missed.push(name);
} finally {
  await postgres.stop();
  rmSync(folder, { recursive: true, force: true });
}
if (missed.length > 0) console.error(`✖ Not all targets were met: ${missed.join(', ')}`);
process.exit(missed.length > 0 ? 1 : 0);

async function withOwnDatabase<T>(work: (database: string) => Promise<T>): Promise<T> {
  const run = (statement: string) => withMaintenanceClient(postgres.environment, (client) => client.query(statement));
  await run(`CREATE DATABASE measured TEMPLATE ${postgres.environment.DB_NAME} STRATEGY FILE_COPY`);
  try {
    return await work('measured');
  } finally {
    await run('DROP DATABASE measured WITH (FORCE)');
  }
}

async function runPart(name: string, database: string): Promise<boolean> {
  console.log(`\n${name}, ${new Date().toLocaleTimeString()}`);
  const part = spawn(process.execPath, [join(import.meta.dirname, 'part.ts'), name], {
    env: { ...environment, DB_NAME: database },
    stdio: 'inherit',
    detached: true,
  });
  const endGroup = () => {
    try {
      process.kill(-part.pid!, 'SIGKILL');
    } catch {
      // Nothing of it is left.
    }
  };
  const giveUp = () => process.exit(1);
  process.once('exit', endGroup).once('SIGINT', giveUp).once('SIGTERM', giveUp);
  const [code] = await once(part, 'exit');
  // A part that failed leaves its servers behind.
  endGroup();
  process.off('exit', endGroup).off('SIGINT', giveUp).off('SIGTERM', giveUp);
  return code === 0;
}

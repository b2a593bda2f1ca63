// `npm start`: a working system with nothing prepared. With --watch (`npm run dev`) the server restarts and the pages
// are built again when the code changes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { stop } from 'esbuild';
import { buildPages, compressPages, keepBuilding } from './build.ts';
import { type PostgresServer, startPostgres } from './postgres.ts';

const root = join(import.meta.dirname, '..');
const watching = process.argv.includes('--watch');
/** `npm run demo`: companies to look around in, in a database of their own. */
const isDemo = process.argv.includes('--demo');
const demoSettings = { DEMO_MODE: 'true', DEMO_POOL_SIZE: '1' };
const rebuildDelayMs = 100;
const openers: Record<string, string[]> = { darwin: ['open'], win32: ['cmd', '/c', 'start', ''] };
const neverInPages = /[\\/]server[\\/]|^logs\b|\.test\.ts$/;

const postgres = await prepare().catch((error: Error) => {
  console.error(`The system could not start. ${describeProblem(error)}`);
  process.exit(1);
});
const server = spawn(process.execPath, [...(watching ? ['--watch'] : []), 'app/main.ts'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, ...(isDemo && demoSettings), ...postgres?.environment },
  // Out of the terminal's reach, so that a Ctrl+C comes to it once, from here.
  detached: process.platform !== 'win32',
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => server.kill('SIGTERM'));
if (process.env.npm_lifecycle_event) endWithParent();
// Pages are sent as they are until then, and nobody waits for it. On a full disk they stay so.
if (!watching) void compressPages().catch(() => {});
if (isDemo) void openDemo();
const [exitCode] = await once(server, 'exit');
if (postgres && !(await postgres.isInUse())) await postgres.stop();
process.exit(exitCode ?? 0);

/** One after the other: PostgreSQL hangs up on whoever takes too long to sign in, as on a computer with much to do. */
async function prepare(): Promise<PostgresServer | null> {
  const database = await startDatabase();
  if (watching) {
    rebuildOnChange(await keepBuilding());
  } else {
    await buildPages();
    await stop();
  }
  return database;
}

function describeProblem({ code, path, message }: NodeJS.ErrnoException): string {
  if (code === 'ENOSPC' || /No space left|Check free disk space/.test(message)) return 'The disk is full.';
  if (code !== 'EACCES' && code !== 'EPERM') return message;
  return `${path} belongs to somebody else, perhaps because it was copied. Give it to yourself: sudo chown -R $(id -u) data`;
}

/** With any `DB_*` setting that server is used, and none of our own. */
async function startDatabase(): Promise<PostgresServer | null> {
  if (isDemo) return startPostgres(join(root, 'data', 'demo'));
  if (Object.keys(process.env).some((name) => name.startsWith('DB_'))) return null;
  return startPostgres(join(root, 'data', 'postgres'));
}

/** As soon as the server answers. Without a browser the address is in the terminal. */
async function openDemo(): Promise<void> {
  const address = `http://localhost:${process.env.PORT || '3000'}`;
  while (server.exitCode === null) {
    const answer = await fetch(`${address}/api/demo-status`)
      .then((response) => response.json())
      .catch(() => null);
    if (answer?.demoMode) break;
    await delay(500);
  }
  if (server.exitCode !== null) return;
  console.log(`The demo opens at ${address}/demo`);
  const [program, ...options] = openers[process.platform] ?? ['xdg-open'];
  spawn(program!, [...options, `${address}/demo`], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref();
}

/** Whoever ends npm ends only the shell between npm and us. */
function endWithParent(): void {
  const parentId = process.ppid;
  setInterval(() => {
    if (process.ppid !== parentId) server.kill('SIGTERM');
  }, 1000).unref();
}

function rebuildOnChange(rebuild: () => Promise<void>): void {
  let waiting: NodeJS.Timeout | undefined;
  let building = Promise.resolve();
  watch(join(root, 'app'), { recursive: true }, (_event, file) => {
    if (file && neverInPages.test(file)) return;
    clearTimeout(waiting);
    waiting = setTimeout(() => {
      // esbuild has already said what is wrong with the code.
      building = building.then(rebuild).catch(() => {});
    }, rebuildDelayMs);
  });
}

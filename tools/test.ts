// `npm test [-- paths…]`: runs the test files of the whole repository, or those below the given paths, against a
// PostgreSQL of their own. A run of everything checks the code first. Several runs at once don't disturb each other.
import { globSync, readFileSync, rmSync, statSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join, relative, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { buildPages } from './build.ts';
import { checkCode } from './check.ts';
import { startPostgres } from './postgres.ts';
import { findBrowser } from './testing/find-browser.ts';
import { makeTestFolder, removeAbandonedFolders } from './testing/folder.ts';
import { takeTurn } from './testing/turns.ts';

const root = join(import.meta.dirname, '..');

/** Nothing here has to survive a power cut. */
const fastSettings = {
  fsync: 'off',
  synchronous_commit: 'off',
  full_page_writes: 'off',
  max_connections: '500',
};

/** Installs and starts everything that a user has. Beside other tests it would take minutes, so it has the machine alone. */
const wholeProgram = 'desktop/first-run.test.ts';

/** They send everything to every route, or start whole databases again and again. */
const longestFiles = [
  'app/frame/server/bad-input/routes-1-of-4.test.ts',
  'app/frame/server/bad-input/routes-2-of-4.test.ts',
  'app/frame/server/bad-input/routes-3-of-4.test.ts',
  'app/frame/server/bad-input/routes-4-of-4.test.ts',
  'app/backup/server/full/restore.test.ts',
  'app/backup/server/full/survival.test.ts',
  'app/backup/server/full/backups.test.ts',
  'app/frame/server/health/outage.test.ts',
];

keepDayWhole();
process.exitCode = (await runTests(process.argv.slice(2))) ? 0 : 1;

/** Tests take today's date once. Late in the evening they run by the clocks of a place where midnight is still far away. */
function keepDayWhole(): void {
  const now = new Date();
  const hoursFromUtc = -Math.round(now.getTimezoneOffset() / 60) - 2;
  if (now.getHours() < 23 || hoursFromUtc < -12) return;
  // The names of these zones count the other way round.
  process.env.TZ = `Etc/GMT${hoursFromUtc < 0 ? '+' : '-'}${Math.abs(hoursFromUtc)}`;
}

async function runTests(paths: string[]): Promise<boolean> {
  const everything = paths.length === 0;
  const codeIsFine = !everything || (await checkCode());
  const files = testFiles(everything ? ['app', 'tools', 'desktop'] : paths);
  if (files.length === 0) {
    console.error(`There are no test files in ${paths.join(', ')}.`);
    return false;
  }
  const browserTests = files.filter(needsBrowser);
  const browser = browserTests.length > 0 ? await findBrowser() : null;
  const runnable = browser ? files : files.filter((file) => !browserTests.includes(file));
  // Without any names the runner would look for files by itself.
  const passed = runnable.length === 0 || (await runFiles(runnable, browser, everything));

  if (!codeIsFine) console.error('The compiler or the linter complained: see above the tests.');
  if (browserTests.length === 0 || browser) return passed && codeIsFine;
  console.error(`There is no browser: ${browserTests.length} test files that need one were left out.`);
  return passed && codeIsFine && process.env.CI !== 'true';
}

function testFiles(paths: string[]): string[] {
  const files = paths.flatMap((path) => {
    const absolute = resolve(path);
    return statSync(absolute, { throwIfNoEntry: false })?.isDirectory()
      ? globSync('**/*.test.ts', { cwd: absolute, exclude: ['**/node_modules'] }).map((file) => join(absolute, file))
      : globSync(absolute);
  });
  return [...new Set(files)].map((file) => relative(root, file)).sort();
}

function needsBrowser(file: string): boolean {
  return /\/testing\/(browser|component|shell)\.ts/.test(readFileSync(join(root, file), 'utf8'));
}

async function runFiles(files: string[], browser: string | null, everything: boolean): Promise<boolean> {
  const endTurn = browser ? await takeTurn() : null;
  removeAbandonedFolders();
  const folder = makeTestFolder();
  const pages = join(folder, 'pages');
  const postgres = await startPostgres(folder, fastSettings);
  try {
    const isBuilt = !(browser || everything) || (await canBuildPages(pages));
    const settings = {
      TEST_POSTGRES: JSON.stringify(postgres.environment),
      TEST_PAGES: pages,
      TEST_BROWSER: browser ?? '',
      LOG_FOLDER: join(folder, 'logs'),
      BACKUP_FOLDER: join(folder, 'backups'),
      NIGHTLY_BACKUPS: 'off',
      // Most of a short file's time would go to compiling the same server once more.
      NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'compiled'),
    };
    const others = files.filter((file) => file !== wholeProgram);
    const hasStarted = others.length === files.length || (await runNodeTests([wholeProgram], settings));
    return (others.length === 0 || (await runNodeTests(longestFirst(others), settings))) && hasStarted && isBuilt;
  } finally {
    await postgres.stop();
    rmSync(folder, { recursive: true, force: true });
    endTurn?.();
  }
}

/** What begins last must soon be over, or most cores wait for it: pages take longest, then files with much in them. */
function longestFirst(files: string[]): string[] {
  const expected = (file: string) =>
    statSync(join(root, file)).size * (longestFiles.includes(file) ? 10_000 : needsBrowser(file) ? 100 : 1);
  const durations = new Map(files.map((file) => [file, expected(file)]));
  return files.toSorted((left, right) => durations.get(right)! - durations.get(left)!);
}

async function canBuildPages(folder: string): Promise<boolean> {
  try {
    await buildPages(folder);
    return true;
  } catch {
    // esbuild has already said what is wrong with the code.
    return false;
  }
}

/** The files begin in this order, one for each core. */
async function runNodeTests(files: string[], settings: Record<string, string>): Promise<boolean> {
  Object.assign(process.env, settings, { NODE_ENV: 'test' });
  const stop = new AbortController();
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => stop.abort());
  const events = run({
    files: files.map((file) => join(root, file)),
    cwd: root,
    concurrency: availableParallelism(),
    timeout: 600_000,
    execArgv: ['leftovers', 'own-computer', 'own-folders'].map((name) => `--import=./tools/testing/${name}.ts`),
    signal: stop.signal,
  });
  let hasFailed = false;
  events.on('test:fail', () => {
    hasFailed = true;
  });
  await pipeline(events, new spec(), process.stdout, { end: false });
  return !hasFailed && !stop.signal.aborted;
}

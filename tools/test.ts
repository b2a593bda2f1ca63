// `npm test [-- paths…]`: runs the test files of the whole repository, or those below the given paths, against a
// PostgreSQL of their own. A run of everything checks the code first. Several runs at once don't disturb each other.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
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

process.exitCode = (await runTests(process.argv.slice(2))) ? 0 : 1;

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
    };
    const others = files.filter((file) => file !== wholeProgram);
    const hasStarted = others.length === files.length || (await runNodeTests([wholeProgram], settings));
    return (others.length === 0 || (await runNodeTests(others, settings))) && hasStarted && isBuilt;
  } finally {
    await postgres.stop();
    rmSync(folder, { recursive: true, force: true });
    endTurn?.();
  }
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

async function runNodeTests(files: string[], settings: Record<string, string>): Promise<boolean> {
  const options = [
    '--test',
    '--test-reporter=spec',
    '--test-timeout=300000',
    '--import=./tools/testing/leftovers.ts',
    '--import=./tools/testing/own-computer.ts',
    '--import=./tools/testing/own-folders.ts',
  ];
  const runner = spawn(process.execPath, [...options, ...files], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...settings, NODE_ENV: 'test' },
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => runner.kill(signal));
  const [exitCode] = await once(runner, 'exit');
  return exitCode === 0;
}

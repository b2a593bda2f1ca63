// `npm run check`: the compiler's and the linter's opinion of the whole code, and whether its modules keep their order.
// `npm test` asks for it first.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const programs = join(root, 'node_modules', '.bin');

const checks = [
  ['tsc', '--project', 'tsconfig.server.json'],
  ['tsc', '--project', 'tsconfig.browser.json'],
  ['tsc', '--project', 'tsconfig.json'],
  ['node', '--test', 'app/areas.test.ts'],
  ['biome', 'check', '--max-diagnostics=50', '--diagnostic-level=warn', '--error-on-warnings', '.'],
];

/** Prints every complaint; true when there is none. */
export async function checkCode(): Promise<boolean> {
  const exitCodes = await Promise.all(checks.map(([program, ...options]) => runCheck(program, options)));
  return exitCodes.every((exitCode) => exitCode === 0);
}

async function runCheck(program: string, options: string[]): Promise<number | null> {
  const shell = process.platform === 'win32';
  const check = spawn(join(programs, program), options, { cwd: root, shell, stdio: ['ignore', 'pipe', 'pipe'] });
  const output: Buffer[] = [];
  check.stdout.on('data', (chunk) => output.push(chunk));
  check.stderr.on('data', (chunk) => output.push(chunk));
  const [exitCode] = await once(check, 'close');
  if (exitCode !== 0) process.stderr.write(Buffer.concat(output));
  return exitCode;
}

if (import.meta.main) process.exitCode = (await checkCode()) ? 0 : 1;

// `npm run fix`: mends by itself what the linter complains of, as far as that changes nothing that the code does.
import { spawnSync } from 'node:child_process';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const program = join(root, 'node_modules', '.bin', 'biome');

/** The linter calls these unsafe because comments go with an import: see below. */
const importRules = ['--only=correctness/noUnusedImports', '--only=style/useNodejsImportProtocol'];

const opening = /^(\/\/.*\r?\n)+/;
const openings = new Map(
  globSync('{app,desktop,tools}/**/*.ts', { cwd: root }).map((file) => [file, readOpening(file)]),
);
runLinter('lint', '--write', '--unsafe', '--diagnostic-level=error', ...importRules);
for (const [file, lines] of openings) {
  if (lines && !readOpening(file)) writeFileSync(join(root, file), lines + readFileSync(join(root, file), 'utf8'));
}
process.exitCode = runLinter('check', '--write', '--diagnostic-level=warn', '--error-on-warnings');

/** What a module says of itself stands right above its first import, and would go with it. */
function readOpening(file: string): string | undefined {
  return readFileSync(join(root, file), 'utf8').match(opening)?.[0];
}

function runLinter(...options: string[]): number | null {
  return spawnSync(program, [...options, '.'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  }).status;
}

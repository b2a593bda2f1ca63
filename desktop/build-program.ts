// Builds what the installed program consists of: the shell, and the server with the packages that it needs.

import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { build, type Plugin } from 'esbuild';
import { buildPages, compressPages } from '../tools/build.ts';
import { buildShellPages } from './build-pages.ts';

const root = join(import.meta.dirname, '..');
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));

/** The Electron program: its script, the script for its pages, and the pages. */
export async function buildShell(folder: string): Promise<void> {
  rmSync(folder, { recursive: true, force: true });
  const buildScript = (name: string, platform: 'node' | 'browser') =>
    build({
      entryPoints: [join(root, 'desktop/platform/electron', name)],
      outdir: folder,
      outExtension: { '.js': '.cjs' },
      bundle: true,
      platform,
      format: 'cjs',
      external: ['electron', 'pg-native'],
      define: { packageSettings: JSON.stringify(readPackageSettings()) },
      logLevel: 'warning',
    });
  await Promise.all([
    buildScript('main.ts', 'node'),
    buildScript('preload.ts', 'browser'),
    buildShellPages(join(folder, 'pages')),
  ]);
}

/** What was set when the package was made holds on every computer that it is installed on. */
function readPackageSettings(): Record<string, string> {
  const set = Object.entries(process.env).filter(([name]) => /^(POSTGRESQL_INSTALLER|UPDATE)_/.test(name));
  return Object.fromEntries(set.map(([name, value]) => [name, value ?? '']));
}

/** The server as JavaScript, since Electron's runtime reads no TypeScript, with its pages and packages. */
export async function buildServer(folder: string): Promise<void> {
  rmSync(folder, { recursive: true, force: true });
  await buildPages();
  await compressPages();
  const { metafile } = await build({
    entryPoints: [join(root, 'app/main.ts'), ...globSync(join(root, 'app/**/*-worker.ts'))],
    outdir: join(folder, 'app'),
    entryNames: '[name]',
    outExtension: { '.js': '.mjs' },
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    plugins: [keepFolders],
    metafile: true,
    logLevel: 'warning',
  });
  const imports = Object.values(metafile.outputs).flatMap((output) => output.imports);
  const packages = imports.filter(({ path }) => !path.startsWith('node:')).map(({ path }) => packageName(path));
  for (const path of findPackages(packages)) copyPackage(path, folder);
  cpSync(join(root, 'dist/public'), join(folder, 'dist/public'), { recursive: true });
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'server', version, type: 'module' }));
}

/** The main file holds all its modules, as does each worker's, yet each finds its files from the folder that it had. */
const keepFolders: Plugin = {
  name: 'keep-folders',
  setup({ onLoad }) {
    onLoad({ filter: /[\\/]app[\\/].*\.ts$/ }, ({ path }) => {
      const place = relative(join(root, 'app'), dirname(path)).replaceAll('\\', '/');
      const contents = readFileSync(path, 'utf8').replaceAll(
        'import.meta.dirname',
        `(import.meta.dirname + ${JSON.stringify(place && `/${place}`)})`,
      );
      return { contents, loader: 'ts' };
    });
  },
};

const packageName = (path: string) =>
  path
    .split('/')
    .slice(0, path.startsWith('@') ? 2 : 1)
    .join('/');

/** The folders of these packages and of all that they need, below the repository's root. */
function findPackages(names: readonly string[]): Set<string> {
  const found = new Set<string>();
  const visit = (name: string, from: string): void => {
    const folder = nearestPackage(name, from);
    if (!folder || found.has(folder)) return;
    found.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) visit(needed, folder);
  };
  for (const name of names) visit(name, root);
  return found;
}

function nearestPackage(name: string, from: string): string | null {
  const folder = join(from, 'node_modules', name);
  if (existsSync(join(folder, 'package.json'))) return folder;
  return from === root ? null : nearestPackage(name, dirname(from));
}

/** Without packages within it, which are listed themselves, and without what only developers read. */
function copyPackage(source: string, folder: string): void {
  const target = join(folder, relative(root, source));
  mkdirSync(dirname(target), { recursive: true });
  const isNeeded = (path: string) =>
    !relative(source, path).split(/[\\/]/).includes('node_modules') && !/\.(map|md|d\.[cm]?ts)$/.test(path);
  cpSync(source, target, { recursive: true, filter: isNeeded });
}

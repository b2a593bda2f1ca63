import { copyFileSync, globSync, mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';

const sources = ['pages', 'setup'].map((folder) => join(import.meta.dirname, folder));

const icons = { 'icon-512.png': 'icon.png', 'favicon.ico': 'icon.ico' };

/** Builds the shell's own pages and icons into this folder, side by side, as windows load them. */
export async function buildShellPages(folder: string): Promise<void> {
  const pages = sources.flatMap((source) => globSync('*.html', { cwd: source }).map((name) => join(source, name)));
  mkdirSync(folder, { recursive: true });
  for (const page of pages) copyFileSync(page, join(folder, basename(page)));
  for (const [source, name] of Object.entries(icons)) {
    copyFileSync(join(import.meta.dirname, '../app/public', source), join(folder, name));
  }
  const scripts = pages.map((page) => page.replace(/\.html$/, '.ts'));
  await build({
    entryPoints: [...scripts, join(sources[0], 'pages.css'), join(sources[1], 'setup.css')],
    outdir: folder,
    entryNames: '[name]',
    bundle: true,
    // Pages that come from a file can't load modules.
    format: 'iife',
    target: 'es2022',
    logLevel: 'warning',
  });
}

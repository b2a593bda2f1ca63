// `npm run build`: makes dist/public, which is what browsers load. The HTML pages of app/public say what there is to
// build: a page that asks for /page.js gets app/page.ts, one that asks for /frame/browser/page.css gets that file.
// Screens that load later become chunks with a hash in their name.
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip } from 'node:zlib';
import { build, type Plugin } from 'esbuild';

const root = join(import.meta.dirname, '..');
const source = join(root, 'app');
const staticSource = join(source, 'public');
const chunkFolder = 'chunks/';
/** What a browser keeps for when the server doesn't answer. */
const copiedFilesName = 'offline-files.json';

const compressible = new Set(['.html', '.js', '.css', '.json', '.svg', '.webmanifest', '.txt', '.mjs']);
const smallestCompressedBytes = 1024;

/** The files of a build: path below its folder, and content. */
type Files = Map<string, Uint8Array>;

/** Builds into dist/public, or into another folder without the compressed copies that only real use needs. */
export async function buildPages(folder?: string): Promise<void> {
  const files = new Map([...readStaticFiles(), ...(await bundle())]);
  if (files.size === 0) return;
  files.set(copiedFilesName, listCopiedFiles(files));
  const target = folder ?? join(root, 'dist', 'public');
  const changed = [...files].filter(([path, content]) => writeIfChanged(join(target, path), content));
  if (folder) return;
  await Promise.all(changed.map(([path, content]) => writeCompressed(join(target, path), content)));
  removeOutdated(target, files);
}

function listCopiedFiles(files: Files): Uint8Array {
  const paths = [...files.keys()].filter((path) => /\.(js|css|svg)$/.test(path) && path !== 'service-worker.js');
  return Buffer.from(JSON.stringify(paths.sort().map((path) => `/${path}`)));
}

function readStaticFiles(): Files {
  const paths = globSync('**/*', { cwd: staticSource }).filter((path) => statSync(join(staticSource, path)).isFile());
  return new Map(paths.map((path) => [path.replaceAll('\\', '/'), readFileSync(join(staticSource, path))]));
}

async function bundle(): Promise<Files> {
  const result = await build({
    entryPoints: findEntryPoints(),
    outbase: source,
    outdir: root,
    write: false,
    bundle: true,
    splitting: true,
    format: 'esm',
    target: 'es2022',
    minify: true,
    sourcemap: true,
    chunkNames: `${chunkFolder}[name]-[hash]`,
    // Patterns also meet resolved paths, so '/*' would leave every module out.
    external: ['/icons/*'],
    plugins: [startInOnePiece],
    logLevel: 'warning',
  });
  return new Map(
    result.outputFiles.map((file) => [file.path.slice(root.length + 1).replaceAll('\\', '/'), file.contents]),
  );
}

/**
 * Modules go into one chunk when the same screens need them. Screens load when the page has started, so they may all need
 * what it starts with: otherwise each of them splits that once more, and every start asks for a hundred small files.
 */
const startInOnePiece: Plugin = {
  name: 'start-in-one-piece',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^\.{1,2}\// }, ({ kind, path, resolveDir }) =>
      kind === 'dynamic-import' ? { path: join(resolveDir, path), namespace: 'screen' } : null,
    );
    onLoad({ filter: /./, namespace: 'screen' }, ({ path }) => ({
      contents: [join(source, 'page.ts'), path]
        .map((needed, index) => `${index ? 'export * from' : 'import'} ${JSON.stringify(needed)};`)
        .join('\n'),
      resolveDir: dirname(path),
    }));
  },
};

function findEntryPoints(): string[] {
  const pages = globSync('**/*.html', { cwd: staticSource }).map((path) =>
    readFileSync(join(staticSource, path), 'utf8'),
  );
  const wanted = pages.flatMap((page) => [...page.matchAll(/\b(?:src|href)="\/([^"]+\.(?:js|css))"/g)]);
  const sources = wanted.map(([, path]) => join(source, path.replace(/\.js$/, '.ts')));
  return [...new Set(sources)].filter((path) => existsSync(path));
}

/** Whoever reads the old file meanwhile reads it whole. */
function writeIfChanged(path: string, content: Uint8Array): boolean {
  if (existsSync(path) && readFileSync(path).equals(content)) return false;
  mkdirSync(dirname(path), { recursive: true });
  const unfinished = `${path}.${process.pid}`;
  writeFileSync(unfinished, content);
  renameSync(unfinished, path);
  return true;
}

async function writeCompressed(path: string, content: Uint8Array): Promise<void> {
  if (!compressible.has(extname(path)) || content.length < smallestCompressedBytes) return;
  const quality = { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } };
  writeIfChanged(`${path}.br`, await promisify(brotliCompress)(content, quality));
  writeIfChanged(`${path}.gz`, await promisify(gzip)(content));
}

/** Pages that are open during an update still ask for the chunks of the build before. */
export function removeOutdated(target: string, files: Files): void {
  const record = join(dirname(target), 'chunks.json');
  const chunks = [...files.keys()].filter((path) => path.startsWith(chunkFolder)).sort();
  const known: { latest: string[]; before: string[] } = existsSync(record)
    ? JSON.parse(readFileSync(record, 'utf8'))
    : { latest: chunks, before: [] };
  const isSame = known.latest.join() === chunks.join();
  const before = isSame ? known.before : known.latest;
  writeIfChanged(record, Buffer.from(JSON.stringify({ latest: chunks, before })));

  const kept = new Set([...files.keys(), ...before]);
  for (const path of globSync('**/*', { cwd: target })) {
    const original = path.replaceAll('\\', '/').replace(/(\.(br|gz))?(\.\d+)?$/, '');
    if (!kept.has(original) && statSync(join(target, path)).isFile()) rmSync(join(target, path));
  }
}

if (import.meta.main) await buildPages();

/*
 * Bundles a small set of scripts twice, with one word changed in between, and compares what
 * nameChunks makes of both builds. Two screens import each other, so a name that depended on
 * everything a chunk leads to would change for both. The first build also shows that source maps
 * and the import map fit the renamed files.
 */
import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { build } from 'esbuild';
import { nameChunks } from './chunk-names.ts';
import { makeTestFolder } from './testing/folder.ts';

test('a changed word renames the chunk that it is in, although screens lead to each other', async (context) => {
  const folder = makeTestFolder();
  context.after(() => rmSync(folder, { recursive: true }));
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text);
  const bundle = async () => {
    const { outputFiles, metafile } = await build({
      entryPoints: ['page.js', 'kiosk.js'],
      absWorkingDir: folder,
      outdir: folder,
      write: false,
      metafile: true,
      bundle: true,
      splitting: true,
      format: 'esm',
      minify: true,
      sourcemap: true,
      chunkNames: 'chunks/[name]-[hash]',
    });
    const built = new Map(outputFiles.map(({ path, contents }) => [path.slice(folder.length + 1), contents]));
    const { files, addressesFor } = nameChunks(built, metafile);
    const texts = new Map([...files].map(([path, content]) => [path, Buffer.from(content).toString()]));
    return { texts, page: addressesFor('page.js'), kiosk: addressesFor('kiosk.js') };
  };
  write('page.js', `import { say } from './say.js'; say('page'); import('./bills.js');`);
  write('kiosk.js', `import { say } from './say.js'; say('kiosk');`);
  write('bills.js', `import { say } from './say.js'; say('Bills'); export const open = () => import('./vendors.js');`);
  write(
    'vendors.js',
    `import { say } from './say.js'; say('Vendors'); export const open = () => import('./bills.js');`,
  );
  write('say.js', 'export const say = (word) => console.log(word);');

  const before = await bundle();
  // The page reaches the chunk shared through say.js, the bills and, through them, the vendors.
  // The kiosk reaches the shared one only.
  assert.equal(Object.keys(before.page).length, 3);
  assert.equal(Object.keys(before.kiosk).length, 1);
  for (const [path, text] of before.texts) {
    if (!path.endsWith('.js')) continue;
    assert.ok(before.texts.has(`${path}.map`));
    assert.match(text, new RegExp(`sourceMappingURL=${path.split('/').at(-1)}\\.map`));
    // Scripts ask with `./chunks/` from the top and with `./` from within the folder; both become
    // the same key of the import map, whose address must be a built file.
    for (const [, asked] of text.matchAll(/"\.\/([^"]+)"/g))
      assert.ok(before.texts.has(before.page[`/chunks/${asked!.replace('chunks/', '')}`]!.slice(1)), asked);
  }

  write(
    'vendors.js',
    `import { say } from './say.js'; say('Suppliers'); export const open = () => import('./bills.js');`,
  );
  const after = await bundle();
  assert.deepEqual(Object.keys(after.page), Object.keys(before.page));
  // A renamed file has no text under its path in the first build, so it counts as renewed. The
  // bills stay out because they ask for the vendors by the lasting name.
  const renewed = [...after.texts].filter(([path, text]) => path.endsWith('.js') && before.texts.get(path) !== text);
  assert.deepEqual(
    renewed.map(([path]) => path.replace(/-\w+/, '')),
    ['chunks/vendors.js'],
  );
});

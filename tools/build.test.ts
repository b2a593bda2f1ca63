/*
 * Plays several builds in a temporary folder and compares what removeOutdated leaves after each.
 * Their order matters, since the record of chunks carries over from one build to the next.
 */
import assert from 'node:assert/strict';
import { globSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { removeOutdated } from './build.ts';
import { makeTestFolder } from './testing/folder.ts';

test('chunks stay for one build more, everything else goes at once', (context) => {
  const folder = makeTestFolder();
  context.after(() => rmSync(folder, { recursive: true }));
  // A folder deeper, because removeOutdated writes chunks.json beside its target; this way the
  // cleanup takes that along.
  const target = join(folder, 'public');
  const build = (...paths: string[]) => {
    for (const path of paths) {
      mkdirSync(dirname(join(target, path)), { recursive: true });
      writeFileSync(join(target, path), '');
      writeFileSync(join(target, `${path}.br`), '');
    }
    // Empty contents will do, as only the paths are read.
    removeOutdated(target, new Map(paths.map((path) => [path, new Uint8Array()])));
    return globSync('**/*.{js,br}', { cwd: target })
      .map((path) => path.replaceAll('\\', '/'))
      .sort();
  };
  const stored = (...paths: string[]) => paths.flatMap((path) => [path, `${path}.br`]).sort();

  assert.deepEqual(build('page.js', 'old.js', 'chunks/a-1.js'), stored('page.js', 'old.js', 'chunks/a-1.js'));
  assert.deepEqual(build('page.js', 'chunks/a-2.js'), stored('page.js', 'chunks/a-1.js', 'chunks/a-2.js'));
  // A start without any change is no new build.
  assert.deepEqual(build('page.js', 'chunks/a-2.js'), stored('page.js', 'chunks/a-1.js', 'chunks/a-2.js'));
  // a-1 is now two builds old and goes, while a-2 takes its place as the chunk of the build
  // before.
  assert.deepEqual(build('page.js', 'chunks/a-3.js'), stored('page.js', 'chunks/a-2.js', 'chunks/a-3.js'));
});

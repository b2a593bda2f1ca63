/*
 * Reads the source text of the areas' modules and checks two rules on what they import: nothing
 * reaches into an area that stands later in `areas`, and no chain of imports leads back to its
 * start. Both tests share one map from a file to the paths it imports, built once while the module
 * loads. Each collects its offenders as readable text and compares the list with an empty one, so
 * a failure shows which modules to look at.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { areas } from './areas.ts';

/** The modules of all areas with what they import, types and what loads later included. */
const imports = new Map(
  globSync('*/{common,server,browser}/**/*.ts', { cwd: import.meta.dirname, exclude: ['**/*.test.ts'] }).map((file) => {
    const text = readFileSync(join(import.meta.dirname, file), 'utf8');
    // Takes only quoted relative paths that end in `.ts`, so packages and `node:` modules stay out
    // of the map.
    const paths = text.matchAll(/(?:\bfrom |^import |\bimport\()'(\.[^']+\.ts)'/gm);
    // Joining from the importing file gives a path relative to this folder, the same form as the
    // map's keys, which the walk below needs to find it again.
    return [file, [...paths].map(([, path]) => join(file, '..', path!))];
  }),
);

test('an area imports from those before it', () => {
  const places = new Map(areas.map(({ name }, place) => [name, place]));
  // A folder that is no area gets NaN. Comparisons with NaN are false, so imports to or from such
  // a folder pass.
  const placeOf = (file: string) => places.get(file.split(/[\\/]/, 1)[0]!) ?? Number.NaN;
  const wrong = [...imports].flatMap(([file, paths]) =>
    paths.filter((path) => placeOf(path) > placeOf(file)).map((path) => `${file} imports ${path}`),
  );
  assert.deepEqual(wrong, []);
});

test('no modules import each other in a circle', () => {
  const circles: string[] = [];
  const done = new Set<string>();
  const visit = (file: string, way: readonly string[]): void => {
    const start = way.indexOf(file);
    // A file met again on its own way closes a circle: the way a, b, c and then b gives "b → c →
    // b", without the a that only led there.
    if (start >= 0) circles.push([...way.slice(start), file].join(' → '));
    if (start >= 0 || done.has(file)) return;
    for (const path of imports.get(file) ?? []) visit(path, [...way, file]);
    // Marked only after its imports have been walked. Marking it earlier would change nothing for
    // circles, which `way` finds, but later visits rely on the mark to skip a finished branch.
    done.add(file);
  };
  for (const file of imports.keys()) visit(file, []);
  assert.deepEqual(circles, []);
});

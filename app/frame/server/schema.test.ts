/*
 * Runs the migrations against a test database and checks what they leave there: unchanged sections
 * do not wait for a reader's locks, a section's digest decides whether its text runs again, and
 * the catalog shows an index for each foreign key. All tests share that one database.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { raiseBarrier } from '../../../tools/testing/barrier.ts';
import { useTestDatabase } from '../../../tools/testing/database.ts';
import { areas } from '../../areas.ts';
import { query } from './database.ts';
import { runMigrations } from './schema.ts';

await useTestDatabase();
const sections = areas.flatMap((area) => area.schema ?? []);

test('a further server starts while somebody runs a long report', async (t) => {
  const report = await raiseBarrier('SELECT FROM companies, accounts');
  t.after(report.lift);
  const start = runMigrations(sections);
  // The rejection is the success here: the start ended without having to wait for the report.
  await assert.rejects(report.reachedBy(start), /was over before/);
  // A start that failed would be over as well; awaiting it brings out its own error.
  await start;
});

test('a section runs again when its text has changed, and stops the start when it fails', async () => {
  const columns = async () =>
    (await query("SELECT column_name FROM information_schema.columns WHERE table_name = 'trips'")).rowCount;
  const trips = (run: string) => runMigrations([{ name: 'trips', run }]);
  const create = 'CREATE TABLE IF NOT EXISTS trips (id SERIAL PRIMARY KEY);';
  await trips(create);
  await trips(`${create} ALTER TABLE trips ADD COLUMN IF NOT EXISTS title TEXT;`);
  assert.equal(await columns(), 2);
  // The first ALTER alone would give three columns. The second names a missing table, so
  // PostgreSQL undoes the whole text.
  const broken = `${create} ALTER TABLE trips ADD COLUMN IF NOT EXISTS day DATE; ALTER TABLE trip ADD COLUMN day DATE;`;
  // The digest is stored only after the text has run, so the second start tries again and fails
  // too.
  for (const _start of ['first', 'second']) await assert.rejects(trips(broken), /could not be prepared \(trips\)/);
  assert.equal(await columns(), 2);
});

test('every foreign key has an index, so that a deleted record does not read whole tables', async () => {
  // `conkey` counts from 1 and `indkey` from 0: both mean the leading column. A partial index
  // counts only if it leaves out nothing but nulls.
  const { rows } = await query<{ key: string }>(
    `SELECT format('%s.%s', conrelid::regclass, attname) AS key
     FROM pg_constraint
     JOIN pg_attribute ON attrelid = conrelid AND attnum = conkey[1]
     WHERE contype = 'f' AND connamespace = 'public'::regnamespace
       AND confrelid <> 'user_roles'::regclass -- roles are never deleted
       AND NOT EXISTS (
       SELECT FROM pg_index
       WHERE indrelid = conrelid AND indkey[0] = attnum
         AND (indpred IS NULL OR pg_get_expr(indpred, indrelid) = format('(%I IS NOT NULL)', attname)))
     ORDER BY key`,
  );
  assert.deepEqual(
    rows.map((row) => row.key),
    [],
  );
});

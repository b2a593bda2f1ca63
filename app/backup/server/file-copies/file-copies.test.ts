/*
 * Copies a small `accounting.db` in a test folder and reads the outcome through the status route.
 * The steps share that folder and build on each other: no source, no folder, then one copy too
 * many.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { createAutomaticBackup } from './file-copies.ts';

const server = await startTestServer();
const user = await server.register();
// The copying code resolves its paths against the working directory at each call, so this must
// precede the first copy.
process.chdir(makeTestFolder());

test('the newest copies of the older database are kept and reported', async () => {
  const status = async () => (await user.get('/api/backup-status')).body.automaticBackups;
  // The failed attempt still leaves an empty folder, since `mkdir` runs before `copyFile`.
  assert.deepEqual([(await createAutomaticBackup()).success, (await status()).totalBackups], [false, 0]);
  rmSync('backups', { recursive: true });
  assert.equal((await status()).scheduleDescription, undefined);

  writeFileSync('accounting.db', 'books');
  const folder = join('backups', 'automatic');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'notes.txt'), '');
  // Thirty files and the new copy make 31, one above the limit. `1910` is written first and has
  // the lowest name, so it sorts last even when creation times are equal.
  for (let number = 10; number < 40; number++) writeFileSync(join(folder, `auto-backup-19${number}.db`), '');
  const copy = await createAutomaticBackup();
  assert.ok(copy.success);
  assert.match(copy.filename, /^auto-backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.db$/);
  const { totalBackups, lastBackup, nextScheduledBackup } = await status();
  assert.deepEqual([totalBackups, lastBackup.filename, lastBackup.size], [30, copy.filename, 5]);
  assert.ok(Date.parse(nextScheduledBackup) > Date.now());
  const names = readdirSync(folder);
  assert.deepEqual([names.includes('notes.txt'), names.includes('auto-backup-1910.db')], [true, false]);
});

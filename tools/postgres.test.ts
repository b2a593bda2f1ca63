/*
 * Runs real PostgreSQL servers on throwaway folders and checks that the rows outlast a crash, a
 * second start, a copy and a move. Each check adds one row and compares the total, so the number
 * shows which data a server works on. The steps build on each other's rows and can't be reordered.
 */
import assert from 'node:assert/strict';
import { chmodSync, cpSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type PostgresServer, startPostgres, withMaintenanceClient } from './postgres.ts';
import { makeTestFolder } from './testing/folder.ts';

async function countNotes({ environment }: PostgresServer): Promise<number> {
  return withMaintenanceClient(environment, async (client) => {
    await client.query('CREATE TABLE IF NOT EXISTS notes (number serial)');
    await client.query('INSERT INTO notes DEFAULT VALUES');
    return (await client.query('SELECT FROM notes')).rowCount ?? 0;
  });
}

test('each start finds the data of the one before, also after a crash and while it still runs', async (context) => {
  const parent = makeTestFolder();
  const folder = join(parent, 'postgres');
  context.after(() => rmSync(parent, { recursive: true, force: true }));

  const first = await startPostgres(folder);
  assert.equal(await countNotes(first), 1);
  await first.stop('immediate');

  const second = await startPostgres(folder);
  assert.equal(await countNotes(second), 2);
  const third = await startPostgres(folder);
  assert.deepEqual(third.environment, second.environment);
  assert.equal(await countNotes(third), 3);

  // The client held open here is the other connection that `second` sees. After it ends, `isInUse`
  // asks up to ten times, 100 ms apart, until it is gone.
  await withMaintenanceClient(third.environment, async () => assert.equal(await second.isInUse(), true));
  assert.equal(await second.isInUse(), false);

  // A copy made meanwhile has the lock file of the original, and must not write into the original's books.
  cpSync(folder, join(parent, 'copy'), { recursive: true });
  const copy = await startPostgres(join(parent, 'copy'));
  // Three rows came with the copy and this adds its fourth. The original must also reach 4 below:
  // 5 would mean that both wrote to the same data.
  assert.equal(await countNotes(copy), 4);
  await copy.stop();
  assert.equal(await countNotes(second), 4);
  await second.stop();
});

test('data that were moved without their password, rights or whole lock file are started again', async (context) => {
  const parent = makeTestFolder();
  context.after(() => rmSync(parent, { recursive: true, force: true }));
  const first = await startPostgres(join(parent, 'first'));
  assert.equal(await countNotes(first), 1);
  await first.stop();

  const folder = join(parent, 'moved');
  cpSync(join(parent, 'first', 'data'), join(folder, 'data'), { recursive: true });
  chmodSync(join(folder, 'data'), 0o755);
  writeFileSync(join(folder, 'data', 'postmaster.pid'), '');
  // The first round sets a new password, since only `data` was copied; the second must get in with
  // the stored one.
  for (const count of [2, 3]) {
    const moved = await startPostgres(folder);
    assert.equal(await countNotes(moved), count);
    await moved.stop();
  }
});

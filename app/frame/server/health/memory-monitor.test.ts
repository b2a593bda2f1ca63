/*
 * Takes the monitor through its reports against a test server and a support store. Thresholds of a
 * few megabytes make an ordinary heap critical, and a mocked Date jumps over the hour between
 * reports.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { createSupportStore, supportStoreAddress } from '../../../../tools/testing/support-store.ts';
import { query } from '../database.ts';
import { checkMemory } from './memory-monitor.ts';

const server = await startTestServer();
const hour = 60 * 60_000;

const status = async () => (await (await fetch(`${server.url}/api/health/memory`)).json()).status;

test('a heap that is too large is reported once an hour, and repeated reports count up', async () => {
  await createSupportStore();
  const reports = async () =>
    (await query('SELECT contact_name, severity, occurrence_count, description FROM bug_reports')).rows;
  // checkMemory doesn't wait for its report, so the store is asked until the count is there. Only
  // Date is mocked; the delay runs in real time.
  const reportsOnceThereAre = async (occurrences: number) => {
    for (;;) {
      const rows = await reports();
      if (rows[0]?.occurrence_count === occurrences) return rows;
      await delay(10);
    }
  };
  assert.equal(await status(), 'healthy');
  Object.assign(process.env, { MEMORY_WARNING_MB: '1', MEMORY_CRITICAL_MB: '2' });
  assert.equal(await status(), 'critical');

  mock.timers.enable({ apis: ['Date'], now: Date.now() });
  checkMemory();
  assert.deepEqual(await reports(), [], 'nobody is told unless a store is named');

  process.env.SUPPORT_DATABASE_URL = supportStoreAddress();
  // The check before this has used up the hour although no store was named, so the clock must pass
  // it first.
  mock.timers.tick(hour + 1);
  checkMemory();
  const [first] = await reportsOnceThereAre(1);
  assert.deepEqual([first.contact_name, first.severity], ['Memory Monitor', 'critical']);
  assert.match(
    first.description,
    /^Memory CRITICAL detected on subscriber desktop installation:\n\nHeap Used: \d+MB\n/,
  );
  // Still within the hour, so this check adds nothing: the count below is 2 and not 3.
  checkMemory();
  mock.timers.tick(hour + 1);
  checkMemory();
  const repeated = await reportsOnceThereAre(2);
  assert.equal(repeated.length, 1);
  // A repeated report replaces the description, hence the other opening.
  assert.match(repeated[0].description, /^Memory CRITICAL detected:\n/);
  mock.timers.reset();
});

/*
 * Tests the pack schedule on two levels. The first two tests feed tables of cases to the date
 * functions, which need no database. The last one registers an owner on a test server, creates a
 * pack over HTTP, moves its due date back with SQL and then calls the scheduler itself. Its steps
 * build on each other: the state left by one pass is the starting point of the next, so they can't
 * be reordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import type { Notice, Pack, PackSettings } from '../../common/packs.ts';
import { computeNextRun, localStamp, previousRun, type Schedule, targetPeriod } from './schedule.ts';
import { runDuePacks } from './scheduler.ts';

/**
 * A stamp with a time but no zone is read as local time, not as UTC.
 */
const at = (stamp: string) => new Date(stamp.replace(' ', 'T'));
/**
 * Monthly on the 10th at 08:00 for the month before; the changes are spread last, so a case names
 * just what differs.
 */
const schedule = (changes: Partial<Schedule> = {}): Schedule => ({
  ...{ schedule_enabled: true, period_type: 'month', frequency: 'monthly', run_day: 10, run_time: '08:00' },
  ...{ period_offset: 1, ...changes },
});

test('packs run on their days, by the fiscal year', () => {
  // The next run lies strictly after the moment, while the previous one may fall on it: at 08:00
  // on March 10 they are April 10 and March 10. Day 31 shrinks to February 29 in 2028, and with a
  // year ending in June a yearly run on day 20 falls on July 20. A custom period has no runs at
  // all.
  const cases: [Partial<Schedule>, yearEnd: string, after: string, next: string | null, before: string | null][] = [
    [{}, '12-31', '2026-03-10 08:00', '2026-04-10 08:00:00', '2026-03-10 08:00:00'],
    [{ run_day: 31 }, '12-31', '2028-02-03 00:00', '2028-02-29 08:00:00', '2028-01-31 08:00:00'],
    [{ frequency: 'weekly', run_day: 1 }, '12-31', '2026-10-05 09:00', '2026-10-12 08:00:00', '2026-10-05 08:00:00'],
    [
      { frequency: 'quarterly', run_day: 15 },
      '06-30',
      '2026-10-20 00:00',
      '2027-01-15 08:00:00',
      '2026-10-15 08:00:00',
    ],
    [
      { frequency: 'yearly', run_day: 20 },
      '2025-06-30',
      '2026-05-01 00:00',
      '2026-07-20 08:00:00',
      '2025-07-20 08:00:00',
    ],
    [{ period_type: 'custom' }, '12-31', '2026-05-01 00:00', null, null],
  ];
  for (const [changes, yearEnd, moment, next, before] of cases) {
    const found = [computeNextRun, previousRun].map((find) => find(schedule(changes), yearEnd, at(moment)));
    assert.deepEqual(
      found.map((run) => run && localStamp(run)),
      [next, before],
    );
  }
});

test('a run covers the period to date, or one that is over', () => {
  // Offset 0 ends on the day itself, March 18, and offset 2 goes from March back to January. With
  // a year ending on November 30, December 15 is already in the new year's first quarter, so the
  // quarter before it is September to November.
  const cases: [PackSettings['period_type'], offset: number, yearEnd: string, day: string, covered: string[]][] = [
    ['quarter', 1, '06-30', '2026-10-15', ['2026-07-01', '2026-09-30', '2026-09-30']],
    ['month', 0, '12-31', '2026-03-18', ['2026-03-01', '2026-03-18', '2026-03-18']],
    ['month', 2, '12-31', '2026-03-10', ['2026-01-01', '2026-01-31', '2026-01-31']],
    ['year', 1, '12-31', '2027-01-20', ['2026-01-01', '2026-12-31', '2026-12-31']],
    ['quarter', 1, '11-30', '2026-12-15', ['2026-09-01', '2026-11-30', '2026-11-30']],
  ];
  // The dates are compared by position, so the order of the properties in the result counts.
  for (const [period_type, period_offset, yearEnd, day, covered] of cases)
    assert.deepEqual(Object.values(targetPeriod({ period_type, period_offset }, yearEnd, day)!), covered);
});

test('what is due is made once, and what fails is told once and tried again', async () => {
  const owner = await (await startTestServer()).register();
  const books = await owner.createCompany('Scheduled');
  await openBooks(books.companyId);
  const settings = { name: 'Monthly', reports: ['profit_loss'], ai_enabled: false, schedule_enabled: true };
  const { pack }: { pack: Pack } = (await books.post('/api/boardroom/packs', settings)).body;
  assert.ok(pack.next_run_at);
  const path = '/api/boardroom';
  const read = async () => ({
    pack: (await books.get(`${path}/packs`)).body.packs[0] as Pack,
    notices: (await books.get(`${path}/notices`)).body.notices.map(({ kind }: Notice) => kind),
    editions: (await books.get(`${path}/packs/${pack.id}/editions`)).body.editions.length,
  });
  // The computer was off for two months: only the latest run is made up for.
  const due = async (months: number) => {
    const runs = `UPDATE board_packs SET next_run_at = now() - make_interval(months => $2) WHERE id = $1`;
    await query(runs, [pack.id, months]);
  };
  await due(2);
  // Two passes at the same time have to end up with one edition between them.
  await Promise.all([runDuePacks(), runDuePacks()]);
  const made = await read();
  assert.deepEqual([made.editions, made.notices, made.pack.next_run_at], [1, ['caught_up'], pack.next_run_at]);
  await due(1);
  await runDuePacks();
  assert.deepEqual([(await read()).pack.last_run_status, (await read()).editions], ['skipped', 1]);

  // Without this the period would count as made and be skipped again. It also has to come before
  // the constraint, which PostgreSQL checks against the rows that are already there.
  await query('DELETE FROM board_pack_editions');
  await query(`ALTER TABLE board_pack_revisions ADD CONSTRAINT none CHECK (revision_no = 0)`);
  await due(1);
  await runDuePacks();
  // The scheduler takes the time as an argument, so the later passes need no waiting. Three passes
  // over a failing pack leave a single notice of the failure.
  await runDuePacks(new Date(Date.now() + 50 * 60_000));
  await runDuePacks(new Date(Date.now() + 70 * 60_000));
  const failed = await read();
  assert.deepEqual([failed.pack.last_run_status, failed.notices], ['failed', ['failed', 'caught_up']]);
  await query('ALTER TABLE board_pack_revisions DROP CONSTRAINT none');
  await runDuePacks(new Date(Date.now() + 140 * 60_000));
  assert.equal((await read()).pack.last_run_status, 'success');
  // The two notices from before and one more from the pass that succeeded.
  assert.equal((await books.post(`${path}/notices/all/read`)).body.updated, 3);
});

/*
 * Exercises the error log on real day files, in a temporary folder of its own for each test. The
 * log looks up LOG_FOLDER whenever it needs a path, so setting it before each test is enough. Some
 * days are filled through logError, others written by hand to get a full, damaged or outdated one.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { addDays } from '../../common/dates.ts';
import { todayLocal } from '../../common/local-dates.ts';
import {
  cleanupOldLogs,
  getErrorSummary,
  getRecentErrors,
  getUnresolvedErrors,
  logError,
  markErrorResolved,
} from './error-log.ts';

let folder: string;

beforeEach(() => {
  // No test begins on one day and ends on the next.
  mock.timers.enable({ apis: ['Date'], now: Date.now() });
  folder = mkdtempSync(join(tmpdir(), 'error-log-'));
  // This subfolder does not exist yet, so the first error that is logged has to create it.
  process.env.LOG_FOLDER = join(folder, 'logs');
});

afterEach(() => {
  mock.timers.reset();
  rmSync(folder, { recursive: true, force: true });
  delete process.env.LOG_FOLDER;
});

/**
 * Follows the naming of the log's own day files, so that a test can place entries on a past day.
 */
const fileOf = (daysAgo: number) => join(folder, 'logs', `errors-${addDays(todayLocal(), -daysAgo)}.json`);

test('an error is recorded, found again, marked resolved and counted', () => {
  const first = logError(new TypeError('no total'), { route: '/api/invoices', method: 'POST' });
  const second = logError('the printer is on fire');
  assert.ok(first && second);

  // The clock stands still, so both entries may carry the same timestamp. Newest first then rests
  // on the reversal of each file's entries and on a sort that leaves equal ones in their order.
  const [newest, oldest] = getRecentErrors(1);
  assert.deepEqual(
    { message: newest?.message, stack: newest?.stack, type: newest?.type, resolved: newest?.resolved },
    { message: 'the printer is on fire', stack: null, type: 'Error', resolved: false },
  );
  assert.equal(oldest?.type, 'TypeError');
  assert.equal(oldest?.context.route, '/api/invoices');

  assert.equal(markErrorResolved(first), true);
  assert.equal(markErrorResolved('err_0_unknown00'), false);
  assert.deepEqual(
    getUnresolvedErrors(1).map((entry) => entry.id),
    [second],
  );
  const summary = getErrorSummary();
  assert.deepEqual(
    [summary.totalErrors, summary.unresolvedErrors, summary.resolvedErrors, summary.errorsByType],
    [2, 1, 1, { Error: 1, TypeError: 1 }],
  );
  assert.equal(summary.oldestUnresolved?.id, second);
});

test('a day keeps its newest 500 errors, and damaged days hide no others', () => {
  mkdirSync(join(folder, 'logs'));
  const entries = Array.from({ length: 500 }, (_, index) => ({
    id: `err_${index}`,
    timestamp: '2026-01-01',
    message: '',
  }));
  writeFileSync(fileOf(0), JSON.stringify(entries));
  writeFileSync(fileOf(1), '[{"id": "err_');
  writeFileSync(fileOf(2), JSON.stringify([{ id: 'err_old', timestamp: '2025-12-30', message: '' }]));
  logError(new Error('one more'));

  // With the new one there are 501 entries; the last 500 are kept, so err_0 goes and err_1 comes
  // first.
  const kept = JSON.parse(readFileSync(fileOf(0), 'utf8'));
  assert.deepEqual([kept.length, kept[0].id, kept[499].message], [500, 'err_1', 'one more']);
  // 500 from today, none from the damaged day and one from the day before it.
  assert.equal(getRecentErrors(3).length, 501);
  assert.equal(markErrorResolved('err_old'), true);
});

test('what cannot be written answers null and takes nothing away', () => {
  logError(new Error('written'));
  // A directory under the name of the unfinished file makes the write fail. The day's file is
  // replaced only by a later rename, so it keeps its entry.
  mkdirSync(`${fileOf(0)}.new`);
  assert.equal(logError(new Error('lost')), null);
  assert.deepEqual(
    getRecentErrors(1).map((entry) => entry.message),
    ['written'],
  );
});

test('files leave after thirty days; the folder’s other files stay', () => {
  mkdirSync(join(folder, 'logs'));
  // Today counts as the first of the thirty days, so 29 days ago is the last one kept and 30 days
  // ago is deleted.
  for (const daysAgo of [0, 29, 30]) writeFileSync(fileOf(daysAgo), '[]');
  writeFileSync(join(folder, 'logs', 'integrity-2020-01-01.json'), '[]');
  assert.equal(cleanupOldLogs(), 1);
  // Two day files remain, and the integrity file, whose old date doesn't matter because its name
  // doesn't fit the pattern.
  assert.equal(readdirSync(join(folder, 'logs')).length, 3);
});

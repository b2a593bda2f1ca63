/*
 * Follows expected cash through a forecast: periods are built, recurring days laid out, lines put
 * into buckets, balances carried forward and the rest of a budget added. The last two tests share
 * `line` and `weeks`, and each fills its own buckets from them. Today is passed in as a date, so
 * the results don't move with the clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { restOfBudget } from './budget-rest.ts';
import { advanceByFrequency, buildPeriods, countPeriods, expandOccurrences } from './forecast-periods.ts';
import { type ExpectedCash, fillBuckets, projectPeriods } from './projection.ts';

test('periods hang together, and begin with the one that holds today', () => {
  const build = (start: string, type: 'weekly' | 'monthly', today: string, count = 5) =>
    buildPeriods(start, type, count, today).map((each) => `${each.label}: ${each.period_start} ${each.period_end}`);
  assert.deepEqual(build('2026-01-31', 'monthly', '2026-01-01'), [
    'Jan 2026: 2026-01-31 2026-02-27',
    'Feb 2026: 2026-02-28 2026-03-30',
    'Mar 2026: 2026-03-31 2026-04-29',
    'Apr 2026: 2026-04-30 2026-05-30',
    'May 2026: 2026-05-31 2026-06-29',
  ]);
  assert.equal(build('2026-01-31', 'monthly', '2026-02-28')[0], 'Feb 2026: 2026-02-28 2026-03-30');
  // 30 March still belongs to the period of 28 February, since the next one starts on 31 March: it
  // is counted from the 31st, not from the 28th.
  assert.equal(build('2026-01-31', 'monthly', '2026-03-30')[0], 'Feb 2026: 2026-02-28 2026-03-30');
  assert.equal(build('2024-01-03', 'weekly', '2026-01-06')[0], 'Week 1: 2025-12-31 2026-01-06');
  // A 0 counts as no number and becomes 13, while -3 is a number and is raised to 1.
  assert.deepEqual(
    [undefined, 0, 'x', 500, -3].map((count) => countPeriods(count)),
    [13, 13, 13, 104, 1],
  );
});

test('what repeats falls on the days that are left', () => {
  const days = (first: string, frequency: string, until: string | null, from: string, to: string) =>
    expandOccurrences(first, (date) => advanceByFrequency(date, frequency), until, { from, to });
  // Each day is reckoned from the one before, so after 28 February the 31st is lost. 31 January
  // lies before the range: it is stepped over, not listed.
  assert.deepEqual(days('2026-01-31', 'Monthly', null, '2026-02-01', '2026-04-30'), [
    '2026-02-28',
    '2026-03-28',
    '2026-04-28',
  ]);
  // The lookup drops the hyphen. 5 January, 19 January and 2 February count, as the last day is
  // included.
  assert.deepEqual(days('2026-01-05', 'bi-weekly', '2026-02-02', '2026-01-01', '2026-12-31').length, 3);
  assert.deepEqual(days('2026-01-05', 'manual', null, '2026-01-01', '2026-12-31'), ['2026-01-05']);
  // Only listed days count towards the 500, so the six years that are skipped use up none.
  assert.equal(days('2020-01-01', 'daily', null, '2026-01-01', '2028-01-01').length, 500);
});

const line = (cents: number, expected_date: string, committed = true): ExpectedCash => {
  return { source: 'adjustment', source_id: 1, label: '', committed, expected_date, cents };
};
const weeks = buildPeriods('2026-01-05', 'weekly', 3, '2026-01-05');

test('a scenario changes what is expected, and not what is certain', () => {
  // The last line lies a day after the third week ends on 25 January, so no bucket takes it.
  const expected = [
    line(10_000, '2025-12-16'),
    line(10_000, '2026-01-12', false),
    line(-30_001, '2026-01-13', false),
    line(5000, '2026-01-26'),
  ];
  const [first, second, third] = projectPeriods(
    fillBuckets(weeks, expected),
    15_000,
    { inflow_multiplier: '1.1000', outflow_multiplier: '0.9500' },
    0,
  );
  assert.deepEqual(
    [first!.projected_closing, first!.lines[0]!.expected_date],
    [250, '2025-12-16'],
    'What is late is due now',
  );
  // 300.01 * 0.95 is 285.0095, rounded to 285.01, and 250 + 110 - 285.01 leaves 74.99.
  assert.deepEqual(
    [second!.projected_inflow, second!.projected_outflow, second!.projected_closing],
    [110, 285.01, 74.99],
  );
  assert.deepEqual(
    second!.lines.map(({ amount, scenario_amount }) => [amount, scenario_amount]),
    [
      [100, 110],
      [-300.01, -285.01],
    ],
  );
  assert.deepEqual([third!.lines.length, third!.is_negative, third!.below_floor], [0, false, false]);
});

test('a budget fills up what other lines leave, to the cent', () => {
  const buckets = fillBuckets(weeks, [line(4000, '2026-01-14')]);
  const plan = { month: '2026-01-01', budgetId: 7, budgetName: 'Plan', income: 31_000, expenses: 1000 };
  const rest = restOfBudget(buckets, [plan], '2026-01-08');
  // Of 31 days 18 are left, and 40.00 of their income is known.
  const sums = rest.map(({ cents, expected_date }) => [expected_date, cents]);
  // The income left is 31000 * 18 / 31 - 4000 = 14000 cents. After 4, 11 and 18 days its running
  // totals are 3111, 8556 and 14000, so the parts are 3111, 5445 and 5444, and no cent is lost.
  assert.deepEqual(sums, [
    ['2026-01-08', 3111],
    ['2026-01-08', -129],
    ['2026-01-12', 5445],
    ['2026-01-12', -226],
    ['2026-01-19', 5444],
    ['2026-01-19', -226],
  ]);
});

/*
 * Checks how contract revenue is spread over time, with fixed dates and whole cents. The first
 * three tests cover the helpers for months, periods and shares, which keep no state. The last one
 * runs a table of changes to one example plan through planObligation, and compares the entries
 * that must come beside the settled ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  countMonths,
  type ObligationPlan,
  periodEnds,
  planObligation,
  type SettledEntry,
  spreadCents,
  unitStart,
} from './schedule.ts';

test('a term has about as many months as people count', () => {
  // The days between are divided by 30.44 and rounded: 45 days to February 15 give 1.48 and so 1
  // month, 46 days give 1.51 and so 2. An end before the start still counts as 1.
  const cases = [
    ['2026-12-31', 12],
    ['2027-01-01', 12],
    ['2026-02-15', 1],
    ['2026-02-16', 2],
    ['2025-12-31', 1],
  ] as const;
  for (const [end, months] of cases) assert.equal(countMonths('2026-01-01', end), months, end);
});

test('periods keep the day on which the contract began', () => {
  const starts = (date: string, frequency: Parameters<typeof unitStart>[1]) =>
    [0, 1, 2, 3, 4].map((period) => unitStart(date, frequency, period));
  assert.deepEqual(starts('2026-01-31', 'monthly'), [
    '2026-01-31',
    '2026-02-28',
    '2026-03-31',
    '2026-04-30',
    '2026-05-31',
  ]);
  assert.deepEqual(starts('2024-02-29', 'annually'), [
    '2024-02-29',
    '2025-02-28',
    '2026-02-28',
    '2027-02-28',
    '2028-02-29',
  ]);
  assert.equal(starts('2026-12-29', 'weekly')[1], '2027-01-05');
  // From March 31 on, 16 days are left of a period of 30. That is at least half, so they stay a
  // period of their own.
  assert.deepEqual(periodEnds('2026-01-31', '2026-04-15', 'monthly'), ['2026-02-27', '2026-03-30', '2026-04-15']);
  // Ten days are less than half of January, but there is no earlier period that could take them
  // in.
  assert.deepEqual(periodEnds('2026-01-01', '2026-01-10', 'monthly'), ['2026-01-10']);
  // The twelfth period would end on December 31. The single day after it is too short, so it moves
  // that end instead of adding a thirteenth.
  const year = periodEnds('2026-01-01', '2027-01-01', 'monthly');
  assert.deepEqual([year.length, year.at(-2), year.at(-1)], [12, '2026-11-30', '2027-01-01']);
});

test('shares are rounded, and the last one takes the rest', () => {
  assert.deepEqual(spreadCents(100_000, [1, 1, 1]), [33_333, 33_333, 33_334]);
  assert.deepEqual(spreadCents(-100, [1, 1, 1]), [-33, -33, -34]);
  // Each share of 0.6 rounds up to 1, so three periods use up the 3 cents and the others get 0.
  assert.deepEqual(spreadCents(3, [1, 1, 1, 1, 1]), [1, 1, 1, 0, 0]);
  assert.deepEqual(spreadCents(1000, [3, 1]), [750, 250]);
});

test('what is left is planned, whatever has changed', () => {
  const quarter = ['2026-01-31', '2026-02-28', '2026-03-31'].map((date) => ({ date, weight: 1, name: null }));
  const entry = (date: string, cents: number): SettledEntry => ({ date, cents, name: null, isPlanned: true });
  const january = [entry('2026-01-31', 100)];
  const twoMonths = [...january, entry('2026-02-28', 100)];
  // The base case: the price has risen from 300 to 600 cents, January's 100 is settled, and the
  // change falls on February 10. Date and cents are compared, in the order in which the planner
  // returns them.
  const plan = (change: Partial<ObligationPlan>) =>
    planObligation({
      method: 'ratable',
      allocatedCents: 600,
      formerCents: 300,
      steps: quarter,
      settled: january,
      date: '2026-02-10',
      treatment: 'anew',
      ...change,
    }).map(({ date, cents }) => [date, cents]);
  // 150 of the former 300 cents are earned, so half is done: catching up with a price of 600
  // brings the earned sum to 300, which is another 150.
  const progress = { method: 'percent_complete', steps: [], settled: [entry('2026-01-20', 150)] } as const;
  // Without an override, 500 cents are left for February and March, 250 each. Catching up shares
  // all 600 instead: January is due 200 but got 100, so the missing 100 comes on the day of the
  // change.
  const cases: [change: Partial<ObligationPlan>, planned: (string | number | null)[][]][] = [
    [
      {},
      [
        ['2026-02-28', 250],
        ['2026-03-31', 250],
      ],
    ],
    [
      { treatment: 'cumulative_catchup' },
      [
        ['2026-02-10', 100],
        ['2026-02-28', 200],
        ['2026-03-31', 200],
      ],
    ],
    [
      { treatment: 'cumulative_catchup', allocatedCents: 150 },
      [
        ['2026-02-10', -50],
        ['2026-02-28', 50],
        ['2026-03-31', 50],
      ],
    ],
    // An obligation that is added late: nothing of it belongs to the months before.
    [
      { settled: [], treatment: 'prospective' },
      [
        ['2026-02-28', 300],
        ['2026-03-31', 300],
      ],
    ],
    [
      { settled: [], treatment: 'cumulative_catchup' },
      [
        ['2026-02-10', 200],
        ['2026-02-28', 200],
        ['2026-03-31', 200],
      ],
    ],
    // Nothing is left to spread it over.
    [{ settled: quarter.map(({ date }) => entry(date, 100)) }, [['2026-02-10', 300]]],
    [{ ...progress }, []],
    [{ ...progress, treatment: 'cumulative_catchup' }, [['2026-02-10', 150]]],
    [{ ...progress, allocatedCents: 100 }, [['2026-01-20', -50]]],
    // More is revenue than the obligation gets: a modification takes it back at once, a first allocation from where it was.
    [{ settled: twoMonths, allocatedCents: 50, treatment: 'prospective' }, [['2026-02-10', -150]]],
    [
      { settled: twoMonths, allocatedCents: 50 },
      [
        ['2026-02-28', -100],
        ['2026-01-31', -50],
      ],
    ],
    // It is delivered later than somebody had typed.
    [
      { method: 'point_in_time', steps: quarter.slice(2) },
      [
        ['2026-01-31', -100],
        ['2026-03-31', 600],
      ],
    ],
    [{ method: 'point_in_time', steps: quarter.slice(0, 1) }, [['2026-02-10', 500]]],
    // What was taken back altogether had no turn yet.
    [
      { settled: [...january, ...january.map((each) => ({ ...each, cents: -100 }))] },
      [
        ['2026-01-31', 200],
        ['2026-02-28', 200],
        ['2026-03-31', 200],
      ],
    ],
  ];
  for (const [change, planned] of cases) assert.deepEqual(plan(change), planned, JSON.stringify(change));
});

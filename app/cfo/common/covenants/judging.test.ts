/*
 * Checks the verdict on a covenant's value and the dates on which it is tested. A table runs
 * through `evaluate`, with status and rounded percentage compared as one string; fixed dates then
 * go through the period functions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CovenantState, Operator } from './covenants.ts';
import { evaluate, periodEndContaining, trendDates } from './judging.ts';

test('a covenant is kept, nearly broken or broken', () => {
  // With 3.5 against at most 3 the headroom is -0.5, or -16.67 % of the threshold, rounded to -17.
  // A threshold of 0 allows no percentage, so there only a headroom of about 0 warns.
  const cases: [number | null, Operator, number, string, CovenantState?][] = [
    [1.35, '>=', 1.25, 'warning 8'],
    [1.4, '>=', 1.25, 'good 12'],
    [1.25, '>=', 1.25, 'warning 0'],
    [1.25, '>', 1.25, 'breach 0'],
    [0.1 + 0.2, '>=', 0.3, 'warning 0'],
    [1.15, '>=', 1.25, 'breach -8'],
    [2, '<=', 3, 'good 33'],
    [3.5, '<=', 3, 'breach -17'],
    [0, '>=', 0, 'warning null'],
    [5, '>=', 0, 'good null'],
    [null, '>=', 1, 'good null', 'no_debt_service'],
    [null, '<=', 1, 'breach null', 'no_current_liabilities'],
    [null, '<=', 3, 'breach null', 'nonpositive_ebitda'],
    [null, '>=', 3, 'no_value null', 'awaiting_value'],
  ];
  for (const [value, operator, threshold, expected, state = null] of cases) {
    const { status, headroomPct } = evaluate(value, state as CovenantState | null, {
      operator,
      threshold,
      warnMarginPct: 10,
    });
    const percent = headroomPct === null ? null : Math.round(headroomPct) + 0;
    assert.equal(`${status} ${percent}`, expected, `${value} ${operator} ${threshold}`);
  }
});

test('tests fall on the ends of fiscal periods', () => {
  // The fiscal year ends in June, so July opens a quarter: (6 - 7) % 3 is -1, which becomes 2
  // months ahead and gives 30 September.
  const ends = ['2027-07-01', '2027-10-15', '2027-02-28', '2027-06-30'].map((date) =>
    periodEndContaining(date, 'quarterly', 6),
  );
  assert.deepEqual(ends, ['2027-09-30', '2027-12-31', '2027-03-31', '2027-06-30']);
  assert.equal(periodEndContaining('2027-07-01', 'annually', 6), '2028-06-30');
  assert.equal(periodEndContaining('2028-02-03', 'monthly', 12), '2028-02-29');
  assert.deepEqual(trendDates('2027-05-15', 'quarterly', 12, 4), [
    '2026-09-30',
    '2026-12-31',
    '2027-03-31',
    '2027-05-15',
  ]);
  // A day that ends a period itself isn't listed twice: the step back goes to the day before 1
  // January.
  assert.deepEqual(trendDates('2027-03-31', 'quarterly', 12, 2), ['2026-12-31', '2027-03-31']);
});

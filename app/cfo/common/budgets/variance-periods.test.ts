/*
 * Checks the date range that each preset gives for a budget and a fixed today, so the results
 * don't depend on the day of the run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cfoBvaPresetRange, type VariancePreset } from './variance-periods.ts';

test('budgets are compared over whole months, also at the turn of the year', () => {
  const budget = { start_date: '2027-01-01', end_date: '2027-12-31' };
  // On 31 March the year to date still ends in February, because March isn't closed yet.
  const cases: [VariancePreset, string, string][] = [
    ['last-month', '2027-01-15', '2026-12-01 2026-12-31'],
    ['last-quarter', '2027-01-15', '2026-10-01 2026-12-31'],
    ['this-quarter', '2027-05-31', '2027-04-01 2027-06-30'],
    ['ytd', '2027-01-15', '2027-01-01 2027-01-31'],
    ['ytd', '2027-03-31', '2027-01-01 2027-02-28'],
    ['full', '2027-03-31', '2027-01-01 2027-12-31'],
  ];
  for (const [preset, today, expected] of cases) {
    const { from, to } = cfoBvaPresetRange(preset, budget, today)!;
    assert.equal(`${from} ${to}`, expected, `${preset} on ${today}`);
  }
  // A budget yet to begin gets its first month, and one that is over ends with its own last day.
  for (const [year, today, to] of [
    ['2028', '2027-12-20', '2028-01-31'],
    ['2025', '2027-03-31', '2025-12-31'],
  ]) {
    const other = { start_date: `${year}-01-01`, end_date: `${year}-12-31` };
    assert.deepEqual(cfoBvaPresetRange('ytd', other, today!), { from: other.start_date, to }, `${year} in ${today}`);
  }
  // Without a budget, the full period has no days to give.
  assert.equal(cfoBvaPresetRange('full', undefined, '2027-03-31'), null);
});

/*
 * Checks the calendar arithmetic behind report periods: adding months, naming a period, finding
 * the periods to compare it with and resolving presets. Most tests run a table of inputs and
 * expected results through one function. Today is passed in as a fixed date, so the results don't
 * depend on the day of the run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CompareMode, cmpAddMonths, cmpPeriodLabel, comparedPeriods } from './comparison-periods.ts';
import { datePresets, resolveDatePreset } from './date-presets.ts';

test('months are added without leaving the calendar', () => {
  // A day that the target month lacks becomes its last day, with or without the flag. With the
  // flag, a month's last day also stays a last day: February 28, 2025 less 12 months gives
  // February 29, 2024, and without it February 28.
  const cases: [date: string, months: number, preserveMonthEnd: boolean, result: string][] = [
    ['2026-01-31', 1, false, '2026-02-28'],
    ['2025-02-28', -12, true, '2024-02-29'],
    ['2025-02-28', -12, false, '2024-02-28'],
    ['2026-04-30', -1, true, '2026-03-31'],
    ['2026-04-30', -1, false, '2026-03-30'],
    ['2026-03-31', -13, true, '2025-02-28'],
    ['2024-02-29', 12, false, '2025-02-28'],
  ];
  for (const [date, months, preserve, result] of cases) assert.equal(cmpAddMonths(date, months, preserve), result);
});

test('a period has the shortest name that says it all', () => {
  // February to April is three whole months but no calendar quarter, so it is written out in days.
  const cases: [from: string, to: string, label: string][] = [
    ['2026-01-01', '2026-12-31', '2026'],
    ['2026-04-01', '2026-06-30', 'Q2 2026'],
    ['2026-03-01', '2026-03-31', 'Mar 2026'],
    ['2026-02-01', '2026-04-30', 'Feb 1, 2026 – Apr 30, 2026'],
    ['2026-03-01', '2026-03-30', 'Mar 1, 2026 – Mar 30, 2026'],
    ['2025-12-01', '2026-02-28', 'Dec 1, 2025 – Feb 28, 2026'],
    ['2026-12-31', '2026-12-31', 'Dec 31, 2026'],
  ];
  for (const [from, to, label] of cases) assert.equal(cmpPeriodLabel(from, to), label);
});

test('periods are compared with those that correspond to them', () => {
  // Writes each period as one text, so that a failing case shows both dates. Index 1 is the first
  // period compared with the given one.
  const columns = (from: string, to: string, mode: CompareMode, count = 2, yearEnd = '12-31') =>
    comparedPeriods({ from, to }, mode, count, yearEnd).map((period) => `${period.from} ${period.to}`);
  // Whole months are compared with whole months, so the 28 days of February meet the 31 of
  // January.
  assert.deepEqual(columns('2026-02-01', '2026-02-28', 'previous-period')[1], '2026-01-01 2026-01-31');
  assert.deepEqual(columns('2026-04-01', '2026-06-30', 'previous-period')[1], '2026-01-01 2026-03-31');
  // Ten days that make no whole month are compared with the ten days just before them.
  assert.deepEqual(columns('2026-01-05', '2026-01-14', 'previous-period')[1], '2025-12-26 2026-01-04');
  assert.deepEqual(columns('2024-02-01', '2024-02-29', 'previous-year')[1], '2023-02-01 2023-02-28');
  // The newest comes first and ends with the given day; the earlier months are whole.
  assert.deepEqual(columns('2026-01-01', '2026-03-10', 'months', 3), [
    '2026-03-01 2026-03-10',
    '2026-02-01 2026-02-28',
    '2026-01-01 2026-01-31',
  ]);
  // The year ends in June, so March 10, 2026 lies in the year that began on July 1, 2025, although
  // the given period starts in January.
  assert.deepEqual(columns('2026-01-01', '2026-03-10', 'years', 2, '06-30'), [
    '2025-07-01 2026-03-10',
    '2024-07-01 2025-06-30',
  ]);
  // After a year's end on January 31, quarters begin in February, May, August and November, so the
  // newest one here has run for two months.
  assert.deepEqual(columns('2026-01-01', '2026-06-30', 'quarters', 2, '01-31'), [
    '2026-05-01 2026-06-30',
    '2026-02-01 2026-04-30',
  ]);
});

test('presets follow today and the fiscal year', () => {
  // Today is March 15, 2026. A year's end of February 29 falls on February 28 in 2026, which has
  // no leap day.
  const cases: [key: string, yearEnd: string | null, start: string, end: string][] = [
    ['last_month', null, '2026-02-01', '2026-02-28'],
    ['this_quarter', null, '2026-01-01', '2026-03-31'],
    ['last_quarter', '01-31', '2025-11-01', '2026-01-31'],
    ['this_year', '06-30', '2025-07-01', '2026-06-30'],
    ['last_year', '02-29', '2025-03-01', '2026-02-28'],
    ['last_12_months', null, '2025-03-01', '2026-02-28'],
  ];
  for (const [key, yearEnd, startDate, endDate] of cases) {
    const resolved = resolveDatePreset(key, '2026-03-15', yearEnd);
    assert.deepEqual([resolved?.startDate, resolved?.endDate], [startDate, endDate], key);
  }
  assert.deepEqual(resolveDatePreset('custom', '2026-03-15', null), {
    startDate: null,
    endDate: null,
    label: 'Custom Range',
  });
  // Plain objects inherit a member of this name, so a bare lookup by key would find something that
  // is no preset.
  assert.equal(resolveDatePreset('toString', '2026-03-15', null), null);
  // On a leap day, with a year that ends on one, each preset must still give a result; the dates
  // themselves aren't compared here.
  for (const { key } of datePresets) assert.ok(resolveDatePreset(key, '2024-02-29', '02-29'), key);
});

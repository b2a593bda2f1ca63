/*
 * Runs computeRegisterDateRange() over a table of presets, each with its own day and fiscal year
 * end. The day is passed in, so the table doesn't depend on the clock, while the year end reaches
 * the function through the shared company state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setCompany } from '../../../frame/browser/state.ts';
import { computeRegisterDateRange } from './register-dates.ts';

test('each preset gives its range, with fiscal years as the books have them', () => {
  // A year end may carry a year, which has no effect on the range, and null means the calendar
  // year. Both ends count: 'last-30' on 31 March goes back 29 days, to 2 March.
  const cases: [yearEnd: string | null, today: string, preset: string, from: string, to: string][] = [
    ['06-30', '2026-06-30', 'fytd', '2025-07-01', '2026-06-30'],
    ['06-30', '2026-07-01', 'fytd', '2026-07-01', '2027-06-30'],
    ['06-30', '2026-07-01', 'last-fy', '2025-07-01', '2026-06-30'],
    ['2024-09-30', '2026-10-01', 'fytd', '2026-10-01', '2027-09-30'],
    [null, '2026-12-31', 'fytd', '2026-01-01', '2026-12-31'],
    // A year that ends with February ends on its last day, whatever its length.
    ['02-29', '2026-02-28', 'fytd', '2025-03-01', '2026-02-28'],
    ['02-29', '2028-02-29', 'fytd', '2027-03-01', '2028-02-29'],
    ['02-29', '2025-03-01', 'last-fy', '2024-03-01', '2025-02-28'],
    [null, '2026-03-31', 'last-30', '2026-03-02', '2026-03-31'],
    [null, '2026-03-31', 'last-90', '2026-01-01', '2026-03-31'],
    [null, '2026-05-15', 'mtd', '2026-05-01', '2026-05-15'],
    [null, '2026-05-15', 'qtd', '2026-04-01', '2026-05-15'],
    [null, '2026-12-01', 'qtd', '2026-10-01', '2026-12-01'],
    [null, '2026-05-15', 'this-year', '2026-01-01', '2026-05-15'],
    [null, '2026-05-15', 'last-year', '2025-01-01', '2025-12-31'],
    [null, '2026-05-15', 'all', '', ''],
  ];
  for (const [fiscal_year_end, today, preset, from, to] of cases) {
    // Must come before the call, which reads the year end from this state.
    setCompany({ id: 1, name: 'Acme', fiscal_year_end });
    assert.deepEqual(
      computeRegisterDateRange(preset, today),
      { from, to },
      `${preset} on ${today}, year to ${fiscal_year_end}`,
    );
  }
  assert.equal(computeRegisterDateRange('custom'), null);
});

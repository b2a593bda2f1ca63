/*
 * Checks fiscalYearContaining against a table of dates and year ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fiscalYearContaining } from './fiscal-years.ts';

test('the fiscal year that holds a date', () => {
  // June 15, 2025 is past January 31, 2025, so its year ends in 2026. February 29 shrinks to the
  // 28th in 2025, and '13-45' falls back to December 31.
  const cases: [date: string, yearEnd: string | null, start: string, end: string][] = [
    ['2025-12-31', '12-31', '2025-01-01', '2025-12-31'],
    ['2026-01-01', null, '2026-01-01', '2026-12-31'],
    ['2025-06-15', '01-31', '2025-02-01', '2026-01-31'],
    ['2025-02-28', '02-29', '2024-03-01', '2025-02-28'],
    ['2024-02-29', '02-29', '2023-03-01', '2024-02-29'],
    ['2025-06-15', '2019-03-31', '2025-04-01', '2026-03-31'],
    ['2025-06-15', '13-45', '2025-01-01', '2025-12-31'],
  ];
  for (const [date, yearEnd, start, end] of cases) {
    const year = fiscalYearContaining(date, yearEnd);
    assert.deepEqual([year.start, year.end], [start, end], `${date} with ${yearEnd}`);
  }
});

/*
 * Checks the date and rate arithmetic of instalments against fixed cases, without a server or
 * books.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effectiveRate, installmentSchedule } from './installments.ts';
import type { EntityType } from './tax-reserve.ts';

test('instalments are due on business days, by the year of whoever owes the tax', () => {
  // Weekends and holidays push a date on: 15 January 2022 was a Saturday and the Monday after it a
  // holiday, hence 2022-01-18.
  const cases: [EntityType, string, string, string][] = [
    ['llc', '2021-01-01', '2021-12-31', '2021-04-15 2021-06-15 2021-09-15 2022-01-18'],
    ['llc', '2022-01-01', '2022-12-31', '2022-04-18 2022-06-15 2022-09-15 2023-01-17'],
    ['sole_prop', '2023-01-01', '2023-12-31', '2023-04-18 2023-06-15 2023-09-15 2024-01-16'],
    ['c_corp', '2024-07-01', '2025-06-30', '2024-10-15 2024-12-16 2025-03-17 2025-06-16'],
    ['s_corp', '2024-07-01', '2025-06-30', '2025-04-15 2025-06-16 2025-09-15 2026-01-15'],
  ];
  for (const [type, start, end, expected] of cases) {
    const { dates, yearStart } = installmentSchedule(type, { start, end });
    assert.equal(dates.map(({ due }) => due).join(' '), expected, `${type} ${end}`);
    assert.equal(yearStart, type === 'c_corp' ? start : `${end.slice(0, 4)}-01-01`);
  }
});

test('rates of a corporation are netted, and an own rate rules', () => {
  const rates = { federal_rate: 21, state_rate: 6, effective_rate_override: null };
  // 21 + 6 × (1 − 0.21) = 25.74, whereas owners simply add up 21 + 6 = 27.
  assert.equal(effectiveRate({ entity_type: 'c_corp', ...rates }).rate, 25.74);
  assert.equal(effectiveRate({ entity_type: 'llc', ...rates }).rate, 27);
  // An override of 0 has to count as entered, so it must be compared with null and not tested for
  // truth.
  assert.equal(effectiveRate({ entity_type: 'llc', ...rates, effective_rate_override: 0 }).rate, 0);
});

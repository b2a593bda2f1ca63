/*
 * Pins down how a budget's days are cut into labelled periods, and how a line's cents are spread
 * over its months. Dates and cents are literal, so the tests depend on no clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { amountInMonths, generateBudgetPeriods } from './budget-periods.ts';

test('a budget is cut into months, quarters or one year', () => {
  const cut = (period_type: 'monthly' | 'quarterly' | 'annual', start_date: string, end_date: string) =>
    generateBudgetPeriods({ period_type, start_date, end_date, fiscal_year: 2025 }).map(
      ({ label, start, end }) => `${label}: ${start} ${end}`,
    );
  // Starting on the 31st must not make February drop out: months run from the first, and December
  // counts though the budget ends on the 10th.
  const months = cut('monthly', '2025-01-31', '2025-12-10');
  assert.deepEqual([months.length, months[1]], [12, 'Feb 2025: 2025-02-01 2025-02-28']);
  assert.deepEqual(cut('quarterly', '2025-07-01', '2026-06-30'), [
    'Q3 2025: 2025-07-01 2025-09-30',
    'Q4 2025: 2025-10-01 2025-12-31',
    'Q1 2026: 2026-01-01 2026-03-31',
    'Q2 2026: 2026-04-01 2026-06-30',
  ]);
  // The last quarter is cut off at the budget's end.
  assert.equal(cut('quarterly', '2025-01-01', '2025-11-15').at(-1), 'Q4 2025: 2025-10-01 2025-11-15');
  assert.deepEqual(cut('annual', '2025-03-15', '2026-01-10'), ['FY 2025: 2025-03-15 2026-01-10']);
});

test('the months of a line add up to its amount, to the cent', () => {
  const quarter = { period_start: '2025-01-01', period_end: '2025-03-31' };
  const inMonth = (month: string) => amountInMonths(10_000, quarter, { from: `${month}-10`, to: `${month}-12` });
  // The odd cent falls to February: 6667 up to its end less 3333 before it. Months outside the
  // quarter get 0.
  assert.deepEqual(['2024-12', '2025-01', '2025-02', '2025-03', '2025-04'].map(inMonth), [0, 3333, 3334, 3333, 0]);
  assert.equal(amountInMonths(10_000, quarter, { from: '2025-02-28', to: '2025-06-30' }), 6667);
});

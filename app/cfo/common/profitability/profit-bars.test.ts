/*
 * Checks where the bars of a chart lie and which days a preset covers, seen from a fixed today.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { profitBars } from './profit-bars.ts';
import { presetRange } from './profit-periods.ts';

test('profits and losses share one zero, and leave room for their amounts', () => {
  const written = (values: number[]) => {
    const { bars, zero, hasLosses } = profitBars(values);
    return [zero.toFixed(2), hasLosses, ...bars.map(({ left, width }) => `${left.toFixed(2)} ${width.toFixed(2)}`)];
  };
  // The span is 100 + 25 = 125, and 100 - 13 - 14 = 73 percent are left for bars, so zero lies at
  // 13 + 25 / 125 * 73 = 27.60.
  assert.deepEqual(written([100, 50, -25]), ['27.60', true, '27.60 58.40', '27.60 29.20', '13.00 14.60']);
  assert.deepEqual(written([10, 5]), ['0.00', false, '0.00 86.00', '0.00 43.00']);
  // Without a profit or a loss the span falls back to 1, so nothing is divided by 0.
  assert.deepEqual(written([0]), ['0.00', false, '0.00 0.00']);
});

test('periods end today, or with the last whole one', () => {
  const ranges = (['last_month', 'last_quarter', 'last_12', 'ytd'] as const).map((preset) => {
    const { from, to } = presetRange(preset, '2027-01-15')!;
    return `${from} ${to}`;
  });
  assert.deepEqual(ranges, [
    '2026-12-01 2026-12-31',
    '2026-10-01 2026-12-31',
    '2026-01-16 2027-01-15',
    '2027-01-01 2027-01-15',
  ]);
});

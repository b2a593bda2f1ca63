/*
 * Checks both positions of the meter, written to two decimals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { headroomMeter } from './headroom.ts';

test('the marker tells how far the line is', () => {
  // A headroom of -2 stretches the span to 1.15 * 2 = 2.3, so its marker stands at 50 - 2 / 2.3 *
  // 50 = 6.52.
  const cases: [number, number, number, string][] = [
    [0.1, 1.25, 10, '60.00 58.00'],
    [-2, 1, 10, '52.17 6.52'],
    [0, 0, 0, '50.00 50.00'],
    [9000, 1000, 0, '50.00 93.48'],
  ];
  for (const [headroom, threshold, margin, expected] of cases) {
    const { warning, marker } = headroomMeter(headroom, threshold, margin);
    assert.equal(`${warning.toFixed(2)} ${marker.toFixed(2)}`, expected);
  }
});

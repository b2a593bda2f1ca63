/*
 * Finds the decimal sign of each list of amounts, then reads the amounts with it and compares the
 * cents.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DecimalSign, findDecimalSign, parseWrittenAmount } from './written-amounts.ts';

test('a file’s amounts tell together what parts their decimals', () => {
  // In the second file '1.850' looks like thousands, but '12.50' is certain about the point and
  // outweighs it, so the first is 1.85. A leading 0 or four digits before the sign, as in the
  // seventh, rule out thousands.
  const files: [amounts: string[], usual: DecimalSign, sign: DecimalSign, cents: (number | null)[]][] = [
    [['1.850', '12,5', ''], '.', ',', [185_000, 1_250, null]],
    [['1.850', '12.50'], ',', '.', [185, 1_250]],
    [['1.850'], '.', ',', [185_000]],
    [['1,850'], ',', '.', [185_000]],
    [['1.850,00 €', '(3,00)', "-1'000"], '.', ',', [185_000, -300, -100_000]],
    [['1,234,567', '$5'], ',', '.', [123_456_700, 500]],
    [['0.125', '1250.500'], ',', '.', [13, 125_050]],
    [['12', '7'], ',', ',', [1_200, 700]],
    [['$ -', '1,234.50-', '12 -'], '.', '.', [0, -123_450, -1_200]],
    [['1,2.3.4'], '.', '.', [null]],
  ];
  for (const [amounts, usual, sign, cents] of files) {
    assert.equal(findDecimalSign(amounts, usual), sign, amounts.join(' | '));
    assert.deepEqual(
      amounts.map((amount) => parseWrittenAmount(amount, sign)),
      cents,
    );
  }
});

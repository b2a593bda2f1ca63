/*
 * Checks how tax is divided in whole cents: a fixed tax over components, a document's tax over its
 * codes, and a typed amount into net and taxes. Each table row gives the input and the exact parts
 * expected, so a change in rounding shows up as a cent moved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitAmount, splitTax, taxByCode } from './tax-split.ts';

const rates = (...values: number[]) => values.map((rate) => ({ rate }));

test('a fixed tax is divided by the rates of its components to the cent', () => {
  // One cent at 5 and 7 rounds to 0 for the first, and the last takes the cent; shares of 0 are
  // dropped. Two cents over four equal rates run out after the second.
  const cases: [cents: number, rates: number[], shares: number[]][] = [
    [1200, [5, 7], [500, 700]],
    [100, [5, 7], [42, 58]],
    [1, [5, 7], [1]],
    [1498, [5, 9.975], [500, 998]],
    [1000, [5, 0, 5], [500, 500]],
    [2, [1, 1, 1, 1], [1, 1]],
    [-100, [5, 7], [-42, -58]],
    [100, [], []],
    [100, [0], []],
  ];
  for (const [cents, given, shares] of cases)
    assert.deepEqual(
      splitTax(cents, rates(...given)).map((share) => share.cents),
      shares,
      `${cents} by ${given}`,
    );
});

test("a document's tax is rounded once and adds up over its codes", () => {
  const line = (cents: number, percent: number | string, taxCodeId: number | null) => ({ cents, percent, taxCodeId });
  // Each line's tax alone would be 0.145, and be rounded up.
  assert.deepEqual(taxByCode([line(290, 5, 1), line(290, '5', 1)]), [{ taxCodeId: 1, cents: 29 }]);
  // The codes alone round to 51, 26 and 1, which is 78, but 76.5 for the whole rounds to 77, so
  // the largest gives up a cent.
  const shared = [line(1010, 5, 1), line(510, 5, 2), line(9000, 0, 2), line(10, 5, null)];
  assert.deepEqual(taxByCode(shared), [
    { taxCodeId: 1, cents: 50 },
    { taxCodeId: 2, cents: 26 },
    { taxCodeId: null, cents: 1 },
  ]);
  assert.deepEqual(taxByCode([line(10000, 5, 1), line(-4000, 20, 2)]), [
    { taxCodeId: 1, cents: 500 },
    { taxCodeId: 2, cents: -800 },
  ]);
});

test('an amount is parted into its net and its taxes', () => {
  // 1000 with tax at 12% has a net of 893, leaving 107; 45 and 63 make 108, so the larger becomes
  // 62. Without tax included nothing is fitted, and a rate of 0 keeps its place.
  const cases: [cents: number, includesTax: boolean, rates: number[], net: number, taxes: number[]][] = [
    [11200, true, [5, 7], 10000, [500, 700]],
    [1000, true, [5, 7], 893, [45, 62]],
    [10000, true, [5, 9.975], 8698, [435, 867]],
    [10000, false, [5, 7], 10000, [500, 700]],
    [290, false, [5], 290, [15]],
    [10000, false, [5, 0], 10000, [500, 0]],
  ];
  for (const [cents, includesTax, given, netCents, componentCents] of cases) {
    const code = { components: rates(...given) as any };
    assert.deepEqual(splitAmount(cents, code, includesTax), { netCents, componentCents }, `${cents} by ${given}`);
  }
  assert.equal(splitAmount(1000, { components: [] }, true), null);
});

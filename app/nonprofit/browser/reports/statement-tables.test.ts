/*
 * Checks that a net asset class with listed restrictions also gets a row for the remainder they
 * don't cover.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { positionTable } from './statement-tables.ts';

test('restricted net assets add up to their class, whatever of them has no restriction on file', () => {
  const nothing = { total: 0, restrictions: [] };
  const { rows } = positionTable({
    reportingStandard: 'fasb_958',
    asOf: '2027-01-01',
    assets: [],
    liabilities: [],
    netAssets: {
      without_donor_restrictions: nothing,
      with_donor_restrictions_temporary: { total: 127.3, restrictions: [{ id: 2, name: 'Roof', amount: 50.1 }] },
      with_donor_restrictions_permanent: nothing,
    },
    totals: { assets: 127.3, liabilities: 0, netAssets: 127.3 },
  });
  // Depth 1 picks out the parts of a class. 127.3 less 50.1 must be exactly 77.2, with no stray
  // fraction from binary arithmetic.
  const parts = rows.filter((row) => row.depth === 1).map((row) => [row.label, ...row.values]);
  assert.deepEqual(parts, [
    ['Roof', 50.1],
    ['Of no restriction on file', 77.2],
  ]);
});

/*
 * Checks the order of feed rows from both providers and the wording of ages and amounts. The rows
 * are built from records with just the fields that decide the order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ago, feedAmount, feedRows, waitsForAccount } from './feed-rows.ts';

test('feeds that need the user come first, in the order of their providers', () => {
  const feed = (id: number, status: string, linked_account_id: number | null) =>
    ({ id, status, linked_account_id }) as any;
  // Feed 5 has no ledger account and so needs attention, but it does not wait for one, as its
  // status is not 'active'.
  const rows = feedRows(
    [feed(1, 'active', 9), feed(2, 'inactive', 9), feed(3, 'active', null)],
    [feed(4, 'reauth_required', null), feed(5, '', null), feed(6, 'active', 9)],
  );
  assert.deepEqual(
    rows.map((row) => [row.id, row.country, waitsForAccount(row)]),
    [
      [2, 'US', false],
      [3, 'US', true],
      [4, 'CA', false],
      [5, 'CA', false],
      [1, 'US', false],
      [6, 'CA', false],
    ],
  );
});

test('ages and amounts', () => {
  // A fixed moment is passed as `now`, so the limits can be tested exactly: 47 hours are rounded
  // down to 1 day.
  const now = Date.parse('2027-03-01T12:00:00Z');
  const hour = 3_600_000;
  const ages: [number, string][] = [
    [59_000, 'just now'],
    [59 * 60_000, '59 min ago'],
    [hour, '1 hour ago'],
    [23 * hour, '23 hours ago'],
    [47 * hour, '1 day ago'],
    [29 * 24 * hour, '29 days ago'],
    [30 * 24 * hour, new Date(now - 30 * 24 * hour).toLocaleDateString()],
  ];
  for (const [age, text] of ages) assert.equal(ago(new Date(now - age).toISOString(), now), text);
  assert.deepEqual([ago(null), ago('soon')], ['never', 'never']);
  // 'points' is no valid currency code, so formatting throws and the plain form is used.
  assert.deepEqual(
    [feedAmount('-1234.5', null), feedAmount(0, 'usd'), feedAmount('', 'USD'), feedAmount('7', 'points')],
    ['-$1,234.50', '$0.00', '', 'POINTS 7.00'],
  );
});

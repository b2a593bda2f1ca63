/*
 * Runs the same checks in three time zones, one west of Greenwich, one on it and one east.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toLocalDateStr } from './local-dates.ts';

const day = '2026-08-21';

test('a date keeps its day wherever the server stands', () => {
  for (const zone of ['America/New_York', 'UTC', 'Pacific/Auckland']) {
    process.env.TZ = zone;
    // Built anew for each zone, because local midnight is another moment in each. Month 7 is
    // August.
    const sameDay = [day, new Date(day), new Date(2026, 7, 21), new Date(2026, 7, 21, 12).getTime(), `${day}T23:59:59`];
    assert.deepEqual(new Set(sameDay.map(toLocalDateStr)), new Set([day]), zone);
    assert.equal(toLocalDateStr(`${day}T03:00:00Z`), zone === 'America/New_York' ? '2026-08-20' : day);
  }
  assert.deepEqual(['2026-13-45', 'soon', '', true, null, {}].map(toLocalDateStr), ['2026-13-45', '', '', '', '', '']);
});

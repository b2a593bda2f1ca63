/*
 * Holds the formatters and the local date helpers to exact texts. The first test is a table of
 * results and expectations, the second repeats its date checks under three time zones by changing
 * the `TZ` of the process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  escapeHtml,
  formatCurrency,
  formatFileSize,
  formatNumber,
  formatPhone,
  parseCurrency,
  truncate,
} from './format.ts';
import { formatDate, parseLocalDate, toLocalDateStr } from './local-dates.ts';

test('values look the same on every screen', () => {
  // 1.005 is stored slightly below its decimal value, so plain rounding would give $1.00. The 51
  // letters become 47 and three dots, exactly the limit of 50.
  const cases: [unknown, unknown][] = [
    [formatCurrency(-1234.5), '−$1,234.50'],
    [formatCurrency(null), '$0.00'],
    [formatCurrency(1.005), '$1.01'],
    [formatNumber(1234567.891), '1,234,567.89'],
    [parseCurrency('(12.00)'), 12],
    [escapeHtml('A & B\'s <i>"x"</i>'), 'A &amp; B&#039;s &lt;i&gt;&quot;x&quot;&lt;/i&gt;'],
    [truncate('x'.repeat(51)), `${'x'.repeat(47)}...`],
    [formatPhone('555-123-4567'), '(555) 123-4567'],
    [formatPhone('15551234567'), '15551234567'],
    [formatFileSize(1_536), '1.5 KB'],
    [formatFileSize(1_048_576), '1 MB'],
  ];
  for (const [actual, expected] of cases) assert.equal(actual, expected);
});

test('a date is the same day in every time zone', () => {
  const home = process.env.TZ;
  for (const zone of ['America/Los_Angeles', 'UTC', 'Pacific/Auckland']) {
    process.env.TZ = zone;
    assert.equal(formatDate('2025-09-01T00:00:00'), '09/01/2025', zone);
    // In Los Angeles this moment is still the evening of August 20.
    assert.equal(toLocalDateStr(new Date('2026-08-21')), '2026-08-21', 'midnight UTC was only a date');
    // Month 7 is August. In Los Angeles this is already August 22 in UTC.
    assert.equal(toLocalDateStr(new Date(2026, 7, 21, 23, 30)), '2026-08-21', zone);
    assert.equal(toLocalDateStr(parseLocalDate('2026-03-01T10:00:00')), '2026-03-01', zone);
  }
  process.env.TZ = home;
  for (const invalid of ['', null, undefined, 'soon', true, {}]) assert.equal(toLocalDateStr(invalid), '');
});

/*
 * Holds the single-field rules to a table of values that must pass and values that must not, one
 * test for each row, then checks text cleaning separately.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  sanitizeString,
  validateAccountNumber,
  validateDate,
  validateEmail,
  validatePhone,
  validateZipCode,
} from './field-rules.ts';

/**
 * The date row fixes today at 2026-07-31, so 2036-12-31 is the last day accepted whenever the
 * tests run.
 */
const rules: [name: string, rule: (value: unknown) => boolean, accepted: unknown[], refused: unknown[]][] = [
  [
    'e-mail',
    validateEmail,
    ['ann@example.com', "o'brien+books@mail.example.co.uk", 'jürgen@müller.de'],
    ['', undefined, 42, 'ann', 'ann@example', 'ann@.com', 'a b@example.com', 'a@b.com, c@d.com', 'a@b@c.com'],
  ],
  [
    'phone',
    validatePhone,
    [undefined, null, '', '555-1234', '(555) 123-4567 ext. 12', '+49 30 901820', '555.123.4567x9'],
    [5551234567, 'call me', '12', '555-1234 or 555-1235', '+1234567890123456'],
  ],
  ['ZIP', validateZipCode, [undefined, '', '12345', '12345-6789'], ['1234', '123456', '12345-', 12345]],
  [
    'account number',
    validateAccountNumber,
    [undefined, '', '1200', 'A-1_b', '1'.repeat(20)],
    ['1'.repeat(21), '12 00', '12.00', 1200],
  ],
  [
    'date',
    (value) => validateDate(value, '2026-07-31'),
    ['1900-01-01', '2036-12-31', '2024-02-29', '2026-01-05T23:30:00Z'],
    ['', undefined, '1899-12-31', '2037-01-01', '2026-02-30', 'soon'],
  ],
];

for (const [name, rule, accepted, refused] of rules)
  test(`${name} rule`, () => {
    // Filtering keeps the wrongly judged values, so a failure shows them all rather than the
    // first.
    assert.deepEqual(
      accepted.filter((value) => !rule(value)),
      [],
      'must pass',
    );
    // `filter` also passes an index, which the date row's wrapper drops before it could arrive as
    // `today`.
    assert.deepEqual(refused.filter(rule), [], 'must be refused');
  });

test('cleaning drops what nobody can see and keeps the rest', () => {
  assert.equal(sanitizeString('  O’Neill & Söhne <GmbH> №5\u0000 '), 'O’Neill & Söhne <GmbH> №5');
  // The carriage return goes as a control character; the line feed stays.
  assert.equal(sanitizeString('1 Main St\r\nFloor 2'), '1 Main St\nFloor 2');
  assert.deepEqual([undefined, null, 7].map(sanitizeString), [undefined, null, 7]);
});

/*
 * Runs single values through `readDecimal` and one small body through `readColumns`, comparing the
 * stored form exactly.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { readColumns, readDate, readDecimal, readText } from './body-columns.ts';

test('a decimal is exact, and never more than its column holds', () => {
  // Six digits with four decimals leave two before the point: 99.9999 fits, 100 gives null.
  const column = { digits: 6, decimals: 4 };
  const cases: [unknown, string | null][] = [
    ['12.5000', '12.5'],
    [0.1, '0.1'],
    [3 * 12.35, '37.05'],
    [' -3 ', '-3'],
    ['-0.0', '0'],
    ['1e-4', '0.0001'],
    ['99.9999', '99.9999'],
    ['100', null],
    ['0.00001', null],
    ['', null],
    ['1,5', null],
    [null, null],
    [{ toString: 1 }, null],
  ];
  for (const [value, expected] of cases)
    assert.equal(readDecimal(value, column), expected, String(JSON.stringify(value)));
});

test('columns that a body says nothing of are left out', () => {
  const columns = { due_date: [readDate, 'dueDate', 'due_date'], notes: [readText], memo: [readText] } as const;
  // `dueDate` is present but empty, so `due_date` supplies the value; blank `notes` becomes null,
  // while the absent `memo` yields no key.
  const fields = { dueDate: '', due_date: '2027-01-31T00:00:00Z', notes: '  ' };
  assert.deepEqual(readColumns(fields, columns as never), { due_date: '2027-01-31', notes: null });
});

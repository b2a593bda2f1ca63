/*
 * Checks which error validateTransactionBalance reports first, and how large a difference it lets
 * pass.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateTransactionBalance } from './journal-balance.ts';

/**
 * One side is an empty string and the other is left out; both must count as zero.
 */
const entry = (debit: unknown, credit: unknown) => [{ debitAmount: debit, creditAmount: '' }, { creditAmount: credit }];

test('an entry needs readable amounts, equal sides and two lines, in that order', () => {
  // A cent of difference passes, two do not. The single line of 50 fails on balance before the
  // count of lines matters; with 50 on both sides it balances and fails on the count.
  const cases: [lines: Record<string, unknown>[], error: string | null][] = [
    [entry(100, 99.99), null],
    [entry('1234.50', 1234.5), null],
    [entry(100, 99.98), 'Transaction not balanced. Debits: $100.00, Credits: $99.98'],
    [entry('12,50', 12.5), 'Invalid currency amounts in transaction entries'],
    [entry(Number.POSITIVE_INFINITY, 1), 'Invalid currency amounts in transaction entries'],
    [[{ debitAmount: 50 }], 'Transaction not balanced. Debits: $50.00, Credits: $0.00'],
    [[{ debitAmount: 50, creditAmount: 50 }], 'Transaction must have at least 2 entries'],
    [[], 'Transaction must have at least 2 entries'],
  ];
  for (const [lines, error] of cases)
    assert.deepEqual(validateTransactionBalance(lines), error ? { valid: false, error } : { valid: true });
});

import { isEmptyField, validateCurrency } from '../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';

export type BalanceCheck = { valid: true } | { valid: false; error: string };

/**
 * The first look at the lines of a journal entry, as a form sends them. It lets a difference of one cent pass;
 * whoever posts the entry decides on that.
 */
export function validateTransactionBalance(lines: readonly Record<string, unknown>[]): BalanceCheck {
  const debits = lines.map((line) => amountOf(line.debitAmount));
  const credits = lines.map((line) => amountOf(line.creditAmount));
  if (![...debits, ...credits].every(validateCurrency))
    return { valid: false, error: 'Invalid currency amounts in transaction entries' };

  const debit = sum(debits);
  const credit = sum(credits);
  // Compared in hundredths of a cent: 100 - 99.99 is a little more than 0.01 in binary.
  if (Math.round(Math.abs(debit - credit) * 10_000) > 100)
    return { valid: false, error: unbalancedSentence(inCents(debit), inCents(credit)) };
  if (lines.length < 2) return { valid: false, error: 'Transaction must have at least 2 entries' };
  return { valid: true };
}

export function unbalancedSentence(debits: string, credits: string): string {
  return `Transaction not balanced. Debits: $${debits}, Credits: $${credits}`;
}

function inCents(total: number): string {
  return centsToDecimal(toCents(total) ?? 0);
}

function amountOf(value: unknown): number {
  if (isEmptyField(value)) return 0;
  return typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
}

function sum(amounts: number[]): number {
  return amounts.reduce((total, amount) => total + amount, 0);
}

// Checks and deposits are plain journal entries with a line on a bank account and the others against it. One that was
// imported or changed into another shape opens in the general form.
import { toCents } from '../../frame/common/money.ts';

interface Line {
  id: number;
  account_type: string;
  debit: string;
  credit: string;
}

/**
 * The line of the bank account that pays ('credit') or is paid ('debit'); null for an entry of another shape. Only a deposit
 * may have others on its side: cash that was kept, or a fee.
 */
export function findBankLine<Stored extends Line>(lines: readonly Stored[], side: 'debit' | 'credit'): Stored | null {
  if (lines.some((line) => !toCents(line.debit) && !toCents(line.credit))) return null;
  const onSide = inWrittenOrder(lines).filter((line) => toCents(line[side]));
  if (onSide.length === lines.length || (side === 'credit' && onSide.length > 1)) return null;
  return onSide.find((line) => line.account_type === 'Bank') ?? null;
}

/** Stored lines arrive by amount. */
export function inWrittenOrder<Stored extends { id?: number }>(lines: readonly Stored[]): Stored[] {
  return lines.toSorted((one, other) => (one.id ?? 0) - (other.id ?? 0));
}

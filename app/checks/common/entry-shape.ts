// Checks and deposits are plain journal entries with one line on a bank account and all others against it. One that was
// imported or changed into another shape opens in the general form.
import { toCents } from '../../frame/common/money.ts';

interface Line {
  account_type: string;
  debit: string;
  credit: string;
}

/** The line of the bank account that pays ('credit') or is paid ('debit'); null for an entry of another shape. */
export function findBankLine<Stored extends Line>(lines: readonly Stored[], side: 'debit' | 'credit'): Stored | null {
  const [bankLine, another] = lines.filter((line) => toCents(line[side]));
  const otherSide = side === 'debit' ? 'credit' : 'debit';
  const isAlone = lines.every((line) => line === bankLine || toCents(line[otherSide]));
  return bankLine?.account_type === 'Bank' && !another && isAlone && lines.length > 1 ? bankLine : null;
}

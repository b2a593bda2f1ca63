// Reads the transactions of a file from elsewhere: of journals, which have a row for each line, of lists, which name the other
// side as the split account, and of IIF. Amounts are whole cents, debits above 0. What can't be read is named, never guessed.
import { centsToDecimal } from '../../frame/common/money.ts';
import { putDebitsAbove, type SideHints } from './debit-sides.ts';
import { readIIFRows } from './iif-transactions.ts';
import type { RawRecord } from './migration-answers.ts';
import { groupRows, isManifold } from './transaction-groups.ts';
import { type FileRow, readTableLines } from './transaction-tables.ts';

export interface SourceLine {
  account: string;
  number?: string;
  /** As the source wrote it; empty for nobody. */
  name: string;
  memo: string;
  class?: string;
  cents: number;
}

export interface SourceTransaction {
  date: string;
  due?: string;
  type: string;
  num: string;
  name: string;
  memo: string;
  /** Who sold it, by name or initials. */
  rep?: string;
  lines: SourceLine[];
}

/** One that can't be posted as it stands in the file. */
export interface UnreadTransaction {
  date: string;
  type: string;
  num: string;
  name: string;
  reason: string;
  raw: RawRecord[];
}

export interface ReadTransactions {
  transactions: SourceTransaction[];
  unread: UnreadTransaction[];
}

/** The account that stands against a row whose other side the file doesn't name. */
export const otherSide = 'Other Side';

export function readTransactions(rows: readonly (readonly string[])[], hints: SideHints): ReadTransactions {
  const isIIF = rows.slice(0, 200).some(([token = '']) => /^!?TRNS$/.test(token.trim()));
  const read = isIIF ? readIIFRows(rows) : readTableRows(rows, hints);
  const result: ReadTransactions = { transactions: [], unread: [] };
  for (const group of [...read].sort((one, other) => one[0]!.place - other[0]!.place)) {
    const found = transactionsOf(group);
    if ('reason' in found) result.unread.push(found);
    else result.transactions.push(...found.transactions);
  }
  return result;
}

function* readTableRows(rows: readonly (readonly string[])[], hints: SideHints): Generator<FileRow[]> {
  const { lines, columns } = readTableLines(rows);
  const hasSides = columns.has('debit') && columns.has('credit');
  if (!hasSides) putDebitsAbove(lines, hints, columns.has('type'));
  yield* groupRows(lines);
}

function transactionsOf(rows: readonly FileRow[]): { transactions: SourceTransaction[] } | UnreadTransaction {
  const first = rows[0]!;
  const { type, num } = first;
  const name = first.name || (rows.find((row) => row.name !== '')?.name ?? '');
  const fail = (reason: string): UnreadTransaction => ({
    ...{ date: first.date ?? first.writtenDate, type, num, name, reason },
    raw: rows.map(rawOf),
  });
  if (rows.every((row) => row.cents === 0)) return { transactions: [] };
  if (first.date === null)
    return fail(first.writtenDate ? `The date "${first.writtenDate}" can't be read` : 'It has no date');
  const unread = rows.find((row) => row.cents === null);
  if (unread) return fail(`The amount "${unread.writtenAmount}" can't be read`);
  const lines = rows.filter((row) => row.cents !== 0).map(lineOf);
  const rest = lines.reduce((sum, line) => sum + line.cents, 0);
  if (rest !== 0) {
    if (rows.length > 1 || first.continues)
      return fail(`Debits and credits differ by ${centsToDecimal(Math.abs(rest))}`);
    const split = isManifold(first.split) ? '' : first.split;
    lines.push({ account: split || otherSide, name: first.name, memo: first.memo, cents: -rest });
  }
  const nameless = lines.find((line) => line.account === '' && !line.number);
  if (nameless) return fail('A line names no account');
  const due = first.due ?? undefined;
  const rep = rows.find((row) => row.rep !== '')?.rep;
  const { date, memo } = first;
  return { transactions: [{ date, ...(due && { due }), type, num, name, memo, ...(rep && { rep }), lines }] };
}

const rawOf = ({ type, num, name, account, memo, ...row }: FileRow): RawRecord => ({
  ...{ date: row.writtenDate, type, num, name, account, splitAccount: row.split, amount: row.writtenAmount, memo },
});

function lineOf({ account, number, name, memo, class: className, cents }: FileRow): SourceLine {
  return { account, ...(number && { number }), name, memo, ...(className && { class: className }), cents: cents! };
}

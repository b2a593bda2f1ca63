// Which rows of a file are one transaction. Journals have them together, reports by account far apart.
import { leafOf } from './master-lists.ts';
import type { FileRow } from './transaction-tables.ts';

/** What doesn't balance may continue elsewhere in the file, as in reports by account. */
export function* groupRows(rows: readonly (FileRow | null)[]): Generator<FileRow[]> {
  const loose: FileRow[] = [];
  for (let start = 0; start < rows.length; ) {
    if (!rows[start]) {
      start += 1;
      continue;
    }
    const group = findJournalEntryGroup(rows, start);
    start += group.length;
    if (balanceOf(group) === 0 || group.some((row) => row.continues)) yield group;
    else loose.push(...group);
  }
  // Two checks of one day without a number are told apart by their payees, where that leaves both in balance.
  const left: FileRow[] = [];
  for (const rows of Map.groupBy(loose, (row) => `${keyOfRow(row)} ${row.name}`).values())
    if (rows.length > 1 && balanceOf(rows) === 0) yield rows;
    else left.push(...rows);
  for (const rows of Map.groupBy(left, keyOfRow).values())
    yield* rows.length > 1 && balanceOf(rows) === 0 ? [rows] : splitLoose(rows);
}

/**
 * The rows that follow and belong to the same entry. It ends where it balances; but a numbered one may go on, as an invoice that
 * tells after its sum what its goods cost, and a journal entry takes all of its neighbours.
 */
function findJournalEntryGroup(rows: readonly (FileRow | null)[], start: number): FileRow[] {
  const base = rows[start]!;
  const group = [base];
  let balance = base.cents ?? 0;
  for (let row = rows[start + 1]; row; row = rows[start + group.length]) {
    if (!row.continues) {
      // Reports that leave out what repeats begin each entry with a date.
      if (group.at(-1)!.continues || !belongsToSameJournalEntry(base, row)) break;
      const goesOn = base.num !== '' && (isJournal(base.type) || row.account !== base.account);
      if (group.length > 1 && balance === 0 && !goesOn) break;
    }
    group.push(row);
    balance += row.cents ?? 0;
  }
  return group;
}

const isJournal = (type: string): boolean => /^(general )?journal( entry)?$/i.test(type);

/** What rows of one transaction share. Rows that have nothing but a date share their text as well. */
const keyOfRow = ({ date, type, num, trans, memo }: FileRow): string =>
  JSON.stringify([date, type, num, trans, type || num || trans ? '' : memo]);

const belongsToSameJournalEntry = (base: FileRow, row: FileRow): boolean =>
  base.num === row.num && base.date === row.date && keyOfRow(base) === keyOfRow(row);

/**
 * Each with its own other side; rows that lack one can only be told together. So can two that name each other: they are both
 * sides of one transaction, whose signs don't say which is which.
 */
function splitLoose(rows: readonly FileRow[]): FileRow[][] {
  const pairs = new Set(rows.map((row) => `${leafOf(row.account)}|${leafOf(row.split)}`));
  const areAlone = rows.every(
    (row) =>
      !pairs.has(`${leafOf(row.split)}|${leafOf(row.account)}`) &&
      ((row.split !== '' && !isManifold(row.split)) || !(row.type || row.num || row.trans)),
  );
  return areAlone ? rows.map((row) => [row]) : [[...rows]];
}

/** Reports write so where there are several other sides. */
export const isManifold = (split: string): boolean => /^-split-$/i.test(split);

const balanceOf = (rows: readonly FileRow[]): number => rows.reduce((sum, row) => sum + (row.cents ?? 0), 0);

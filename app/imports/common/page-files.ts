// Exported files as the page reads them itself, for a first look before they go to the server.
import { centsToNumber } from '../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../frame/common/written-amounts.ts';

/**
 * Reads the text of an export into plain records, trial balance lines or transaction lines. Each
 * reader cuts the text into lines that aren't blank, splits these into cells and looks for the
 * headings before it takes any data. Nothing is kept between calls. Trial balance amounts become
 * numbers, while those of transactions stay as text.
 */
export type FileRecord = Record<string, string>;

export interface TrialBalanceLine {
  accountName: string;
  debit: number;
  credit: number;
}

export interface TransactionLine {
  date: string;
  type: string;
  description: string;
  account: string;
  amount: string;
}

/** The fields of one line. Quotes protect commas, and a quote that is written twice is one. */
export function parseCSVLine(line: string): string[] {
  // Starts with one empty field, so there is a last one to append to. The line "a ""b"", c",5
  // gives two fields: a "b", c and 5.
  const fields = [''];
  let isQuoted = false;
  for (let place = 0; place < line.length; place += 1) {
    const character = line[place]!;
    if (character === '"' && isQuoted && line[place + 1] === '"') {
      fields[fields.length - 1] += '"';
      // Steps over the second quote of the pair, which would otherwise end the quoted part.
      place += 1;
    } else if (character === '"') isQuoted = !isQuoted;
    else if (character === ',' && !isQuoted) fields.push('');
    else fields[fields.length - 1] += character;
  }
  // Trimming also removes the carriage return that a Windows line ending leaves, as lines are
  // split at the line feed alone.
  return fields.map((field) => field.trim());
}

const linesOf = (text: string): string[] => text.split('\n').filter((line) => line.trim() !== '');

/** Every line as a record whose keys are the headings of the first. */
export function readListFile(text: string, isIIF: boolean): FileRecord[] {
  const lines = linesOf(text);
  // Headings of an IIF file begin with '!', and the first such line names the columns for all
  // rows.
  const heading = isIIF ? lines.find((line) => line.startsWith('!')) : lines[0];
  if (heading === undefined) return [];
  const split = (line: string) =>
    isIIF ? line.split('\t').map((cell) => cell.trim().replace(/^"|"$/g, '')) : parseCSVLine(line);
  const names = split(isIIF ? heading.slice(1) : heading);
  // With the heading !ACCNT, NAME the row ACCNT, Cash becomes { ACCNT: 'ACCNT', NAME: 'Cash' }.
  // Lines of a single cell are dropped, and cells that a row lacks become ''.
  return lines
    .filter((line) => line !== heading && !(isIIF && line.startsWith('!')))
    .map(split)
    .filter((cells) => cells.length > 1)
    .map((cells) => Object.fromEntries(names.map((name, place) => [name, cells[place] ?? ''])));
}

/** Begins below the headings, if there are any. Titles and accounts without a balance have no amounts. */
export function readTrialBalance(text: string): TrialBalanceLine[] {
  const lines = linesOf(text).map(parseCSVLine);
  const heading = lines.findIndex((cells) =>
    ['debit', 'credit'].every((name) => cells.some((cell) => cell.toLowerCase() === name)),
  );
  // Without headings the index is -1, so the slice begins at 0 and keeps the first line.
  const rows = lines.slice(heading + 1).filter((cells) => cells.length > 2 && cells[0] !== '');
  const sign = findDecimalSign(rows.flatMap(([, debit = '', credit = '']) => [debit, credit]).filter(Boolean));
  const amountOf = (text = '') => centsToNumber(parseWrittenAmount(text, sign) ?? 0);
  // Only a name that is exactly "total", in any case, is left out as a sum; "Total Care" stays if
  // it has an amount.
  return rows
    .map(([accountName = '', debit, credit]) => ({ accountName, debit: amountOf(debit), credit: amountOf(credit) }))
    .filter(({ accountName, debit, credit }) => !/^total$/i.test(accountName) && (debit !== 0 || credit !== 0));
}

const headings: Record<keyof TransactionLine, readonly string[]> = {
  date: ['date', 'transaction date'],
  type: ['type', 'transaction type'],
  description: ['description', 'memo', 'memo/description', 'name'],
  account: ['account', 'account full name'],
  amount: ['amount'],
};

/** Empty when no line names the columns. */
export function readTransactionLines(text: string): TransactionLine[] {
  const rows = linesOf(text).map(parseCSVLine);
  const placeOf = (row: readonly string[], field: keyof TransactionLine) =>
    row.findIndex((cell) => headings[field].includes(cell.toLowerCase()));
  const top = rows.findIndex((row) => placeOf(row, 'date') >= 0 && placeOf(row, 'amount') >= 0);
  if (top < 0) return [];
  // The places come from the heading row once; a column it lacks has place -1, which reads as ''
  // in each row.
  const places = Object.keys(headings).map(
    (field) => [field, placeOf(rows[top]!, field as keyof TransactionLine)] as const,
  );
  return rows
    .slice(top + 1)
    .map(
      (row) =>
        Object.fromEntries(places.map(([field, place]) => [field, row[place] ?? ''])) as unknown as TransactionLine,
    )
    .filter(({ date, amount }) => date !== '' && amount !== '');
}

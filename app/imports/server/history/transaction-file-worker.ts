// Reads files of transactions, in a process of its own. What it reads is left in a file, packed, since handing over a hundred
// thousand records would stop everybody.
import { writeFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import Papa from 'papaparse';
import { readFileRows, readTextFile } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { SideHints } from '../../common/debit-sides.ts';
import { splitIIFRows } from '../../common/iif-format.ts';
import { isListByParty } from '../../common/transaction-lists.ts';
import {
  type ReadTransactions,
  readTransactions,
  type SourceTransaction,
  type UnreadTransaction,
} from '../../common/transaction-rows.ts';
import { UnreadableFile } from '../../common/transaction-tables.ts';
import { type Identity, identityOf, recognize } from './known-transactions.ts';

/**
 * Crosses into another process, so it holds plain data alone: `known` is a list of digests that
 * were read beforehand, and the worker itself asks no database.
 */
export interface TransactionFile {
  path: string;
  filename: string;
  hints: SideHints;
  known: readonly Identity[];
  /** Transactions up to this day are in the opening balances. */
  migrationDate: string | null;
  /** Where the transactions are left. */
  target: string;
}

/**
 * Kept small for the way back. `count` includes the unread ones, `alreadyImported` looks only at
 * what is later than the migration date, and `first` is cut at `shownAtMost` while `unread` is
 * told in full.
 */
export interface FileSummary {
  count: number;
  alreadyImported: number;
  beforeMigration: number;
  first: SourceTransaction[];
  unread: UnreadTransaction[];
  /** As the file calls them. */
  accounts: string[];
}

const shownAtMost = 200;

const listByParty =
  'This file lists transactions by customer or vendor, and would book them a second time. Choose it under "I also have the lists of transactions by customer and by vendor", and here a report of all transactions.';

export async function readTransactionFile(file: TransactionFile): Promise<FileSummary> {
  const rows = await readRows(file);
  if (isListByParty(rows)) throw badRequest(listByParty);
  const { transactions, unread } = read(rows, file.hints);
  // Unread ones count too: a file in which nothing could be read still reaches the preview, where
  // each failure has its reason.
  if (transactions.length + unread.length === 0)
    throw badRequest('This file holds no transactions. Choose other dates and export it again.');
  const { migrationDate } = file;
  // Compared as text, which follows the calendar for dates written year first. With a migration
  // date of 2025-12-31 a transaction of that day is not later, one of 2026-01-01 is. Without a
  // migration date all are later.
  const isLater = ({ date }: SourceTransaction) => migrationDate === null || date > migrationDate;
  const later = transactions.filter(isLater);
  // A 'changed' one is not counted here, since its lines differ from those that are stored.
  const alreadyImported = recognize(later.map(identityOf), file.known).filter((each) => each === 'known').length;
  // One record to a line. JSON escapes line breaks within texts, so a bare newline can only be the
  // end of a record; `readKeptFile` splits on that, and needs the newline after the last record
  // too.
  const lines = [...transactions, ...unread].map((each) => `${JSON.stringify(each)}\n`);
  // The lowest level of compression favours speed over size. The file must be complete before the
  // summary is returned, because the caller reads it next.
  writeFileSync(file.target, gzipSync(lines.join(''), { level: 1 }));
  return {
    count: transactions.length + unread.length,
    alreadyImported,
    beforeMigration: transactions.length - later.length,
    first: transactions.slice(0, shownAtMost),
    unread,
    accounts: [...new Set(later.flatMap(({ lines }) => lines.map(({ account }) => account)))],
  };
}

export type SourceFile = Pick<TransactionFile, 'path' | 'filename' | 'hints'>;

/** For workers alone. */
export async function readSourceFile(file: SourceFile): Promise<ReadTransactions> {
  return read(await readRows(file), file.hints);
}

async function readRows({ path, filename }: SourceFile): Promise<string[][]> {
  // The last dot counts: "Journal.2026.CSV" gives ".csv", and a name without a dot gives an empty
  // extension.
  const [extension = ''] = /\.[^.]*$/.exec(filename.toLowerCase()) ?? [];
  if (extension === '.iif') return splitIIFRows(await readTextFile(path));
  if (extension === '.txt') return Papa.parse<string[]>(await readTextFile(path)).data;
  const rows = await readFileRows({ path, filename });
  if (!rows) throw badRequest('Unsupported file type. Upload the .csv, .xlsx, .xls or .iif file that you exported.');
  return rows;
}

function read(rows: readonly (readonly string[])[], hints: SideHints) {
  try {
    return readTransactions(rows, hints);
  } catch (error) {
    // Only a file that can't be understood becomes a refusal with its own message. Other errors
    // pass unchanged, so that a defect is not blamed on the upload.
    throw error instanceof UnreadableFile ? badRequest(error.message) : error;
  }
}

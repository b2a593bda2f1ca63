// Files of transactions between their preview and their import. What was read of them is kept for a day.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { centsToNumber } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import type { SideHints } from '../../common/debit-sides.ts';
import type { FailedTransaction, ParsedTransactions, PreviewedTransaction } from '../../common/migration-answers.ts';
import type { SourceTransaction, UnreadTransaction } from '../../common/transaction-rows.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { type AccountFinder, readAccountFinder } from '../finders/accounts.ts';
import type { FileToRead } from '../lists/parse-list.ts';
import { refuseSharedNames } from './account-list.ts';
import type { Identity } from './known-transactions.ts';
import type { readTransactionFile } from './transaction-file-worker.ts';

/**
 * The worker is named by its path, and its function is imported above as a type alone, so that
 * this process doesn't load the code that reads files.
 */
const reader = join(import.meta.dirname, 'transaction-file-worker.ts');
const limits = {
  timeoutMs: 120_000,
  tooMuch: 'This file is too large or damaged. Export a shorter period, and import one after the other.',
};

/** Reads an uploaded file for its preview. Nothing is written to the books. */
export async function parseTransactions({ companyId, files, body }: FileToRead): Promise<ParsedTransactions> {
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const { path, filename } = file;
  // Serves twice: its names give the hints for the worker, and later the accounts of the file are
  // checked against it.
  const finder = await readAccountFinder(database, companyId);
  const hints = sideHints(finder);
  const [known, migrationDate] = await Promise.all([readKnown(companyId), readHistoryStart(database, companyId)]);
  // Lies beside the upload. The worker writes it and this process reads it back, so only the
  // summary passes between the two.
  const target = `${path}.read`;
  const asked = { path, filename, hints, known, migrationDate, target };
  const { first, unread, accounts, ...counts } = await runInWorker<typeof readTransactionFile>(
    reader,
    'readTransactionFile',
    asked,
    limits,
  );
  // Stands before the insert, so that a refused file leaves no row behind. `accounts` names those
  // of transactions after the migration date only.
  await refuseSharedNames(accounts, finder);
  const { rows } = await database.query<{ id: number }>(
    'INSERT INTO import_files (company_id, filename, platform, transactions) VALUES ($1, $2, $3, $4) RETURNING id',
    [companyId, filename, String(body?.platform ?? '') || null, await readFile(target)],
  );
  // `counts` brings `count`, `alreadyImported` and `beforeMigration`. The preview shows the first
  // transactions only; the run gets them all from the stored row by `fileId`.
  return {
    success: true,
    fileId: String(rows[0]!.id),
    ...counts,
    transactions: first.map(previewOf),
    failed: unread.map(failureOf),
  };
}

/**
 * A caller inside a transaction can pass its own client, and then also sees what it has written
 * there itself. The alias in the query gives the rows the shape of `Identity`, which `recognize`
 * compares.
 */
export async function readKnown(companyId: number, client = database): Promise<Identity[]> {
  const { rows } = await client.query<Identity>(
    'SELECT identity, lines_digest AS lines FROM import_source_transactions WHERE company_id = $1',
    [companyId],
  );
  return rows;
}

/** Which names of accounts tell on which side a file writes its debits. */
export function sideHints(finder: AccountFinder): SideHints {
  // Gives each account twice, by its name alone and by its full path, since a file may write
  // either, and in lower case. The list has to become an array at the end: a lazy iterator could
  // not be handed to the worker.
  const namesOf = (isMeant: (type: string) => boolean) =>
    finder.accounts
      .values()
      .filter((account) => isMeant(account.account_type))
      .flatMap((account) => [account.account_name, finder.pathOf(account.id)])
      .map((name) => name.toLowerCase())
      .toArray();
  // The groups may overlap, as each test runs over all accounts by itself.
  return {
    receivable: namesOf((type) => type === 'Accounts Receivable'),
    payable: namesOf((type) => type === 'Accounts Payable'),
    bank: namesOf((type) => type === 'Bank' || type === 'Credit Card'),
    growsWithCredits: namesOf((type) => !isDebitIncreaseType(type)),
    costs: namesOf((type) => type === 'Expense' || type === 'Cost of Goods Sold'),
  };
}

/**
 * The callback form of gunzip works off the main thread, so unpacking a large file doesn't hold up
 * other requests.
 */
const unpack = promisify(gunzip);

export interface KeptFile {
  filename: string;
  transactions: SourceTransaction[];
  unread: UnreadTransaction[];
}

/**
 * The id is looked up together with the company, so a file of another company is answered just
 * like one that has expired.
 */
export async function readKeptFile(companyId: number, id: unknown): Promise<KeptFile> {
  const { rows } = await database.query<{ filename: string; transactions: Buffer }>(
    'SELECT filename, transactions FROM import_files WHERE id = $1 AND company_id = $2',
    [readId(id), companyId],
  );
  if (!rows[0]) throw notFound('This file is no longer here. Please upload it again.');
  const text = (await unpack(rows[0].transactions)).toString('utf8');
  const file: KeptFile = { filename: rows[0].filename, transactions: [], unread: [] };
  const giveWay = givingWay();
  // Walks the text line by line instead of splitting it, which would build all lines at once. For
  // two records of 7 characters the newlines stand at 7 and 15, `start` goes from 0 to 8 to 16,
  // and 16 is the length, which ends the loop. An empty text gives no records.
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf('\n', start);
    const read = JSON.parse(text.slice(start, end)) as SourceTransaction | UnreadTransaction;
    // Only unread transactions have a `reason`; the worker writes no other mark to tell the two
    // kinds apart.
    if ('reason' in read) file.unread.push(read);
    else file.transactions.push(read);
    start = end + 1;
    // Parsing a hundred thousand records in one go would block every other request of this
    // process.
    await giveWay();
  }
  return file;
}

export const fileJob: Job = {
  name: 'Files of imports that nobody has imported',
  schedule: '20 * * * *',
  // Goes by age alone. As it runs once an hour, at minute 20, a file can outlive its day by almost
  // an hour.
  run: async () => {
    await database.query("DELETE FROM import_files WHERE created_at < now() - interval '1 day'");
  },
};

/**
 * Cents are signed, debits above zero and credits below. A line of -370332 becomes debit 0 and
 * credit 3703.32; one of 0 has zero on both sides.
 */
function previewOf({ date, type, num, name, memo, lines }: SourceTransaction): PreviewedTransaction {
  return {
    ...{ date, type, num, name, memo },
    lines: lines.map(({ account, cents }) => ({
      account,
      debit: centsToNumber(Math.max(cents, 0)),
      credit: centsToNumber(Math.max(-cents, 0)),
    })),
  };
}

/**
 * `entries` stays empty because no lines could be made out; the raw records tell what the file
 * says instead.
 */
export function failureOf({ date, type, num, name, reason, raw }: UnreadTransaction): FailedTransaction {
  return { date, type, reference: num, name, reason, entries: [], rawRecords: raw };
}

/** One that was read but can't be posted, told with its lines as the file has them. */
export function refusedTransaction(transaction: SourceTransaction, reason: string): FailedTransaction {
  const { date, type, num, name, lines } = transaction;
  return {
    ...{ date, type, reference: num, name, reason },
    entries: previewOf(transaction).lines,
    rawRecords: lines.map(({ account, name, memo, cents }) => {
      // `name` and `memo` are those of the line here and hide the name of the transaction. The
      // amount keeps its sign, unlike in `entries`, where it is split into debit and credit.
      return { date, type, num, name, account, splitAccount: '', amount: centsToNumber(cents), memo };
    }),
  };
}

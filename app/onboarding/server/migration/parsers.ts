// What the operator may do with a stored report: read it as the migration wizard does, and import what was read.
import { copyFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { makePrivateFolder } from '../../../frame/server/private-folders.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { Answer, type CompanyCall } from '../../../frame/server/routes.ts';
import { executeBalanceSheetImport, executePhase2 } from '../../../imports/server/balances/opening-balances.ts';
import { parseBalanceSheet, parseTrialBalance } from '../../../imports/server/balances/parse-balances.ts';
import { readHistoryStart, setMigrationDate } from '../../../imports/server/batches/migration-date.ts';
import { importDetailedLists } from '../../../imports/server/documents/detailed-lists.ts';
import { parseTransactionList } from '../../../imports/server/documents/parse-transaction-list.ts';
import { executePhase3 } from '../../../imports/server/history/history.ts';
import { parseTransactions } from '../../../imports/server/history/transaction-files.ts';
import { executePhase1 } from '../../../imports/server/lists/master-data.ts';
import { type FileToRead, parseMasterData } from '../../../imports/server/lists/parse-list.ts';
import type { MigrationJob } from '../../common/migration/answers.ts';

interface AskedFile {
  call: CompanyCall;
  source: { path: string; filename: string };
  kind: string;
  /** What the wizard's form sends beside the file. */
  fields: Record<string, unknown>;
}

/** `choices` is what people decide about the records, as the wizard sends it. */
type Run = (asked: AskedFile, author: Author, job: MigrationJob, choices: Record<string, unknown>) => Promise<object>;

/**
 * `parse` shows what is in the file, and `run` reads the file again before it imports. Nothing is
 * carried over from one to the other, so `run` needs the same fields as the `parse` that people
 * looked at.
 */
interface Parser {
  parse(asked: AskedFile): Promise<object>;
  run: Run;
}

/** Readers write beside their file and may delete it, so they get a copy. */
async function readWith<Read>(
  read: (file: FileToRead) => Promise<Read>,
  { call, source, fields }: AskedFile,
): Promise<Read> {
  // Each reading gets its own folder, so two at once can't disturb each other. The `finally` below
  // removes it with all that a reader left in it, also when the reading fails.
  const folder = await makePrivateFolder();
  try {
    const path = join(folder, '0');
    await copyFile(source.path, path).catch((error) => {
      throw error.code === 'ENOENT' ? new Refusal(500, 'The stored file is missing from disk') : error;
    });
    // Readers expect the text values of a form. Strings stay as they are, null and undefined are
    // left out as if not sent, and the rest becomes JSON: true turns into "true", and { a: 1 }
    // into '{"a":1}'.
    const body = Object.fromEntries(
      Object.entries(fields)
        .filter(([, value]) => value !== null && value !== undefined)
        .map(([name, value]) => [name, typeof value === 'string' ? value : JSON.stringify(value)]),
    );
    const file = { field: 'file', filename: source.filename, mimetype: '', path };
    return await read({ companyId: call.companyId, userRole: call.userRole, files: [file], body });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const openingOf = (
  { records, accountsToCreate = [] }: Awaited<ReturnType<typeof parseTrialBalance>>,
  job: MigrationJob,
  choices: Record<string, unknown>,
) => {
  // The types that the reader proposes for new accounts are merged with the chosen ones after
  // `...choices`; otherwise a single choice would drop all proposals. With proposals { A:
  // 'Expense', B: 'Bank' } and the choice { B: 'Equity' }, A stays Expense and B becomes Equity.
  // The other defaults, such as the migration date, give way to a choice of the same name.
  const types = Object.fromEntries(accountsToCreate.map(({ name, type }) => [name, type]));
  return {
    ...{ migrationDate: job.cutover_date, trialBalance: records, records, platform: job.platform },
    ...choices,
    accountTypeOverrides: { ...types, ...fieldsOf(choices.accountTypeOverrides) },
  };
};

/** They tell who owes what for which invoice. Their transactions come with the history, and would be booked twice. */
const listsByParty: Readonly<Record<string, string>> = {
  'customer-transactions': 'customerTransactions',
  'vendor-transactions': 'vendorTransactions',
};

export const WHITE_GLOVE_PARSERS = {
  'master-data': {
    parse: (asked) => readWith(parseMasterData, asked),
    async run(asked, author, job, choices) {
      const read = await readWith(parseMasterData, asked);
      if (read instanceof Answer) return read;
      // Duplicates stay in the list and are marked as excluded, so the count of records remains
      // that of the file.
      const records = read.records.map((record) => ({ ...record, excluded: record.isDuplicate === true }));
      // With nothing left to create, the import ends here as a success. That holds for an empty
      // list too, which reports `alreadyThere: 0`.
      if (records.every(({ excluded }) => excluded))
        return { success: true, created: {}, alreadyThere: records.length };
      // The records are handed over under the name of their data type. Choices are spread last
      // below, so a list that people have edited replaces the one just read.
      const lists = { [String(asked.fields.dataType)]: records, itemGroupMembers: read.itemGroupMembers };
      return executePhase1(author, asked.call.userRole, { platform: job.platform, ...lists, ...choices });
    },
  },
  'trial-balance': {
    parse: (asked) => readWith(parseTrialBalance, asked),
    run: async (asked, author, job, choices) =>
      executePhase2(author, openingOf(await readWith(parseTrialBalance, asked), job, choices)),
  },
  'balance-sheet': {
    parse: (asked) => readWith(parseBalanceSheet, asked),
    async run(asked, author, job, choices) {
      const read = await readWith(parseBalanceSheet, asked);
      return executeBalanceSheetImport(author, {
        parentAccounts: read.parentAccounts,
        ...openingOf(read, job, choices),
      });
    },
  },
  transactions: {
    // The kind of the stored file picks the reader, by the same table that `run` uses, so that
    // what is shown and what is imported come from the same reader.
    parse: (asked) => readWith<object>(listsByParty[asked.kind] ? parseTransactionList : parseTransactions, asked),
    async run(asked, author, job, choices) {
      const list = listsByParty[asked.kind];
      if (list) {
        const { transactions, unread } = await readWith(parseTransactionList, asked);
        return { ...(await importDetailedLists(author, { [list]: transactions })), unread };
      }
      // Before the opening balances are there, nothing else says where the history begins.
      const isWhole = job.history_depth === 'full' || (await readHistoryStart(database, author.companyId)) !== null;
      // A start that is already recorded is left alone, so a further file of transactions doesn't
      // move it. With the full history no date is set here at all.
      if (!isWhole) await setMigrationDate(author, job.cutover_date);
      // The copy on disk is gone once readWith returns, and what goes on to the import is the id.
      // It stands behind `...choices`, so that no choice can put another file in its place.
      const { fileId } = await readWith(parseTransactions, asked);
      return executePhase3(author, { platform: job.platform, ...choices, fileId });
    },
  },
} satisfies Record<string, Parser>;

export type ParserName = keyof typeof WHITE_GLOVE_PARSERS;

/**
 * Only the object's own keys count. With `in`, names such as "toString" would pass, because each
 * object inherits them.
 */
export const isParser = (name: unknown): name is ParserName =>
  typeof name === 'string' && Object.hasOwn(WHITE_GLOVE_PARSERS, name);

// The preview of opening balances: which accounts of the report the chart has, and which it lacks.
import { join } from 'node:path';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import type { ReadBalance } from '../../common/balance-rows.ts';
import type { ParsedBalances } from '../../common/migration-answers.ts';
import { numberedName, readAccountFinder } from '../finders/accounts.ts';
import type { FileToRead } from '../lists/parse-list.ts';
import type { readBalanceSheetFile, readTrialBalanceFile } from './balance-file-worker.ts';

/**
 * From this module only types are imported, so its code is loaded by the worker and not by this
 * process.
 */
const reader = join(import.meta.dirname, 'balance-file-worker.ts');
const limits = { timeoutMs: 60_000, tooMuch: 'This file is too large or damaged.' };

export async function parseTrialBalance(call: FileToRead): Promise<ParsedBalances> {
  // The function is called by its name as text, which has to match the export; the type argument
  // only gives the result its type.
  const read = await runInWorker<typeof readTrialBalanceFile>(reader, 'readTrialBalanceFile', fileOf(call), limits);
  // A file can be read without fault and still bring no accounts, which would leave nothing to
  // preview.
  if (read.length === 0) throw badRequest('This file holds no accounts with a debit or a credit.');
  return match(call.companyId, read);
}

export async function parseBalanceSheet(call: FileToRead): Promise<ParsedBalances> {
  const sheet = await runInWorker<typeof readBalanceSheetFile>(reader, 'readBalanceSheetFile', fileOf(call), limits);
  if (sheet.records.length === 0) throw badRequest('This balance sheet holds no accounts with an amount.');
  // The parents are handed out with the records because the import takes both back from the
  // request.
  return { ...(await match(call.companyId, sheet.records)), parentAccounts: sheet.parentAccounts };
}

/**
 * Takes the first file and leaves others aside. The worker gets just the path and the name, not
 * the whole call.
 */
function fileOf({ files }: FileToRead) {
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  return { path: file.path, filename: file.filename };
}

/**
 * Looks accounts up with the same finder as the import, but writes nothing. A record whose id is
 * null is one the chart lacks.
 */
async function match(companyId: number, read: readonly ReadBalance[]): Promise<ParsedBalances> {
  const finder = await readAccountFinder(database, companyId);
  const records = read.map((record) => {
    const account = finder.find(record.accountName, record.accountNumber);
    return { ...record, id: account?.id ?? null };
  });
  const missing = records.filter((record) => record.id === null);
  // The section of a balance sheet tells the type; where the report gives none, it is guessed from
  // the name without its number.
  const accountsToCreate = missing.map((record) => ({
    name: record.accountName,
    type: record.accountType ?? guessAccountType(numberedName(record.accountName).name, record.balance),
  }));
  return { success: true, records, accountsToCreate };
}

/**
 * The first match wins, so the order carries meaning. "Sales tax payable" must meet the payables
 * before the sales of the last row, and "Cost of sales" has to come before them too. "Loan
 * interest expense" is an expense because that row stands above the loans.
 */
const typesByWord: readonly [RegExp, string][] = [
  [/receivable/, 'Accounts Receivable'],
  [/accounts payable|trade payable/, 'Accounts Payable'],
  [/credit card|visa|mastercard|amex|american express/, 'Credit Card'],
  [/checking|savings|\bbank\b|petty cash|^cash/, 'Bank'],
  [/cost of goods|cost of sales|\bcogs\b/, 'Cost of Goods Sold'],
  [/expense|insurance|rent\b|utilities|supplies|wages|salar|advertis|repairs|interest paid|bank charges/, 'Expense'],
  [/accumulated|equipment|vehicle|furniture|building|machinery|\bland\b/, 'Fixed Asset'],
  [/undeposited|prepaid/, 'Other Current Asset'],
  [/inventory/, 'Inventory'],
  [/mortgage|long.term|notes? payable|loan/, 'Long-Term Liability'],
  [/payable|payroll liabilit|accrued|deferred|customer deposits/, 'Other Current Liability'],
  [/equity|capital|retained|owner|draw|distribution|dividend|common stock/, 'Equity'],
  [/income|revenue|sales|fees/, 'Income'],
];

/** A proposal, which the user confirms. */
export function guessAccountType(name: string, balance: number): string {
  // The patterns are written in small letters, so the name is brought to them.
  const text = name.toLowerCase();
  // When no word helps, the sign decides: "Rounding" with -1 is a credit and becomes Income, while
  // zero or a debit becomes Expense.
  return typesByWord.find(([words]) => words.test(text))?.[1] ?? (balance >= 0 ? 'Expense' : 'Income');
}

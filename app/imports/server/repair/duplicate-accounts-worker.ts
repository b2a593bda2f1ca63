// Mends exported files in which several accounts share a name, in a process of its own.
import { extname } from 'node:path';
import Papa from 'papaparse';
import { readFileRows, readTextFile } from '../../../frame/server/file-rows.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { analyzeLines, type Decisions, settle, withTheirEntries } from '../../common/duplicate-accounts.ts';
import type { DuplicateChildren } from '../../common/duplicate-children.ts';
import { splitIIFRows } from '../../common/iif-format.ts';
import { readIIFList } from '../../common/iif-lists.ts';
import { QBO_LIST_COLUMNS, readTableList } from '../../common/list-tables.ts';
import { type ListRecord, leafOf, textOf } from '../../common/master-lists.ts';
import { type FileRow, readTableLines, type TableLines, UnreadableFile } from '../../common/transaction-tables.ts';

/**
 * The file is read from path; filename decides how it is read and appears in refusals.
 */
interface SentFile {
  path: string;
  filename: string;
}

export interface FilesToMend {
  hierarchy: SentFile;
  chart: SentFile;
  transactions: SentFile;
  customers: SentFile | null;
  vendors: SentFile | null;
  /** Null while people are only asked. */
  decisions: Decisions | null;
}

/**
 * Works in two rounds. Without decisions it returns just the analysis; with them it analyzes the
 * same files again, since nothing is kept between the calls, writes the chosen accounts into the
 * rows and returns corrected files besides. Lines whose account is clear are not in open and stay
 * as they were.
 */
export async function fixDuplicateChildren(files: FilesToMend): Promise<DuplicateChildren> {
  const accounts = await readAccounts(files);
  const paths = accounts.map(({ path }) => path);
  const ledger = await readLedger(files.transactions);
  // rowOf counts from 0, people count from 1: with the headings in the first row, the first line
  // below them is row 1 and is shown as 2.
  const analysis = analyzeLines(paths, ledger.lines, (row) => ledger.rowOf(row) + 1);
  const { typeStats, reviewItems, analysisStats, open } = analysis;
  const allAccounts = accounts.map(({ path, type }) => ({ path, type }));
  const answer: DuplicateChildren = { success: true, typeStats, allAccounts, reviewItems, analysisStats };
  const { decisions } = files;
  if (!decisions) return answer;

  const settled = open.map((line) => ({ ...line, account: settle(line, decisions) }));
  for (const { row, item, account } of settled) ledger.write(row, item.name, account);
  // Lists by customer or vendor show the same transactions again: they follow what was decided there.
  const sameLine = (row: FileRow, name: string) => JSON.stringify([row.date, row.type, row.num, name]);
  // Keyed by date, type, number and name as JSON, which keeps the parts from running together.
  // Lines with the same key share one entry, and the last one's account stands.
  const followed = new Map(settled.map(({ row, item, account }) => [sameLine(row, item.name), account]));
  const follow = async (file: SentFile | null) => {
    if (!file) return undefined;
    const list = await readLedger(file);
    // Nobody is shown row numbers of these lists, so 0 will do for each.
    for (const line of analyzeLines(paths, list.lines, () => 0).open) {
      const { row, item } = line;
      // A line that the ledger does not have is settled by itself, with the same decisions.
      list.write(row, item.name, followed.get(sameLine(row, item.name)) ?? settle(line, decisions));
    }
    return list.text();
  };
  const known = new Set(paths);
  // Accounts that the decisions brought up but the chart lacks, once each. For "Repairs-NEEDS
  // REVIEW" the type comes from the first account whose last part is "Repairs". A line that kept
  // its bare name adds nothing.
  const added = [...Map.groupBy(settled, ({ account }) => account)].flatMap(([path, [line]]) => {
    const name = line!.item.name;
    if (known.has(path) || path === name) return [];
    const type = accounts.find((account) => leafOf(account.path) === name)?.type ?? 'Expense';
    return [{ path, type, number: '', description: 'Lines whose account is still to be found' }];
  });
  const fixedCustomerCSV = await follow(files.customers);
  const fixedVendorCSV = await follow(files.vendors);
  return {
    ...answer,
    fixedAccountsCSV: Papa.unparse({
      fields: ['Account', 'Type', 'Account Number', 'Description'],
      data: [...accounts, ...added].map(({ path, type, number, description }) => [path, type, number, description]),
    }),
    fixedCSV: ledger.text(),
    ...(fixedCustomerCSV !== undefined && { fixedCustomerCSV }),
    ...(fixedVendorCSV !== undefined && { fixedVendorCSV }),
  };
}

interface ListedAccount {
  path: string;
  type: string;
  number: string;
  description: string;
}

/** The paths of the hierarchy, with what the chart says of each, which may know only the last part of its name. */
async function readAccounts({ hierarchy, chart }: FilesToMend): Promise<ListedAccount[]> {
  const listed = await readAccountList(chart);
  if (listed.length === 0) throw badRequest('The chart of accounts names no accounts with their types.');
  // The hierarchy may itself be a list with types; otherwise it is read as an outline of names.
  const withTypes = await readAccountList(hierarchy);
  const paths = withTypes.length > 0 ? withTypes.map(pathOf) : await readOutline(hierarchy);
  // Later records replace earlier ones, so the chart wins over the hierarchy where both have the
  // path.
  const byPath = new Map([...withTypes, ...listed].map((record) => [pathOf(record), record]));
  const byLeaf = new Map([...withTypes, ...listed].map((record) => [leafOf(pathOf(record)), record]));
  const leaves = new Set(paths.map(leafOf));
  // A bare "Repairs" in the chart is dropped when the hierarchy has "Maple House:Repairs", as it
  // means that one. A bare name that the hierarchy lacks is kept as an account of its own.
  const others = listed.map(pathOf).filter((path) => path.includes(':') || !leaves.has(path));
  return [...new Set([...paths, ...others])].map((path) => {
    // The type may come from an account that shares just the last part of the name. Number and
    // description need the full path, otherwise both houses' "Repairs" would get the same number.
    const record = byPath.get(path) ?? byLeaf.get(leafOf(path));
    return {
      path,
      type: textOf(record?.account_type) || 'Expense',
      number: textOf(byPath.get(path)?.account_number),
      description: textOf(byPath.get(path)?.description),
    };
  });
}

const pathOf = (record: ListRecord): string => textOf(record.account_name);

/**
 * A table in which no account list is found gives an empty list; the callers decide whether that
 * is an error.
 */
async function readAccountList(file: SentFile): Promise<ListRecord[]> {
  if (isIIF(file)) return readIIFList(splitIIFRows(await readTextFile(file.path)), 'accounts').records;
  return readTableList(await readTable(file), 'accounts')?.records ?? [];
}

/** Accounts without their types: as paths in a column, or each level in a column further to the right. */
async function readOutline(file: SentFile): Promise<string[]> {
  const rows = isIIF(file) ? [] : await readTable(file);
  const names = QBO_LIST_COLUMNS.accounts.name!;
  // Without a heading row, top and column are both -1: reading then starts at the first row, and
  // no level equals the column.
  const top = rows.findIndex((cells) => cells.some((cell) => names.includes(cell.toLowerCase())));
  const column = top < 0 ? -1 : rows[top]!.findIndex((cell) => names.includes(cell.toLowerCase()));
  const above: string[] = [];
  const paths = rows.slice(top + 1).flatMap((cells) => {
    const level = cells.findIndex((cell) => cell !== '');
    // Skips empty rows, and sums such as "Total Maple House", which are no accounts.
    if (level < 0 || /^total\b/i.test(cells[level]!)) return [];
    if (level === column && cells[column]!.includes(':')) return [cells[column]!];
    // Forgets names at this level and deeper before the new one is set. After "Maple House" and,
    // one column further, "Repairs", an "Oak House" in the first column empties the list, so its
    // children do not end up under Maple House. Skipped columns leave gaps, which the filter
    // removes.
    above.length = Math.min(above.length, level);
    above[level] = cells[level]!;
    return [above.filter(Boolean).join(':')];
  });
  if (paths.length > 0) return paths;
  throw badRequest('The account hierarchy names no accounts.');
}

/**
 * Applies to the hierarchy and the chart; readLedger reads its file as a table whatever the
 * ending.
 */
const isIIF = ({ filename }: SentFile): boolean => /^\.(iif|txt)$/i.test(extname(filename));

async function readTable(file: SentFile): Promise<string[][]> {
  const rows = await readFileRows(file);
  if (rows) return rows;
  throw badRequest(`${file.filename} can't be read. Save it as .csv, .xlsx or .xls.`);
}

/**
 * The rows of a file along with the lines read from them. write changes the rows in place and text
 * gives them all back, headings included, so text has to come after the last write.
 */
interface Ledger {
  lines: FileRow[];
  rowOf(row: FileRow): number;
  /** Puts the account wherever the row has the name. */
  write(row: FileRow, name: string, account: string): void;
  text(): string;
}

async function readLedger(file: SentFile): Promise<Ledger> {
  const rows = await readTable(file);
  const { top, columns, lines } = readLines(rows, file);
  // An account can stand in either column, as each line also names the other side. Column 0 is a
  // valid place, hence the comparison with undefined.
  const cells = [columns.get('account'), columns.get('split')].filter((column) => column !== undefined);
  if (cells.length === 0) throw badRequest(`${file.filename} has no column that names accounts.`);
  const rowOf = ({ place }: FileRow) => top + 1 + place;
  // Without a column of its own, an account is the heading above its lines, which names its parents too.
  const named = columns.has('account') ? lines : lines.map((line) => line && { ...line, account: '' });
  return {
    lines: withTheirEntries(named),
    rowOf,
    write(row, name, account) {
      // Replaces a cell only if it is exactly the name, so "Bank" on the other side of a "Repairs"
      // line stays.
      for (const column of cells) if (rows[rowOf(row)]![column] === name) rows[rowOf(row)]![column] = account;
    },
    text: () => Papa.unparse(rows),
  };
}

function readLines(rows: string[][], { filename }: SentFile): TableLines {
  try {
    return readTableLines(rows);
  } catch (error) {
    // An unreadable table becomes a refusal that names the file; other errors pass through
    // unchanged.
    throw error instanceof UnreadableFile ? badRequest(`${filename}: ${error.message}`) : error;
  }
}

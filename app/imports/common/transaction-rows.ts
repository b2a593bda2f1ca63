// Reads the transactions of a file from elsewhere: of journals, which have a row for each line, of lists, which name the other
// side as the split account, and of IIF. Amounts are whole cents, debits above 0. What can't be read is named, never guessed.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { centsToDecimal } from '../../frame/common/money.ts';
import { type DecimalSign, findDecimalSign, parseWrittenAmount } from '../../frame/common/written-amounts.ts';
import { findDateFormat, parseCSVDate } from '../../frame/common/written-dates.ts';
import { areWrittenBelow, columnFinder, processExcelValue } from './file-values.ts';
import { leafOf } from './master-lists.ts';
import type { RawRecord } from './migration-answers.ts';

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

/** Names and paths of accounts in lower case, by which a file tells on which side it writes debits. */
export interface SideHints {
  receivable: readonly string[];
  payable: readonly string[];
  bank: readonly string[];
  /** All accounts of income, equity and debts. */
  growsWithCredits: readonly string[];
  costs: readonly string[];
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

/** A row as it stands in the file, with what could be read of it. */
export interface FileRow {
  place: number;
  /** As the file has them. */
  writtenDate: string;
  writtenAmount: string;
  date: string | null;
  due: string | null;
  type: string;
  num: string;
  /** The file's own number of the transaction, where it has one. */
  trans: string;
  name: string;
  memo: string;
  account: string;
  number: string;
  split: string;
  class: string;
  rep: string;
  cents: number | null;
  /** It has no date of its own, and goes on with the row above. */
  continues: boolean;
}

const headings = {
  due: ['due date'],
  accountType: ['account type'],
  date: ['date', 'transaction date', 'posting date', 'journal date', 'txn date'],
  trans: ['trans #', 'trans no', 'transaction id', 'journal id', 'journal number', 'journal no'],
  type: ['type', 'transaction type', 'txn type'],
  number: ['account number', 'account no', 'account no.', 'account #', 'account code'],
  split: ['split', 'split account', 'other account'],
  account: ['account', 'account name', 'distribution account', 'account full name'],
  num: [
    ...['num', 'no', 'no.', 'ref', 'ref no.', 'number', 'doc num', 'reference', 'check number', 'document number'],
    'invoice number',
  ],
  memo: ['memo/description', 'memo', 'description', 'line description', 'details'],
  class: ['class', 'class name'],
  rep: ['rep', 'sales rep', 'sales representative'],
  name: ['name', 'customer', 'vendor', 'payee', 'contact', 'source name'],
  debit: ['debit', 'debits'],
  credit: ['credit', 'credits'],
  amount: ['amount', 'net amount', 'total'],
} as const;
type Heading = keyof typeof headings;

/** Titles and a period stand above the headings of reports. */
const mostRowsAbove = 25;

function findColumns(cells: readonly string[]): Map<Heading, number> | null {
  const find = columnFinder(cells.filter((cell) => cell.trim() !== ''));
  const columns = new Map<Heading, number>();
  for (const [heading, names] of Object.entries(headings) as [Heading, readonly string[]][]) {
    const found = find(names);
    if (found !== null) columns.set(heading, cells.indexOf(found));
  }
  // Part of too many other headings to be looked for within them.
  const source = cells.findIndex((cell) => /^source$/i.test(cell.trim()));
  if (source >= 0 && !columns.has('type')) columns.set('type', source);
  const hasAmount = columns.has('amount') || (columns.has('debit') && columns.has('credit'));
  return columns.has('date') && hasAmount ? columns : null;
}

export const unreadableFile =
  'No transactions were found in this file. It needs a row of headings with a date, an account and an amount, or a debit and a credit.';

export class UnreadableFile extends Error {}

function* readTableRows(rows: readonly (readonly string[])[], hints: SideHints): Generator<FileRow[]> {
  const { lines, columns } = readTableLines(rows);
  const hasSides = columns.has('debit') && columns.has('credit');
  if (!hasSides) putDebitsAbove(lines, hints, columns.has('type'));
  yield* groupRows(lines);
}

export interface TableLines {
  /** Where the headings stand; a line's `place` counts from the row below. */
  top: number;
  columns: ReadonlyMap<Heading, number>;
  /** Null for rows that are no line. */
  lines: (FileRow | null)[];
}

/** Amounts are as the file writes them, on whichever side that is. */
export function readTableLines(rows: readonly (readonly string[])[]): TableLines {
  const top = rows.slice(0, mostRowsAbove).findIndex((cells) => findColumns(cells) !== null);
  if (top < 0) throw new UnreadableFile(unreadableFile);
  const columns = findColumns(rows[top]!)!;
  const hasSides = columns.has('debit') && columns.has('credit');
  const body = rows.slice(top + 1);
  const at = (cells: readonly string[], heading: Heading) => (cells[columns.get(heading) ?? -1] ?? '').trim();
  const readDay = dayReader(body.flatMap((cells) => [at(cells, 'date'), at(cells, 'due')]));
  const amountHeadings: Heading[] = hasSides ? ['debit', 'credit'] : ['amount'];
  const sign = findDecimalSign(
    (function* () {
      for (const cells of body) for (const heading of amountHeadings) yield at(cells, heading);
    })(),
  );
  const creditSide = hasSides && areWrittenBelow(body.map((cells) => at(cells, 'credit'))) ? -1 : 1;
  const sections: string[] = [];
  const lines: (FileRow | null)[] = body.map((cells, place) => {
    const date = at(cells, 'date');
    const first = at(cells, hasSides ? 'debit' : 'amount');
    const second = hasSides ? at(cells, 'credit') : '';
    if (!columns.has('account')) {
      // The names of accounts may stand in the very column of the dates, as may "Opening Balance".
      if (!/\d/.test(date) || /^total\b/i.test(date) || (readDay(date) === null && isAlone(cells))) {
        followSections(sections, cells);
        return null;
      }
      if (first === '' && second === '') return null;
    }
    const account = columns.has('account') ? at(cells, 'account') : sections.join(':');
    // Sums and headings name no account beside their amounts, and end what stands above them.
    if (!date && (account === '' || /^total\b/i.test(account))) return null;
    const [above, below] = [centsOf(first, sign), centsOf(second, sign)];
    return {
      place,
      writtenDate: date,
      // A credit is below 0 where debits and credits have columns of their own.
      writtenAmount: below ? `-${second}` : first || second,
      date: readDay(date),
      due: readDay(at(cells, 'due')),
      type: typeOfSource(at(cells, 'type')),
      num: at(cells, 'num'),
      name: at(cells, 'name'),
      memo: at(cells, 'memo'),
      account,
      split: at(cells, 'split'),
      trans: at(cells, 'trans'),
      number: at(cells, 'number'),
      class: at(cells, 'class'),
      rep: at(cells, 'rep'),
      cents: above === null || below === null ? null : above - creditSide * below,
      continues: date === '',
    };
  });
  return { top, columns, lines };
}

const isAlone = (cells: readonly string[]): boolean => cells.filter((cell) => cell.trim() !== '').length === 1;

/** Reports by account name it once, above its rows: 'Expenses', 'Rent', then 'Total Rent'. */
function followSections(sections: string[], cells: readonly string[]): void {
  const heading = cells.find((cell) => cell.trim() !== '')?.trim();
  if (heading === undefined) return;
  const [, ended = heading] = /^total(?:\s+for)?\s+(.+)$/i.exec(heading) ?? [];
  const place = ended === heading ? -1 : sections.lastIndexOf(ended);
  // What ends no section may be the heading of an account that is called "Total Care".
  if (place >= 0) sections.length = place;
  else if (isAlone(cells) && !/^(opening|beginning|closing|ending) balance$/i.test(heading)) sections.push(heading);
}

/** Null for what is no amount; an empty cell counts as nothing. */
function centsOf(text: string, sign: DecimalSign): number | null {
  return text === '' ? 0 : parseWrittenAmount(text, sign);
}

/** The order of day and month holds for the whole file. */
export function dayReader(dates: readonly string[]): (text: string) => string | null {
  const yearFirst = /^\d{4}\D/;
  const format = findDateFormat(dates.filter((date) => date !== '' && !yearFirst.test(date)).slice(0, 20_000));
  const known = new Map<string, string | null>();
  const read = (text: string): string | null => {
    if (/^\d{5}(\.\d+)?$/.test(text)) {
      const day = processExcelValue(Number(text));
      return isCalendarDate(day) ? day : null;
    }
    const day = text.replace(/[T ,]+\d{1,2}:\d{2}.*$/, '');
    if (/[a-z]{3}/i.test(day)) {
      const moment = new Date(`${day} UTC`);
      return Number.isNaN(moment.getTime()) ? null : moment.toISOString().slice(0, 10);
    }
    return parseCSVDate(day, yearFirst.test(day) ? 'YYYY-MM-DD' : format);
  };
  return (text) => {
    if (text === '') return null;
    let day = known.get(text);
    if (day === undefined) {
      day = read(text);
      known.set(text, day);
    }
    return day;
  };
}

/** What some products call the sources of their entries, in the words by which documents are known. */
const typesOfSources: Readonly<Record<string, string>> = {
  'receivable invoice': 'Invoice',
  'receivable payment': 'Payment',
  'receivable credit note': 'Credit Memo',
  'payable invoice': 'Bill',
  'payable payment': 'Bill Payment',
  'payable credit note': 'Vendor Credit',
  'manual journal': 'General Journal',
};

const typeOfSource = (written: string): string => typesOfSources[written.toLowerCase()] ?? written;

/** On which side transactions of a type stand on an account: 1 for debits, -1 for credits. */
const usualSides: readonly { type: RegExp; sides: Partial<Record<keyof SideHints, 1 | -1>> }[] = [
  { type: /^invoice$/, sides: { receivable: 1, growsWithCredits: -1 } },
  { type: /^(payment|receive payment|customer payment|credit memo)$/, sides: { receivable: -1 } },
  { type: /^(deposit|sales receipt|receive money)$/, sides: { bank: 1, growsWithCredits: -1 } },
  { type: /^bill$/, sides: { payable: -1 } },
  { type: /^(bill pmt|bill payment)/, sides: { payable: 1, bank: -1 } },
  { type: /^(check|paycheck|expense|cash expense|credit card (charge|expense)|spend money)/, sides: { bank: -1 } },
];

/**
 * Files with one column for amounts write debits above 0 or below, or whatever makes an account grow above. An invoice debits
 * the receivable and credits what was earned, a bill credits the payable, a check the bank: most of the file decides. Where
 * there is nothing of the kind, most of what was spent stands on the side of debits. Lists without types have debits above, as
 * our template has; but people also write there what came to the bank above, and what left it below.
 */
function putDebitsAbove(rows: readonly (FileRow | null)[], hints: SideHints, hasTypes: boolean): void {
  const names = new Map(Object.entries(hints).map(([kind, names]) => [kind, new Set<string>(names)]));
  const isIn = (kind: keyof SideHints, account: string) => {
    const name = account.toLowerCase();
    const known = names.get(kind)!;
    return (
      known.has(name) ||
      known.has(name.slice(name.lastIndexOf(':') + 1).trim()) ||
      ((kind === 'receivable' || kind === 'payable') && name.includes(kind))
    );
  };
  const votes = { ofDebits: 0, ofCredits: 0, ofCosts: 0, ofGrown: 0 };
  for (const row of rows) {
    if (!row?.cents) continue;
    const type = row.type.toLowerCase();
    const side = Math.sign(row.cents);
    if (isIn('costs', row.account)) votes.ofCosts += side;
    else if (isIn('growsWithCredits', row.account)) votes.ofGrown += side;
    const { sides = {} } = usualSides.find((each) => each.type.test(type)) ?? {};
    const kind = (Object.keys(sides) as (keyof SideHints)[]).find((kind) => isIn(kind, row.account));
    if (kind === undefined) continue;
    const grows = isIn('growsWithCredits', row.account) || isIn('payable', row.account);
    votes[grows ? 'ofCredits' : 'ofDebits'] += sides[kind]! * side;
  }
  const showsGrowth = votes.ofDebits > 0 && votes.ofCredits < 0;
  const sum = votes.ofDebits + votes.ofCredits || votes.ofCosts;
  const isBelow = hasTypes ? sum <= 0 : votes.ofCosts < 0 && votes.ofGrown > 0;
  for (const row of rows)
    if (row?.cents && (showsGrowth ? isIn('growsWithCredits', row.account) : isBelow)) row.cents *= -1;
}

const namesOfTypes: Readonly<Record<string, string>> = {
  BILLPMT: 'Bill Pmt -Check',
  'BILL REFUND': 'Bill Credit',
  'CASH SALE': 'Sales Receipt',
  CCARD: 'Credit Card Charge',
};

/** The layout of rows that came without their headings. */
const usualHeadings = 'TRNS TRNSID TRNSTYPE DATE ACCNT NAME CLASS AMOUNT DOCNUM MEMO'.split(' ');

function* readIIFRows(rows: readonly (readonly string[])[]): Generator<FileRow[]> {
  const tokens = ['TRNS', 'SPL'] as const;
  const columns = new Map<string, readonly string[]>(tokens.map((token) => [token, usualHeadings]));
  const body: { token: string; at: (name: string) => string }[] = [];
  for (const cells of rows) {
    const token = (cells[0] ?? '').trim();
    if (token.startsWith('!')) {
      const section = token.slice(1);
      // Lists may stand in the same file.
      const headers = cells.map((cell) => cell.trim());
      if (columns.has(section)) columns.set(section, headers);
    } else if (token === 'ENDTRNS' || columns.has(token)) {
      const names = columns.get(token) ?? [];
      body.push({ token, at: (name) => (cells[names.indexOf(name)] ?? '').replace(/^"|"$/g, '').trim() });
    }
  }
  const readDay = dayReader(body.map(({ at }) => at('DATE')));
  const sign = findDecimalSign(body.map(({ at }) => at('AMOUNT')));
  let group: FileRow[] = [];
  let placed = 0;
  for (const { token, at } of body) {
    if (token !== 'SPL') {
      if (group.length > 0) yield group;
      group = [];
    }
    if (token === 'ENDTRNS' || (token === 'SPL' && group.length === 0)) continue;
    const code = at('TRNSTYPE');
    const type = namesOfTypes[code] ?? code.toLowerCase().replace(/\b[a-z]/g, (letter) => letter.toUpperCase());
    const [date, num, name, memo, account] = ['DATE', 'DOCNUM', 'NAME', 'MEMO', 'ACCNT'].map(at) as [
      string,
      string,
      string,
      string,
      string,
    ];
    group.push({
      place: group.length === 0 ? placed++ : placed,
      writtenDate: date,
      writtenAmount: at('AMOUNT'),
      date: readDay(date),
      due: readDay(at('DUEDATE')),
      ...{ type, num, name, memo, account, number: '', split: '', trans: at('TRNSID') },
      ...{ class: at('CLASS'), rep: at('REP') },
      cents: centsOf(at('AMOUNT'), sign),
      continues: token === 'SPL',
    });
  }
  if (group.length > 0) yield group;
}

const isJournal = (type: string): boolean => /^(general )?journal( entry)?$/i.test(type);

/** What rows of one transaction share. Rows that have nothing but a date share their text as well. */
const keyOfRow = ({ date, type, num, trans, memo }: FileRow): string =>
  JSON.stringify([date, type, num, trans, type || num || trans ? '' : memo]);

const belongsToSameJournalEntry = (base: FileRow, row: FileRow): boolean =>
  base.num === row.num && base.date === row.date && keyOfRow(base) === keyOfRow(row);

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

/** What doesn't balance may continue elsewhere in the file, as in reports by account. */
function* groupRows(rows: readonly (FileRow | null)[]): Generator<FileRow[]> {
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
const isManifold = (split: string): boolean => /^-split-$/i.test(split);

const balanceOf = (rows: readonly FileRow[]): number => rows.reduce((sum, row) => sum + (row.cents ?? 0), 0);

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

// Reads tables of transactions, whose headings every product calls otherwise: journals, lists, and reports by account.
import { findDecimalSign } from '../../frame/common/written-amounts.ts';
import { areWrittenBelow, centsOf, columnFinder, dayReader, mostRowsAbove } from './file-values.ts';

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

// The two reports that list the transactions of each customer and vendor, with the true dates of invoices and bills.
import { centsToNumber } from '../../frame/common/money.ts';
import { findDecimalSign } from '../../frame/common/written-amounts.ts';
import { centsOf, dayReader, mostRowsAbove } from './file-values.ts';

export interface ListedTransaction {
  type: string;
  /** 'YYYY-MM-DD' */
  date: string;
  num: string;
  name: string;
  item: string;
  account: string;
  accountNumber: string | null;
  amount: number;
  memo: string;
}

/** '1200 · Rent': programs that number accounts write both with a dot between them. */
export const QB_ACCOUNT_PREFIX_RE = /^([\w.-]*\d[\w.-]*)\s*·\s*(.+)$/;

export function parseQBAccountString(text: string | null | undefined): {
  number: string | null;
  name: string;
  full: string;
} {
  const full = (text ?? '').trim();
  const [, number, name] = QB_ACCOUNT_PREFIX_RE.exec(full) ?? [];
  return name === undefined ? { number: null, name: full, full } : { number: number!, name: name.trim(), full };
}

type Field = 'type' | 'date' | 'num' | 'name' | 'item' | 'account' | 'split' | 'amount' | 'debit' | 'credit' | 'memo';

const headings: Record<Field, readonly string[]> = {
  type: ['type', 'transaction type'],
  date: ['date', 'transaction date'],
  num: ['num', 'no.', 'number', 'ref #'],
  name: ['name', 'source name', 'customer', 'vendor', 'customer full name', 'vendor name'],
  item: ['item', 'product/service', 'product/service full name'],
  account: ['account', 'account full name', 'distribution account'],
  split: ['split', 'item split account', 'split account'],
  amount: ['amount'],
  debit: ['debit'],
  credit: ['credit'],
  memo: ['memo', 'memo/description', 'description'],
};

const text = (cell: string | undefined): string => (cell ?? '').trim();

export interface ReadTransactionList {
  transactions: ListedTransaction[];
  /** Why rows were left out, by name. */
  unread: string[];
}

/** Null when the rows are none of the two reports. */
export function readTransactionList(rows: readonly (readonly string[])[]): ReadTransactionList | null {
  const top = findHeadings(rows);
  if (top < 0) return null;
  const cellOf = cellReader(rows[top]!);
  const found = groupedRows(rows.slice(top + 1), cellOf);
  const readDay = dayReader(found.map(({ row }) => cellOf(row, 'date')));
  const written = amountFields.flatMap((field) => found.map(({ row }) => cellOf(row, field)));
  const sign = findDecimalSign(written.filter(Boolean));
  const unread: string[] = [];
  const transactions = found.flatMap(({ row, group }) => {
    const date = readDay(cellOf(row, 'date'));
    const amounts = amountFields.map((field) => centsOf(cellOf(row, field), sign));
    const wrong = date ? amountFields[amounts.indexOf(null)] : 'date';
    if (!date || wrong) {
      const who = cellOf(row, 'name') || group || 'a row';
      unread.push(`The ${date ? 'amount' : 'date'} "${cellOf(row, wrong!)}" of ${who} can't be read`);
      return [];
    }
    const [amount, debit, credit] = amounts as [number, number, number];
    // The report's own account is the receivable or payable; what was sold or bought stands on the other side.
    const other = cellOf(row, 'split');
    const { number, name } = parseQBAccountString(other && !/^-?split/i.test(other) ? other : cellOf(row, 'account'));
    return {
      type: cellOf(row, 'type'),
      date,
      num: cellOf(row, 'num'),
      name: cellOf(row, 'name') || group,
      item: cellOf(row, 'item'),
      account: name,
      accountNumber: number,
      amount: centsToNumber(amount || debit - credit),
      memo: cellOf(row, 'memo'),
    };
  });
  return { transactions, unread };
}

/**
 * Whether these are the transactions of customers or vendors, one row for each. The history has all of them too, but rows that
 * don't name their customer can't be known again there.
 */
export function isListByParty(rows: readonly (readonly string[])[]): boolean {
  const top = findHeadings(rows);
  if (top < 0) return false;
  if (rows.slice(0, top).some((row) => row.some((cell) => titleOfList.test(text(cell))))) return true;
  const headingRow = rows[top]!;
  if (hasHeading(headingRow, 'name') || !hasHeading(headingRow, 'account')) return false;
  const cellOf = cellReader(headingRow);
  const found = groupedRows(rows.slice(top + 1), cellOf);
  const ofParties = found.filter(({ row, group }) => {
    const [heading, account] = [group.toLowerCase(), cellOf(row, 'account').toLowerCase()];
    // Reports by account have headings too, which may leave out its number or its parents.
    return heading !== '' && !heading.includes(account) && !account.includes(heading);
  });
  return ofParties.length > found.length / 2;
}

const titleOfList = /^transaction list by (customer|vendor|supplier)\b/i;

const amountFields = ['amount', 'debit', 'credit'] as const;

const hasHeading = (row: readonly string[], field: Field): boolean =>
  row.some((cell) => headings[field].includes(text(cell).toLowerCase()));

const findHeadings = (rows: readonly (readonly string[])[]): number =>
  rows.slice(0, mostRowsAbove).findIndex((row) => hasHeading(row, 'type') && hasHeading(row, 'date'));

type CellReader = (row: readonly string[], field: Field) => string;

function cellReader(headingRow: readonly string[]): CellReader {
  const columns = headingRow.map((cell) => text(cell).toLowerCase());
  return (row, field) => text(row[columns.findIndex((column) => headings[field].includes(column))]);
}

/** Each row with the name that stands above it: reports write it once for all transactions of a customer or vendor. */
function groupedRows(rows: readonly (readonly string[])[], cellOf: CellReader) {
  let group = '';
  const found: { row: readonly string[]; group: string }[] = [];
  for (const row of rows) {
    if (cellOf(row, 'date') && cellOf(row, 'type')) found.push({ row, group });
    else {
      const [name = '', ...others] = row.map(text).filter(Boolean);
      // Sums stand beside their name, which tells them from a customer who is called "Total Care".
      if (name && others.length === 0) group = name;
    }
  }
  return found;
}

// The two reports that list the transactions of each customer and vendor, with the true dates of invoices and bills.
import { centsToNumber } from '../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../frame/common/written-amounts.ts';
import { dayReader } from './transaction-rows.ts';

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

/** Both reports group the rows below each customer or vendor. Null when the rows are none of them. */
export function readTransactionList(rows: readonly (readonly string[])[]): ReadTransactionList | null {
  const isHeading = (row: readonly string[], field: Field) =>
    row.some((cell) => headings[field].includes(cellName(cell)));
  const headingIndex = rows.findIndex((row) => isHeading(row, 'type') && isHeading(row, 'date'));
  if (headingIndex < 0) return null;
  const columns = rows[headingIndex]!.map(cellName);
  const cellOf = (row: readonly string[], field: Field) =>
    text(row[columns.findIndex((column) => headings[field].includes(column))]);

  let group = '';
  const found: { row: readonly string[]; group: string }[] = [];
  for (const row of rows.slice(headingIndex + 1)) {
    if (cellOf(row, 'date') && cellOf(row, 'type')) found.push({ row, group });
    else {
      const [name = '', ...others] = row.map(text).filter(Boolean);
      // Sums stand beside their name, which tells them from a customer who is called "Total Care".
      if (name && others.length === 0) group = name;
    }
  }

  const readDay = dayReader(found.map(({ row }) => cellOf(row, 'date')));
  const written = amountFields.flatMap((field) => found.map(({ row }) => cellOf(row, field)));
  const sign = findDecimalSign(written.filter(Boolean));
  const centsOf = (row: readonly string[], field: Field) =>
    cellOf(row, field) ? parseWrittenAmount(cellOf(row, field), sign) : 0;
  const unread: string[] = [];
  const transactions = found.flatMap(({ row, group }) => {
    const date = readDay(cellOf(row, 'date'));
    const amounts = amountFields.map((field) => centsOf(row, field));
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

const amountFields = ['amount', 'debit', 'credit'] as const;

const cellName = (cell: string): string => cell.trim().toLowerCase();

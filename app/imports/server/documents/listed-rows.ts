// Rows of the lists by customer and by vendor, as the page sends them.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { toCents } from '../../../frame/common/money.ts';
import { findDecimalSign, parseWrittenAmount } from '../../../frame/common/written-amounts.ts';
import { findDateFormat, parseCSVDate } from '../../../frame/common/written-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { textOf } from '../../common/master-lists.ts';
import type { PartyType } from '../finders/parties.ts';
import { documentTypes } from './source-types.ts';

/**
 * Turns the raw rows of a customer or vendor list into typed ones, groups them into documents and
 * tells which role each document plays. Reading comes first, because grouping compares the texts
 * and dates that it has made uniform. A single unreadable date or amount refuses the whole list,
 * so nothing is taken from half of it.
 */
export interface ListedRow {
  kind: PartyType;
  type: string;
  date: string;
  num: string;
  name: string;
  item: string;
  account: string;
  accountNumber: string;
  memo: string;
  cents: number;
}

export function readListedRows(given: unknown, kind: PartyType): ListedRow[] {
  if (given === undefined || given === null) return [];
  if (!Array.isArray(given)) throw badRequest(`${kind}Transactions must be a list`);
  const rows = given.map(fieldsOf);
  // Date format and decimal sign are each settled once from the whole column, since one value
  // alone can be ambiguous: 03/04/2024 fits two orders of day and month.
  const format = findDateFormat(rows.map((row) => textOf(row.date)));
  const sign = findDecimalSign(rows.map((row) => textOf(row.amount)));
  return rows.map((row) => {
    const text = (name: string) => textOf(row[name]);
    // A date that begins with four digits and a separator is read year first, whatever the rest of
    // the column suggests.
    const date = parseCSVDate(text('date'), /^\d{4}\D/.test(text('date')) ? 'YYYY-MM-DD' : format);
    if (!date) throw badRequest(`The date "${text('date')}" of ${text('name') || 'a row'} can't be read`);
    // Numbers skip the parsing of text, so the decimal sign found above can't distort them. An
    // empty amount counts as zero.
    const cents =
      typeof row.amount === 'number' ? toCents(row.amount) : parseWrittenAmount(text('amount') || '0', sign);
    if (cents === null) throw badRequest(`The amount "${text('amount')}" of ${text('name') || 'a row'} can't be read`);
    // The names must stand in the same order as the variables they fill; the cast hides a mix-up
    // from the type checker.
    const [type, num, name, item, account, accountNumber, memo] = (
      ['type', 'num', 'name', 'item', 'account', 'accountNumber', 'memo'] as const
    ).map(text) as [string, string, string, string, string, string, string];
    return { kind, date, cents, type, num, name, item, account, accountNumber, memo };
  });
}

/** A document has a row for each of its lines, or one for its total. */
export const groupListedRows = (rows: readonly ListedRow[]): ListedRow[][] => [
  ...Map.groupBy(rows, ({ kind, type, date, num, name }) => JSON.stringify([kind, type, date, num, name])).values(),
];

export type ListedRole = 'invoice' | 'bill' | 'payment' | 'billPayment';

/** Everything else in the lists, such as journal entries, comes with the history alone. */
export function roleOf({ kind, type }: ListedRow): ListedRole | null {
  // Types match as a whole but regardless of case.
  const isOneOf = (types: readonly string[]) => types.some((each) => each.toLowerCase() === type.toLowerCase());
  if (kind === 'vendor')
    return isOneOf(documentTypes.bills) ? 'bill' : isOneOf(documentTypes.billPayments) ? 'billPayment' : null;
  if (isOneOf([...documentTypes.invoices, 'Statement Charge'])) return 'invoice';
  // Credit memos count as payments here, as they too lower what a customer owes; paymentOf tells
  // them apart by their method.
  return isOneOf([...documentTypes.invoicePayments, 'Credit Memo']) ? 'payment' : null;
}

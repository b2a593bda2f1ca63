// The transactions of an IIF file: a row for the first line of each, rows for the others, and one that ends it.
import { findDecimalSign } from '../../frame/common/written-amounts.ts';
import { centsOf, dayReader } from './file-values.ts';
import type { FileRow } from './transaction-tables.ts';

/**
 * Codes whose names differ from the general rule below, which only puts capitals at the starts of
 * words: 'GENERAL JOURNAL' becomes 'General Journal' without an entry here.
 */
const namesOfTypes: Readonly<Record<string, string>> = {
  BILLPMT: 'Bill Pmt -Check',
  'BILL REFUND': 'Bill Credit',
  'CASH SALE': 'Sales Receipt',
  CCARD: 'Credit Card Charge',
};

/** The layout of rows that came without their headings. */
const usualHeadings = 'TRNS TRNSID TRNSTYPE DATE ACCNT NAME CLASS AMOUNT DOCNUM MEMO'.split(' ');

export function* readIIFRows(rows: readonly (readonly string[])[]): Generator<FileRow[]> {
  const tokens = ['TRNS', 'SPL'] as const;
  // Both kinds of rows start with the usual headings, until a heading row of their own replaces
  // them.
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
      // Each row keeps the headings in force when it was met, so a later heading row does not
      // change it. A heading that is missing gives index -1 and therefore ''.
      body.push({ token, at: (name) => (cells[names.indexOf(name)] ?? '').replace(/^"|"$/g, '').trim() });
    }
  }
  // The dates and amounts of the whole file are collected before any is converted, since how one
  // is written may only be clear from the others. No group comes out before all rows are read.
  const readDay = dayReader(body.map(({ at }) => at('DATE')));
  const sign = findDecimalSign(body.map(({ at }) => at('AMOUNT')));
  let group: FileRow[] = [];
  let placed = 0;
  for (const { token, at } of body) {
    // Any row but SPL closes the open group, so a TRNS row also ends a transaction that lacks its
    // ENDTRNS.
    if (token !== 'SPL') {
      if (group.length > 0) yield group;
      group = [];
    }
    // An SPL row with no TRNS row before it belongs to no transaction and is dropped.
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
  // The last transaction may lack its ENDTRNS too.
  if (group.length > 0) yield group;
}

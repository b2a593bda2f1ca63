// Transactions in the tab-separated files of an older desktop program: headings begin with "!", and the first row of each
// transaction is that of the account.
import Papa from 'papaparse';
import type { TwoColumnLine } from '../../../common/files/statements.ts';
import { amountReader, dayReader, refuseUnreadable, twoColumns } from './written-lines.ts';

export function parseIif(text: string): TwoColumnLine[] {
  const { data: rows } = Papa.parse<string[]>(text, { delimiter: '\t' });
  let headings: string[] = [];
  const records: Map<string, string>[] = [];
  for (const [token = '', ...cells] of rows) {
    // Cells pair with headings by their place, the first cell of both rows being cut off, so a
    // later !TRNS row changes the layout for the records after it. Rows with another first cell,
    // such as SPL, are passed over.
    if (token === '!TRNS') headings = cells;
    else if (token === 'TRNS')
      records.push(new Map(headings.map((heading, index) => [heading.trim(), cells[index]?.trim() ?? ''])));
  }
  const texts = (name: string) => records.map((record) => record.get(name) ?? '');
  // Both readers are made from the whole column, so all records must be gathered before the first
  // one is converted.
  const [readAmount, readDay] = [amountReader(texts('AMOUNT')), dayReader(texts('DATE'))];
  return records.flatMap((record) => {
    const field = (name: string) => record.get(name) ?? '';
    const cents = readAmount(field('AMOUNT'));
    // Zero is an amount and passes; null, a text that could not be read, is refused together with
    // its day.
    if (cents === null) return refuseUnreadable(field('AMOUNT'), field('DATE'));
    return {
      date: readDay(field('DATE')),
      description: field('MEMO') || `QB ${field('TRNSTYPE')}`,
      reference: field('DOCNUM'),
      ...(/^\d+$/.test(field('DOCNUM')) && { checkNumber: field('DOCNUM') }),
      memo: field('MEMO'),
      ...twoColumns(cents),
      entity: field('NAME'),
      reconciled: field('CLEAR') === 'R',
      ...(field('ACCNT') && { account: field('ACCNT') }),
    };
  });
}

// Files in the Quicken Interchange Format: a field on each line, named by its first letter, and "^" after each record.
import { sanitizeString } from '../../../../frame/common/field-rules.ts';
import type { TwoColumnLine } from '../../../common/files/statements.ts';
import {
  amountReader,
  dayReader,
  extractEntityFromDescription,
  refuseUnreadable,
  twoColumns,
} from './written-lines.ts';

type Field = 'D' | 'T' | 'U' | 'P' | 'M' | 'N' | 'C';

export function parseQif(text: string): TwoColumnLine[] {
  const records = readRecords(text).filter((record) => record.has('D') && (record.has('T') || record.has('U')));
  const hasSeveral = new Set(records.map((record) => record.get('account'))).size > 1;
  const amountOf = (record: Map<string, string>) => record.get('T') ?? record.get('U') ?? '';
  const readAmount = amountReader(records.map(amountOf));
  const readDay = dayReader(records.map((record) => record.get('D')!));
  return records.flatMap((record) => {
    const field = (name: Field) => sanitizeString(record.get(name) ?? '');
    const cents = readAmount(amountOf(record));
    if (cents === null) return refuseUnreadable(amountOf(record), field('D'));
    return {
      date: readDay(field('D')),
      description: field('P') || 'QIF Transaction',
      reference: field('N'),
      // Words such as "ATM" or "Deposit" stand there, too.
      ...(/^\d+$/.test(field('N')) && { checkNumber: field('N') }),
      memo: field('M'),
      ...twoColumns(cents),
      entity: extractEntityFromDescription(field('P')),
      reconciled: ['R', '*'].includes(field('C')),
      ...(hasSeveral && { account: sanitizeString(record.get('account') ?? '') }),
    };
  });
}

const bankSection = /^Type:(?:Bank|Cash|CCard|Oth [AL])$/i;

/** Those of accounts at banks. Lists of accounts, categories and shares have records of the same form. */
function readRecords(text: string): Map<string, string>[] {
  const records: Map<string, string>[] = [];
  let record = new Map<string, string>();
  let section = 'Type:Bank';
  let account = '';
  const close = () => {
    // The lines of an account follow its name.
    if (/^Account\b/i.test(section)) account = record.get('N') ?? account;
    else if (bankSection.test(section) && record.size > 0) records.push(record.set('account', account));
    record = new Map();
  };
  for (const line of text.split(/\r\n|\r|\n/)) {
    const written = line.trim();
    if (written.startsWith('!')) {
      close();
      if (!/^!(?:Option|Clear):/i.test(written)) section = written.slice(1);
    } else if (written === '^') close();
    // The first one counts: the parts of a split record repeat some letters.
    else if (written && !record.has(written[0]!)) record.set(written[0]!, written.slice(1));
  }
  close();
  return records;
}

// Files in the Open Financial Exchange format, which banks offer as QFX and QBO. Older ones leave out the end of each value.
import { Parser } from 'htmlparser2';
import { isCalendarDate } from '../../../../frame/common/dates.ts';
import { sanitizeString } from '../../../../frame/common/field-rules.ts';
import { centsToNumber } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import type { SignedLine } from '../../../common/files/statements.ts';
import { amountReader, refuseUnreadable } from './written-lines.ts';

/** The values of a transaction by the names of their elements. */
type OfxRecord = Record<string, string>;

export function parseOfx(text: string): SignedLine[] {
  if (!text.trim()) throw badRequest('Invalid QBO file: File is empty');
  if (!/OFXHEADER|<OFX>/i.test(text))
    throw badRequest('Invalid QBO file: File does not appear to be a valid OFX/QBO file (missing OFX header)');
  const records = parseOFXContent(text);
  const readAmount = amountReader(records.map((record) => record.TRNAMT ?? ''));
  return records.map((record) => {
    const cents = readAmount(record.TRNAMT ?? '');
    if (cents === null) refuseUnreadable(record.TRNAMT ?? '', record.DTPOSTED ?? '');
    return convertOFXTransaction(record, cents ?? 0);
  });
}

function convertOFXTransaction(record: OfxRecord, cents: number): SignedLine {
  const { NAME: name = record.PAYEE ?? '', MEMO: memo = '', TRNTYPE: type = '', FITID: id = '' } = record;
  const { CHECKNUM: checkNumber = '', DTPOSTED: posted = record.DTUSER ?? '', ACCTID: account = '' } = record;
  const amount = centsToNumber(cents);
  const size = Math.abs(amount);
  return {
    date: parseOFXDate(posted),
    description: [name, memo === name ? '' : memo].filter(Boolean).join(' - ') || type || 'Transaction',
    amount,
    absoluteAmount: size,
    debit: cents < 0 ? size : 0,
    credit: cents < 0 ? 0 : size,
    reference: id || checkNumber,
    type,
    checkNumber,
    memo,
    ...(id && { bankId: id }),
    ...(type && { kind: type }),
    ...(account && { account: account.slice(-4) }),
  };
}

/** The posted transactions. Pending ones have an element of their own, and change until they are posted. */
export function parseOFXContent(text: string): OfxRecord[] {
  const records: OfxRecord[] = [];
  let record: OfxRecord | null = null;
  let account = '';
  let element = '';
  let value = '';
  const closeValue = () => {
    const written = sanitizeString(value);
    if (element === 'ACCTID' && !record) account = written;
    // What a transfer says of the other account stands deeper, and later.
    else if (record && element && written) record[element] ??= written;
    element = '';
    value = '';
  };
  const parser = new Parser(
    {
      onopentagname(name) {
        closeValue();
        element = name.toUpperCase();
        if (element !== 'STMTTRN') return;
        record = account ? { ACCTID: account } : {};
        records.push(record);
      },
      ontext(part) {
        value += part;
      },
      onclosetag(name) {
        closeValue();
        if (name.toUpperCase() === 'STMTTRN') record = null;
      },
    },
    { xmlMode: true, decodeEntities: true },
  );
  parser.end(text.slice(Math.max(0, text.search(/<OFX>/i))));
  return records;
}

/** The day that the file writes, whatever the time and its zone; other texts stay as they are. */
export function parseOFXDate(text: string): string {
  const [, year, month, day] =
    /^(\d{4})(\d{2})(\d{2})/.exec(text) ??
    /^(\d{4})[-.](\d{2})[-.](\d{2})/.exec(text) ??
    reorder(/^(\d{1,2})\/(\d{1,2})\/(\d{4})/.exec(text), 3, 1, 2) ??
    reorder(/^(\d{2})\.(\d{2})\.(\d{4})/.exec(text), 3, 2, 1) ??
    /^(\d{4})(\d{2})(\d{2})/.exec(text.replace(/\D/g, '')) ??
    [];
  const date = [year, month?.padStart(2, '0'), day?.padStart(2, '0')].join('-');
  return isCalendarDate(date) ? date : text;
}

const reorder = (match: RegExpExecArray | null, ...places: number[]) =>
  match && ['', ...places.map((place) => match[place]!)];

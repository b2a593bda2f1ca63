// Bank lines in CSV files and spreadsheets. Each bank has its own columns, which are known by their headings, or by what
// stands in them where there are none.
import { centsToNumber } from '../../../../frame/common/money.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import type { TwoColumnLine } from '../../../common/files/statements.ts';
import { type SignedRow, type SignMark, settleSigns } from '../statement-signs.ts';
import {
  amountReader,
  dayReader,
  extractEntityFromDescription,
  refuseUnreadable,
  twoColumns,
} from './written-lines.ts';

/** By words of the headings; each heading serves the first field that wants it. */
const headings = {
  date: /^(?!.*\b(?:trans(?:action)?|value|effective|started)\b).*\b(?:date|datetime|posted)\b/,
  otherDate: /\bdate\b|^day$|^created\b/,
  balance: /\bbalance\b/,
  debit: /^(?!.*\bcredit).*\b(?:debits?|withdrawals?|paid out|money out|charges?|spent|payments)\b/,
  credit: /^(?!.*\bdebit).*\b(?:credits?|deposits?|paid in|money in|received|receipts)\b/,
  // Beside a fee it is what is left, or gone, with it.
  wholeAmount: /^(?:net(?: amount)?|total amount)$/,
  // Some banks call it by the currency.
  amount:
    /^(?!.*\b(?:orig(?:inal)?|instructed|local|foreign|exchange|fee|tax|tip)\b).*\b(?:amount|amt|sum|value|net)\b|^cad ?\$$/,
  otherAmount: /^usd? ?\$$/,
  checkNumber: /\b(?:che(?:ck|que)|chk|slip)\b/,
  direction: /^(?!account\b).*\b(?:debit.*credit|credit.*debit|dr ?\/ ?cr|type|indicator)\b/,
  account: /^(?:source |bank )?account(?: ?(?:number|no|nr|id|#))?\.?$/,
  fee: /^fees?$/,
  currency: /^currency$/,
  // People who share a card have numbers of their own, but one statement.
  cardHolder: /\bcard ?(?:member|holder)\b/,
  memo: /\b(?:memo|notes?|extended|additional|comment)\b/,
  status: /^(?:transaction )?(?:status|state)$/,
  secondDescription: /\bdescription 2\b/,
  description: /\b(?:description|payee|merchant|narrative)\b/,
  name: /^(?!.*\baccount\b).*\b(?:name|details?|particulars|text)\b|^counter ?party$/,
  otherDescription: /\btransaction\b(?! id)/,
  bankId: /\b(?:fitid|transaction id|reference|ref|id)\b/,
};
type Field = keyof typeof headings;
type Columns = Partial<Record<Field, number>>;

/** The bank's name, the account and a period may stand above the headings. */
const mostRowsAbove = 25;

export function parseTable(table: readonly (readonly string[])[], hasHeader: boolean): TwoColumnLine[] {
  // An apostrophe tells spreadsheets that a number is a text.
  const rows = table.map((row) => row.map((cell) => cell.trim().replace(/^'(.*?)'?$/, '$1')));
  const top = hasHeader ? rows.slice(0, mostRowsAbove).findIndex((row) => isWhole(findColumns(row))) : -1;
  const below = rows.slice(top + 1).filter((row) => row.some(Boolean));
  // Headings in another language, too, stand above the first row with a day and an amount.
  const isAmount = (cell: string) => looksLikeAmount(cell) && !looksLikeDay(cell);
  const first = top < 0 ? below.findIndex((row) => row.some(looksLikeDay) && row.some(isAmount)) : 0;
  const lines = below.slice(Math.max(first, 0));
  const columns = top < 0 ? guessColumns(lines) : findColumns(rows[top]!);
  if (!isWhole(columns))
    throw badRequest('No bank lines were found in this file. It needs columns with a date and an amount.');
  return readRows(lines, columns);
}

const isWhole = (columns: Columns): boolean =>
  (columns.date ?? columns.otherDate) !== undefined &&
  [columns.wholeAmount, columns.amount, columns.debit, columns.credit].some((column) => column !== undefined);

/** A 'Value Date' is no value. */
const isForDays = (field: Field) => field === 'date' || field === 'otherDate';

function findColumns(row: readonly string[]): Columns {
  const names = row.map((cell) =>
    cell
      .replace(/([a-z])([A-Z])/g, '$1 $2')
      .toLowerCase()
      .replaceAll('_', ' '),
  );
  const taken: Columns = {};
  for (const [field, words] of Object.entries(headings) as [Field, RegExp][]) {
    const place = names.findIndex(
      (name, index) =>
        words.test(name) && (isForDays(field) || !/ date$/.test(name)) && !Object.values(taken).includes(index),
    );
    if (place >= 0) taken[field] = place;
  }
  return taken;
}

const looksLikeDay = (text: string) => /^\d{1,4}[/.-]\d{1,2}[/.-]\d{1,4}(?:[ T].*)?$/.test(text);
const hasDecimals = (text: string) => /^[^\p{L}]*[.,]\d{2}\)?-?$/u.test(text);
const looksLikeAmount = (text: string) => /^[-+(]?\s?\p{Sc}?\s?-?[\d.,' ]*\d\)?-?$/u.test(text);

/** Without headings: days, then texts, and the first column in which nothing but amounts with decimals stand. */
function guessColumns(rows: readonly (readonly string[])[]): Columns {
  const sample = rows.slice(0, 50);
  const places = Array.from({ length: Math.max(0, ...sample.map((row) => row.length)) }, (_, place) => place);
  const filled = (place: number) => sample.map((row) => row[place] ?? '').filter(Boolean);
  const date = places.find((place) => filled(place).length > 0 && filled(place).every(looksLikeDay));
  const amounts = places.filter(
    (place) =>
      filled(place).every(looksLikeAmount) && filled(place).some(hasDecimals) && !filled(place).every(looksLikeDay),
  );
  const told = (place: number) => [...new Set(filled(place))].join('').length;
  const [description] = places
    .filter((place) => !amounts.includes(place) && !filled(place).every(looksLikeDay))
    .sort((one, other) => told(other) - told(one));
  // Two columns that are never both filled are one for each direction.
  const [first, second, third] = amounts;
  const isEither = second !== undefined && sample.every((row) => !row[first!] || !row[second]);
  return {
    ...(date !== undefined && { date }),
    ...(description !== undefined && { description }),
    ...(first !== undefined && (isEither ? { debit: first, credit: second } : { amount: first })),
    ...((isEither ? third : second) !== undefined && { balance: isEither ? third! : second! }),
  };
}

/** What the amounts are marked with: 'CR', 'DR' or a minus. */
function marksOf(amounts: readonly string[], readAmount: (text: string) => number | null): Set<SignMark> {
  return new Set(
    amounts.flatMap((text) => {
      const mark = /[CD]R$/i.exec(text)?.[0].toUpperCase() as SignMark | undefined;
      return mark ?? ((readAmount(text) ?? 0) < 0 ? '-' : []);
    }),
  );
}

const outwards = /\b(?:d|dr|debits?|withdrawals?|out|checks?|fees?|charges?|purchases?)\b/i;
const inwards = /\b(?:c|cr|credits?|deposits?|in|interest|refunds?)\b/i;

function signByKind(cents: number, kind: string): Pick<SignedRow, 'cents' | 'isSignGuessed'> {
  const [isOut, isIn] = [outwards.test(kind), inwards.test(kind)];
  // 'Credit card purchase' names both.
  return { cents: isOut && !isIn ? 0 - cents : cents, isSignGuessed: isOut === isIn };
}

/** What the bank hasn't posted changes its amount when it does, or never comes. */
const notPosted = /\b(?:pending|processing|declined|denied|failed|cancell?ed|reverted)\b/i;

const toNumber = (cents: number | null) => (cents === null ? null : centsToNumber(cents));

/** Banks that write what went out below zero in its own column, too, don't mean a reversal. */
function usualSign(amounts: readonly number[]): 1 | -1 {
  const below = amounts.filter((cents) => cents < 0).length;
  return below > amounts.filter((cents) => cents > 0).length ? -1 : 1;
}

/** Some banks take a fee beyond the amount: the balances tell. */
function withFees<Row extends SignedRow & { fee: number }>(rows: readonly Row[]): readonly Row[] {
  const isBeyond = ({ cents, fee, balance }: Row, before: Row | undefined) =>
    fee !== 0 && balance !== null && before?.balance != null && balance - before.balance === cents - fee;
  const isTold = rows.some((row, index) => isBeyond(row, rows[index - 1]) || isBeyond(row, rows[index + 1]));
  return isTold ? rows.map((row) => ({ ...row, cents: row.cents - row.fee })) : rows;
}

function readRows(rows: readonly (readonly string[])[], columns: Columns): TwoColumnLine[] {
  const cell = (row: readonly string[], field: Field) => row[columns[field] ?? -1] ?? '';
  const dayOf = (row: readonly string[]) =>
    (cell(row, 'date') || cell(row, 'otherDate')).replace(/[T ,]+\d{1,2}:\d{2}.*$/, '');
  const amounts =
    columns.fee === undefined
      ? (['amount', 'otherAmount', 'wholeAmount'] as const)
      : (['wholeAmount', 'amount', 'otherAmount'] as const);
  const amountOf = (row: readonly string[]) => amounts.map((field) => cell(row, field)).find(Boolean) ?? '';
  const moved = (row: readonly string[]) => [amountOf(row), cell(row, 'debit'), cell(row, 'credit')];
  const readAmount = amountReader(rows.flatMap(moved));
  const days = rows.map(dayOf);
  // Nobody writes months first with points in between.
  const readDay = dayReader(days, days.every((day) => !day || /^\d+\.\d+\.\d+$/.test(day)) ? 'day' : 'month');
  const marks = marksOf(rows.map(amountOf), readAmount);
  const [debitSign, creditSign] = (['debit', 'credit'] as const).map((field) =>
    usualSign(rows.map((row) => readAmount(cell(row, field)) ?? 0)),
  );
  const signOf = (row: readonly string[]): Pick<SignedRow, 'cents' | 'isSignGuessed'> | null => {
    const [amount, debit, credit] = moved(row).map(readAmount);
    if (debit || credit)
      return { cents: (credit ?? 0) * creditSign! - (debit ?? 0) * debitSign!, isSignGuessed: false };
    const cents = amount ?? debit ?? credit ?? null;
    if (cents === null) return null;
    if (cents <= 0 || marks.has('-') || /\+|[CD]R$/i.test(amountOf(row))) return { cents, isSignGuessed: false };
    return signByKind(cents, cell(row, 'direction').replaceAll('_', ' '));
  };
  const signed = rows.flatMap((row) => {
    // Sums and notes below the lines have no day.
    if (!/\d/.test(dayOf(row)) || notPosted.test(cell(row, 'status'))) return [];
    const sign = signOf(row);
    if (!sign) return refuseUnreadable(moved(row).join(' '), dayOf(row));
    const told = ['description', 'name', 'otherDescription', 'memo', 'direction'] as const;
    const texts = [told.map((field) => cell(row, field)).find(Boolean), cell(row, 'secondDescription')];
    const description = texts.filter(Boolean).join(' ') || 'Bank transaction';
    const fee = readAmount(cell(row, 'fee')) ?? 0;
    return { row, description, balance: readAmount(cell(row, 'balance')), fee, ...sign };
  });
  // What belongs to different ledger accounts.
  const apart = (['account', 'currency'] as const).filter((field) => {
    const names = [...new Set(signed.map(({ row }) => cell(row, field)).filter(Boolean))];
    if (names.length < 2 || field === 'currency') return names.length > 1;
    // Without numbers they are accounts of somebody's books, such as 'Travel'.
    return columns.cardHolder === undefined && names.every((name) => /\d{3}$/.test(name));
  });
  // Where nothing says more, amounts are taken as they stand, and said to be a guess.
  const isTold = marks.size > 0 || signed.some(({ balance }) => balance !== null);
  const settled =
    isTold && signed.some((row) => row.isSignGuessed)
      ? settleSigns(signed, marks, { isCard: false, opening: null, closing: null })
      : signed;
  return withFees(settled).map(({ row, description, balance, cents, isSignGuessed }) => {
    const [checkNumber, bankId, kind] = [cell(row, 'checkNumber'), cell(row, 'bankId'), cell(row, 'direction')];
    return {
      date: readDay(dayOf(row)),
      description,
      reference: bankId || checkNumber,
      ...(checkNumber && { checkNumber }),
      ...(kind && { kind }),
      memo: cell(row, 'memo') === description ? '' : cell(row, 'memo'),
      ...twoColumns(cents),
      entity: extractEntityFromDescription(description),
      reconciled: false,
      balance: toNumber(balance),
      ...(apart.length > 0 && { account: apart.map((field) => cell(row, field)).join(' ') }),
      ...(isSignGuessed && { isSignGuessed }),
    };
  });
}

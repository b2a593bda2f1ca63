// Reads the transactions out of a statement's lines without knowing the bank: by the days with which they begin, the
// columns and sections in which amounts stand, and the running balance.
import { type SignedRow, type SignMark, settleSigns } from '../statement-signs.ts';
import type { Cell, PdfLine } from './pdf-lines.ts';
import {
  anyAmount,
  type PrintedAmount,
  parsePdfAmount,
  readBalance,
  takeAmounts,
  takeLeadingAmounts,
} from './printed-amounts.ts';
import { anyDate, parsePdfDate, type StatementPeriod } from './statement-dates.ts';
import {
  type Column,
  isMemoLine,
  isSectionHeader,
  mayBeSection,
  namesBalance,
  readColumnHeadings,
  type Side,
  standsAround,
} from './statement-words.ts';

export interface PdfStatementRow extends SignedRow {
  date: string;
  memo: string;
  /** Reads like a balance or a total, and yet the balances count it. */
  isDoubtful?: boolean;
}

/** `opening` and `closing` are the balances around the transactions, where they are known. */
export function extractTransactionsFromPDF(
  lines: readonly PdfLine[],
  period: StatementPeriod,
  balances: { isCard: boolean; opening: number | null; closing: number | null },
): PdfStatementRow[] {
  const reader = new StatementReader(lines, period, balances.isCard);
  const rows = settleSigns(reader.read(), reader.marks, balances);
  const { opening, closing } = balances;
  if (opening === null || closing === null) return rows;
  const missing = closing - opening - rows.reduce((sum, row) => sum + row.cents, 0);
  const counted = missing === 0 ? [] : findSum(reader.passedOver, missing);
  for (const { place, row } of counted.toReversed()) rows.splice(place, 0, { ...row, isDoubtful: true });
  return rows;
}

interface PassedOver {
  /** How many transactions stand above it. */
  place: number;
  row: PdfStatementRow;
}

const mostPassedOver = 10;

/** The fewest of these rows that come to the sum exactly. */
function findSum(rows: readonly PassedOver[], cents: number): PassedOver[] {
  if (rows.length > mostPassedOver) return [];
  const choices = Array.from({ length: 2 ** rows.length }, (_, choice) => rows.filter((_, bit) => choice & (1 << bit)));
  return (
    choices
      .toSorted((one, other) => one.length - other.length)
      .find((chosen) => chosen.reduce((sum, { row }) => sum + row.cents, 0) === cents) ?? []
  );
}

/** Some banks print the columns of a transaction below each other. */
const mostLinesBelow = 6;
const mostMemoLines = 4;

/** A star behind the day leads to a remark. */
const leadingDates = new RegExp(`^(${anyDate})\\*?(?: (${anyDate})(?= |$))?(?: |$)`, 'i');
const dates = new RegExp(anyDate, 'gi');
/** Stars and arrows behind a number or an amount lead to remarks. */
const remarks = '(?: ?[*^])*';
const checkNumber = `#?(?<number>\\d{2,10})${remarks}`;
const check = new RegExp(
  `^(?:${checkNumber} (?<day>${anyDate})|(?<day>${anyDate}) ${checkNumber}) (?<amount>${anyAmount}) ?[*^]?(?: |$)`,
  'i',
);
const until = '(?:through|thru|to|until|[-–—])';
const isPeriod = new RegExp(`^${until} ?(?:${anyDate})(?: |$)`, 'i');
const isBeginOfPeriod = new RegExp(`^${until}$`, 'i');
/** Before or behind the words. */
const reference = /^((?=\S*\d{6})[A-Z0-9-]{10,}) | ((?=\S*\d{6})[A-Z0-9-]{10,}|\d{6,})$/i;

class StatementReader {
  private readonly lines: PdfLine[];
  private readonly period: StatementPeriod;
  private readonly isCard: boolean;
  private readonly rows: PdfStatementRow[] = [];
  readonly marks = new Set<SignMark>();
  /** Lines with a day and an amount whose words are those of balances and totals. */
  readonly passedOver: PassedOver[] = [];
  private columns: Column[] = [];
  /** Where days stand behind the words and the amounts. */
  private dayColumn: Cell | null = null;
  private section: Side | null = null;
  /** The card's statement has a minus where money comes in. */
  private marksCredits = false;
  /** The latest day that was printed, and where. */
  private day: { date: string; left: number } | null = null;
  /** Where the transaction above begins, and how many lines have said more about it; null below anything else. */
  private above: { left: number; memoLines: number } | null = null;

  constructor(lines: readonly PdfLine[], period: StatementPeriod, isCard: boolean) {
    this.lines = [...lines];
    this.period = period;
    this.isCard = isCard;
  }

  read(): PdfStatementRow[] {
    for (let index = 0; index < this.lines.length; index++) {
      const line = this.lines[index]!;
      if (this.dayColumn) this.lines[index] = withDayInFront(line, this.dayColumn);
      if (this.isCard) this.lines[index] = withoutCardNumber(line);
      const last = this.readTransaction(index);
      if (last !== null) index = last;
      else if (!this.readHeading(line, this.lines[index - 1]?.text) && !this.readChecks(line)) this.readMemo(line);
    }
    return this.rows;
  }

  /** Answers the transaction's last line, or null when none begins here. */
  private readTransaction(start: number): number | null {
    const found = this.assembleCardRowFromColumns(start);
    if (!found) return null;
    const { days, amounts, last } = found;
    let { text } = found;
    const hasDay = this.leadingDays(this.lines[start]!.text).length > 0;
    const isBalance = namesBalance(text) || (!hasDay && standsAround(this.lines[start]!.text));
    // Days and amounts alone are balances, or a list of checks.
    if (!/\p{L}/u.test(text.replace(dates, ''))) return null;
    const posted = days.map((day) => parsePdfDate(day, this.period)!).sort();
    // Of a card's two days the later one is that of the posting.
    const date = posted.at(-1)!;
    // A year of two digits, as in '28 Dec 26'.
    if (/[a-z]$/i.test(days[0]!) && text.startsWith(`${date.slice(2, 4)} `)) text = text.slice(3);
    const number = /^check/i.test(text) ? undefined : reference.exec(text)?.slice(1).find(Boolean);
    if (number) text = text.replace(number, '').trim();
    const { unused, ...read } = this.readAmounts(amounts);
    const description = [text, ...unused].join(' ');
    const memo = [posted[0] === date ? null : posted[0], number].filter(Boolean).join(' | ');
    const row = { date, description, memo, ...read };
    const { left } = this.lines[start]!.cells[0]!;
    // The day's other transactions may follow below its balance.
    if (hasDay) this.day = { date, left };
    if (isBalance) {
      // What is bought seldom says so.
      const cents = read.isSignGuessed ? 0 - Math.abs(read.cents) : read.cents;
      this.passedOver.push({ place: this.rows.length, row: { ...row, cents } });
      this.above = null;
      return last;
    }
    this.rows.push(row);
    this.above = { left, memoLines: 0 };
    return last;
  }

  /** Gathers what belongs to the day at the start of a line, down to the line with its amount. */
  private assembleCardRowFromColumns(start: number) {
    const first = this.lines[start]!;
    const days = this.leadingDays(first.text);
    let { amounts, rest } = takeAmounts(first);
    if (days.length === 0)
      return this.day && this.isOfSameDay(first, amounts)
        ? { days: [this.day.date], amounts, last: start, text: rest }
        : null;
    if (amounts.length === 0) ({ amounts, rest } = takeLeadingAmounts(first));
    const texts = [rest.replace(leadingDates, '')];
    if (isPeriod.test(texts[0]!) || (amounts.length === 0 && isBeginOfPeriod.test(texts[0]!))) return null;
    let last = start;
    while (amounts.length === 0) {
      const next = this.lines[++last];
      if (!next || last > start + mostLinesBelow || standsAround(next.text) || this.isHeading(next)) return null;
      const [day, ...others] = this.leadingDays(next.text);
      if (day && (day !== next.text || others.length > 0 || days.length > 1 || texts.some(Boolean))) return null;
      if (day) {
        days.push(day);
        continue;
      }
      ({ amounts, rest } = takeAmounts(next));
      if (rest.length > 2) texts.push(rest);
    }
    return { days, amounts, last, text: texts.filter(Boolean).join(' ') };
  }

  /** Some banks print the day at its first transaction alone. */
  private isOfSameDay({ cells }: PdfLine, amounts: readonly PrintedAmount[]): boolean {
    if (this.isCard || amounts.length === 0) return false;
    const isSetIn = cells[0]!.left > this.day!.left + 5;
    const isCell = ({ left }: PrintedAmount) => cells.some((cell) => Math.abs(cell.left - left) < 1);
    return isSetIn && amounts.every(isCell) && this.columns.some(({ kind }) => kind === 'balance');
  }

  private leadingDays(text: string): string[] {
    const [, ...days] = leadingDates.exec(text) ?? [];
    return days.filter((day) => day && parsePdfDate(day, this.period));
  }

  /** `unused` are amounts of the description, such as those in another currency. */
  private readAmounts(
    amounts: readonly PrintedAmount[],
  ): Pick<PdfStatementRow, 'cents' | 'balance' | 'isSignGuessed'> & { unused: string[] } {
    const placed = amounts.map((amount) => ({ ...amount, column: nearestColumn(this.columns, amount) }));
    const knowsBalance = this.columns.some((column) => column.kind === 'balance');
    // It stands last, if the line has one.
    const isBalance = ({ column }: (typeof placed)[number], index: number) =>
      index > 0 &&
      index === amounts.length - 1 &&
      (knowsBalance ? column === 'balance' : !this.isCard && this.columns.length === 0);
    const printed = placed.find(isBalance);
    const held = printed ? readBalance(printed.text, this.isCard) : null;
    const balance = held && this.isCard ? -held : held;
    const moved = placed.filter((amount, index) => !isBalance(amount, index));
    const amount = moved.findLast(({ cents }) => cents !== 0) ?? moved.at(-1) ?? placed[0]!;
    const unused = moved.slice(0, Math.max(0, moved.indexOf(amount))).filter(({ cents }) => cents !== 0);
    return { ...this.sign(amount), balance, unused: unused.map(({ text }) => text) };
  }

  private sign({
    cents,
    mark,
    column,
  }: PrintedAmount & { column: Column['kind'] | null }): Pick<PdfStatementRow, 'cents' | 'isSignGuessed'> {
    const size = Math.abs(cents);
    const side = column === 'debits' || column === 'credits' ? column : this.section;
    if (!side && (mark || cents < 0)) this.marks.add(mark ?? '-');
    if (mark) return { cents: mark === 'CR' ? size : 0 - size, isSignGuessed: false };
    if (this.isCard && this.section === 'credits' && cents < 0) this.marksCredits = true;
    // Behind a heading that nobody knows, purchases follow: they lack the minus of what was paid or given back.
    const isPurchase = this.isCard && this.marksCredits && side === 'credits' && column !== 'credits' && cents > 0;
    if (side === 'credits' && !isPurchase) return { cents: size, isSignGuessed: false };
    // What is bought with a card is printed as it stands, and what is given back for it with a minus.
    if (this.isCard && (side || cents < 0)) return { cents: 0 - cents, isSignGuessed: false };
    return { cents: side === 'debits' ? 0 - size : cents, isSignGuessed: !side && cents > 0 };
  }

  private isHeading(line: PdfLine): boolean {
    return readColumnHeadings(line, this.isCard) !== null || isSectionHeader(line.text, this.isCard) !== null;
  }

  private readHeading(line: PdfLine, lineAbove = ''): boolean {
    const columns = readColumnHeadings(line, this.isCard);
    const section = columns ? null : isSectionHeader(line.text, this.isCard);
    if (columns) this.columns = columns;
    if (columns) this.dayColumn = findLateDays(line);
    // A new table has begun, of which nobody knows whether its money came or went.
    if (columns && mayBeSection(lineAbove, this.isCard)) this.section = null;
    if (section) this.section = section === 'both' ? null : section;
    if (!columns && !section) return false;
    this.above = null;
    return true;
  }

  /** Lists of checks have several of them side by side, each with its number, day and amount. */
  private readChecks({ text }: PdfLine): boolean {
    const found: PdfStatementRow[] = [];
    let rest = text;
    for (let match = check.exec(rest); match; match = check.exec(rest)) {
      const { number, day, amount } = match.groups as Record<'number' | 'day' | 'amount', string>;
      const date = parsePdfDate(day, this.period);
      if (!date) return false;
      const cents = 0 - Math.abs(parsePdfAmount(amount).cents);
      found.push({ date, description: `Check ${number}`, memo: '', cents, balance: null, isSignGuessed: false });
      rest = rest.slice(match[0].length);
    }
    if (rest || found.length === 0) return false;
    this.rows.push(...found);
    this.above = null;
    return true;
  }

  private readMemo({ text, cells }: PdfLine): void {
    const isSetIn = this.above !== null && cells[0]!.left > this.above.left + 5;
    if (
      !this.above ||
      this.above.memoLines === mostMemoLines ||
      leadingDates.test(text) ||
      !isMemoLine(text, isSetIn)
    ) {
      this.above = null;
      return;
    }
    this.above.memoLines += 1;
    const row = this.rows.at(-1)!;
    row.memo = row.memo ? `${row.memo} ${text}` : text;
  }
}

const leadingCardNumber = new RegExp(`^\\d{4} (?=(?:${anyDate}) )`, 'i');

/** Some statements begin each line with the card's last digits. */
function withoutCardNumber(line: PdfLine): PdfLine {
  if (!leadingCardNumber.test(line.text)) return line;
  const [first, ...others] = line.cells;
  const rest = { ...first!, text: first!.text.slice(5) };
  return { cells: rest.text ? [rest, ...others] : others, text: line.text.slice(5) };
}

function findLateDays({ cells }: PdfLine): Cell | null {
  const place = cells.findIndex(({ text }) => /^date$/i.test(text));
  return cells.slice(0, Math.max(place, 0)).some(({ text }) => /^description$/i.test(text)) ? cells[place]! : null;
}

const wholeDate = new RegExp(`^(?:${anyDate})$`, 'i');

function withDayInFront(line: PdfLine, { left, right }: Cell): PdfLine {
  const day = line.cells.find((cell) => cell.left < right + 20 && cell.right > left - 20 && wholeDate.test(cell.text));
  if (!day) return line;
  const cells = [day, ...line.cells.filter((cell) => cell !== day)];
  return { cells, text: cells.map((cell) => cell.text).join(' ') };
}

/** Figures may stand a little beside the heading of their column. */
const mostBeside = 60;

function nearestColumn(columns: readonly Column[], { left, right }: PrintedAmount): Column['kind'] | null {
  const distance = (column: Column) =>
    Math.max(0, column.left - right, left - column.right) + Math.abs(column.left + column.right - left - right) / 1000;
  const [nearest] = columns.toSorted((one, other) => distance(one) - distance(other));
  return nearest && distance(nearest) <= mostBeside ? nearest.kind : null;
}

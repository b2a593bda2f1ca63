// The amounts at the end of a statement's line, with the place where each is printed.
import { toCents } from '../../../../frame/common/money.ts';
import type { Cell, PdfLine } from './pdf-lines.ts';
import { anyDate } from './statement-dates.ts';

export interface PrintedAmount {
  text: string;
  /** Below 0 where a minus, in front or behind, or brackets say so. */
  cents: number;
  /** 'CR' and 'DR' say from whose side an amount is meant, whatever stands around them. */
  mark: 'CR' | 'DR' | null;
  left: number;
  right: number;
}

const digits = '(?:(?:\\d{1,3}(?:,\\d{3})+|\\d+)?\\.\\d{2})';
/** As a part of other patterns. */
export const anyAmount = `\\(?[-+]? ?[$£€]? ?-?${digits}\\)?(?: ?(?:-|CR|DR|OD)(?![\\w-]))?`;
const lastAmount = new RegExp(`(?:^| )(${anyAmount})$`, 'i');
const dates = new RegExp(anyDate, 'gi');
const wholeAmount = new RegExp(`^${anyAmount}$`, 'i');

/** The amounts in their order, and what stands before them. */
export function takeAmounts({ cells }: Pick<PdfLine, 'cells'>): { amounts: PrintedAmount[]; rest: string } {
  const left = joinMarks(cells);
  const amounts: PrintedAmount[] = [];
  for (let cell = left.at(-1); cell; cell = left.at(-1)) {
    const written = lastAmount.exec(cell.text)?.[1];
    if (written) {
      amounts.unshift({ text: written, ...parsePdfAmount(written), ...placeOf(cell, written) });
      cell.text = cell.text.slice(0, -written.length).trimEnd();
      cell.right = amounts[0]!.left;
    } else if (/^[$£€+0]?$/.test(cell.text)) {
      // A currency sign may be a column of its own, and a bare 0 stands for nothing.
      cell.text = '';
    } else break;
    if (!cell.text) left.pop();
  }
  return { amounts, rest: left.map((cell) => cell.text).join(' ') };
}

/** Amounts that stand right behind the days, ahead of the words. */
export function takeLeadingAmounts({ cells }: Pick<PdfLine, 'cells'>): { amounts: PrintedAmount[]; rest: string } {
  const joined = joinMarks(cells);
  const first = joined.findIndex(({ text }) => wholeAmount.test(text));
  const behind = joined.findIndex(({ text }, index) => index > first && !wholeAmount.test(text));
  const texts = joined.map(({ text }) => text);
  const isBehindDay = first > 0 && !/[\p{L}\d]/u.test(texts.slice(0, first).join(' ').replace(dates, ''));
  if (!isBehindDay || behind < 0) return { amounts: [], rest: texts.join(' ') };
  const amounts = joined.slice(first, behind).map((cell) => ({ ...cell, ...parsePdfAmount(cell.text) }));
  return { amounts, rest: texts.toSpliced(first, amounts.length).join(' ') };
}

/** The mark of an amount may be a column of its own. */
function joinMarks(cells: readonly Cell[]): Cell[] {
  const joined: Cell[] = [];
  for (const cell of cells) {
    const last = joined.at(-1);
    if (last && /^(?:-|CR|DR|OD)$/i.test(cell.text) && /\.\d{2}$/.test(last.text))
      joined.splice(-1, 1, { ...last, text: `${last.text} ${cell.text}` });
    else joined.push({ ...cell });
  }
  return joined;
}

/** In cents; 0 when there is nothing to read. */
export function parsePdfAmount(text: string): Pick<PrintedAmount, 'cents' | 'mark'> {
  const cents = toCents(text.replace(/[^\d.]/g, '')) ?? 0;
  const mark = /CR$/i.test(text) ? 'CR' : /(?:DR|OD)$/i.test(text) ? 'DR' : null;
  const isBelowZero = text.includes('-') || (text.includes('(') && text.includes(')'));
  return { cents: isBelowZero && cents ? -cents : cents, mark };
}

/** In cents, as it is printed: what is owed on a card is above 0, what is overdrawn below. */
export function readBalance(text: string, isCard: boolean): number {
  const { cents, mark } = parsePdfAmount(text);
  if (!mark) return cents;
  return (mark === 'CR') === isCard ? 0 - Math.abs(cents) : Math.abs(cents);
}

/** As if all letters were equally wide, which is near enough to tell columns. */
function placeOf({ text, left, right }: Cell, written: string): Pick<Cell, 'left' | 'right'> {
  return { left: right - ((right - left) * written.length) / text.length, right };
}

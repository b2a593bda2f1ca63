// The amounts at the end of a statement's line, with the place where each is printed.
import { toCents } from '../../../../frame/common/money.ts';
import type { Cell, PdfLine } from './pdf-lines.ts';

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
export const anyAmount = `\\(?[-+]? ?[$£€]? ?-?${digits}\\)?(?: ?(?:-|CR|DR)(?![\\w-]))?`;
const lastAmount = new RegExp(`(?:^| )(${anyAmount})$`, 'i');

/** The amounts in their order, and what stands before them. */
export function takeAmounts({ cells }: Pick<PdfLine, 'cells'>): { amounts: PrintedAmount[]; rest: string } {
  const left = cells.map((cell) => ({ ...cell }));
  const amounts: PrintedAmount[] = [];
  for (let cell = left.at(-1); cell; cell = left.at(-1)) {
    const written = lastAmount.exec(cell.text)?.[1];
    if (written) {
      amounts.unshift({ text: written, ...parsePdfAmount(written), ...placeOf(cell, written) });
      cell.text = cell.text.slice(0, -written.length).trimEnd();
      cell.right = amounts[0]!.left;
    } else if (/^[$£€+]?$/.test(cell.text)) {
      // A currency sign may be a column of its own.
      cell.text = '';
    } else break;
    if (!cell.text) left.pop();
  }
  return { amounts, rest: left.map((cell) => cell.text).join(' ') };
}

/** In cents; 0 when there is nothing to read. */
export function parsePdfAmount(text: string): Pick<PrintedAmount, 'cents' | 'mark'> {
  const cents = toCents(text.replace(/[^\d.]/g, '')) ?? 0;
  const mark = (/[CD]R$/i.exec(text)?.[0].toUpperCase() ?? null) as PrintedAmount['mark'];
  const isBelowZero = text.includes('-') || (text.includes('(') && text.includes(')'));
  return { cents: isBelowZero && cents ? -cents : cents, mark };
}

/** As if all letters were equally wide, which is near enough to tell columns. */
function placeOf({ text, left, right }: Cell, written: string): Pick<Cell, 'left' | 'right'> {
  return { left: right - ((right - left) * written.length) / text.length, right };
}

// The lines of the session on screen: which of them show, in which order, and what they come to.
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import { toCents } from '../../frame/common/money.ts';
import { type SortMode, sortLines, sortModes } from '../common/line-order.ts';
import type { OpenLine } from '../common/sessions.ts';
import { reconciling } from './session-state.ts';

const sortKey = 'reconSortMode';
const hideKey = 'reconHideAfterStatement';

/**
 * Keyed by the line object, so lines read anew are worked out anew and old ones can be dropped
 * from memory. Changing `net_amount` on a line already seen would go unnoticed.
 */
const centsByLine = new WeakMap<OpenLine, number>();

/** Debit less credit, worked out once for each line. */
export function centsOf(line: OpenLine): number {
  const known = centsByLine.get(line);
  // Compared with `undefined`, because 0 is a valid amount that is worth keeping.
  if (known !== undefined) return known;
  const cents = toCents(line.net_amount) ?? 0;
  centsByLine.set(line, cents);
  return cents;
}

export const isOpen = (line: OpenLine): boolean => !line.is_reconciled;

export function getReconSortMode(): SortMode {
  const stored = readStored(sortKey) ?? '';
  // A stored mode that is missing or unknown falls back to `date_desc`; `hasOwn` also turns away
  // inherited names such as "toString".
  return Object.hasOwn(sortModes, stored) ? (stored as SortMode) : 'date_desc';
}

export function setReconSortMode(mode: SortMode): void {
  writeStored(sortKey, mode);
}

export function getReconHideAfterStatement(): boolean {
  return readStored(hideKey) === 'true';
}

export function setReconHideAfterStatement(hides: boolean): void {
  writeStored(hideKey, String(hides));
}

/** Ticked lines always show: they count. */
export function reconVisibleTransactions(): OpenLine[] {
  // Cut to YYYY-MM-DD, so that comparing as text follows the calendar. With hiding off or no
  // statement date, all lines are returned.
  const day = getReconHideAfterStatement() && reconciling.session?.statementDate?.slice(0, 10);
  if (!day) return reconciling.lines;
  // For a statement of 2026-12-31 an open line of 2027-01-01 is left out, while a ticked one of
  // that day stays.
  return reconciling.lines.filter((line) => !isOpen(line) || line.transaction_date <= day);
}

export function sortReconTransactions(lines: readonly OpenLine[]): OpenLine[] {
  return sortLines(lines, getReconSortMode(), centsOf);
}

export function sumCents(lines: readonly OpenLine[]): number {
  // Adds whole cents, so nothing is lost to rounding; no lines give 0.
  return lines.reduce((sum, line) => sum + centsOf(line), 0);
}

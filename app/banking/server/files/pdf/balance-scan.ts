// The balances that a statement prints, as it prints them: what is owed on a card is above 0 there.
import { readBalance } from './printed-amounts.ts';
import { anyDate } from './statement-dates.ts';

export interface PrintedBalances {
  openingBalance: number | null;
  closingBalance: number | null;
}

const amount =
  '(\\(?-?\\s?\\$?\\s?-?(?:\\d{1,3}(?:,\\d{3})+|\\d+)\\.\\d{2}\\)?(?:-(?!\\d)|\\s?(?:CR|DR|OD)(?![\\w-]))?)(?!\\d)';
const tail = `(?:\\s*(?:as\\s+of|on))?(?:\\s*(?:${anyDate}|\\d[\\d/]*)(?=\\s))?\\s*[:=]?\\s*${amount}`;
const opening = new RegExp(
  `\\b(?:(?:beginning|opening|start(?:ing)?|previous)\\s*balance|balance\\s+(?:brought\\s+)?forward)${tail}`,
  'i',
);
const closing = new RegExp(`\\b(?:end(?:ing)?|closing|new)\\s*balance(?:\\s*total)?${tail}`, 'i');

/** In cents; the first of each counts. */
export function scanStatementBalances(text: string, isCard = false): PrintedBalances {
  const [openingBalance, closingBalance] = [opening, closing].map((pattern) => {
    const written = pattern.exec(text)?.[1];
    return written ? readBalance(written, isCard) : null;
  });
  return { openingBalance: openingBalance ?? null, closingBalance: closingBalance ?? null };
}

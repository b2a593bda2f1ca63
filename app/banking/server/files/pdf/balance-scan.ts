// The balances that a statement prints, as it prints them: what is owed on a card is above 0 there.
import { toCents } from '../../../../frame/common/money.ts';

export interface PrintedBalances {
  openingBalance: number | null;
  closingBalance: number | null;
}

const amount = '(-?\\s?\\$?\\s?(?:\\d{1,3}(?:,\\d{3})+|\\d+)\\.\\d{2}(?:-(?!\\d))?)(?!\\d)';
const tail = `(?:\\s*as\\s+of)?(?:\\s*\\d[\\d/]*(?=\\s))?\\s*:?\\s*${amount}`;
const opening = new RegExp(`\\b(?:beginning|opening|previous)\\s*balance${tail}`, 'i');
const closing = new RegExp(`\\b(?:ending|closing|new)\\s*balance(?:\\s*total)?${tail}`, 'i');

/** In cents; the first of each counts. */
export function scanStatementBalances(text: string): PrintedBalances {
  const [openingBalance, closingBalance] = [opening, closing].map((pattern) => {
    const written = pattern.exec(text)?.[1];
    if (!written) return null;
    const cents = toCents(written.replace(/[-$,\s]/g, ''));
    return cents && written.includes('-') ? -cents : cents;
  });
  return { openingBalance: openingBalance ?? null, closingBalance: closingBalance ?? null };
}

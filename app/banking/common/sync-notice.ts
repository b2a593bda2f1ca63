// What a user is told after a sync over the older links.
import type { StagingCounts } from './bank-lines.ts';

export interface SyncNotice {
  text: string;
  kind: 'success' | 'info';
  /** There is something to review. */
  opensMatching: boolean;
}

/**
 * New lines decide first: with 3 new and 1 known it is still a success, and the known one is only
 * mentioned in brackets. Duplicates choose the text only where nothing is new. A count that is
 * left out is taken as 0.
 */
export function buildBankSyncNotification({ stagedCount = 0, duplicateCount = 0 }: Partial<StagingCounts>): SyncNotice {
  if (stagedCount > 0) {
    const [lines, known] = [transactions(stagedCount), `(${duplicateCount} already imported — skipped)`];
    const text = duplicateCount > 0 ? `Synced ${stagedCount} new ${lines} ${known}` : `Synced ${stagedCount} ${lines}`;
    return { text: `${text}. Ready for matching.`, kind: 'success', opensMatching: true };
  }
  const subject = duplicateCount === 1 ? 'it was' : 'they were all';
  const text =
    duplicateCount > 0
      ? `Teller returned ${duplicateCount} ${transactions(duplicateCount)}, but ${subject} already imported previously. Nothing new to review.`
      : 'No new transactions to import';
  return { text, kind: 'info', opensMatching: false };
}

/**
 * Gives the noun alone, so callers write the number themselves; 0 takes the plural as 2 does.
 */
const transactions = (count: number) => (count === 1 ? 'transaction' : 'transactions');

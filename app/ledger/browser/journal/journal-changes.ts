// Tells whoever shows figures of the journal that they have changed.
import { accountList } from '../../../frame/browser/lists.ts';

const listeners = new Set<() => void>();

/** To be called after every change of the journal: entries posted, edited, voided or deleted. */
export function journalChanged(): void {
  // The chart holds the balances.
  accountList.invalidate();
  for (const listener of [...listeners]) listener();
}

/** Lists and registers follow here to read their figures again. Answers a function that ends the listening. */
export function onJournalChanged(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

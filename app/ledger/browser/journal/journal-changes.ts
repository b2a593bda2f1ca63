// Tells whoever shows figures of the journal that they have changed.
import { announcement } from '../../../frame/browser/announcement.ts';
import { accountList } from '../../../frame/browser/lists.ts';

const [tellFollowers, follow] = announcement();

/** Lists and registers follow here to read their figures again. Answers a function that ends the listening. */
export const onJournalChanged = follow;

/** To be called after every change of the journal: entries posted, edited, voided or deleted. */
export function journalChanged(): void {
  // The chart holds the balances.
  accountList.invalidate();
  void tellFollowers();
}

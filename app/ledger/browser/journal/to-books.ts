// How `deleteRecord` and `askAndSend` send what changes the journal.
import type { Send } from '../../../frame/browser/asked-changes.ts';
import { confirmReconciledEdit } from '../reconciliation/reconciled-guard.ts';
import { booksChanged, changeJournal, type EntryChange } from './closed-year.ts';

/**
 * Asks before a closed year is reopened, and before an entry changes that a statement has proved: `entryIds` are those of
 * the record, if it has any. Lists and registers follow.
 */
export function toBooks(verb: EntryChange, ...entryIds: readonly (number | null | undefined)[]): Send {
  return async (method, path, body) => {
    for (const entryId of entryIds)
      if (!(await confirmReconciledEdit(entryId, verb === 'create' ? 'edit' : verb))) return null;
    const answer = await changeJournal<any>(verb, method, path, body);
    if (answer) booksChanged(answer);
    return answer;
  };
}

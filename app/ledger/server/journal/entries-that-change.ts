// Documents may stand for single lines of imported entries. They follow when somebody edits the entry.
import type { Transaction } from '../../../frame/server/database.ts';
import type { StoredEntry } from './stored-entries.ts';

/**
 * Called before the lines are replaced, and lets go of them. What it answers is called when the new ones are there, and may
 * refuse the change.
 */
type Listener = (client: Transaction, entry: StoredEntry) => Promise<() => Promise<void>>;

let listener: Listener | null = null;

/** For the `connect` of the area that imports. */
export function beforeImportedEntryChanges(follow: Listener): void {
  listener = follow;
}

export async function tellBeforeEntryChanges(client: Transaction, entry: StoredEntry): Promise<() => Promise<void>> {
  if (!listener || entry.import_batch_id === null) return async () => {};
  return listener(client, entry);
}

// Areas hang things of their own on entries that others have posted: goods on a sale, trips or costs on an expense. They hear
// of it when such an entry is taken back.
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';

export interface EntriesThatGo {
  companyId: number;
  entryIds: readonly number[];
  /** What is voided stays on record, and may be deleted later. */
  verb: 'delete' | 'void';
}

type Listener = (client: Transaction, entries: EntriesThatGo) => Promise<ReopenedYear[]>;

const listeners = new Set<Listener>();

/**
 * For an area's `connect`. The listener runs in the transaction that takes the entries back, while they and their lines are
 * still there: what it changes stays or goes with that, and a refusal keeps the entries. It answers the closed years that it
 * has reopened.
 */
export function beforeEntriesGo(listener: Listener): void {
  listeners.add(listener);
}

export async function tellBeforeEntriesGo(client: Transaction, entries: EntriesThatGo): Promise<ReopenedYear[]> {
  const reopenedYears: ReopenedYear[] = [];
  for (const listener of listeners) reopenedYears.push(...(await listener(client, entries)));
  return reopenedYears;
}

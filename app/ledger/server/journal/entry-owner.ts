// Entries that become a record's own after they were posted, and plain entries again when the record lets go of them: a
// check that is applied to a bill must not be voided behind the bill's back.
import type { Transaction } from '../../../frame/server/database.ts';
import type { EntryOwner } from './posting.ts';

/** Gives an entry this owner, or takes the one it has. The caller holds the entry by `holdEntries`, or has just posted it. */
export async function setEntryOwner(
  client: Transaction,
  transactionId: number,
  owner: EntryOwner | null,
): Promise<void> {
  await client.query('UPDATE transactions SET owner_type = $2, owner_id = $3 WHERE id = $1', [
    transactionId,
    owner?.type ?? null,
    owner?.id ?? null,
  ]);
}

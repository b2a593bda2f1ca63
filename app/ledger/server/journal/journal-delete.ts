// Deleting entries from the journal for good.
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import { openEntries } from '../year-end/closings.ts';
import { journalTransaction } from './balances.ts';
import { tellBeforeEntriesGo } from './entries-that-go.ts';
import { removeEntries } from './entry-removal.ts';
import type { EntryOwner } from './posting.ts';
import { holdEntries } from './stored-entries.ts';

/** Deletes an entry, in the given transaction or in one of its own. A document deletes its entry by naming itself. */
export function deleteTransaction(
  transactionId: number,
  companyId: number,
  { owner, client }: { owner?: EntryOwner; client?: Transaction } = {},
): Promise<ReopenedYear[]> {
  const work = (open: Transaction) => deleteEntries(open, companyId, [transactionId], owner);
  return client ? work(client) : journalTransaction(work);
}

/** Deletes every entry that a document has posted, such as an invoice's own and that of its cost of goods. */
export async function deleteEntriesOf(
  client: Transaction,
  companyId: number,
  owner: EntryOwner,
): Promise<ReopenedYear[]> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM transactions WHERE company_id = $1 AND owner_type = $2 AND owner_id = $3',
    [companyId, owner.type, owner.id],
  );
  const ids = rows.map((entry) => entry.id);
  return deleteEntries(client, companyId, ids, owner);
}

/** All of the entries or none. A voided entry takes the one that reverses it along. */
export async function deleteEntries(
  client: Transaction,
  companyId: number,
  transactionIds: readonly number[],
  owner?: EntryOwner,
): Promise<ReopenedYear[]> {
  if (transactionIds.length === 0) return [];
  const entries = await holdEntries(client, companyId, transactionIds, owner);
  const reopenedYears = await openEntries(client, companyId, entries, 'delete');
  const entryIds = entries.map((entry) => entry.id);
  reopenedYears.push(...(await tellBeforeEntriesGo(client, { companyId, entryIds, verb: 'delete' })));
  const reversals = entries.map((entry) => entry.void_transaction_id).filter((id) => id !== null);
  await removeEntries(client, [...entryIds, ...reversals]);
  return reopenedYears;
}

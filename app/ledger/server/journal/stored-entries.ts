// Journal entries that somebody wants to change. An entry that a document posted for itself changes with that document
// alone; otherwise the two would soon tell different stories.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { EntryLine } from './journal-lines.ts';
import type { EntryHeader, EntryOwner } from './posting.ts';

export interface StoredEntry {
  id: number;
  company_id: number;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  transaction_type: string | null;
  entity_type: string | null;
  entity_id: number | null;
  class_id: number | null;
  location_id: number | null;
  owner_type: string | null;
  owner_id: number | null;
  print_later: boolean;
  payee_address: string | null;
  is_voided: boolean;
  void_transaction_id: number | null;
  import_batch_id: number | null;
  updated_at: Date | null;
}

/** The owner of the entry that takes back a voided one. */
export const reversalOwner = 'voided transaction';

/**
 * Locks entries of the company until the transaction ends and answers them by id. Refuses when one of them is missing
 * or belongs to a record other than `owner`.
 */
export const holdEntries = (
  client: Transaction,
  companyId: number,
  transactionIds: readonly number[],
  owner?: EntryOwner,
): Promise<StoredEntry[]> =>
  holdEntriesOf(client, companyId, new Map(transactionIds.map((transactionId) => [transactionId, owner])));

/** The same for entries of different owners, by the ids of the entries. */
export async function holdEntriesOf(
  client: Transaction,
  companyId: number,
  owners: ReadonlyMap<number, EntryOwner | undefined>,
): Promise<StoredEntry[]> {
  const { rows } = await client.query<StoredEntry>(
    'SELECT * FROM transactions WHERE id = ANY ($1) AND company_id = $2 ORDER BY id FOR NO KEY UPDATE',
    [[...owners.keys()], companyId],
  );
  if (rows.length < owners.size) throw notFound('Transaction not found');
  for (const entry of rows) {
    const goesWithItsOriginal = entry.owner_type === reversalOwner && owners.has(entry.owner_id!);
    if (!goesWithItsOriginal) refuseIfOwned(entry, owners.get(entry.id));
  }
  return rows;
}

/** Why nobody but the entry's owner may change it; null when it has none. */
export function ownerRefusal({
  owner_type: type,
  owner_id: id,
  reference_number: reference,
}: Pick<StoredEntry, 'owner_type' | 'owner_id' | 'reference_number'>): string | null {
  // The owner may have stayed behind when the company moved.
  if (!type || id === null) return null;
  const name = type === reversalOwner ? `#${id}` : (reference ?? `#${id}`);
  return `This transaction belongs to ${type} ${name}. It can only be changed or removed there.`;
}

/** What an entry that repeats or reverses this one takes over of its header. */
export function headerOf(entry: StoredEntry): EntryHeader {
  const { transaction_date, description, transaction_type, entity_type, entity_id, class_id, location_id } = entry;
  return { transaction_date, description, transaction_type, entity_type, entity_id, class_id, location_id };
}

export async function linesOf(client: Transaction, entry: StoredEntry): Promise<EntryLine[]> {
  const { rows } = await client.query<EntryLine>(
    `SELECT account_id, debit, credit, memo, entity_type, entity_id, entity_name, class_id, location_id
     FROM transaction_entries WHERE transaction_id = $1 ORDER BY id`,
    [entry.id],
  );
  return rows;
}

function refuseIfOwned(entry: StoredEntry, owner: EntryOwner | undefined): void {
  const isOwners = entry.owner_type === owner?.type && entry.owner_id === owner?.id;
  const sentence = ownerRefusal(entry);
  if (sentence && !isOwners) throw badRequest(sentence);
}

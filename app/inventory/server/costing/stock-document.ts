// A document that moves goods, as stock and journal know it.
import type { EntryOwner } from '../../../ledger/server/journal/journal.ts';
import type { Movement } from './shelf.ts';

export interface StockDocument {
  companyId: number;
  userId: number | null;
  /** Owns the movements, and the entries that carry what its goods cost. */
  owner: EntryOwner;
  /** The document's own number, for people. */
  number: string | null;
  date: string;
}

/** Movements name a 'sales receipt' as 'sales_receipt'. */
export const referenceTypeOf = ({ owner }: StockDocument): string => owner.type.replaceAll(' ', '_');

export const ownerOf = ({ referenceType, referenceId }: Movement): EntryOwner => ({
  type: referenceType.replaceAll('_', ' '),
  id: referenceId,
});

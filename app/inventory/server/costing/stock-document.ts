// A document that moves goods, as stock and journal know it.
import type { ClassAndLocation } from '../../../ledger/server/dimensions/tags.ts';
import type { EntryHeader, EntryOwner } from '../../../ledger/server/journal/posting.ts';

export interface StockDocument {
  companyId: number;
  userId: number | null;
  /** Owns the movements, and the entries that carry what its goods cost. */
  owner: EntryOwner;
  /** The document's own number, for people. */
  number: string | null;
  date: string;
  /** By which reports part the books: cost entries carry them like the document's own entry. */
  tags?: ClassAndLocation;
  /** Where there is no document: the journal entry of the sale, with which the movements go. */
  entryId?: number;
}

/** What a document's movements repeat of it. */
export interface DocumentMark {
  referenceType: string;
  referenceId: number;
  referenceNumber: string | null;
  date: string;
  classId: number | null;
  trackingLocationId: number | null;
}

export function markOf({ owner, number, date, tags }: StockDocument): DocumentMark {
  return {
    // Movements name a 'sales receipt' as 'sales_receipt'.
    referenceType: owner.type.replaceAll(' ', '_'),
    referenceId: owner.id,
    referenceNumber: number,
    date,
    classId: tags?.class_id ?? null,
    trackingLocationId: tags?.location_id ?? null,
  };
}

/** The header of an entry that carries what the document's goods cost. */
export function costHeaderOf(mark: DocumentMark): EntryHeader & { owner: EntryOwner } {
  return {
    transaction_date: mark.date,
    reference_number: mark.referenceNumber,
    class_id: mark.classId,
    location_id: mark.trackingLocationId,
    owner: { type: mark.referenceType.replaceAll('_', ' '), id: mark.referenceId },
  };
}

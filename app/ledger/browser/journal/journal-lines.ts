// Journal entries as the page sends them: every screen that posts or edits one saves it here.

import { findOwner } from '../../../frame/browser/entries.ts';
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import type { Ask } from './closed-year.ts';
import { saveToBooks } from './save-to-books.ts';

export interface EntryLine {
  /** The stored line that this one continues; its reconciliation marks stay with it. */
  id?: number;
  accountId: number;
  /** An amount stands on one side; the other one is 0. */
  debitAmount: number;
  creditAmount: number;
  description?: string | null;
  entityName?: string | null;
  entityType?: string | null;
  entityId?: number | null;
  classId?: number | null;
  locationId?: number | null;
}

/** A header field that is left out keeps its stored value when an entry is edited. */
export interface EntryToSave {
  /** The entry to change, as it was read; without it a new one is posted. */
  stored?: StoredVersion | null;
  transactionDate: string;
  description?: string | null;
  reference?: string | null;
  transactionType?: string | null;
  entityType?: string | null;
  entityId?: number | null;
  /** A check that gets its number when it is printed, and where it is sent. */
  printLater?: boolean;
  payeeAddress?: string | null;
  class_id?: number | null;
  location_id?: number | null;
  /** Another company of the user's, which the entry is with. */
  intercompanyPartnerCompanyId?: number | null;
  /** Left out where the pickers of the dimensions did not load. */
  tracking_assignments?: readonly { dimension_id: number; value_id: number | null }[];
  entries: readonly EntryLine[];
}

/** An entry at the moment when its form read it. */
export interface StoredVersion {
  /** 0 for one that isn't in the books yet: it only fills the form for a new entry. */
  id: number;
  transaction_date: string;
  /** When it was last changed; undefined when the page itself has changed it since. */
  updated_at?: string | null;
}

/** An entry as the server answers it for its form. */
export interface StoredEntry extends StoredVersion {
  transaction_type: string | null;
  reference_number: string | null;
  description: string | null;
  total_amount: string;
  is_voided: boolean;
  print_later: boolean;
  payee_address: string | null;
  /** The customer or vendor of the whole entry. */
  entity_type: string | null;
  entity_id: number | null;
  entity_name: string | null;
  class_id: number | null;
  location_id: number | null;
  /** Another company of the user's, which the entry is with. */
  intercompany_partner_company_id?: number | null;
  /** The record that posted the entry for itself. */
  owner_type: string | null;
  owner_id: number | null;
  /** The server's sentence for an entry that a document owns: only that document may change it. */
  owner_refusal: string | null;
  entries: StoredLine[];
  tracking_assignments?: { dimension_id: number; value_id: number; value_name: string }[];
}

export interface StoredLine {
  id: number;
  account_id: number;
  account_name: string;
  account_type: string;
  debit: string;
  credit: string;
  memo: string | null;
  entity_type: string | null;
  entity_id: number | null;
  entity_name: string | null;
  class_id: number | null;
  location_id: number | null;
}

export interface SavedEntry {
  id: number;
  reopenedYears: ReopenedYear[];
}

/** Posts or changes an entry, as `saveToBooks` does it. */
export function saveEntry(
  { stored, ...entry }: EntryToSave,
  requestKey: string,
  ask?: Ask,
): Promise<SavedEntry | null> {
  const body = { ...entry, request_key: requestKey, updated_at: stored?.updated_at };
  return stored
    ? saveToBooks('PUT', `/api/transactions/${stored.id}`, body, ask)
    : saveToBooks('POST', '/api/transactions', body, ask);
}

/** For a form whose entry was stored while its answer was lost. */
export async function openSavedEntry(id: number): Promise<void> {
  await findOwner('transaction')?.(id);
}

/** What a stored line of the entry is sent with again when that is edited, besides its amount. */
export function storedFields(
  line: StoredLine,
  entry: Pick<StoredEntry, 'class_id' | 'location_id'>,
): Omit<EntryLine, 'debitAmount' | 'creditAmount'> {
  return {
    id: line.id,
    accountId: line.account_id,
    description: line.memo,
    entityName: line.entity_name,
    entityType: line.entity_type,
    entityId: line.entity_id,
    // A line follows the class and the location of its entry, unless it has its own.
    classId: line.class_id === entry.class_id ? null : line.class_id,
    locationId: line.location_id === entry.location_id ? null : line.location_id,
  };
}

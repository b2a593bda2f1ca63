// Journal entries as the page sends them: every screen that posts or edits one saves it here.
import { request } from '../../frame/browser/request.ts';
import { announceReopenedYears, confirmClosedYear, type ReopenedYear } from './closed-year.ts';
import { journalChanged } from './journal-changes.ts';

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
  /** The entry to change; without it a new one is posted. */
  id?: number | null;
  transactionDate: string;
  /** The day on which the entry to change stands so far. */
  storedDate?: string;
  description?: string | null;
  reference?: string | null;
  transactionType?: string | null;
  entityType?: string | null;
  entityId?: number | null;
  class_id?: number | null;
  location_id?: number | null;
  /** Another company of the user's, which the entry is with. */
  intercompanyPartnerCompanyId?: number | null;
  /** Left out where the pickers of the dimensions did not load. */
  tracking_assignments?: readonly { dimension_id: number; value_id: number | null }[];
  entries: readonly EntryLine[];
}

/** An entry as the server answers it for its form. */
export interface StoredEntry {
  id: number;
  transaction_date: string;
  transaction_type: string | null;
  reference_number: string | null;
  description: string | null;
  /** The customer or vendor of the whole entry. */
  entity_type: string | null;
  entity_id: number | null;
  entity_name: string | null;
  class_id: number | null;
  location_id: number | null;
  /** The server's sentence for an entry that a document owns: only that document may change it. */
  owner_refusal: string | null;
  entries: StoredLine[];
  tracking_assignments?: { dimension_id: number; value_id: number; value_name: string }[];
}

export interface StoredLine {
  id: number;
  account_id: number;
  account_name: string;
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

/**
 * Posts or changes an entry. Null when the user would rather leave a closed year closed; a refusal throws with the
 * server's sentence. Lists and registers follow by themselves.
 */
export async function saveEntry({ id, storedDate, ...entry }: EntryToSave): Promise<SavedEntry | null> {
  const dates = [entry.transactionDate, storedDate ?? entry.transactionDate];
  if (!(await confirmClosedYear(dates, id ? 'edit' : 'create'))) return null;
  const saved = id
    ? await request<SavedEntry>('PUT', `/api/transactions/${id}`, entry)
    : await request<SavedEntry>('POST', '/api/transactions', entry);
  journalChanged();
  announceReopenedYears(saved);
  return saved;
}

/** What a stored line is sent with again when its entry is edited, besides its amount. */
export function storedFields(line: StoredLine): Omit<EntryLine, 'debitAmount' | 'creditAmount'> {
  return {
    id: line.id,
    accountId: line.account_id,
    description: line.memo,
    entityName: line.entity_name,
    entityType: line.entity_type,
    entityId: line.entity_id,
    classId: line.class_id,
    locationId: line.location_id,
  };
}

// What callers of the journal give it, and what they get.
import type { ReopenedYear } from '../../common/fiscal-years.ts';
import type { EntryLine } from './journal-lines.ts';

export interface EntryHeader {
  transaction_date: string;
  description?: string | null;
  reference_number?: string | null;
  /** 'General Journal' when there is none. */
  transaction_type?: string | null;
  /** The party of the whole entry. */
  entity_type?: string | null;
  entity_id?: number | null;
  /** Lines without a class or location of their own take the entry's. */
  class_id?: number | null;
  location_id?: number | null;
  /** A check that gets its number when it is printed. */
  print_later?: boolean;
  /** Where a check is sent. */
  payee_address?: string | null;
  /** The import that brings the entry, and with which it can be taken back. */
  import_batch_id?: number | null;
  /** Only for the area that posts for a document of its own: nobody else can change the entry then. */
  owner?: EntryOwner;
}

export interface EntryOwner {
  /** As people call it, since refusals name it: 'invoice', 'bill payment', 'payroll run'. */
  type: string;
  id: number;
}

export interface Posting {
  companyId: number;
  /** The user who posts; a remote accountant's id is stored as none. */
  userId: number | null;
  header: EntryHeader;
  lines: readonly EntryLine[];
  /** For entries that follow from stored ones, such as a reversal: their accounts may have been put aside since. */
  takesInactiveAccounts?: boolean;
  /** Tells of what happened long ago elsewhere: other programs don't hear of it. */
  isHistory?: boolean;
  /**
   * For repairs alone: by so many cents the debits exceed the credits, since the entry completes one in a locked period
   * that is out by as much the other way.
   */
  completesCents?: number;
}

export interface PostedEntry {
  id: number;
  /** Closed fiscal years that the entry opened again, since it changes their income. */
  reopenedYears: ReopenedYear[];
}

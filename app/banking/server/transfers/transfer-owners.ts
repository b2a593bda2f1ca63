// What transfers are for. Each kind of owner says whom it pays, and what that does to the books. Sending money once, and
// following what becomes of it, is the same for all of them.
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';

export interface Recipient {
  name: string;
  type: string;
  email: string | null;
  phone: string | null;
}

/** What the owner needs to book the transfer later. It is stored as JSON. */
export type TransferPayment = Record<string, unknown> & { payment_date: string; notes: string | null };

export interface PlannedTransfer {
  /** What the transfer is for, in columns of `bank_transfers`. */
  pays: { owner_id?: number; vendor_id?: number; bill_id?: number | null };
  recipient: Recipient;
  tellerAccountId: string;
  cents: number;
  payment: TransferPayment;
  /** The user knows of other transfers for the same. */
  isDespiteOthers: boolean;
}

export interface StoredTransfer {
  id: number;
  owner_type: string | null;
  owner_id: number | null;
  vendor_id: number | null;
  amount: string;
  payment: TransferPayment;
  teller_account_id: string;
  teller_transfer_id: string | null;
  status: string;
  status_detail: string | null;
  is_booked: boolean;
  transaction_id: number | null;
}

export interface BookedTransfer {
  transaction_id: number | null;
  reopenedYears: ReopenedYear[];
}

export interface TransferOwner<Plan extends PlannedTransfer = PlannedTransfer> {
  /** As `owner_type` has it; null for payments to vendors. */
  type: string | null;
  /** Reads what is asked for, and refuses what can't be sent. */
  plan(author: Author, body: unknown): Promise<Plan>;
  /** Does what booking will do, in a transaction that is taken back: what the books refuse is not sent. */
  tryOut(client: Transaction, author: Author, plan: Plan): Promise<unknown>;
  /** Locks what is paid, and looks once more whether it may be: the last word before the money goes. */
  hold(client: Transaction, author: Author, plan: Plan): Promise<void>;
  /** The transfer is stored, and will be sent when this has committed. */
  noteStored?(client: Transaction, id: number, plan: Plan): Promise<void>;
  /** Locks what a stored transfer pays, where that has to be held before the transfer itself. */
  holdPaid?(client: Transaction, companyId: number, ownerId: number): Promise<unknown>;
  /**
   * Writes the sent money down. Where the books refuse that, it is asked again with `isRefused`: the money has left all the
   * same, and what can't be booked has to wait somewhere.
   */
  book(client: Transaction, author: Author, transfer: StoredTransfer, isRefused: boolean): Promise<BookedTransfer>;
  /** The transfer has failed or come back. */
  takeBack(client: Transaction, author: Author, transfer: StoredTransfer, status: string): Promise<ReopenedYear[]>;
}

const owners = new Map<string | null, TransferOwner>();

/** For an area's `connect`. */
export function addTransferOwner<Plan extends PlannedTransfer>(owner: TransferOwner<Plan>): void {
  owners.set(owner.type, owner as unknown as TransferOwner);
}

export function ownerOf({ owner_type: type }: Pick<StoredTransfer, 'owner_type'>): TransferOwner {
  const owner = owners.get(type);
  if (!owner) throw new Error(`Nobody knows what a transfer for a ${type} does to the books`);
  return owner;
}

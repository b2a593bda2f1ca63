// Payments that are sent to vendors from a linked bank account.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export interface VendorBankInfo {
  has_bank_info: boolean;
  zelle_recipient_name: string;
  zelle_recipient_type: string;
  zelle_email: string;
  zelle_phone: string;
  zelle_email_masked: string;
  zelle_phone_masked: string;
}

export interface BankTransfer {
  id: number;
  vendor_id: number | null;
  bill_id: number | null;
  amount: string;
  /** The provider's, and 'unclear' as long as nobody knows whether the money was sent. */
  status: string;
  status_detail: string | null;
  failure_reason: string | null;
  /** False for what was never sent, and for what the server had no time to book. */
  is_booked: boolean;
  transaction_id: number | null;
  created_at: string;
  vendor_name: string | null;
  bill_number: string | null;
}

export interface SentTransfer {
  id: number;
  status: string;
  transaction_id: number | null;
  reopenedYears: ReopenedYear[];
}

export interface TransferStatus {
  id: number;
  status: string;
  status_detail?: string;
  reopenedYears?: ReopenedYear[];
}

/** After these nothing changes any more. */
export const finalStatuses = ['completed', 'failed', 'returned'];

// Payments of bills as the server answers them.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/** What the payment form learns. Credits alone make no payment: then there is no entry. */
export interface SavedBillPayment {
  /** The payment's journal entry, which stands for the payment everywhere. */
  id: number | null;
  transaction_id: number | null;
  /** What was paid on no bill and waits as the vendor's, in US dollars. */
  unapplied_amount: number;
  credits_applied: number;
  reopenedYears: ReopenedYear[];
}

/** What one payment pays on one bill. */
export interface BillPaymentRow {
  id: number;
  bill_id: number;
  amount: string;
  payment_date: string;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
  payment_account_id: number | null;
  transaction_id: number | null;
  bill_number: string | null;
  bill_date: string;
  bill_total: string;
  bill_amount_paid: string;
  /** What other payments and credits pay on the bill. */
  bill_other_applied: string;
  vendor_id: number | null;
  vendor_name: string | null;
  currency: string | null;
  /**
   * What stays of the journal entry when all that it pays on bills is taken out, in US dollars: above 0, deleting the
   * payment leaves the entry with that rest.
   */
  entry_rest: string | null;
}

/** Money that was paid to a vendor and pays no bill yet. */
export interface UnappliedPayment {
  vendor_id: number;
  transaction_id: number;
  transaction_date: string;
  reference_number: string | null;
  transaction_type: string | null;
  unapplied: number;
}

export interface ChangedBill {
  id: number;
  amount_paid: string;
  status: string;
}

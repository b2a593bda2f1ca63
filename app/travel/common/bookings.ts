// Bookings as the server answers them.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/**
 * The type below is derived from this list, so a new status is added here alone. The journal takes
 * both 'commission_received' and 'paid' as paid for by the supplier, and counts a void booking as
 * a commission of zero.
 */
export const bookingStatuses = ['booked', 'commission_received', 'paid', 'void'] as const;
export type BookingStatus = (typeof bookingStatuses)[number];

export interface Supplier {
  supplier_value_id: number;
  name: string;
  default_commission_percent: string | null;
  /** Suppliers who came over as classes have no rates. */
  is_class?: boolean;
}

export interface SupplierRate {
  id: number;
  supplier_value_id: number;
  supplier_name: string;
  default_commission_percent: string | null;
  notes: string | null;
}

export interface DepositAccount {
  id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
}

/**
 * Amounts and percents are decimal texts, not numbers: they go through toCents before anything is
 * added or compared, so that sums stay in whole cents.
 */
export interface Booking {
  id: number;
  customer_id: number | null;
  sales_rep_id: number | null;
  supplier_value_id: number | null;
  booking_reference: string | null;
  travel_start: string | null;
  travel_end: string | null;
  /** The first day of its month. */
  commission_period: string | null;
  gross_trip_cost: string | null;
  commissionable_amount: string | null;
  commission_amount: string | null;
  /**
   * Null means that nothing was agreed, and the usual 80 percent is used, whereas '0' is an agreed
   * share of nothing.
   */
  agent_commission_percent: string | null;
  status: BookingStatus;
  notes: string | null;
  commission_received_date: string | null;
  commission_paid_date: string | null;
  /** What the commission was before the supplier's payment was entered here; null for all others. */
  booked_commission: string | null;
  /**
   * The entry with which the commission is earned. Null as long as none was posted, as for a
   * booking that has no commission.
   */
  transaction_id: number | null;
  /**
   * The entry of the supplier's payment. It may carry commission lines of its own, where more or
   * less was paid than was booked, and these count together with those of the earning entry.
   */
  commission_receipt_transaction_id: number | null;
  commission_payout_run_id: number | null;
  /** The journal could not follow an edit. */
  books_differ: boolean;
  /**
   * Such bookings are passed over when entries are brought in step, so editing one leaves the
   * imported journal as it is.
   */
  synthesized_from_import: boolean;
  synthesis_batch_id: number | null;
  source_receipt_id: number | null;
  updated_at: string;
}

export interface ListedBooking extends Booking {
  supplier_name: string | null;
  agent_name: string | null;
  agent_initials: string | null;
  guest_name: string | null;
  received_date: string | null;
  paid_date: string | null;
}

export interface SavedBooking {
  id: number;
  booking: Booking;
  computed: { commission: string; agent_share: string };
  reopenedYears: ReopenedYear[];
}

export interface ChangedBooking {
  id: number;
  booking: Booking;
  reopenedYears: ReopenedYear[];
  gl_drift_warning?: string;
}

/** What a scanned confirmation says, and whom of the company it means. */
export interface ScannedConfirmation {
  /**
   * Each field may be missing as well as null, so readers have to allow for both. Amounts are
   * numbers here, unlike the decimal texts of a booking.
   */
  extracted: {
    supplier?: string | null;
    guests?: string[];
    booking_reference?: string | null;
    travel_start?: string | null;
    travel_end?: string | null;
    gross_trip_cost?: number | null;
    commissionable_amount?: number | null;
    commission_amount?: number | null;
    commission_rate?: number | null;
    agent_name?: string | null;
    confidence?: number;
    note?: string;
  };
  matched_supplier_value_id: number | null;
  matched_sales_rep_id: number | null;
  receipt_id: number;
}

export interface DiagnosedBooking {
  /**
   * Only the id and the guest are typed. Whatever else the row holds is unknown and must be
   * narrowed before use.
   */
  booking: Record<string, unknown> & { id: number; guest_name: string | null };
  transactions: DiagnosedEntry[];
}

export interface DiagnosedEntry {
  id: number;
  transaction_date: string;
  description: string | null;
  transaction_type: string | null;
  reference_number: string | null;
  total_amount: string;
  sales_rep_id: number | null;
  entries: {
    id: number;
    account_id: number;
    account_number: string | null;
    account_name: string;
    account_type: string;
    debit: string;
    credit: string;
    memo: string | null;
  }[];
}

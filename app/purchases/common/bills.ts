// Bills as the server answers them.
import type {
  NamedVendor,
  SavedDocument,
  StoredDocument,
  StoredLine,
  StoredTags,
  StoredVendor,
} from '../../documents/common/documents.ts';

export interface SavedBill extends SavedDocument {
  bill_number: string;
}

/**
 * Stands as `sameNumber` in the 409 for a number that the vendor has used before. A bill that is saved all the same says
 * `allow_same_number: true`.
 */
export interface BillOfSameNumber {
  id: number;
  bill_number: string;
  bill_date: string;
  total_amount: string;
}

/** What pays a bill. It stands as `applied` in the refusal of a change that would lose it. */
export interface AppliedMoney {
  type: 'payment' | 'credit';
  /** What the payment or the credit pays on this bill: it is left unapplied, or taken off the bill, by this id. */
  id: number;
  /** The credit. */
  credit_id: number | null;
  date: string;
  amount: string;
}

export interface ListedBill extends Omit<StoredDocument, 'items'>, NamedVendor {
  bill_number: string | null;
  bill_date: string;
  due_date: string | null;
  amount_paid: string;
  tax_code_id: number | null;
  payment_terms: string | null;
  reference_number: string | null;
  class_id: number | null;
  location_id: number | null;
}

/** Sums over all pages of a list, in US dollars. */
export interface BillSummary {
  count: number;
  owed: number;
  paid: number;
  overdue: number;
}

/** One bill as its view and its form read it. */
export interface BillDetail extends ListedBill, StoredVendor, StoredTags {
  /** A line's amount stays when it is sent back with the same quantity and price, even where it is another sum. */
  items: StoredLine[];
  payments: PaymentOfBill[];
  /** Vendor credits that pay this bill. */
  credits: CreditOfBill[];
  attached_receipts: AttachedReceipt[];
}

export interface PaymentOfBill {
  id: number;
  amount: string;
  payment_date: string;
  payment_method: string | null;
  reference_number: string | null;
  notes: string | null;
  /** Empty on older payments, which no journal entry backs. */
  transaction_id: number | null;
  payment_account_name: string | null;
}

export interface CreditOfBill {
  /** The application, which can be taken off the bill. */
  id: number;
  credit_id: number;
  credit_number: string | null;
  credit_date: string;
  amount: string;
}

export interface AttachedReceipt {
  id: number;
  original_filename: string | null;
  file_type: string | null;
  file_size: number | null;
  receipt_type: string;
  extracted_vendor: string | null;
  extracted_amount: string | null;
  extraction_confidence: string | null;
  created_at: string;
}

// Bills as the server answers them.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/** What a form learns of the bill that it saved. */
export interface SavedBill {
  id: number;
  bill_number: string;
  status: string;
  total_amount: string;
  updated_at: string;
  reopenedYears: ReopenedYear[];
  inventory_warning: string | null;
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

/** A row of the list of bills. Amounts are in the bill's own currency. */
export interface ListedBill {
  id: number;
  bill_number: string | null;
  vendor_id: number | null;
  vendor_name: string | null;
  vendor_email: string | null;
  bill_date: string;
  due_date: string | null;
  status: string;
  subtotal: string;
  tax_rate: string | null;
  tax_code_id: number | null;
  tax_amount: string;
  discount_amount: string;
  total_amount: string;
  amount_paid: string;
  currency: string | null;
  exchange_rate: string | null;
  base_currency_total: string | null;
  payment_terms: string | null;
  reference_number: string | null;
  notes: string | null;
  class_id: number | null;
  location_id: number | null;
  transaction_id: number | null;
  updated_at: string;
}

/** Sums over all pages of a list, in US dollars. */
export interface BillSummary {
  count: number;
  owed: number;
  paid: number;
  overdue: number;
}

/** One bill as its view and its form read it. */
export interface BillDetail extends ListedBill {
  vendor_company: string | null;
  vendor_address: string | null;
  vendor_phone: string | null;
  tracking_assignments: { dimension_id: number; value_id: number; value_name?: string }[];
  items: BillLine[];
  payments: PaymentOfBill[];
  /** Vendor credits that pay this bill. */
  credits: CreditOfBill[];
  attached_receipts: AttachedReceipt[];
}

export interface BillLine {
  id: number;
  line_type: string;
  description: string | null;
  quantity: string;
  unit_price: string;
  tax_rate: string | null;
  /** Stays when the line is sent back with the same quantity and price, even where it is another sum. */
  amount: string;
  product_id: number | null;
  product_name: string | null;
  account_id: number | null;
  account_name: string | null;
  account_number: string | null;
  sort_order: number;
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

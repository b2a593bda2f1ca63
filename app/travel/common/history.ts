// Bookings out of an imported history, as the server answers them.
import type { BookingStatus } from './bookings.ts';

export interface Coverage {
  commission_total: number;
  commission_tagged: number;
  total_transactions: number;
  total_tagged: number;
  commission_income_account_count: number;
}

/** A transaction of the file, and the entries that may be it. */
export interface MergeRow {
  rep: string;
  sales_rep_id: number | null;
  candidate_transaction_ids: number[];
  match: 'exact' | 'strong' | 'soft' | 'none';
  date: string;
  reference: string;
  name: string;
  total: string;
}

export interface MergePlan {
  plan: MergeRow[];
  /** Transactions of the file that name no rep. */
  without_rep: number;
}

export interface MergeEntry {
  transaction_id: number;
  sales_rep_id: number;
}

/** A booking as the commissions of one trip suggest it. */
export interface BookingCluster {
  cluster_id: number;
  sales_rep_id: number;
  sales_rep_name: string;
  sales_rep_initials: string | null;
  supplier_value_id: number | null;
  supplier_name: string | null;
  customer_id: number | null;
  customer_name: string | null;
  travel_start: string;
  commission_period: string;
  commission_amount: string;
  agent_commission_percent: string | null;
  status: BookingStatus;
  transaction_count: number;
  transaction_ids: number[];
  primary_transaction_id: number;
  /** Those that earned the commission, with which the supplier paid, and the agent was paid. One check may stand at many bookings. */
  earned_transaction_ids: number[];
  received_transaction_ids: number[];
  paid_transaction_ids: number[];
  commission_receipt_transaction_id: number | null;
  commission_paid_date: string | null;
  gross_trip_cost: null;
  skip: boolean;
}

export interface SynthesisBatch {
  id: number;
  batch_name: string;
  status: string;
  created_at: string;
  created_by_name: string | null;
  active_booking_count: number;
}

export interface GrossPreview {
  bookings: {
    id: number;
    guest_name: string | null;
    travel_start: string | null;
    invoice_number: string;
    gross: string;
  }[];
  without_invoice: number;
  /** Several invoices stand behind them, so that none is taken. */
  with_several_invoices: number;
}

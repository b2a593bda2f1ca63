// Clients' money as server and page tell each other of it.

export const trustEntryTypes = [
  'deposit',
  'transfer_in',
  'adjustment',
  'disbursement',
  'refund_to_client',
  'transfer_to_operating',
  'transfer_out',
] as const;

export type TrustEntryType = (typeof trustEntryTypes)[number];

/** A row of `trust_ledger_entries`. */
export interface TrustEntry {
  id: number;
  posting_id: number;
  trust_account_id: number;
  customer_id: number;
  matter_id: number | null;
  entry_date: string;
  entry_type: TrustEntryType;
  /** Above 0, but for adjustments, which have their own sign. */
  amount: string;
  /** As it counts in every balance: 0 once the entry is voided. */
  signed_amount: string;
  related_transaction_id: number | null;
  related_invoice_id: number | null;
  check_number: string | null;
  reference_number: string | null;
  source_of_funds: string | null;
  payee: string | null;
  memo: string | null;
  notice_method: string | null;
  voided: boolean;
  voided_at: string | null;
  voided_by: number | null;
  void_reason: string | null;
  created_by: number | null;
}

/** What a posting answers: its first entry, and what the client holds afterwards. */
export interface TrustPosted {
  id: number;
  entry: TrustEntry;
  transaction_id: number | null;
  client_trust_balance: number;
}

export interface TrustAccount {
  id: number;
  account_name: string;
  account_number: string | null;
  book_balance: string;
  trust_regulatory_state: string | null;
  trust_bank_account_number: string | null;
  trust_liability_account_id: number | null;
  liability_account_name: string | null;
  subledger_sum: string;
  client_count: number;
}

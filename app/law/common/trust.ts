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

/** What a client holds at client level or for a matter. */
export interface TrustBalance {
  trust_account_id: number;
  customer_id: number;
  matter_id: number | null;
  balance: string;
  last_activity_date: string;
  customer_name: string;
  matter_number: string | null;
  matter_name: string | null;
  trust_account_name: string;
}

export interface LedgerEntry extends TrustEntry {
  customer_name: string;
  matter_number: string | null;
  matter_name: string | null;
  invoice_number: string | null;
  created_by_name: string | null;
  voided_by_name: string | null;
  /** Over the entries that were asked for. */
  running_balance: string;
}

export interface ClientLedger {
  customer_id: number;
  customer_name: string;
  opening_balance: number;
  closing_balance: number;
  entries: {
    id: number;
    entry_date: string;
    entry_type: TrustEntryType;
    matter_number: string | null;
    payee: string | null;
    memo: string | null;
    invoice_number: string | null;
    signed_amount: number;
    running_balance: number;
  }[];
}

export interface ClientLedgers {
  clients: ClientLedger[];
  total_closing_balance: number;
  book_balance: number;
  reconciles: boolean;
}

export interface ThreeWayPreview {
  as_of: string;
  book_balance: number;
  subledger_sum: number;
  client_balances: { customer_id: number; customer_name: string; balance: number }[];
}

/** A stored proof that bank, books and clients' ledgers agree. */
export interface ThreeWayRun {
  id: number;
  trust_account_id: number;
  rec_as_of_date: string;
  bank_statement_balance: string;
  outstanding_deposits: string;
  outstanding_checks: string;
  other_adjustments: string;
  book_balance: string;
  subledger_sum: string;
  variance: string;
  is_balanced: boolean;
  variance_explanation: string | null;
  reconciled_at: string;
  signed_off_at: string | null;
  signoff_notes: string | null;
}

export interface ListedRun extends ThreeWayRun {
  trust_account_name: string;
  reconciled_by_name: string | null;
  signed_off_by_name: string | null;
}

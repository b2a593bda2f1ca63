// What server and page say to each other about bank lines in review.
import type { ExistingEntry, LineStatus, MatchStage } from '../../banking/common/bank-lines.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/** A view of the screen: the pending lines of one stage, or lines that have left review. */
export type ReviewView = MatchStage | 'accepted' | 'ignored';

/** A part of a line's amount, as a rule splits it. The last one takes the odd cent. */
export interface SplitAllocation {
  account_id: number;
  percentage: number;
  memo?: string | null;
}

/** What made the match of a line. */
export type MatchType = 'existing' | 'rule' | 'invoice' | 'bill' | 'similar' | 'transfer' | 'ai';

export interface BankLineInReview {
  id: number;
  status: LineStatus;
  match_stage: MatchStage;
  match_type: MatchType | null;
  /** From 0 to 1. */
  match_confidence: string | null;
  source_type: string;
  source_date: string;
  /** As the bank writes it. */
  source_description: string;
  /** The same for people, once somebody has had it cleaned; the entry is called like that. */
  cleaned_description: string | null;
  source_memo: string | null;
  /** Above 0 for money in. */
  source_amount: string;
  /** Mostly a check's number. */
  source_reference: string | null;
  source_bank_account_name: string | null;
  /** The ledger account whose line it is; both names hold the same. Null until the account at the bank is mapped. */
  bank_account_id: number | null;
  resolved_bank_account_id: number | null;
  bank_account_name: string | null;
  assigned_account_id: number | null;
  assigned_vendor_id: number | null;
  assigned_customer_id: number | null;
  assigned_memo: string | null;
  assigned_split_allocations: SplitAllocation[] | null;
  is_assigned_by_hand: boolean;
  matched_rule_id: number | null;
  matched_rule_name: string | null;
  /** In stage 'matches_existing': the entry that the line seems to be. */
  matched_existing_transaction: ExistingEntry | null;
  /** In stage 'duplicate': the line that another source has brought before. */
  duplicate_of_line_id: number | null;
  /** The documents that accepting the line pays, such as 'INV-12, INV-13', and how much of its amount they get. */
  link_type: 'invoice' | 'bill' | null;
  linked_documents: string | null;
  linked_amount: string | null;
  /** The entry of an accepted line; empty once somebody has deleted it. */
  imported_transaction_id: number | null;
  /** Its entry was written for it, so taking the line back deletes it. */
  owns_entry: boolean;
  /** It was accepted, but somebody has deleted or voided its entry since: the books lack it. */
  has_lost_entry: boolean;
  /** The bank has taken the line back after somebody had worked on it. */
  withdrawn_at: string | null;
}

/** `all` counts what waits, in every stage. */
export type ReviewCounts = Record<ReviewView | 'all', number>;

/** `GET /api/transaction-matching/pending` */
export interface BankLineList {
  transactions: BankLineInReview[];
  counts: ReviewCounts;
}

/** Why a line stays as it is. */
export interface LineRefusal {
  /** The line. */
  id: number;
  error: string;
  /** Its day lies in a locked period. */
  locked?: true;
  /** The line has changed meanwhile, or belongs to another stage now: the list is out of date. */
  refresh?: true;
  /** A line of stage 'duplicate' that was sent with others: it is accepted by itself, after a question. */
  duplicate?: true;
}

/** What `POST /api/transaction-matching/confirm` answers. */
export interface ConfirmAnswer {
  /** How many lines were accepted or ignored. */
  confirmed: number;
  /** Which, with the entry that accepting posted. */
  lines: { id: number; transaction_id: number | null }[];
  errors: LineRefusal[];
  /** Of 'accept': other lines that turned out to be in the books now, such as a transfer's other side. */
  detection?: Detection;
  reopenedYears: ReopenedYear[];
}

export interface Detection {
  checked: number;
  matchesFound: number;
}

/** What a run has found, by kind. */
export interface MatchingStats {
  duplicates: number;
  rule_matches: number;
  invoice_matches: number;
  bill_matches: number;
  suggestions: number;
}

export interface RematchAnswer {
  success: true;
  matched: boolean;
  stage: MatchStage;
  account_name: string | null;
  confidence: string | null;
}

/** What the general journal form begins with. */
export interface JournalSeed {
  date: string;
  description: string;
  reference: string | null;
  entity_type?: 'customer' | 'vendor';
  entity_id?: number;
  bank_account_id: number;
  bank_account_name: string;
  bank_side: 'debit' | 'credit';
  amount: number;
}

interface DocumentSuggestion {
  document_date: string;
  due_date: string | null;
  total_amount: string;
  /** What is still owed: no allocation may be larger. */
  balance_due: string;
  /** Above 0 for a suggested match, 0 for the others. */
  confidence: number;
}

export interface InvoiceSuggestion extends DocumentSuggestion {
  invoice_id: number;
  invoice_number: string;
  customer_id: number;
  customer_name: string;
}

export interface BillSuggestion extends DocumentSuggestion {
  bill_id: number;
  bill_number: string;
  vendor_id: number;
  vendor_name: string;
}

/** A charge and the one bill that it seems to pay in full. */
export interface BillMatch {
  pending_transaction_id: number;
  source_date: string;
  source_description: string;
  /** The charge, without its sign. */
  source_amount: string;
  bank_account_name: string | null;
  bill_id: number;
  bill_number: string;
  bill_date: string;
  due_date: string | null;
  vendor_name: string;
  confidence: number;
}

export interface LinkedBankAccount {
  id: number;
  name: string;
  account_number: string;
}

export interface ConfidenceStats {
  success: true;
  match_type_stats: MatchTypeStats[];
  feedback_patterns: { total: number; total_uses: number; avg_uses: number };
}

export interface MatchTypeStats {
  match_type: string;
  total: number;
  accepted: number;
  rejected: number;
  /** A whole percentage. */
  accept_rate: number;
  avg_confidence: number;
  avg_accepted_confidence: number;
  avg_rejected_confidence: number;
  suggested_threshold: number;
}

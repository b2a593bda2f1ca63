// What the review of a company's books finds, and how its repairs are shown and remembered.

export type RepairAction = 'post' | 'delete' | 'replace' | 'metadata';

export interface ReviewedDocument {
  type: string;
  id: number | null;
  label: string;
}

/** Amounts are dollars. */
export interface FixLine {
  account_id: number;
  account_name: string;
  account_type: string | null;
  /** The repair creates the account. */
  new_account: boolean;
  debit: number;
  credit: number;
  memo: string | null;
  customer_id: number | null;
}

export interface FieldChange {
  field: string;
  from: string | null;
  to: string;
}

export interface Fix<Line = FixLine> {
  action: RepairAction;
  date: string | null;
  /** The date was moved out of a locked period. */
  adjusted: boolean;
  note: string;
  description: string;
  lines: Line[];
  /** The journal that stays, where copies of it go. */
  kept?: { id: number; date: string; lines: Line[] };
  changes?: FieldChange[];
  journal_id?: number;
  current?: Line[];
  differences?: Line[];
  rebuilt?: Line[];
}

export interface Finding {
  key: string;
  document: ReviewedDocument;
  date: string | null;
  amount: number;
  party: string | null;
  problem: string;
  /** The entry and the record that it stands on. */
  source_transaction_id: number | null;
  transaction_id: number | null;
  source_document_id: number | null;
  repairable: boolean;
  /** Why there is no repair. */
  reason?: string;
  fix?: Fix;
}

export interface FindingCategory {
  key: string;
  title: string;
  what: string;
  why: string;
  mode: 'repair' | 'review';
  /** All that were found, of which `shown` are listed. */
  count: number;
  shown: number;
  total_amount: number;
  repairable_count: number;
  items: Finding[];
  error?: string;
}

export interface AppliedRepair {
  id: number;
  category: string;
  category_title: string;
  document: ReviewedDocument;
  problem: string;
  amount: number;
  action: RepairAction;
  correcting_transaction_id: number | null;
  replaced_transaction_id: number | null;
  correcting_date: string | null;
  adjusted: boolean;
  applied_at: string;
  applied_by: string | null;
  meta_history: string | null;
  meta_undo: string | null;
  /** Warns that somebody has changed since what the repair wrote. */
  stale: string | null;
  /** What it corrects was changed or deleted since, so that the correction may count twice. */
  is_doubled: boolean;
  can_undo: boolean;
  undo_reason: string | null;
}

export interface ScanAnswer {
  categories: FindingCategory[];
  can_apply: boolean;
  lock_date: string | null;
  first_open_day: string | null;
  history: AppliedRepair[];
}

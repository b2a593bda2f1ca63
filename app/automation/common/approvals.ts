// Journal entries that wait for a reviewer, and what was decided, as the server answers them.

export interface SubmittedEntry {
  id: number;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  transaction_type: string | null;
  total_amount: string;
  is_voided: boolean;
  approval_status: 'pending' | 'approved' | 'rejected';
  approved_by: number | null;
  approved_at: string | null;
  approval_notes: string | null;
  created_at: string;
  updated_at: string | null;
  created_by_name: string | null;
}

export interface PendingEntry extends SubmittedEntry {
  /** Null for an entry without lines. */
  entries: SubmittedLine[] | null;
}

export interface SubmittedLine {
  id: number;
  account_id: number;
  account_name: string;
  debit: string;
  credit: string;
  memo: string | null;
}

export interface DecidedEntry extends SubmittedEntry {
  /** Null for a remote accountant. */
  approved_by_name: string | null;
}

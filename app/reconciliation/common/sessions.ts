// What the server answers about accounts and their statements. Amounts from columns are decimal text; balances are debits
// less credits, so that money owed on a card stands below zero.

/** An account that has statements. */
export interface StatementAccount {
  id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
  account_subtype: string | null;
  bank_name: string | null;
  bank_account_number: string | null;
  last_reconciled_date: string | null;
  balance: string;
  reconciled_balance: string;
  /** Lines that nobody has ticked yet. */
  unreconciled_count: number;
}

/** A journal line that a statement may show. */
export interface OpenLine {
  id: number;
  transaction_id: number;
  debit: string;
  credit: string;
  /** Debit less credit. */
  net_amount: string;
  /** 0 open, 1 ticked, 2 reconciled. */
  is_reconciled: number;
  reconciled_date: string | null;
  reconciliation_batch_id: string | null;
  entry_memo: string | null;
  transaction_date: string;
  transaction_type: string | null;
  /** The check number. */
  reference: string | null;
  description: string | null;
  payee_name: string | null;
}

/** What has become different since a statement proved it. */
export interface ChangedLines {
  statement_date: string;
  /** Debits less credits that are there now and were not then. */
  amount: string;
  /** Of entries that were changed since, the latest first. Nothing is left of those that were deleted. */
  lines: OpenLine[];
}

export interface SessionRow {
  id: number;
  company_id: number;
  account_id: number;
  reconciliation_date: string;
  statement_date: string;
  statement_balance: string;
  beginning_balance: string;
  starting_balance: string;
  ending_balance: string;
  difference: string;
  status: 'in_progress' | 'completed';
  is_balanced: boolean | null;
  reconciled_by: number | null;
  session_name: string | null;
  session_date: string | null;
  notes: string | null;
  created_at: string;
  completed_at: string | null;
}

/** A session with the name of its account. */
export interface SessionDetails extends SessionRow {
  account_name: string;
  account_number: string | null;
  account_type: string;
}

/** A session with what its completion has reconciled. */
export interface HistoryRow extends SessionRow {
  account_name: string;
  account_type: string;
  transactions_reconciled: number;
  reconciled_amount: string | null;
}

export interface StartedSession {
  id: number;
  sessionId: number;
  accountId: number;
  statementDate: string;
  statementBalance: number;
  /** What the books say. */
  startingBalance: number;
  difference: number;
  isBalanced: boolean;
}

export interface CompletedSession {
  sessionId: number;
  accountId: number;
  statementDate: string;
  transactionsReconciled: number;
  clearedBalance: number;
  difference: number;
  isBalanced: boolean;
}

export interface TickedLines {
  updated: number;
  reconciliationBatchId: string | null;
}

/** A line of a statement. Money into the account is above zero, as in the journal. */
export interface StatementLine {
  date: string | null;
  description: string;
  memo: string;
  amount: number;
}

export interface StatementReading {
  source: string;
  statementDate: string | null;
  endingBalance: number | null;
  transactions: StatementLine[];
  transactionCount: number;
}

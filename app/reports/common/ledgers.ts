// The answers of trial balance, general ledger and journal.

export interface LedgerAccount {
  id: number;
  accountName: string;
  accountNumber: string | null;
  accountType: string;
}

export interface TrialBalance {
  asOfDate: string;
  /** Each balance stands on one side; the other one is 0. */
  accounts: (Omit<LedgerAccount, 'id'> & { id: number | 'others'; debit: number; credit: number })[];
  totals: { debit: number; credit: number; difference: number };
}

export interface GeneralLedger {
  dateFrom: string;
  dateTo: string;
  /** Balances are above 0 in the account's normal direction. Accounts without balance and lines are left out. */
  accounts: GeneralLedgerAccount[];
  totals: { debit: number; credit: number };
}

export interface GeneralLedgerAccount extends LedgerAccount {
  openingBalance: number;
  debit: number;
  credit: number;
  closingBalance: number;
}

/** A part of an account's lines in the general ledger, oldest first. */
export interface LedgerLinePage {
  account: LedgerAccount;
  /** Before the first of these lines. */
  openingBalance: number;
  lines: LedgerLine[];
  /** The parameter `after` of the next part; null when there is none. */
  next: string | null;
}

/** What makes up a figure of the cash basis. */
export interface CountedLines {
  account: LedgerAccount;
  /** With as much of their amounts as counts, the newest first. */
  lines: Omit<LedgerLine, 'balance'>[];
  /** There are more. */
  isCut: boolean;
}

export interface LedgerLine {
  id: number;
  transactionId: number;
  date: string;
  type: string | null;
  number: string | null;
  name: string | null;
  memo: string | null;
  debit: number;
  credit: number;
  balance: number;
}

export interface JournalEntryOfReport {
  id: number;
  date: string;
  type: string | null;
  number: string | null;
  description: string | null;
  isVoided: boolean;
  lines: {
    id: number;
    accountId: number;
    accountName: string;
    accountNumber: string | null;
    name: string | null;
    memo: string | null;
    debit: number;
    credit: number;
  }[];
  total: number;
  /** All debits of the period up to this entry. */
  runningTotal: number;
}

export interface JournalPage {
  dateFrom: string;
  dateTo: string;
  /** Oldest first. */
  transactions: JournalEntryOfReport[];
  /** Of the whole period; only with its first part. */
  totals: { transactionCount: number; debit: number; credit: number } | null;
  next: string | null;
}

/** What may keep a trial balance from balancing. Lists hold at most 100 findings. */
export interface BalanceDiagnosis {
  asOfDate: string;
  totals: { debit: number; credit: number; difference: number };
  unbalancedTransactions: {
    id: number;
    date: string;
    description: string | null;
    number: string | null;
    debit: number;
    credit: number;
    difference: number;
  }[];
  /** Some of their lines count on another day than the entry. */
  misdatedTransactions: {
    id: number;
    date: string;
    lineDate: string;
    description: string | null;
    number: string | null;
  }[];
  /** Accounts whose kept balance isn't the sum of their lines. */
  staleBalances: { id: number; accountName: string; balance: number; balanceOfLines: number }[];
}

export interface CustomReport {
  startDate: string | null;
  endDate: string | null;
  /** In the order of the chart. */
  accounts: (LedgerAccount & { debit: number; credit: number; netChange: number })[];
  totals: { debit: number; credit: number };
  /** Only where they are asked for; a part of them, oldest first. */
  transactions?: CustomReportLine[];
  next?: string | null;
}

export interface CustomReportLine {
  id: number;
  transaction_id: number;
  transaction_date: string;
  account_id: number;
  account_name: string;
  account_type: string;
  description: string | null;
  memo: string | null;
  debit: number;
  credit: number;
}

// What the routes of a migration answer, for the server that writes it and the page that reads it.
import type { ListName, ListRecord } from './master-lists.ts';

/** `parse-master-data` */
export interface ParsedList {
  success: true;
  records: ListRecord[];
  itemGroupMembers?: unknown[];
}

/** `execute-phase1` */
export interface ImportedLists {
  success: true;
  batchId: number;
  created: Record<ListName, number>;
  skipped: Record<ListName, number>;
  /** What people should know besides, such as quantities that no cost belongs to. */
  notes?: string[];
}

/** An account of the trial balance or the balance sheet; it goes back unchanged. */
export interface OpeningBalance {
  id?: number | null;
  accountNumber?: string | null;
  accountName: string;
  debit: number;
  credit: number;
  /** Above 0 on the debit side. */
  balance: number;
}

export interface AccountToCreate {
  name: string;
  /** What the file or the name suggests. */
  type?: string;
}

/** `parse-trial-balance` and `parse-balance-sheet` */
export interface ParsedBalances {
  success: true;
  records: OpeningBalance[];
  accountsToCreate?: AccountToCreate[];
  /** Accounts of a balance sheet that head others. */
  parentAccounts?: unknown[];
}

/** `execute-phase2` and `execute-balance-sheet` */
export interface OpenedBalances {
  success: true;
  batchId?: number;
  summary: string;
  details: { balancesSet: number; failedMatches: number; migrationDate: string };
}

export interface PreviewedTransaction {
  date: string;
  type: string;
  num: string;
  name: string;
  memo: string;
  lines: { account: string; debit: number; credit: number }[];
}

/** A row as the file has it. */
export interface RawRecord {
  date?: string;
  type?: string;
  num?: string;
  name?: string;
  account?: string;
  splitAccount?: string;
  amount?: number | string;
  memo?: string;
}

export interface FailedTransaction {
  date: string;
  type: string;
  reference: string;
  name: string;
  reason: string;
  entries?: { account?: string; debit?: number; credit?: number }[];
  rawRecords?: RawRecord[];
}

/** `parse-transactions`. The server keeps the file for a day. */
export interface ParsedTransactions {
  success: true;
  fileId: string;
  /** The first 200. */
  transactions: PreviewedTransaction[];
  failed: FailedTransaction[];
  count: number;
  alreadyImported: number;
  beforeMigration: number;
}

/** `execute-phase3` */
export interface ImportedTransactions {
  success: true;
  batchId: number;
  imported: number;
  skipped: number;
  alreadyImported: number;
  failedTransactions: FailedTransaction[];
  reopenedYears: { year: number; fiscalYearEnd: string }[];
}

/** A batch as the history lists it. */
export interface ImportBatch {
  id: number;
  batch_name: string;
  platform: string;
  import_phase: number;
  import_date: string;
  imported_by_name: string | null;
  accounts_count: number | null;
  customers_count: number | null;
  vendors_count: number | null;
  transactions_count: number | null;
  records_imported: number | null;
  status: string;
  migration_date: string | null;
}

/** `batches/:id/outcome`, for whoever lost the answer of a long run. */
export type RunOutcome<Outcome> = { running: true } | ({ running?: false } & Outcome);

export interface SuspenseAccount {
  id: number;
  account_name: string;
  original_name: string;
  account_type: string;
  balance: number;
  transaction_count: number;
  total_debits: number;
  total_credits: number;
  suggested_target: { id: number; account_name: string; account_type: string } | null;
}

/** `suspense-accounts` */
export interface SuspenseListing {
  success: true;
  suspenseAccounts: SuspenseAccount[];
  availableAccounts: { id: number; account_name: string; account_type: string; account_number: string | null }[];
}

/** `synthesize-bills-invoices` */
export interface BuiltDocuments {
  billsCreated: number;
  invoicesCreated: number;
  billPaymentsCreated: number;
  invoicePaymentsCreated: number;
  errors?: unknown[];
  [count: string]: unknown;
}

/** `synthesize-preview` */
export interface UnbuiltDocuments {
  orphan_bills: number;
  orphan_bill_payments: number;
  orphan_invoices: number;
  orphan_invoice_payments: number;
}

/** `import-detailed-bills-invoices`, for one part of the two lists */
export interface ImportedDetails {
  success: true;
  batchId: number;
  invoicesCreated: number;
  invoicePaymentsCreated: number;
  billsCreated: number;
  billPaymentsCreated: number;
  invoicesSkipped: number;
  invoicePaymentsSkipped: number;
  billsSkipped: number;
  billPaymentsSkipped: number;
  lineItemsUnmatched: number;
  unmatchedItemNames: string[];
}

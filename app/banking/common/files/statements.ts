// What server and page say to each other about statements that come as files.
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { ExistingEntry } from '../bank-lines.ts';

/** A line of a statement in PDF. Money into the account is above 0, for cards too. */
export interface PdfStatementLine {
  date: string | null;
  description: string;
  /** Numbers of references, a card's second date and the like; empty without any. */
  memo: string;
  amount: number;
  /** The statement doesn't say whether this money came or went, and its balances leave it open. */
  isSignGuessed?: boolean;
  /** It reads like a balance or a total, but without it the lines don't come to the statement's balances. */
  isDoubtful?: boolean;
}

/** What a statement in PDF says. Balances have the sign of its lines: what is owed on a card is below 0. */
export interface PdfStatement {
  /** What has read the lines. */
  source: string;
  /** It was read as that of a card, by which signs are told. */
  isCard: boolean;
  /** Whose statement it is, where it is one of the large banks. */
  bank: string | null;
  statementDate: string | null;
  openingBalance: number | null;
  endingBalance: number | null;
  transactions: PdfStatementLine[];
  /** The last digits of the account's number, where the file holds several accounts. */
  account?: string;
}

/** A line of a statement as its file has it. */
export interface FileLine {
  /** 'YYYY-MM-DD', or the text of the file where nobody can tell the day. */
  date: string;
  description: string;
  /** Above 0 for money into the account. */
  amount: number;
  /** The bank's own number of the line, else that of the check. */
  reference: string;
  memo: string;
  /** By which the bank knows the line, where it says so. */
  bankId?: string;
  checkNumber?: string;
  /** The file's word for what happened, such as 'Sale' or 'DEBIT'. */
  kind?: string;
  /** Whose line it is, where the file has those of several accounts. */
  account?: string;
  /** What the account held afterwards. */
  balance?: number | null;
  /** The file doesn't say whether this money came or went. */
  isSignGuessed?: boolean;
}

/** As files say it that have one column for each direction. */
export interface TwoColumnLine extends FileLine {
  debitAmount: number;
  creditAmount: number;
  entity: string;
  reconciled: boolean;
}

export interface SignedLine extends FileLine {
  absoluteAmount: number;
  debit: number;
  credit: number;
  type: string;
  checkNumber: string;
}

/** Why a line of a statement seems to be there already: as an entry of the books, or among the lines from the bank. */
export type KnownLine = { entry: ExistingEntry } | { isStaged: true };

export interface StatementFileInfo {
  filename: string;
  format: string;
  /** The ledger account that was chosen with the file. */
  bankAccountId: number | null;
  /** The lines were read as those of a card, and whether that has turned all of their signs. */
  isCard: boolean;
  isTurned: boolean;
  /** Goes with the import of these lines: whoever has them open in two windows imports them once. */
  requestKey: string;
}

/** What the upload of a statement answers, and what is kept for whoever comes back to it. */
export interface ReadStatementFile {
  transactions: FileLine[];
  fileInfo: StatementFileInfo;
}

/** A line that the user wants. With an account it is posted, without one it waits for matching. */
export interface ChosenLine {
  date: string;
  description: string;
  amount: number | string;
  memo?: string;
  bankId?: string;
  checkNumber?: string;
  balance?: number | null;
  offsetAccountId?: number | null;
  vendorId?: number | null;
  customerId?: number | null;
}

export interface ImportedLines {
  /** How many were posted, and how many wait now. */
  imported: number;
  staged: number;
  /** Lines that already waited. */
  duplicates: number;
  batchId: number | null;
  /** Why lines were not taken, by their place in the request. */
  errors: { index: number; error: string }[];
  reopenedYears: ReopenedYear[];
}

/** An import that can be taken back. */
export interface BankImport {
  id: number;
  batch_name: string;
  platform: string;
  import_date: string;
  account_name: string | null;
  imported_by_name: string | null;
  transactions_count: number;
  waiting_count: number;
}

/** What one of several statements in PDF says, or why it can't be read. */
export type PdfResult = { filename: string } & (PdfStatement | { error: string });

// The lines of bank accounts, from the bank to the books.

/** The kinds of statements. */
export const statementTypes = ['csv', 'excel', 'qif', 'ofx', 'iif', 'text', 'pdf'] as const;

/** Feeds of the three providers, and statements. */
export type LineSourceType = 'teller' | 'stripe' | 'plaid' | (typeof statementTypes)[number];

/** A line as a feed or a statement brings it. */
export interface BankLine {
  date: string;
  description: string;
  /** Above 0 for money in, whatever the account: a payment to a credit card, too. */
  cents: number;
  /** By which the bank knows the line, if it says so. */
  lineId?: string | null;
  memo?: string | null;
  /** A check's number. */
  reference?: string | null;
  /** What the account held after the line. */
  balanceCents?: number | null;
  /** The record as it came, for whoever has to look into it. */
  raw?: unknown;
}

/** What became of a line. Only pending ones are matched, assigned and accepted. */
export type LineStatus = 'pending' | 'imported' | 'ignored' | 'archived' | 'rejected';

/** Where a pending line stands. */
export type MatchStage =
  'needs_review' | 'auto_matched' | 'rule_matched' | 'suggested' | 'duplicate' | 'ai_suggested' | 'matches_existing';

/** What staging answers: lines that are new, of which some may be in stage 'duplicate', and those that were there. */
export interface StagingCounts {
  stagedCount: number;
  duplicateCount: number;
}

/** An entry of the books that a bank line seems to be. */
export interface ExistingEntry {
  transaction_id: number;
  transaction_date: string;
  transaction_type: string | null;
  description: string | null;
  reference_number: string | null;
  party_name: string | null;
  /** From 0 to 1. */
  confidence: number;
}

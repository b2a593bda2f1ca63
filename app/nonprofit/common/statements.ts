// The statements of non-profits as the API answers them. Amounts are numbers, except in rows of restrictions.
import type { NetAssetClass, RestrictionType } from './net-assets.ts';
import type { DonorRestriction } from './restrictions.ts';

/** An amount by what donors allow. */
export interface Split {
  without: number;
  with: number;
  total: number;
}

/**
 * Rows extend the shape of the totals, so the same code can show a row and the total beneath it.
 */
export interface SplitRow extends Split {
  accountId: number;
  accountName: string;
  accountNumber: string | null;
}

export interface StatementOfActivities {
  reportingStandard: 'fasb_958';
  dateFrom: string;
  dateTo: string;
  revenue: SplitRow[];
  expenses: SplitRow[];
  totalRevenue: Split;
  totalExpenses: Split;
  released: Split;
  change: Split;
  /** Posted straight to equity. */
  otherChanges: Split;
  beginning: Split;
  ending: Split;
}

export interface FinancialPositionRow {
  accountId: number;
  accountName: string;
  accountNumber: string | null;
  amount: number;
}

export interface NetAssets {
  total: number;
  /** Those that have something in this class. */
  restrictions: { id: number; name: string; amount: number }[];
}

export interface StatementOfFinancialPosition {
  reportingStandard: 'fasb_958';
  asOf: string;
  assets: FinancialPositionRow[];
  liabilities: FinancialPositionRow[];
  /**
   * Keyed by class, so all three classes must be present; one that holds nothing still needs its
   * entry, with an empty list of restrictions.
   */
  netAssets: Record<NetAssetClass, NetAssets>;
  totals: { assets: number; liabilities: number; netAssets: number };
}

/**
 * The literal names feed FunctionalTotals: a function added here becomes a required amount in each
 * row and in the totals of FunctionalExpenses.
 */
export const functions = ['program', 'management_general', 'fundraising', 'unclassified'] as const;
/**
 * The total is joined on in the type only. It stays out of the list above, so a loop that adds up
 * the functions doesn't count it as well.
 */
export type FunctionalTotals = Record<(typeof functions)[number] | 'total', number>;

export interface FunctionalExpenses {
  reportingStandard: 'fasb_958';
  dateFrom: string;
  dateTo: string;
  rows: (FunctionalTotals & { accountId: number; accountName: string; accountNumber: string | null })[];
  totals: FunctionalTotals;
}

export interface RestrictionSubtotal {
  original: number;
  released: number;
  remaining: number;
  count: number;
}

export interface ScheduleOfNetAssets {
  reportingStandard: 'fasb_958';
  asOf: string;
  includeReleased: boolean;
  /**
   * Each restriction type needs its key, so a type without restrictions is an empty array and
   * readers can loop without checking for a missing group.
   */
  groups: Record<RestrictionType, DonorRestriction[]>;
  subtotals: Record<RestrictionType, RestrictionSubtotal>;
  grandTotal: RestrictionSubtotal;
}

export interface FundsAvailable {
  reportingStandard: 'fasb_958';
  asOf: string;
  /**
   * Amounts inside these rows are texts, while total_releasable is a number; parse the rows before
   * comparing the two.
   */
  restrictions: DonorRestriction[];
  total_releasable: number;
  count: number;
  note: string;
}

export interface GrantUse {
  id: number;
  name: string;
  budget: number;
  /** Up to the last day. */
  spent: number;
  spent_in_period: number;
  /** Null without a budget. */
  used_pct: number | null;
  is_over_budget: boolean;
  accounts: {
    accountId: number;
    accountName: string;
    accountNumber: string | null;
    spent: number;
    spent_in_period: number;
  }[];
}

export interface GrantReport {
  reportingStandard: 'fasb_958';
  dateFrom: string;
  dateTo: string;
  grants: GrantUse[];
}

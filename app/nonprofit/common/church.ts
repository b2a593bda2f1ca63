// Funds, members and offerings of a church, as the API answers them. Amounts are texts with two decimals.
import type { Donor } from './gifts.ts';

/**
 * The two names at the end repeat in words what the account and restriction ids point to, and can
 * be null as those can.
 */
export interface Fund {
  id: number;
  name: string;
  description: string | null;
  income_account_id: number | null;
  donor_restriction_id: number | null;
  sort_order: number;
  is_active: boolean;
  online_enabled: boolean;
  income_account_name: string | null;
  restriction_name: string | null;
}

/**
 * The total is a text and must be converted before any arithmetic, while the number of gifts is a
 * true number.
 */
export interface ListedFund extends Fund {
  restricted: boolean;
  ytd_total: string;
  ytd_gifts: number;
}

/**
 * The date is null for a member without a gift on record.
 */
export interface Member extends Donor {
  ytd_total: string;
  ytd_gifts: number;
  last_gift_date: string | null;
}

/** A gift on a member's record. */
export interface MemberGift {
  id: number;
  contribution_date: string;
  amount: string;
  is_noncash: boolean;
  noncash_description: string | null;
  memo: string | null;
  fund_name: string | null;
  church_batch_id: number | null;
  transaction_id: number | null;
  reference_number: string | null;
}

/**
 * `as const` keeps the literal texts, from which the type below is derived. A method is added here
 * and nowhere else, and the compiler then asks for its name in `methodNames`.
 */
export const giftMethods = ['check', 'cash', 'card', 'ach', 'online', 'other'] as const;
export type GiftMethod = (typeof giftMethods)[number];

export const methodNames: Readonly<Record<GiftMethod, string>> = {
  check: 'Check',
  cash: 'Cash',
  card: 'Card',
  ach: 'ACH',
  online: 'Online',
  other: 'Other',
};

export interface BatchGift {
  id: number;
  donor_id: number;
  fund_id: number;
  amount: string;
  method: GiftMethod;
  check_number: string | null;
  memo: string | null;
  sort_order: number;
  contribution_detail_id: number | null;
  donor_name: string;
  envelope_number: string | null;
  fund_name: string;
}

/**
 * Numbers, unlike the text amounts of the gifts: "5.00" and "7.00" joined with + would make
 * "5.007.00", so don't mix the two without converting.
 */
export interface BatchTotals {
  cash: number;
  check: number;
  other: number;
  total: number;
  gift_count: number;
}

export interface ListedBatch {
  id: number;
  batch_date: string;
  description: string | null;
  status: 'open' | 'posted';
  counted_by_1: string | null;
  counted_by_2: string | null;
  posted_at: string | null;
  deposit_account_name: string | null;
  total: string;
  gift_count: number;
}

/**
 * The single total and the gift count of the list are left out here, because `totals` holds both
 * along with the split by method.
 */
export interface OfferingBatch extends Omit<ListedBatch, 'total' | 'gift_count'> {
  updated_at: string;
  deposit_account_id: number | null;
  loose_cash: string;
  /**
   * Loose cash belongs to no donor and so isn't among the gifts; its fund is named here instead
   * and can be null.
   */
  loose_cash_fund_id: number | null;
  loose_cash_fund_name: string | null;
  transaction_ids: number[];
  gifts: BatchGift[];
  totals: BatchTotals;
}

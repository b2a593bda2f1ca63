// Donor restrictions as the API answers them. Amounts are texts with two decimals.
import type { RestrictionType } from './net-assets.ts';

export interface DonorRestriction {
  id: number;
  name: string;
  description: string | null;
  restriction_type: RestrictionType;
  donor_name: string | null;
  /** As it was typed, else what the books have taken in for the restriction. */
  original_amount: string | null;
  /** Only what was typed. */
  stated_amount: string | null;
  released_amount: string;
  remaining_balance: string;
  /** What the books hold for the restriction, where a typed amount says otherwise; else null. */
  books_balance: string | null;
  released_when_condition: string | null;
  status: 'active' | 'released';
  created_at: string;
  updated_at: string;
}

export interface ListedRestriction extends DonorRestriction {
  transaction_count: number;
}

export interface RestrictedEntry {
  id: number;
  transaction_date: string;
  description: string | null;
  total_amount: string;
  transaction_type: string | null;
  reference_number: string | null;
}

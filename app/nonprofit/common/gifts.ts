// Who gives and what was given, as the API answers it. Amounts are texts with two decimals.

export const donorTypes = ['individual', 'household', 'business', 'foundation', 'anonymous'] as const;
export const deliveries = ['email', 'print', 'none'] as const;

/** How somebody belongs to a church, with the words for people. */
export const MEMBER_STATUSES: Readonly<Record<string, string>> = {
  member: 'Member',
  regular_attender: 'Regular attender',
  visitor: 'Visitor',
  moved_away: 'Moved away',
  deceased: 'Deceased',
};

export interface Donor {
  id: number;
  donor_name: string;
  salutation: string | null;
  email: string | null;
  phone: string | null;
  address_line1: string | null;
  address_line2: string | null;
  city: string | null;
  state: string | null;
  postal_code: string | null;
  country: string | null;
  donor_type: string;
  statement_delivery: string;
  envelope_number: string | null;
  member_status: string;
  household_members: string | null;
  created_from: string | null;
  notes: string | null;
  is_active: boolean;
  updated_at: string;
}

export interface ListedDonor extends Donor {
  /** Gifts of money in the year that was asked for. */
  ytd_total: string;
  gift_count: number;
}

export interface Contribution {
  id: number;
  transaction_id: number | null;
  donor_id: number;
  contribution_date: string;
  amount: string;
  is_noncash: boolean;
  noncash_description: string | null;
  is_quid_pro_quo: boolean;
  goods_services_description: string | null;
  goods_services_fmv: string;
  church_fund_id: number | null;
  church_batch_id: number | null;
  memo: string | null;
}

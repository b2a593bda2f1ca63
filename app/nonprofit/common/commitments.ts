// Pledges of members and housing allowances of ministers, as the API answers them.

export const frequencies = ['monthly', 'weekly', 'quarterly', 'annually', 'one_time'] as const;
export const homeTypes = ['owned', 'rented', 'parsonage'] as const;

export interface Pledge {
  id: number;
  donor_id: number;
  fund_id: number;
  campaign_name: string | null;
  pledge_amount: string;
  start_date: string;
  end_date: string;
  frequency: (typeof frequencies)[number];
  status: 'active' | 'cancelled';
  notes: string | null;
}

export interface PledgeProgress extends Pledge {
  donor_name: string;
  fund_name: string;
  given_to_date: string;
  remaining: number;
  percent: number;
  expected_to_date: number;
  on_track: boolean;
}

export interface HousingAllowance {
  id: number;
  minister_name: string;
  tax_year: number;
  designated_amount: string;
  resolution_date: string;
  resolution_body: string;
  home_type: (typeof homeTypes)[number];
  amount_paid: string;
  /** Null until the minister has reported them. */
  actual_expenses: string | null;
  fair_rental_value: string | null;
  notes: string | null;
  updated_at: string;
}

export interface HousingEstimate extends HousingAllowance {
  excludable_estimate: number;
  taxable_excess: number;
  /** Nothing that decides the estimate is missing. */
  complete: boolean;
}

/** A resolution covers only what is paid from its date on, so it comes before the year. */
export const isLateResolution = (date: string, taxYear: number | string): boolean => date > `${taxYear}-01-01`;

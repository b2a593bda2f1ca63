// A church's public giving page, as the API answers it. Amounts are texts with two decimals.

export interface GivingConfig {
  slug: string;
  headline: string | null;
  message: string | null;
  /**
   * Plain numbers, while the fees below come as text and need parsing before any arithmetic.
   */
  presets: number[];
  allow_custom_amount: boolean;
  offer_recurring: boolean;
  offer_fee_coverage: boolean;
  fee_percent: string;
  fee_flat: string;
  manage_portal_url: string | null;
  contact_email: string | null;
  is_live: boolean;
  last_published_at: string | null;
}

export interface GivingStats {
  gifts: number;
  total: string;
  last_30: string;
  needs_review: number;
  recurring_donors: number;
}

export interface GivingSettings {
  config: GivingConfig;
  public_url: string;
  stripe_connected: boolean;
  funds: { id: number; name: string; is_active: boolean; online_enabled: boolean; restricted: boolean }[];
  stats: GivingStats;
}

export interface OnlineGift {
  id: number;
  fund_id: number;
  donor_id: number;
  donor_name: string | null;
  donor_email: string | null;
  gross: string;
  fee: string;
  refunded: string;
  fee_covered: boolean;
  kind: 'one_time' | 'recurring';
  /**
   * Nullable whatever the kind, so check it before use instead of relying on kind being recurring.
   */
  subscription_id: string | null;
  occurred_at: string;
  status: 'recorded' | 'refunded';
  needs_donor_review: boolean;
  fund_name: string;
  member_name: string;
}

export interface RecurringGift {
  /**
   * Text, unlike the numeric id of OnlineGift, so the two kinds of id can't share a lookup keyed
   * by number.
   */
  id: string;
  status: string;
  donor_name: string | null;
  donor_email: string | null;
  fund_name: string;
  /**
   * A number, unlike gross in OnlineGift; code that formats both has to handle text and number.
   */
  amount: number;
  fee_covered: boolean;
  started_at: string;
  /**
   * Null has to be handled, so a list sorted by this date needs a place for gifts without one.
   */
  next_charge_at: string | null;
}

export interface RecurringGifts {
  active: RecurringGift[];
  failing: RecurringGift[];
  monthly_total: number;
}

export interface GivingSync {
  recorded: number;
  refunded: number;
  errors: string[];
}

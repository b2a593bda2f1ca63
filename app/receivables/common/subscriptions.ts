// Plans and subscriptions as the server answers them.

export const billingIntervals = ['daily', 'weekly', 'monthly', 'quarterly', 'yearly'] as const;
/**
 * Derived from the array above, so an interval added there widens this type as well, and code can
 * loop over the same values at run time.
 */
export type BillingInterval = (typeof billingIntervals)[number];

export interface SubscriptionPlan {
  id: number;
  plan_name: string;
  description: string | null;
  /**
   * A decimal string, not a number: turn it into cents before any arithmetic.
   */
  amount: string;
  billing_interval: BillingInterval | null;
  trial_period_days: number;
  income_account_id: number | null;
  income_account_name: string | null;
  gateway_provider: string | null;
  is_active: boolean;
  created_at: string;
  updated_at: string;
}

export type SubscriptionStatus = 'trialing' | 'active' | 'past_due' | 'paused' | 'canceled';

/**
 * It carries its own `amount` next to `plan_amount`, so the two can differ. `amount` and the dates
 * of the period can be null, and readers have to handle that.
 */
export interface Subscription {
  id: number;
  customer_id: number;
  customer_name: string;
  subscription_plan_id: number;
  plan_name: string;
  plan_amount: string;
  billing_interval: BillingInterval | null;
  status: SubscriptionStatus;
  start_date: string | null;
  current_period_start: string | null;
  current_period_end: string | null;
  /** What each period costs. */
  amount: string | null;
  cancel_at_period_end: boolean;
  canceled_at: string | null;
  /** Set when Stripe bills and collects; otherwise the customer gets invoices. */
  gateway_subscription_id: string | null;
  failed_payment_count: number;
  notes: string | null;
  created_at: string;
}

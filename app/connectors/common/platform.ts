// What the panel of the Velmora Platform reads, once for server and page.

export interface PlatformConfig {
  is_connected: boolean;
  /** The end of the key behind dots; null without one. */
  api_key: string | null;
  has_api_key: boolean;
  platform_org_id: string | null;
  platform_org_name: string | null;
  sales_income_account_id: number | null;
  commission_expense_account_id: number | null;
  payout_liability_account_id: number | null;
  stripe_fees_account_id: number | null;
  /** Null counts as on. */
  auto_create_journal_entries: boolean | null;
  last_sync_at: string | null;
}

export interface PlatformStats {
  mrr: number;
  active_subscriptions: number;
  pending_commissions: number;
  pending_payouts: number;
  total_commissions: number;
  total_payouts: number;
}

// What server and page say to each other about feeds from banks.

/** A ledger account into which feeds may record, whichever provider they have. */
export interface LinkableAccount {
  id: number;
  account_name: string;
  account_number: string | null;
  account_type: string;
  currency: string | null;
  feed_count: number;
}

interface FeedAccount {
  id: number;
  institution_name: string | null;
  display_name: string | null;
  last_four: string | null;
  /** The ledger account that gets the lines; without one nothing is imported. */
  linked_account_id: number | null;
  local_account_name: string | null;
  local_account_number: string | null;
  current_balance: string | null;
  available_balance: string | null;
  balance_refreshed_at: string | null;
  last_transaction_refresh_at: string | null;
  last_synced_at: string | null;
  /** Everything but 'active' needs the user at the bank again. */
  status: string;
  created_at: string;
}

/** 'Gold (Harbour Bank)'. */
export function nameOfFeed({
  display_name: name,
  institution_name: bank,
}: Pick<FeedAccount, 'display_name' | 'institution_name'>): string {
  return name && bank ? `${name} (${bank})` : (name ?? bank ?? 'Bank account');
}

export interface PlaidAccount extends FeedAccount {
  remote_connection_id: string | null;
  plaid_account_id: string;
  account_type: string | null;
  account_subtype: string | null;
  currency: string | null;
  country_code: string | null;
  disconnect_reason: string | null;
}

export interface StripeAccount extends FeedAccount {
  stripe_account_id: string;
  category: string | null;
  subcategory: string | null;
  balance_currency: string | null;
}

/** Whether the company can link US banks, and if not, why. */
export interface FeedAvailability {
  /** Whether the cloud service knows the installation. Otherwise no bank can be linked, in whatever country. */
  isRegistered: boolean;
  available: boolean;
  hasGateway: boolean;
  isUS: boolean;
  reasonUnavailable: string | null;
}

export interface FeedRefresh {
  staged: number;
  stagedCount: number;
  duplicateCount: number;
  matchStats: { rule_matches: number };
}

export interface FeedBalance {
  currentBalance: number | null;
  availableBalance: number | null;
  currency: string | null;
}

/** Sent by a firm to a client, who then links their own bank. The cloud service keeps them. */
export interface BankInvitation {
  id?: unknown;
  company_id_hint?: unknown;
  client_email?: string;
  email?: string;
  client_name?: string;
  status?: string;
  created_at?: string;
}

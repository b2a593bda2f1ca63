// The accounts of all feeds as rows that look alike, whichever provider serves their country.
import type { PlaidAccount, StripeAccount } from './bank-feeds.ts';

export interface FeedRow {
  provider: 'stripe' | 'plaid';
  id: number;
  institution: string;
  /** What the bank calls the account. */
  name: string | null;
  lastFour: string | null;
  currency: string | null;
  linkedAccountId: number | null;
  linkedAccountName: string | null;
  currentBalance: string | null;
  availableBalance: string | null;
  balanceAt: string | null;
  syncedAt: string | null;
  status: string | null;
  country: string;
  remoteConnectionId: string | null;
}

/** Those that need the user come first. */
export function feedRows(stripe: readonly StripeAccount[], plaid: readonly PlaidAccount[]): FeedRow[] {
  const rows = [...stripe.map(ofStripe), ...plaid.map(ofPlaid)];
  return rows.toSorted((one, other) => Number(needsAttention(other)) - Number(needsAttention(one)));
}

/** The bank wants the user to sign in again. */
export const isDead = ({ status }: FeedRow): boolean => Boolean(status) && status !== 'active';

export const needsAttention = (row: FeedRow): boolean => isDead(row) || row.linkedAccountId === null;

/** Works, but nobody has said where its lines go. */
export const waitsForAccount = ({ status, linkedAccountId }: FeedRow): boolean =>
  status === 'active' && linkedAccountId === null;

/** Brings new lines whenever it is synced. */
export const isReady = (row: FeedRow): boolean => !needsAttention(row);

export const titleOf = ({ institution, lastFour }: FeedRow): string =>
  lastFour ? `${institution} ••${lastFour}` : institution;

/** '$1,234.50', in the currency of the account and the manner of the user's country. */
export function feedAmount(amount: string | number | null | undefined, currency: string | null): string {
  const value = amount === null || amount === undefined || amount === '' ? Number.NaN : Number(amount);
  if (Number.isNaN(value)) return '';
  const code = (currency || 'USD').toUpperCase();
  try {
    return value.toLocaleString(undefined, { style: 'currency', currency: code });
  } catch {
    return `${code} ${value.toFixed(2)}`;
  }
}

/** '5 min ago'; after a month it is the date. */
export function ago(moment: string | null | undefined, now = Date.now()): string {
  const time = moment ? Date.parse(moment) : Number.NaN;
  if (Number.isNaN(time)) return 'never';
  const minutes = Math.floor((now - time) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return hours === 1 ? '1 hour ago' : `${hours} hours ago`;
  const days = Math.floor(hours / 24);
  if (days < 30) return days === 1 ? '1 day ago' : `${days} days ago`;
  return new Date(time).toLocaleDateString();
}

function ofStripe(account: StripeAccount): FeedRow {
  return {
    ...sharedOf(account),
    provider: 'stripe',
    institution: account.institution_name || account.display_name || 'Bank',
    currency: account.balance_currency,
    syncedAt: account.last_synced_at ?? account.last_transaction_refresh_at,
    country: 'US',
    remoteConnectionId: null,
  };
}

function ofPlaid(account: PlaidAccount): FeedRow {
  return {
    ...sharedOf(account),
    provider: 'plaid',
    institution: account.institution_name || 'Bank',
    currency: account.currency,
    syncedAt: account.last_synced_at,
    country: account.country_code || 'CA',
    remoteConnectionId: account.remote_connection_id,
  };
}

const sharedOf = (account: StripeAccount | PlaidAccount) => ({
  id: account.id,
  name: account.display_name,
  lastFour: account.last_four,
  linkedAccountId: account.linked_account_id,
  linkedAccountName: account.local_account_name,
  currentBalance: account.current_balance,
  availableBalance: account.available_balance,
  balanceAt: account.balance_refreshed_at,
  status: account.status,
});

// What server and page say to each other about links to banks.

/** An older link, which the cloud service holds for the whole installation. */
export interface BankConnection {
  id: number;
  institution_name: string;
  status: string;
  disconnect_reason?: string | null;
  accounts?: RemoteAccount[];
}

export interface RemoteAccount {
  id: string;
  name?: string;
  type?: string;
  subtype?: string;
  lastFour?: string;
}

export interface AvailableAccount extends RemoteAccount {
  connectionId: number;
  institutionName: string;
  connectionLabel: string | null;
  isMapped: boolean;
}

/** Which ledger account gets the lines of an account at the bank. */
export interface BankMapping {
  id: number;
  teller_account_id: string;
  teller_account_name: string | null;
  account_type: string | null;
  account_subtype: string | null;
  last_four: string | null;
  linked_account_id: number;
  last_synced_at: string | null;
  last_sync_cursor: string | null;
  sync_from_date: string | null;
  institution_name: string;
  remote_connection_id: number;
  local_account_name: string;
  local_account_number: string | null;
  local_account_type: string;
}

export interface UnmappedAccount {
  id: number;
  account_name: string;
  account_number: string | null;
  account_type: string;
  balance: string;
}

export type SyncErrorType = 'disconnected' | 'timeout' | 'service_unavailable' | 'rate_limited' | 'unknown';

export interface SyncError {
  errorType: SyncErrorType;
  message: string;
  needsReconnect?: true;
  retryable?: boolean;
}

/** New lines of one account, which the page sends on to be staged. `amount` is above 0 for money in. */
export interface SyncedLines {
  transactions: SyncedLine[];
  tellerAccountId: string;
  tellerAccountName: string | null;
  localAccountName: string;
  balance?: { bankBalance: unknown; balanceAsOf: unknown };
}

export interface SyncedLine {
  id: string | null;
  date: string | null;
  description: string | null;
  amount: number | null;
  category: string | null;
  counterparty: string | null;
}

export interface CompanySync {
  companyName: string;
  transactionsFound: number;
  errors: number;
}

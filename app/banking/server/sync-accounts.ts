// The new lines of all accounts that a company has linked, whichever way, for whoever syncs without a page.
import { refusalOf } from '../../frame/server/answers.ts';
import { database, isConnectionError } from '../../frame/server/database.ts';
import { nameOfFeed } from '../common/bank-feeds.ts';
import { syncPlaidAccount } from './feeds/plaid-accounts.ts';
import { refreshTransactions } from './feeds/stripe-refresh.ts';
import { listOlderLinks } from './links/sync-runs.ts';

export interface AccountsSync {
  accountCount: number;
  newLineCount: number;
  /** A sentence for each account that could not be synced. */
  failures: string[];
}

interface LinkedAccount {
  name: string;
  /** Answers how many lines are new. */
  sync(): Promise<number>;
}

/** Accounts without a ledger account, and those whose bank has ended the link, are left out. One that fails holds up no other. */
export async function syncLinkedAccounts(companyId: number, userId: number | null): Promise<AccountsSync> {
  const links = await listOlderLinks(companyId, userId);
  const accounts = [...(await listFeeds(companyId, userId)), ...links.filter((link) => !link.hasEnded)];
  const result: AccountsSync = { accountCount: accounts.length, newLineCount: 0, failures: [] };
  for (const { name, sync } of accounts) {
    try {
      result.newLineCount += await sync();
    } catch (error) {
      if (isConnectionError(error)) throw error;
      result.failures.push(`${name}: ${reasonOf(error)}`);
    }
  }
  return result;
}

interface Feed {
  provider: 'plaid' | 'stripe';
  id: number;
  display_name: string | null;
  institution_name: string | null;
}

/** At a bank that wants the user again Plaid is asked all the same: only so one learns that they have signed in there. */
async function listFeeds(companyId: number, userId: number | null): Promise<LinkedAccount[]> {
  const { rows } = await database.query<Feed>(
    `SELECT 'plaid' AS provider, id, display_name, institution_name FROM plaid_accounts
     WHERE company_id = $1 AND linked_account_id IS NOT NULL
     UNION ALL SELECT 'stripe', id, display_name, institution_name FROM stripe_fc_accounts
     WHERE company_id = $1 AND linked_account_id IS NOT NULL AND status = 'active'
     ORDER BY provider, id`,
    [companyId],
  );
  return rows.map((feed) => ({
    name: nameOfFeed(feed),
    sync: async () => {
      if (feed.provider === 'plaid') return (await syncPlaidAccount(companyId, userId, feed.id)).staged;
      return (await refreshTransactions({ companyId, userId }, feed.id)).stagedCount;
    },
  }));
}

function reasonOf(error: unknown): string {
  const refusal = refusalOf(error);
  if (!refusal) console.error('A bank account could not be synced:', error);
  if (refusal?.message === 'reauth_required') return 'the bank asks you to sign in again';
  return refusal?.message ?? 'something went wrong on the server';
}

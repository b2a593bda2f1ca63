// Who disconnects a bank is promised that our access to it ends. The promise is kept with the link's deletion, and repeated
// until the provider has confirmed it.
import { callCloud, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { callAdminFCProxy } from './stripe-proxy.ts';

/** Plaid knows a connection with all of its accounts, Stripe each account. */
export interface RemoteLink {
  provider: 'plaid' | 'stripe';
  /**
   * For Plaid this is the remote_connection_id, for Stripe the stripe_account_id; the job's query
   * compares it with these columns.
   */
  remote_id: string;
}

/**
 * Must run on the client of the transaction that deletes the link, or one could be committed
 * without the other. A promise that is already stored is left as it is.
 */
export async function promiseRevocation(client: Runner, { provider, remote_id }: RemoteLink): Promise<void> {
  await client.query('INSERT INTO bank_link_revocations (provider, remote_id) VALUES ($1, $2) ON CONFLICT DO NOTHING', [
    provider,
    remote_id,
  ]);
}

/** Whether the provider has confirmed it. */
export async function revoke(link: RemoteLink): Promise<boolean> {
  const isRevoked = link.provider === 'plaid' ? await endConnection(link.remote_id) : await endAccount(link.remote_id);
  // Without a confirmation the row stays, and the job tries again.
  if (isRevoked) await forget([link]);
  return isRevoked;
}

/**
 * Runs hourly at minute 25. Promises for links that are in use again are dropped first, as
 * revoking them would cut off a bank that someone has just linked anew.
 */
export const revocationJob: Job = {
  name: 'End access to disconnected banks',
  schedule: '25 * * * *',
  run: async () => {
    if (!(await isKnownToCloud())) return;
    const { rows } = await database.query<RemoteLink & { is_used: boolean }>(
      `SELECT provider, remote_id, CASE provider
         WHEN 'plaid' THEN EXISTS (SELECT FROM plaid_accounts WHERE remote_connection_id = remote_id)
         ELSE EXISTS (SELECT FROM stripe_fc_accounts WHERE stripe_account_id = remote_id) END AS is_used
       FROM bank_link_revocations ORDER BY id`,
    );
    // Linked again meanwhile.
    await forget(rows.filter((link) => link.is_used));
    for (const link of rows.filter((each) => !each.is_used)) await revoke(link);
  },
};

async function forget(links: readonly RemoteLink[]): Promise<void> {
  for (const { provider, remote_id } of links)
    await database.query('DELETE FROM bank_link_revocations WHERE provider = $1 AND remote_id = $2', [
      provider,
      remote_id,
    ]);
}

/**
 * A 404 counts as done: the connection is gone there, and the promise would otherwise be repeated
 * without end. Failures become false instead of being thrown, so disconnectPlaidAccount can still
 * answer after its deletion is committed, and the job goes on to its next link.
 */
async function endConnection(id: string): Promise<boolean> {
  try {
    const path = `/api/bank/plaid/connections/${encodeURIComponent(id)}`;
    const { ok, status } = await callCloud(path, { method: 'DELETE', retries: 0 });
    if (!ok && status !== 404) console.warn(`A bank connection could not be revoked yet: status ${status}`);
    return ok || status === 404;
  } catch (error) {
    console.warn(`A bank connection could not be revoked yet: ${(error as Error).message}`);
    return false;
  }
}

async function endAccount(id: string): Promise<boolean> {
  const result = await callAdminFCProxy('/api/stripe-fc/disconnect', { stripe_account_id: id }, 15_000, {
    retries: 0,
  });
  // As with Plaid, an account that the other side does not know needs no further attempt.
  return result.success || result.status === 404;
}

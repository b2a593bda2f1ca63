// How connections end: the user takes them back here, or the program is removed at the provider. What has reached the books
// stays, and so do the links that know of it.
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { relayFetch } from '../relay/relay-fetch.ts';

/** By which events a provider says that the program was removed there, and what the connection's card then says. */
const DISCONNECT_TOPICS: Readonly<Record<string, { topics: readonly string[]; message: string }>> = {
  shopify: {
    topics: ['app/uninstalled'],
    message: 'The app was uninstalled from this store. Reconnect to resume recording orders.',
  },
  jobber: {
    topics: ['app_disconnect'],
    message: 'This app was disconnected from your Jobber account. Reconnect to resume recording invoices.',
  },
  square: {
    topics: ['oauth.authorization.revoked'],
    message: 'Access was revoked from your Square account. Reconnect to resume recording sales.',
  },
  woocommerce: {
    topics: ['site.disconnect'],
    message:
      'The Corvanta Pro plugin was deactivated on your WooCommerce site. Reactivate it and reconnect to resume recording orders.',
  },
  stripe: {
    topics: ['account.application.deauthorized'],
    message:
      'Corvanta Pro was disconnected from your Stripe account. Reconnect to resume recording charges and payouts.',
  },
};

const disconnectsOf = (slug: string) => (Object.hasOwn(DISCONNECT_TOPICS, slug) ? DISCONNECT_TOPICS[slug] : undefined);

export function isDisconnectEvent(slug: string, eventType: string): boolean {
  return disconnectsOf(slug)?.topics.includes(eventType.trim().toLowerCase()) ?? false;
}

export function disconnectMessageFor(slug: string): string {
  return (
    disconnectsOf(slug)?.message ?? "This app was disconnected from the provider's side. Reconnect to resume syncing."
  );
}

export async function disconnect({ companyId, actor }: Author, connectionId: number): Promise<true> {
  const { rows } = await database.query<{ relay_install_id: string | null; provider_slug: string }>(
    'SELECT relay_install_id, provider_slug FROM integration_connections WHERE id = $1 AND company_id = $2',
    [connectionId, companyId],
  );
  const [connection] = rows;
  if (!connection) throw notFound('Connection not found');
  const { relay_install_id, provider_slug } = connection;
  // The user's word counts here, whether or not the relay hears of it.
  if (relay_install_id)
    await relayFetch('/api/integration-relay/revoke', { method: 'POST', body: { relay_install_id } }).catch(
      (error: Error) => console.warn('[Integrations] Upstream revoke failed (continuing):', error.message),
    );
  await transaction(async (client) => {
    await client.query(
      `UPDATE integration_connections SET status = 'disconnected', access_token_encrypted = NULL,
         refresh_token_encrypted = NULL, last_error = NULL, error_count = 0, updated_at = now()
       WHERE id = $1`,
      [connectionId],
    );
    auditChange(client, companyId, actor, 'integration', connectionId, 'disconnect', `${provider_slug} disconnected`);
  });
  return true;
}

/**
 * Answers what the connection's card then says, or null where it was ended or made anew meanwhile: then this was about an earlier
 * one. Never rejects, since one such notice must not stop the events behind it.
 */
export async function applyProviderDisconnect(
  { id, provider_slug: slug, relay_install_id: reference }: Ended,
  client: Runner = database,
): Promise<string | null> {
  const message = disconnectMessageFor(slug);
  try {
    const { rowCount } = await client.query(
      `UPDATE integration_connections SET status = 'disconnected', access_token_encrypted = NULL,
         refresh_token_encrypted = NULL, last_error = $2, updated_at = now()
       WHERE id = $1 AND status = 'active' AND relay_install_id IS NOT DISTINCT FROM $3`,
      [id, message, reference],
    );
    return rowCount > 0 ? message : null;
  } catch (error) {
    console.error('[Integrations] Could not record provider disconnect:', (error as Error).message);
    return message;
  }
}

interface Ended {
  id: number;
  provider_slug: string;
  relay_install_id: string | null;
}

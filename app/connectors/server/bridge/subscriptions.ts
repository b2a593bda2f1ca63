// Automation tools subscribe at the relay. For each API key with subscriptions there is an endpoint like those that people add, which
// leads there, so that events reach them as they reach everybody.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { relayFetch } from '../relay/relay-fetch.ts';

const ENDPOINT_DESCRIPTION_PREFIX = 'Automation bridge';

/** Tells the relay which keys there are. It learns their digests, by which it recognises a key that is shown to it. */
export async function syncKeys(): Promise<{ mirrored: number }> {
  const { rows } = await database.query(
    `SELECT key_prefix, key_hash, scopes, name AS label, company_id::text AS company_ref, expires_at, revoked_at IS NOT NULL AS revoked
     FROM api_keys ORDER BY id`,
  );
  if (rows.length === 0) return { mirrored: 0 };
  const answer = await relayFetch('/api/integration-relay/bridge/keys', { method: 'POST', body: { keys: rows } });
  if (!answer.ok) throw new Error(`relay refused key mirror (${answer.status})`);
  return { mirrored: rows.length };
}

interface Subscription {
  key_prefix: string;
  url: string;
  events: string;
  secret: string;
}

/**
 * Brings the endpoints in line with the subscriptions. Answers how many of the listed keys are valid: whoever holds another one hears
 * of nothing any more.
 */
export async function syncSubscriptions(timeoutMs?: number): Promise<{ endpoints: number }> {
  const answer = await relayFetch('/api/integration-relay/bridge/subscriptions', { timeoutMs });
  const { ingest_base, keys } = fieldsOf(answer.json);
  if (!answer.ok || !Array.isArray(keys)) return { endpoints: 0 };
  const listed = keys.map((key) => readSubscription(String(ingest_base ?? ''), fieldsOf(key)));
  return transaction(async (client) => {
    const { rows } = await client.query<{ id: number }>(
      `WITH listed AS (
         SELECT key.id, key.company_id, created_by_user_id, key.key_prefix, url, events, secret
         FROM unnest($1::text[], $2::text[], $3::text[], $4::text[]) AS given (key_prefix, url, events, secret)
         JOIN api_keys key USING (key_prefix)
         WHERE revoked_at IS NULL AND (expires_at IS NULL OR expires_at > now()) AND EXISTS (
           SELECT FROM company_users membership JOIN users owner ON owner.id = membership.user_id AND owner.is_active
           WHERE membership.user_id = created_by_user_id AND membership.company_id = key.company_id
         )
       ), known AS (
         UPDATE webhook_endpoints endpoint SET url = listed.url, subscribed_events = events, is_active = events <> '',
           signing_secret_encrypted = secret, consecutive_failures = 0, rests_until = NULL, disabled_reason = NULL
         FROM listed WHERE bridge_key_id = listed.id RETURNING bridge_key_id
       ), added AS (
         INSERT INTO webhook_endpoints (company_id, bridge_key_id, url, description, signing_secret_encrypted, subscribed_events,
           created_by_user_id)
         SELECT company_id, id, url, $5 || ' — ' || key_prefix, secret, events, created_by_user_id
         FROM listed WHERE events <> '' AND id NOT IN (SELECT bridge_key_id FROM known)
         ON CONFLICT (bridge_key_id) DO NOTHING
       )
       SELECT id FROM listed`,
      [
        listed.map((each) => each.key_prefix),
        listed.map((each) => each.url),
        listed.map((each) => each.events),
        listed.map((each) => encrypt(each.secret)),
        ENDPOINT_DESCRIPTION_PREFIX,
      ],
    );
    // What waits for an endpoint that is switched off is never sent, so that nothing old arrives if it comes back.
    await client.query(
      `WITH ended AS (
         UPDATE webhook_endpoints SET is_active = FALSE
         WHERE is_active AND bridge_key_id IS NOT NULL AND bridge_key_id <> ALL ($1) RETURNING id
       )
       UPDATE webhook_deliveries SET status = 'failed', next_attempt_at = NULL
       WHERE status = 'pending' AND endpoint_id IN (SELECT id FROM ended)`,
      [rows.map((key) => key.id)],
    );
    return { endpoints: rows.length };
  });
}

function readSubscription(base: string, { key_prefix, events, ingest_secret }: Record<string, unknown>): Subscription {
  const prefix = String(key_prefix ?? '');
  return {
    key_prefix: prefix,
    url: `${base.replace(/\/+$/, '')}/api/integration-relay/bridge/ingest/${encodeURIComponent(prefix)}`,
    events: (Array.isArray(events) ? events : []).flatMap((type) => readText(type) ?? []).join(','),
    secret: String(ingest_secret ?? ''),
  };
}

const ON_DEMAND_SYNC_MIN_GAP_MS = 60_000;
/** An event waits no longer for the answer whether somebody wants to hear of it. */
const patienceMs = 3000;

let lastOnDemandSync = Number.NEGATIVE_INFINITY;

export function noteSync(): void {
  lastOnDemandSync = performance.now();
}

/**
 * Of these companies, those that have keys and no endpoint yet: somebody may have subscribed a moment ago. Empty while the relay was
 * asked a short time ago.
 */
export async function findUnheard(companyIds: readonly number[]): Promise<Set<number>> {
  if (performance.now() - lastOnDemandSync < ON_DEMAND_SYNC_MIN_GAP_MS) return new Set();
  const { rows } = await database.query<{ company_id: number }>(
    `SELECT DISTINCT company_id FROM api_keys key WHERE company_id = ANY ($1) AND revoked_at IS NULL AND NOT EXISTS (
       SELECT FROM webhook_endpoints WHERE company_id = key.company_id AND bridge_key_id IS NOT NULL AND is_active
     )`,
    [companyIds],
  );
  return new Set(rows.map((row) => row.company_id));
}

/** Never rejects: whoever has caused the event mustn't notice. */
export async function ensureBridgeEndpoints(): Promise<boolean> {
  noteSync();
  try {
    await syncSubscriptions(patienceMs);
    return true;
  } catch (error) {
    // An installation that isn't registered at the relay has nobody to ask: that is no failure.
    if (!(error instanceof Refusal))
      console.warn('[Bridge] on-demand subscription sync failed:', (error as Error).message);
    return false;
  }
}

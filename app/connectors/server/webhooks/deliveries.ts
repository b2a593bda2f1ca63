// Brings queued events to their endpoints: signed, in the order in which they are due, and again when nobody took them.
import { createHmac } from 'node:crypto';
import { database, prepared, transaction } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { postOutside } from './outside-post.ts';

/** The waits after the first failed attempt, the second and so on. */
export const RETRY_SCHEDULE_MINUTES = [1, 5, 30, 120, 600];
export const MAX_ATTEMPTS = RETRY_SCHEDULE_MINUTES.length + 1;
/** Attempts in a row, of whatever events. */
export const CONSECUTIVE_FAILURES_BEFORE_DISABLE = 10;
export const REQUEST_TIMEOUT_MS = 10_000;

/** An endpoint that is served for longer lets others be looked for in between. */
const longestPassMs = 15_000;

/** Of a company: each event goes to all of them, and all are served at once. Those of the automation bridge come beside them. */
export const mostEndpoints = 20;

/**
 * Whoever sends a delivery claims it by moving its next attempt this far away, so that no other server and no test sends
 * it too. After a crash it is due again then.
 */
export const claimSql = "interval '1 minute'";

export interface Delivery {
  id: number;
  endpoint_id: number;
  event_id: string;
  event_type: string;
  payload: string;
  attempts: number;
  created_at: Date;
}

export const deliveryJob: Job = {
  name: 'Webhooks',
  schedule: '*/30 * * * * *',
  run: async () => {
    if (isDemoMode()) return;
    while ((await processQueue()) > 0);
  },
};

/** How many of an endpoint's deliveries people can look at. */
export const shownDeliveries = 50;

export const historyJob: Job = {
  name: 'Forget webhook deliveries after a month',
  schedule: '40 4 * * *',
  run: async () => {
    // What is still shown stays, however old it is.
    await database.query(
      `WITH endpoint AS MATERIALIZED (
         SELECT id, (
           SELECT id FROM webhook_deliveries WHERE endpoint_id = webhook_endpoints.id
           ORDER BY id DESC OFFSET ${shownDeliveries - 1} LIMIT 1
         ) AS first_shown
         FROM webhook_endpoints
       )
       DELETE FROM webhook_deliveries delivery USING endpoint
       WHERE endpoint_id = endpoint.id AND delivery.id < first_shown AND status <> 'pending'
         AND created_at < now() - interval '30 days'`,
    );
  },
};

/** Serves all endpoints for which something is due, side by side. Answers how many attempts were made. */
export async function processQueue(): Promise<number> {
  const { rows } = await database.query<{ id: number }>(
    `SELECT id FROM (
       SELECT id, bridge_key_id, row_number() OVER (PARTITION BY company_id, bridge_key_id IS NULL ORDER BY id) AS place
       FROM webhook_endpoints endpoint
       WHERE is_active AND COALESCE(rests_until <= now(), TRUE) AND EXISTS (
         SELECT FROM webhook_deliveries
         WHERE endpoint_id = endpoint.id AND status = 'pending' AND next_attempt_at <= now()
       )
     ) due
     WHERE place <= ${mostEndpoints} OR bridge_key_id IS NOT NULL`,
  );
  const endsAt = Date.now() + longestPassMs;
  const attempts = await Promise.all(rows.map(({ id }) => serve(id, endsAt)));
  return attempts.reduce((sum, count) => sum + count, 0);
}

async function serve(endpointId: number, endsAt: number): Promise<number> {
  let attempts = 0;
  while (Date.now() < endsAt) {
    const { rows } = await database.query<Delivery>(claimNext, [endpointId]);
    if (!rows[0]) break;
    attempts += 1;
    await deliverOne(rows[0]);
  }
  return attempts;
}

/** What has been due for longest comes first: while a program is down, no single event uses up its attempts. */
const claimNext = prepared(
  `UPDATE webhook_deliveries SET next_attempt_at = now() + ${claimSql}
   WHERE id = (
     SELECT delivery.id FROM webhook_deliveries delivery JOIN webhook_endpoints endpoint ON endpoint.id = endpoint_id
     WHERE endpoint_id = $1 AND status = 'pending' AND next_attempt_at <= now()
       AND is_active AND COALESCE(rests_until <= now(), TRUE)
     ORDER BY next_attempt_at, delivery.id LIMIT 1
     FOR NO KEY UPDATE OF delivery SKIP LOCKED
   )
   RETURNING id, endpoint_id, event_id, event_type, payload, attempts, created_at`,
);

/** Makes one attempt for a delivery that the caller has claimed. Answers whether the endpoint took it. */
export async function deliverOne(delivery: Delivery): Promise<boolean> {
  const outcome = await send(delivery);
  const isDelivered = outcome.status !== null && outcome.status >= 200 && outcome.status < 300;
  await (isDelivered ? recordSuccess : recordFailure)(delivery, outcome);
  return isDelivered;
}

interface Outcome {
  /** Null when no answer came. */
  status: number | null;
  text: string;
}

async function send({ endpoint_id, event_id, event_type, payload, created_at }: Delivery): Promise<Outcome> {
  const { rows } = await database.query<{ url: string; signing_secret_encrypted: string }>(
    'SELECT url, signing_secret_encrypted FROM webhook_endpoints WHERE id = $1',
    [endpoint_id],
  );
  if (!rows[0]) return { status: null, text: 'The endpoint was deleted' };
  const body = JSON.stringify({ id: event_id, type: event_type, created_at, data: JSON.parse(payload) });
  const timestamp = String(Math.floor(Date.now() / 1000));
  try {
    const headers = {
      'Content-Type': 'application/json',
      'X-Corvanta-Timestamp': timestamp,
      'X-Corvanta-Signature': signPayload(decrypt(rows[0].signing_secret_encrypted)!, timestamp, body),
    };
    const { status, text } = await postOutside(rows[0].url, body, headers, REQUEST_TIMEOUT_MS);
    // No column holds the character 0.
    return { status, text: text.replaceAll('\0', '') };
  } catch (error) {
    return { status: null, text: (error as Error).message };
  }
}

/** Receivers compute the same of the header X-Corvanta-Timestamp and the body as it arrived. */
export function signPayload(secret: string, timestamp: string, body: string): string {
  return createHmac('sha256', secret).update(`${timestamp}.${body}`).digest('hex');
}

// Both lock the endpoint first, as whoever deletes it does.

function recordSuccess(delivery: Delivery, { status, text }: Outcome): Promise<void> {
  return transaction(async (client) => {
    await client.query(
      `UPDATE webhook_endpoints SET consecutive_failures = 0, rests_until = NULL, last_delivery_at = now() WHERE id = $1`,
      [delivery.endpoint_id],
    );
    await client.query(
      `UPDATE webhook_deliveries
       SET status = 'delivered', delivered_at = now(), next_attempt_at = NULL, attempts = attempts + 1,
         response_status = $2, response_body = $3
       WHERE id = $1`,
      [delivery.id, status, text],
    );
  });
}

/**
 * The endpoint rests for a minute, whatever else is due: a program that restarts in a busy hour has failed once, not ten
 * times. What waits for one that is switched off is never sent, so that nothing old arrives if it comes back.
 */
function recordFailure(delivery: Delivery, { status, text }: Outcome): Promise<void> {
  const waitMinutes = RETRY_SCHEDULE_MINUTES[delivery.attempts] ?? null;
  return transaction(async (client) => {
    const { rows } = await client.query<{ is_active: boolean }>(
      `UPDATE webhook_endpoints
       SET consecutive_failures = consecutive_failures + 1, rests_until = now() + interval '1 minute',
         is_active = is_active AND consecutive_failures + 1 < $2,
         disabled_reason = CASE WHEN is_active AND consecutive_failures + 1 >= $2 THEN $3 ELSE disabled_reason END
       WHERE id = $1 RETURNING is_active`,
      [
        delivery.endpoint_id,
        CONSECUTIVE_FAILURES_BEFORE_DISABLE,
        `The last ${CONSECUTIVE_FAILURES_BEFORE_DISABLE} attempts to deliver an event have failed.`,
      ],
    );
    await client.query(
      `UPDATE webhook_deliveries
       SET status = CASE WHEN $2::integer IS NULL THEN 'abandoned' ELSE 'pending' END,
         next_attempt_at = now() + $2 * interval '1 minute', attempts = attempts + 1, response_status = $3, response_body = $4
       WHERE id = $1`,
      [delivery.id, waitMinutes, status, text],
    );
    if (rows[0]?.is_active) return;
    await client.query(
      `UPDATE webhook_deliveries SET status = 'failed', next_attempt_at = NULL WHERE endpoint_id = $1 AND status = 'pending'`,
      [delivery.endpoint_id],
    );
  });
}

// Administrators and managers of a company name the addresses that hear of its books, test them and see what arrived.
import { randomBytes } from 'node:crypto';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { logAuditEvent } from '../../../frame/server/audit.ts';
import { branding } from '../../../frame/server/branding.ts';
import { query } from '../../../frame/server/database.ts';
import { encrypt } from '../../../frame/server/encryption.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { requireKeyManagementRole } from '../api-key-routes.ts';
import { claimSql, type Delivery, deliverOne, mostEndpoints, shownDeliveries } from './deliveries.ts';
import { allEvents, readSubscription, SUPPORTED_EVENTS } from './event-queue.ts';

/**
 * Stands before the 48 hex digits of a new secret. It belongs to the secret: the whole string is
 * encrypted and later keys the HMAC, so a receiver must not strip it.
 */
const secretMarker = 'whsec_';
/**
 * A longer description is cut to this length, not refused.
 */
const longestDescription = 255;
/**
 * Used alike for an id that does not exist and for one of another company, so the answer does not
 * tell which it was.
 */
const missing = 'Webhook endpoint not found';

/**
 * Handlers that touch endpoints or deliveries check the role themselves, before anything else, and
 * put the caller's company into their SQL. A new route here needs both.
 */
export const webhookRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/integrations/webhooks',
    failure: 'Failed to load webhook endpoints',
    handle: async (call) => {
      requireKeyManagementRole(call);
      // The columns are named one by one so that signing_secret_encrypted stays out of the answer.
      const { rows } = await query(
        `SELECT id, url, description, subscribed_events, is_active, consecutive_failures, disabled_reason, created_at,
           last_delivery_at
         FROM webhook_endpoints WHERE company_id = $1 ORDER BY created_at DESC, id DESC`,
        [call.companyId],
      );
      return { endpoints: rows };
    },
  },
  {
    method: 'GET',
    path: '/api/integrations/webhook-events',
    // Only constant names leave here, so no role is asked for: an accountant gets them too.
    handle: () => ({ events: SUPPORTED_EVENTS }),
  },
  {
    method: 'POST',
    path: '/api/integrations/webhooks',
    writes: 'ownRule',
    failure: 'Failed to create webhook endpoint',
    handle: createEndpoint,
  },
  {
    method: 'DELETE',
    path: '/api/integrations/webhooks/:id',
    writes: 'ownRule',
    failure: 'Failed to delete webhook endpoint',
    handle: async (call) => {
      requireKeyManagementRole(call);
      // RETURNING hands over the address for the audit entry, since the row is gone by then.
      const { rows } = await query<{ id: number; url: string }>(
        'DELETE FROM webhook_endpoints WHERE id = $1 AND company_id = $2 RETURNING id, url',
        [pathId(call, missing), call.companyId],
      );
      if (!rows[0]) throw notFound(missing);
      await logEndpoint(call, rows[0], 'delete', 'no longer hears');
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/integrations/webhooks/:id/test',
    writes: 'ownRule',
    failure: 'Failed to send test delivery',
    handle: sendTest,
  },
  {
    method: 'GET',
    path: '/api/integrations/webhooks/:id/deliveries',
    failure: 'Failed to load delivery history',
    handle: async (call) => {
      requireKeyManagementRole(call);
      // Newest first, and as many as historyJob spares. An endpoint that is gone or belongs to
      // another company gives an empty list here, not a 404.
      const { rows } = await query(
        `SELECT id, event_id, event_type, status, attempts, response_status, created_at, delivered_at, next_attempt_at
         FROM webhook_deliveries WHERE endpoint_id = $1 AND company_id = $2 ORDER BY id DESC LIMIT ${shownDeliveries}`,
        [pathId(call, missing), call.companyId],
      );
      return { deliveries: rows };
    },
  },
];

/** Without what stands behind the path of its address: that may be a secret. */
function logEndpoint(
  { companyId, user, ip }: CompanyCall,
  endpoint: { id: number; url: string },
  action: 'create' | 'delete',
  hears: string,
): Promise<void> {
  const { origin } = new URL(endpoint.url);
  const summary = `${origin} ${hears} of the company's events`;
  return logAuditEvent(companyId, user.id, 'webhook', endpoint.id, action, { summary }, ip);
}

async function createEndpoint(call: CompanyCall) {
  requireKeyManagementRole(call);
  const fields = fieldsOf(call.body);
  const url = String(fields.url ?? '').trim();
  // A missing address has become '' by now and is refused here as well. Capital letters in the
  // scheme pass, and the address is stored as typed, apart from the trimmed ends.
  if (!/^https:\/\//i.test(url))
    throw badRequest('Webhook URLs must start with https:// so the payload is encrypted in transit.');
  if (!URL.canParse(url)) throw badRequest('This is not a complete web address.');
  // No field at all means every event, while ' , ' names none and is refused below.
  const events = readSubscription(String(fields.subscribed_events ?? allEvents));
  if (events.length === 0) throw badRequest('Name at least one event, or * for all of them.');
  // '*' may stand among other types. 'ping' is refused, as only sendTest raises it.
  const unknown = events.filter((type) => type !== allEvents && !SUPPORTED_EVENTS.includes(type));
  if (unknown.length > 0) throw badRequest(`Unknown event(s): ${unknown.join(', ')}`);
  const secret = secretMarker + randomBytes(24).toString('hex');
  // The limit is part of the INSERT: with 19 endpoints the row goes in, with 20 the SELECT yields
  // nothing and no row comes back. Endpoints of the bridge are not counted.
  const { rows } = await query(
    `INSERT INTO webhook_endpoints (
       company_id, url, description, signing_secret_encrypted, subscribed_events, created_by_user_id
     )
     SELECT $1, $2, $3, $4, $5, $6
     WHERE (SELECT count(*) FROM webhook_endpoints WHERE company_id = $1 AND bridge_key_id IS NULL) < ${mostEndpoints}
     RETURNING id, url, description, subscribed_events, is_active, created_at`,
    [
      call.companyId,
      url,
      String(fields.description ?? '').slice(0, longestDescription),
      encrypt(secret),
      events.join(','),
      call.localUserId,
    ],
  );
  if (!rows[0]) throw badRequest(`A company can have ${mostEndpoints} webhook endpoints. Delete one of them first.`);
  await logEndpoint(call, rows[0], 'create', 'hears');
  // The secret leaves in plain form only in this answer; the table holds it encrypted.
  return created({
    endpoint: rows[0],
    signing_secret: secret,
    warning: 'Store this signing secret now — it is not shown again. Use it to verify the X-Corvanta-Signature header.',
  });
}

/** Sends at once, whatever the endpoint has subscribed to. One that fails is tried again like every other delivery. */
async function sendTest(call: CompanyCall) {
  requireKeyManagementRole(call);
  // The row is born claimed: its next attempt lies a minute ahead, so processQueue leaves it alone
  // while it is sent here. If the server stops midway, the job finds it due after that minute.
  const { rows } = await query<Delivery>(
    `INSERT INTO webhook_deliveries (endpoint_id, company_id, event_id, event_type, payload, next_attempt_at)
     SELECT id, company_id, $3, 'ping', $4, now() + ${claimSql}
     FROM webhook_endpoints WHERE id = $1 AND company_id = $2
     RETURNING id, endpoint_id, event_id, event_type, payload, attempts, created_at`,
    [
      pathId(call, missing),
      call.companyId,
      `evt_test_${randomBytes(8).toString('hex')}`,
      JSON.stringify({ message: `Test delivery from ${branding.app.name}` }),
    ],
  );
  if (!rows[0]) throw notFound(missing);
  // Neither is_active nor the endpoint's rest is looked at, so one that is switched off can be
  // tested too. A success clears its failures but does not switch it on.
  const success = await deliverOne(rows[0]);
  // deliverOne has recorded the outcome before it resolves, so this reads the final state of the
  // attempt: 'pending' after a first failure, if the endpoint is still active.
  const { rows: delivery } = await query(
    'SELECT status, response_status, response_body FROM webhook_deliveries WHERE id = $1',
    [rows[0].id],
  );
  return { success, delivery: delivery[0] };
}

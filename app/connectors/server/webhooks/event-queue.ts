// Queues what happened in the books for every endpoint that asked to hear of it.
import { randomBytes } from 'node:crypto';
import { database, prepared } from '../../../frame/server/database.ts';
import type { WebhookEvent } from '../../../frame/server/webhooks.ts';
import { ensureBridgeEndpoints, findUnheard } from '../bridge/subscriptions.ts';

/** What endpoints can subscribe to, in the order in which people choose. */
export const SUPPORTED_EVENTS = [
  'invoice.created',
  'invoice.updated',
  'invoice.paid',
  'customer.created',
  'customer.updated',
  'vendor.created',
  'bill.created',
  'payment.received',
  'transaction.created',
];

/** Subscribes to every type, later ones included. */
export const allEvents = '*';

/** '*' or the types between commas, as endpoints store them. */
export function readSubscription(text: string): string[] {
  const types = text.split(',').map((type) => type.trim());
  return types.filter((type) => type !== '');
}

interface Endpoint {
  id: number;
  company_id: number;
  subscribed_events: string;
}

const findEndpoints = prepared(
  'SELECT id, company_id, subscribed_events FROM webhook_endpoints WHERE company_id = ANY ($1) AND is_active',
);

const asking = new Set<Promise<void>>();
let isEnding = false;

/** What happens in companies of which nobody knows yet who listens waits a moment, and nothing else does. */
export async function queueEvents(events: readonly WebhookEvent[]): Promise<void> {
  const supported = events.filter((event) => SUPPORTED_EVENTS.includes(event.type));
  if (supported.length === 0) return;
  const companyIds = [...new Set(supported.map((event) => event.companyId))];
  const unheard = isEnding ? new Set<number>() : await findUnheard(companyIds);
  await giveToListeners(supported.filter((event) => !unheard.has(event.companyId)));
  if (unheard.size === 0) return;
  const late = supported.filter((event) => unheard.has(event.companyId));
  const asked = ensureBridgeEndpoints()
    .then(() => giveToListeners(late))
    .catch((error: Error) => console.error('[Webhooks] Could not queue event:', error.message))
    .finally(() => asking.delete(asked));
  asking.add(asked);
}

/** Begins anew with each server. Answers how it ends, which loses no event. */
export function takeEvents(): () => Promise<unknown> {
  isEnding = false;
  return () => {
    isEnding = true;
    return Promise.all(asking);
  };
}

/** Gives each endpoint that listens a delivery of its own, all of them in one statement. */
async function giveToListeners(supported: readonly WebhookEvent[]): Promise<void> {
  if (supported.length === 0) return;
  const companyIds = [...new Set(supported.map((event) => event.companyId))];
  const { rows: endpoints } = await database.query<Endpoint>(findEndpoints, [companyIds]);
  if (endpoints.length === 0) return;
  const listeners = Map.groupBy(endpoints, (endpoint) => endpoint.company_id);
  const deliveries = supported.flatMap((event) =>
    (listeners.get(event.companyId) ?? [])
      .filter((endpoint) => isSubscribed(endpoint, event.type))
      .map((endpoint) => ({ endpoint, event })),
  );
  if (deliveries.length === 0) return;
  const payloads = await writePayloads([...new Set(deliveries.map(({ event }) => event))]);
  await database.query(
    `INSERT INTO webhook_deliveries (endpoint_id, company_id, event_id, event_type, payload)
     SELECT * FROM unnest($1::integer[], $2::integer[], $3::text[], $4::text[], $5::text[])`,
    [
      deliveries.map(({ endpoint }) => endpoint.id),
      deliveries.map(({ endpoint }) => endpoint.company_id),
      deliveries.map(() => `evt_${randomBytes(12).toString('hex')}`),
      deliveries.map(({ event }) => event.type),
      deliveries.map(({ event }) => payloads.get(event)),
    ],
  );
}

function isSubscribed({ subscribed_events }: Endpoint, type: string): boolean {
  const types = readSubscription(subscribed_events);
  return types.includes(allEvents) || types.includes(type);
}

interface NamedParty {
  type: 'customer' | 'vendor';
  id: number;
  /** The field of the payload that takes the name. */
  nameField: string;
}

/** Records know their party by its id. Whoever hears of them has no list in which to look it up. */
async function writePayloads(events: readonly WebhookEvent[]): Promise<Map<WebhookEvent, string>> {
  const parties = new Map(events.map((event) => [event, partyOf(event.payload)]));
  const idsOf = (type: string) => [
    ...new Set([...parties.values()].filter((party) => party?.type === type).map((party) => party!.id)),
  ];
  const { rows } = await database.query<{ key: string; name: string }>(
    `SELECT 'customer ' || id AS key, customer_name AS name FROM customers WHERE id = ANY ($1)
     UNION ALL
     SELECT 'vendor ' || id, vendor_name FROM vendors WHERE id = ANY ($2)`,
    [idsOf('customer'), idsOf('vendor')],
  );
  const names = new Map(rows.map(({ key, name }) => [key, name]));
  return new Map(
    events.map((event) => {
      const party = parties.get(event);
      const named = party && { [party.nameField]: names.get(`${party.type} ${party.id}`) };
      return [event, JSON.stringify({ ...event.payload, ...named })];
    }),
  );
}

function partyOf(payload: Record<string, any>): NamedParty | null {
  const { customer_id, vendor_id, entity_type, entity_id } = payload;
  if (customer_id) return { type: 'customer', id: customer_id, nameField: 'customer_name' };
  if (vendor_id) return { type: 'vendor', id: vendor_id, nameField: 'vendor_name' };
  const isParty = entity_type === 'customer' || entity_type === 'vendor';
  return isParty && entity_id ? { type: entity_type, id: entity_id, nameField: 'entity_name' } : null;
}

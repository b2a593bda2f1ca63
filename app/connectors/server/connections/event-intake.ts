// Takes over what the relay has kept of a company's connections. Nothing is recorded here: an event that is stored waits until its
// connector gets to it, however that goes.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, isConnectionError } from '../../../frame/server/database.ts';
import { relayFetch } from '../relay/relay-fetch.ts';

const eventsAtOnce = 500;

/** Answers how many events are new. The relay forgets them only once they are stored. */
export async function pullEvents(companyId: number, slug?: string): Promise<number> {
  const { rows } = await database.query<{ id: number; relay_install_id: string }>(
    `SELECT id, relay_install_id FROM integration_connections
     WHERE company_id = $1 AND ($2::text IS NULL OR provider_slug = $2) AND status = 'active' AND relay_install_id IS NOT NULL`,
    [companyId, slug ?? null],
  );
  if (rows.length === 0) return 0;
  const connections = new Map(rows.map((connection) => [connection.relay_install_id, connection.id]));
  let stored = 0;
  while (true) {
    const answer = await ask('events', { connection_refs: [...connections.keys()], max: eventsAtOnce });
    const events = Array.isArray(answer.events) ? answer.events.map(fieldsOf) : [];
    if (events.length === 0) return stored;
    const fresh = await store(companyId, connections, events);
    stored += fresh;
    await ask('events/acknowledge', { ids: events.map((event) => event.id) });
    // A relay that repeats itself is left until the next pass.
    if (answer.more !== true || fresh === 0) return stored;
  }
}

async function ask(step: string, body: object): Promise<Record<string, unknown>> {
  const { ok, status, json } = await relayFetch(`/api/integration-relay/${step}`, { method: 'POST', body });
  if (!ok) throw new Error(`The relay answered ${status} to ${step}`);
  return fieldsOf(json);
}

async function store(
  companyId: number,
  connections: ReadonlyMap<string, number>,
  events: readonly Record<string, unknown>[],
): Promise<number> {
  const stored = events.flatMap((event) => {
    const connection_id = connections.get(String(event.connection_ref));
    const event_type = readText(event.event_type);
    if (!connection_id || !event_type || event.id === undefined) return [];
    const occurred_at = readMoment(event.occurred_at);
    return [
      { connection_id, relay_event_id: String(event.id), event_type, occurred_at, payload: event.payload ?? null },
    ];
  });
  return insert(companyId, stored);
}

interface StoredEvent {
  connection_id: number;
  relay_event_id: string;
  event_type: string;
  occurred_at: string | null;
  payload: unknown;
}

/** What the database doesn't take holds up nothing beside it. It is kept without its payload, and so listed as unreadable. */
async function insert(companyId: number, events: readonly StoredEvent[]): Promise<number> {
  try {
    return await insertAll(companyId, events);
  } catch (error) {
    if (isConnectionError(error)) throw error;
    let stored = 0;
    if (events.length > 1) for (const event of events) stored += await insert(companyId, [event]);
    else if (events[0]!.payload === null) throw error;
    else stored = await insert(companyId, [{ ...events[0]!, occurred_at: null, payload: null }]);
    return stored;
  }
}

async function insertAll(companyId: number, events: readonly StoredEvent[]): Promise<number> {
  const { rowCount } = await database.query(
    `INSERT INTO integration_events (company_id, connection_id, relay_event_id, event_type, occurred_at, payload)
     SELECT $1, connection_id, relay_event_id, event_type, occurred_at, payload
     FROM jsonb_to_recordset($2::jsonb) AS event (
       connection_id integer, relay_event_id text, event_type text, occurred_at timestamptz, payload jsonb
     )
     ON CONFLICT (connection_id, relay_event_id) DO NOTHING`,
    [companyId, JSON.stringify(events)],
  );
  return rowCount;
}

const readMoment = (value: unknown): string | null => {
  const moment = typeof value === 'string' ? new Date(value) : null;
  return moment && !Number.isNaN(moment.getTime()) ? moment.toISOString() : null;
};

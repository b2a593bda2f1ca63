// The life of an event: it waits, is taken up by a pass, and ends as processed, skipped or failed. One outside record is reported
// by many events, and people see what is wrong with it once.
import { database, type Runner } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { storableJson } from '../relay/storable-json.ts';
import type { ConnectionRow, Fields } from './connector.ts';

export interface EventRow {
  id: number;
  connection_id: number;
  relay_event_id: string;
  event_type: string;
  payload: Fields | null;
  occurred_at: Date | null;
  attempts: number;
  /** Why it was refused before it was sent again. */
  reason: string | null;
}

/** How often a record that fails is tried again by itself. */
export const MAX_ATTEMPTS = 3;
const longestMessage = 500;
/** As it is stored. */
export const cutMessage = (message: string): string => message.slice(0, longestMessage);

/** In the order of their arrival, after the one that was met last. */
export async function takePending(
  connection: ConnectionRow,
  afterId: number,
  most: number,
  { types, ids }: { types?: readonly string[]; ids?: readonly string[] } = {},
): Promise<EventRow[]> {
  const { rows } = await database.query<EventRow>(
    `SELECT id, connection_id, relay_event_id, event_type, payload, occurred_at, attempts, reason
     FROM integration_events WHERE connection_id = $1 AND status = 'pending' AND id > $2
       AND ($4::text[] IS NULL OR lower(btrim(event_type)) = ANY ($4))
       AND ($5::text[] IS NULL OR relay_event_id = ANY ($5)) ORDER BY id LIMIT $3`,
    [connection.id, afterId, most, types ?? null, ids ?? null],
  );
  return rows;
}

export interface Ending {
  event: EventRow;
  status: 'processed' | 'skipped' | 'failed' | 'pending';
  message?: string | null;
  reason?: string | null;
  /** Of the outside record that it was about. What older events said of the same one holds no longer. */
  recordKey?: string | null;
  attempts?: number;
  unmatchedLines?: readonly object[];
}

/** Several at once: a week without the server leaves thousands behind. */
export async function endEvents(client: Runner, endings: readonly Ending[]): Promise<void> {
  if (endings.length === 0) return;
  const latest = new Map(endings.map((ending) => [ending.recordKey ?? ending.event.id, ending]));
  const told = endings.map((ending) =>
    latest.get(ending.recordKey ?? ending.event.id) === ending || ending.status === 'pending'
      ? ending
      : { event: ending.event, status: 'processed' as const, recordKey: ending.recordKey },
  );
  const rows = told.map(({ event, status, message, reason, recordKey, attempts, unmatchedLines }: Ending) => ({
    id: event.id,
    connection_id: event.connection_id,
    status,
    message: message ? cutMessage(message) : null,
    reason: reason ?? null,
    record_key: recordKey ?? null,
    attempts: attempts ?? event.attempts,
    unmatched: unmatchedLines ?? null,
  }));
  await client.query(
    `WITH ending AS (
       SELECT * FROM json_to_recordset($1) AS ending (
         id integer, connection_id integer, status text, message text, reason text, record_key text, attempts integer,
         unmatched jsonb
       )
     ), superseded AS (
       UPDATE integration_events older SET status = 'processed', error_message = NULL, processed_at = now()
       FROM (
         SELECT connection_id, record_key, max(id) AS id FROM ending
         WHERE record_key IS NOT NULL AND status <> 'pending' GROUP BY connection_id, record_key
       ) latest
       WHERE older.connection_id = latest.connection_id AND older.record_key = latest.record_key
         AND older.status IN ('skipped', 'failed') AND older.id < latest.id AND older.id <> ALL (SELECT id FROM ending)
     )
     UPDATE integration_events event SET status = ending.status, error_message = message, reason = ending.reason,
       record_key = COALESCE(ending.record_key, event.record_key), attempts = ending.attempts,
       processed_at = CASE WHEN ending.status <> 'pending' THEN now() END,
       payload = CASE
         WHEN unmatched IS NOT NULL THEN COALESCE(payload, '{}') || jsonb_build_object('_stock_unmatched', unmatched)
         WHEN payload ? '_stock_unmatched' AND jsonb_typeof(payload) = 'object' THEN payload - '_stock_unmatched'
         ELSE payload END
     FROM ending WHERE event.id = ending.id AND event.status = 'pending'`,
    [JSON.stringify(rows)],
  );
}

/** For what a connector finds out by asking its service. Each id counts once. */
export async function addEvents(
  connection: ConnectionRow,
  events: readonly { id: string; event_type: string; payload: Fields }[],
): Promise<void> {
  await database.query(
    `INSERT INTO integration_events (company_id, connection_id, relay_event_id, event_type, payload, occurred_at)
     SELECT $1, $2, id, event_type, payload, now()
     FROM jsonb_to_recordset($3::jsonb) AS event (id text, event_type text, payload jsonb)
     ON CONFLICT (connection_id, relay_event_id) DO NOTHING`,
    [connection.company_id, connection.id, storableJson(JSON.stringify(events))],
  );
}

/**
 * Orders hold the addresses of buyers, and would fill every backup. What is done with is emptied after a month; only how buyers
 * pay is still asked for.
 */
export const emptyingJob: Job = {
  name: 'payloads of integration events',
  schedule: '40 3 * * *',
  run: async () => {
    const emptied = () =>
      database.query(
        `UPDATE integration_events SET is_emptied = TRUE, payload = CASE WHEN payload #>> '{order,payment_method}' <> '' THEN
           jsonb_build_object('order', jsonb_build_object(
             'payment_method', payload #> '{order,payment_method}',
             'payment_method_title', payload #> '{order,payment_method_title}'
           )) END
         WHERE id IN (
           SELECT id FROM integration_events
           WHERE status = 'processed' AND NOT is_emptied AND processed_at < now() - interval '1 month' LIMIT 5000
         )`,
      );
    while ((await emptied()).rowCount > 0);
  },
};

// What the platform is to hear of these books. Whoever raises an event goes on at once; a job delivers it.
import { batchesOf } from '../../../frame/common/batches.ts';
import { database } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { sendEvent } from './platform-service.ts';

/** Never rejects: no operation fails for its notice. */
export async function queuePlatformEvent(companyId: number, eventType: string, payload: object): Promise<void> {
  // The payload is turned into text inside the try as well, so one that JSON can't express ends in
  // the log like a failed insert. The caller gets no sign of either.
  try {
    await database.query('INSERT INTO platform_sync_queue (company_id, event_type, payload) VALUES ($1, $2, $3)', [
      companyId,
      eventType,
      JSON.stringify(payload),
    ]);
    console.log(`[PlatformSync] Queued event: ${eventType} for company ${companyId}`);
  } catch (error) {
    console.error(`[PlatformSync] Failed to queue event: ${(error as Error).message}`);
  }
}

/** The waits after the first failed attempt, the second and so on. */
const retryMinutes = [1, 5, 30, 120, 600];
/**
 * Also the sign for the job that more may be due: a full claim makes it ask again.
 */
const mostAtOnce = 100;
const sideBySide = 5;

interface QueuedEvent {
  id: number;
  event_key: string;
  event_type: string;
  payload: string;
  attempts: number;
  max_attempts: number;
  api_key: string;
}

export const platformQueueJob: Job = {
  name: 'Events for the sales platform',
  schedule: '*/30 * * * * *',
  run: async () => {
    if (isDemoMode()) return;
    // With 250 events due the calls answer 100, 100 and 50, and the last ends the loop. Failed
    // events don't keep it going, as their next attempt is at least a minute away.
    while ((await deliverPlatformEvents()) === mostAtOnce);
  },
};

/** Answers how many attempts were made. What a crashed server has claimed is due again after some minutes. */
export async function deliverPlatformEvents(): Promise<number> {
  // Claiming moves next_retry_at ahead before anything is sent. The row locks end with this
  // statement; from then on the later time keeps other runs off. SKIP LOCKED lets two servers
  // claim different events instead of waiting for each other. Events of a company that is not
  // connected stay pending.
  const { rows } = await database.query<QueuedEvent>(
    `UPDATE platform_sync_queue item SET next_retry_at = now() + interval '10 minutes'
     FROM platform_config config
     WHERE config.company_id = item.company_id AND item.id IN (
       SELECT due.id FROM platform_sync_queue due JOIN platform_config linked ON linked.company_id = due.company_id
       WHERE status = 'pending' AND next_retry_at <= now() AND is_connected AND api_key IS NOT NULL
       ORDER BY due.id LIMIT $1 FOR NO KEY UPDATE OF due SKIP LOCKED
     )
     RETURNING item.id, event_key, event_type, payload, attempts, max_attempts, api_key`,
    [mostAtOnce],
  );
  for (const batch of batchesOf(rows, sideBySide)) await Promise.all(batch.map(deliver));
  return rows.length;
}

async function deliver({
  id,
  event_key,
  event_type,
  payload,
  attempts,
  max_attempts,
  api_key,
}: QueuedEvent): Promise<void> {
  try {
    await sendEvent(decrypt(api_key)!, { id: event_key, event_type, payload: JSON.parse(payload) });
    // If the event was sent but this update fails, the catch below puts it back, and it goes out
    // again under the same event_key.
    await database.query(
      `UPDATE platform_sync_queue SET status = 'completed', completed_at = now(), attempts = attempts + 1, last_error = NULL
       WHERE id = $1`,
      [id],
    );
  } catch (error) {
    // `attempts` is the count before this one: with max_attempts 6, the sixth failure finds 5, and
    // 5 + 1 ends it.
    const isOver = attempts + 1 >= max_attempts;
    // The old count picks the wait: 0 gives 1 minute, 4 gives 600, and higher counts keep to the
    // last.
    await database.query(
      `UPDATE platform_sync_queue SET status = $2, attempts = attempts + 1, last_error = $3,
         next_retry_at = now() + $4 * interval '1 minute'
       WHERE id = $1`,
      [id, isOver ? 'failed' : 'pending', (error as Error).message, retryMinutes[attempts] ?? retryMinutes.at(-1)],
    );
  }
}

// What each connection's syncs have done, for its list of activities.
import { database, type Runner } from '../../../frame/server/database.ts';
import type { SyncRun } from '../../common/integrations.ts';

/**
 * The order of these keys is the order of the columns: logSync walks them to fill $3 to $11, so
 * sync_type lands in $3 and error_message in $11. A key that is added or moved needs the same
 * change in the INSERT.
 */
const usual: SyncRun = {
  sync_type: 'full',
  sync_direction: 'inbound',
  trigger_source: 'auto',
  status: 'success',
  records_processed: 0,
  records_created: 0,
  records_skipped: 0,
  records_failed: 0,
  error_message: null,
};

/** Never rejects: a sync that worked doesn't fail for its record. */
export async function logSync(
  connectionId: number,
  run: Partial<SyncRun> & { started_at?: Date },
  client: Runner = database,
): Promise<void> {
  // The start is taken out because it has a parameter of its own, $2; without one, the run counts
  // as started now.
  const { started_at: startedAt = new Date(), ...given } = run;
  try {
    await client.query(
      `INSERT INTO integration_sync_log (connection_id, started_at, completed_at, sync_type, sync_direction, trigger_source,
         status, records_processed, records_created, records_skipped, records_failed, error_message)
       VALUES ($1, $2, now(), $3, $4, $5, $6, $7, $8, $9, $10, $11)`,
      [connectionId, startedAt, ...Object.keys(usual).map((name) => ({ ...usual, ...given })[name as keyof SyncRun])],
    );
  } catch (error) {
    console.error('[Integrations] sync log write failed:', (error as Error).message);
  }
}

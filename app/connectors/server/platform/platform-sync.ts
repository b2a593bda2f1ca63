// Copies what the platform knows of a company, and posts its sales.
import { readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { toLocalDateStr } from '../../../frame/common/local-dates.ts';
import { database } from '../../../frame/server/database.ts';
import { decrypt } from '../../../frame/server/encryption.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { postPlatformSales } from './platform-sales.ts';
import { type PlatformList, readRecords } from './platform-service.ts';

/**
 * Takes one column's value out of a record as the platform sent it. Each reader in the table below
 * belongs to one column, so store can fill the columns of any list without knowing which list it
 * has.
 */
type Read = (record: Record<string, unknown>) => unknown;

/**
 * Called with a field name when the table is built, it gives back the reader that later looks up
 * that field in each record.
 */
const amount =
  (name: string): Read =>
  (record) =>
    readDecimal(record[name]);
const text =
  (name: string): Read =>
  (record) =>
    readText(record[name]);

/** The columns of each copy beside those that all have. */
const lists: Readonly<Record<PlatformList, Readonly<Record<string, Read>>>> = {
  subscriptions: { amount: amount('amount') },
  commissions: {
    commission_amount: amount('commission_amount'),
    sale_amount: amount('sale_amount'),
    fee_amount: amount('fee_amount'),
    currency: text('currency'),
    // The moment of sale is kept as a calendar day. If no day comes out of it, the column gets
    // null instead of an empty string.
    sold_on: (record) => toLocalDateStr(record.sold_at) || null,
    payment_reference: text('payment_reference'),
  },
  payouts: { amount: amount('amount') },
};

/**
 * Runs at minute 23 of every hour and brings each linked company up to date with an 'auto' sync,
 * which asks only for what has changed.
 */
export const platformSyncJob: Job = {
  name: 'Velmora Platform',
  schedule: '23 * * * *',
  run: async () => {
    if (isDemoMode()) return;
    // A company with sync_enabled off is left out here only. syncPlatform doesn't look at that
    // setting, so a sync that is asked for directly still runs.
    const { rows } = await database.query<{ company_id: number }>(
      `SELECT company_id FROM platform_config WHERE is_connected AND sync_enabled AND api_key IS NOT NULL ORDER BY company_id`,
    );
    // The companies take turns. The catch belongs to the single call, so a company that fails
    // leaves a warning and the loop goes on to the next one.
    for (const { company_id: companyId } of rows)
      await syncPlatform(companyId, 'auto').catch((error: Error) =>
        console.warn(`[PlatformSync] company ${companyId} could not be synced: ${error.message}`),
      );
  },
};

/** Reads what has changed since the latest copy, with 'full' everything. Answers how many records came. */
export async function syncPlatform(companyId: number, type: 'full' | 'auto'): Promise<number> {
  // The link is read afresh, since a company in the job's list may have been disconnected before
  // its turn came.
  const { rows } = await database.query<{ api_key: string; org: string }>(
    `SELECT api_key, platform_org_id AS org FROM platform_config WHERE company_id = $1 AND is_connected AND api_key IS NOT NULL`,
    [companyId],
  );
  // Thrown before the try block, so a company without a link gets this refusal and no row in the
  // sync log.
  if (!rows[0]) throw badRequest('Connect to the Velmora Platform first.');
  const { api_key, org } = rows[0];
  // Taken before the first request, because the log row is written only when the run has ended.
  const startedAt = new Date();
  // Counted outside the try block, so that a failed run can still log how many records had come
  // before it broke off.
  let synced = 0;
  try {
    // The lists are read one after another in the order of their keys. Sales are posted only after
    // this loop, when all three copies are up to date.
    for (const list of Object.keys(lists) as PlatformList[]) {
      // Each list goes on from its own latest change. With null, readRecords leaves out
      // updated_since and the platform tells everything.
      const since = type === 'full' ? null : await readLatest(companyId, org, list);
      // A page is stored before the next one is asked for, so the pages before a failure stay in
      // the tables. readLatest has to allow for that.
      for await (const records of readRecords(decrypt(api_key)!, list, since))
        synced += await store(companyId, org, list, records);
    }
    const { posted, problems } = await postPlatformSales(companyId);
    // Sales that can't be posted don't fail the run. A single sale in a currency that can't be
    // recorded makes it 'partial', with the reason in the log, while the copies and the other
    // postings stand.
    const status = problems.length > 0 ? 'partial' : 'success';
    await log(companyId, type, startedAt, status, synced, posted, problems.join(' ') || null);
  } catch (error) {
    const { message } = error as Error;
    // The failure is logged first and then thrown on, so that both the log and the caller learn of
    // it.
    await log(companyId, type, startedAt, 'failed', synced, 0, message);
    // A Refusal keeps its own status and words. Any other error, such as a broken connection or a
    // failed query, becomes a 502 with its message.
    throw error instanceof Refusal ? error : new Refusal(502, `The Velmora Platform could not be read: ${message}`);
  }
  // Reached only when nothing was thrown, a 'partial' run included. Moving this time on makes the
  // rows stored by this run count in readLatest. Set after a failure as well, it would let the
  // next 'auto' run skip changes that were never read.
  await database.query('UPDATE platform_config SET last_sync_at = now() WHERE company_id = $1', [companyId]);
  return synced;
}

/** What a sync that broke off has brought doesn't count: the platform may have more of that time, in whatever order it tells. */
async function readLatest(companyId: number, org: string, list: PlatformList): Promise<Date | null> {
  // Rows stored after the last completed sync are left out. If a sync completed at 9:00 and
  // another broke off at 10:00, the rows of 10:00 don't count and the next run asks again from the
  // older point. While last_sync_at is null the comparison holds for no row, so everything is
  // read. Copies from another organization don't count either.
  const { rows } = await database.query<{ latest: Date | null }>(
    `SELECT max(platform_updated_at) AS latest FROM platform_${list} JOIN platform_config USING (company_id)
     WHERE company_id = $1 AND platform_org = $2 AND synced_at <= last_sync_at`,
    [companyId, org],
  );
  // An aggregate without GROUP BY gives one row even when nothing matches, so rows[0] is there and
  // its value is then null.
  return rows[0]!.latest;
}

/** An older state of a record never replaces a newer one, whichever run brings it last. */
async function store(
  companyId: number,
  org: string,
  list: PlatformList,
  records: readonly Record<string, unknown>[],
): Promise<number> {
  const columns = Object.keys(lists[list]);
  // Keyed by id, so that a record told twice in one page yields one row. PostgreSQL refuses an ON
  // CONFLICT DO UPDATE that would touch the same row twice in one statement.
  const rows = new Map(
    records.flatMap((record) => {
      const id = readText(record.id);
      // Anything but a string counts as no time. A string that isn't a date gives an invalid Date,
      // which becomes null below.
      const updated = typeof record.updated_at === 'string' ? new Date(record.updated_at) : null;
      // Without an id there is nothing to recognise the record by later, so it is dropped and not
      // counted.
      if (!id) return [];
      // Lower case makes 'Paid' and 'paid' the same status; a missing one becomes an empty string.
      const known = {
        platform_record: id,
        status: String(record.status ?? '').toLowerCase(),
        platform_updated_at: updated && !Number.isNaN(updated.getTime()) ? updated : null,
      };
      const own = columns.map((column) => [column, lists[list][column]!(record)]);
      return [[id, { ...known, ...Object.fromEntries(own) }]];
    }),
  );
  // These names serve as keys of the JSON rows, as columns of the table and in the update. A
  // column added to the lists above therefore needs a table column of exactly that name.
  const all = ['platform_record', 'status', 'platform_updated_at', ...columns];
  // json_populate_recordset gives the JSON values the types of the table's columns. Sorting by
  // record makes syncs that run at the same time lock rows in the same order, so they don't
  // deadlock. With a stored state of 30 December, one of 28 December changes nothing, nor does one
  // without a time, as a comparison with null isn't true. An equal time writes the row again and
  // renews synced_at.
  await database.query(
    `INSERT INTO platform_${list} AS stored (company_id, platform_org, ${all.join(', ')})
     SELECT $1, $2, ${all.join(', ')} FROM json_populate_recordset(NULL::platform_${list}, $3) ORDER BY platform_record
     ON CONFLICT (company_id, platform_org, platform_record)
     DO UPDATE SET synced_at = now(), ${all.map((column) => `${column} = excluded.${column}`).join(', ')}
     WHERE stored.platform_updated_at IS NULL OR excluded.platform_updated_at >= stored.platform_updated_at`,
    [companyId, org, JSON.stringify([...rows.values()])],
  );
  // Counts the different records of this page, including those whose stored state was newer and
  // stayed.
  return rows.size;
}

/**
 * The outcome fills $4 to $7 by position, so callers must give status, records synced, entries
 * posted and error message in just this order.
 */
async function log(companyId: number, type: string, startedAt: Date, ...outcome: unknown[]): Promise<void> {
  await database.query(
    `INSERT INTO platform_sync_log (company_id, sync_type, started_at, status, records_synced, entries_posted, error_message)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [companyId, type, startedAt, ...outcome],
  );
}

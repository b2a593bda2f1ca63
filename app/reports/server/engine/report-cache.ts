// Computed reports, kept as long as nothing in the company's books has changed. The company's data version tells: every
// posting raises it (`invalidateReportCache`), and a report is served only to the version that it was computed at.

import { database, type Runner } from '../../../frame/server/database.ts';
import { reportSnapshot } from './report-snapshot.ts';

/** Raised with the rules of any cached report, so that no server serves what another one has computed by older rules. */
const REPORT_CACHE_SCHEMA_VERSION = 15;

const storedKey = (key: string) => `v${REPORT_CACHE_SCHEMA_VERSION}_${key}`;

export interface PreparedReport<Answer> {
  /** Every parameter that changes the answer; null for answers that will be others tomorrow, which are not kept. */
  key: string | null;
  compute(): Promise<Answer>;
}

type Prepare<Answer> = (client: Runner) => Promise<PreparedReport<Answer>>;

/** Answers a report from one state of the books: the kept one, or a new one, which is kept. */
export async function cachedReport<Answer>(companyId: number, type: string, prepare: Prepare<Answer>): Promise<Answer> {
  try {
    return await readOrCompute(companyId, type, prepare);
  } catch (error) {
    if (!(error instanceof UnreadableCache)) throw error;
    console.error('Report cache read error:', error.cause);
    // The snapshot ended with that statement; the books themselves can still be read.
    return reportSnapshot(async (client) => (await prepare(client)).compute());
  }
}

class UnreadableCache extends Error {}

async function readOrCompute<Answer>(companyId: number, type: string, prepare: Prepare<Answer>): Promise<Answer> {
  const { answer, keep } = await reportSnapshot(async (client) => {
    const startedAt = performance.now();
    const { key, compute } = await prepare(client);
    const kept = key === null ? null : await findReport<Answer>(client, companyId, type, key).catch(refuseCache);
    if (kept?.report) return { answer: kept.report };
    const answer = await compute();
    const elapsedMs = performance.now() - startedAt;
    return { answer, keep: () => key !== null && storeReport(companyId, type, key, answer, elapsedMs, kept!.version) };
  });
  // Nobody waits for that, not even for a large answer to be written down.
  if (keep) setImmediate(keep);
  return answer;
}

function refuseCache(cause: unknown): never {
  throw new UnreadableCache('The kept report could not be read', { cause });
}

/** Null when nothing is kept that holds for the books as they are. */
export async function getCachedReport<Answer>(companyId: number, type: string, key: string): Promise<Answer | null> {
  try {
    return (await findReport<Answer>(database, companyId, type, key)).report;
  } catch {
    return null;
  }
}

/** For reports that can't be computed in one snapshot. `cachedReport` also notices changes that are made meanwhile. */
export async function setCachedReport(
  companyId: number,
  type: string,
  key: string,
  report: unknown,
  elapsedMs: number,
): Promise<void> {
  await storeReport(companyId, type, key, report, elapsedMs, null);
}

/** For whoever wants to see the books computed anew. Their version stays: nothing in them has changed. */
export async function forgetReports(companyId: number): Promise<void> {
  await database.query('DELETE FROM report_cache WHERE company_id = $1', [companyId]);
}

async function findReport<Answer>(
  client: Runner,
  companyId: number,
  type: string,
  key: string,
): Promise<{ version: number; report: Answer | null }> {
  const { rows } = await client.query<{ version: number; report: Answer | null; elapsed_ms: number | null }>(
    `SELECT company.data_version AS version, report_data AS report, query_time_ms AS elapsed_ms
     FROM companies company LEFT JOIN report_cache cache ON cache.company_id = company.id
       AND report_type = $2 AND cache_key = $3 AND cache.data_version = company.data_version
     WHERE company.id = $1`,
    [companyId, type, storedKey(key)],
  );
  const { version, report, elapsed_ms } = rows[0]!;
  if (report) console.log(`[PERF] Report cache HIT: ${type} for company ${companyId} (saved ${elapsed_ms}ms)`);
  return { version, report };
}

/** Answers for days that nobody asks about again would stay for good. Whoever stores one of them meanwhile is let be. */
async function forgetOutdated(companyId: number): Promise<void> {
  await database.query(
    `DELETE FROM report_cache WHERE id IN (
       SELECT cache.id FROM report_cache cache JOIN companies company ON company.id = cache.company_id
       WHERE cache.company_id = $1 AND cache.data_version < company.data_version
       FOR UPDATE OF cache SKIP LOCKED)`,
    [companyId],
  );
}

/** An older report never replaces a newer one. */
async function storeReport(
  companyId: number,
  type: string,
  key: string,
  report: unknown,
  elapsedMs: number,
  version: number | null,
): Promise<void> {
  try {
    await database.query(
      `INSERT INTO report_cache (company_id, report_type, cache_key, report_data, query_time_ms, data_version)
       SELECT id, $2, $3, $4, $5, COALESCE($6, data_version) FROM companies WHERE id = $1
       ON CONFLICT (company_id, report_type, cache_key) DO UPDATE
       SET report_data = excluded.report_data, data_version = excluded.data_version, query_time_ms = excluded.query_time_ms,
         generated_at = now()
       WHERE report_cache.data_version <= excluded.data_version`,
      [companyId, type, storedKey(key), JSON.stringify(report), Math.round(elapsedMs), version],
    );
    await forgetOutdated(companyId);
  } catch (error) {
    console.error('Report cache write error:', error);
  }
}

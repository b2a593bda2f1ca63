// Who visits the demo, for its operator: counts by day and brand, and a summary for a channel of theirs.

import { addDays } from '../../frame/common/dates.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { query } from '../../frame/server/database.ts';
import type { Job } from '../../frame/server/jobs.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import { insertVisit } from './visits.ts';

/**
 * Turns rows of demo_sessions into counts by day and brand, for a summary object and for a daily
 * post to a webhook. The queries fetch visits by a rough cutoff in UTC, and etDateKey then puts
 * each visit into its New York day, so both uses draw the border between two days at the same
 * place. The job claims the day in a table before it posts. The functions at the end try out the
 * visit log and list its errors or the visits from one address.
 */
export const DEMO_STATS_TZ = 'America/New_York';

/**
 * Swedish dates are written as "2026-01-01 22:30:00", so formatET only has to swap the space for a
 * T, and the first ten characters are a day that can be compared and sorted as text. The h23 cycle
 * writes midnight as 00, not 24.
 */
const clock = new Intl.DateTimeFormat('sv-SE', {
  ...{ timeZone: DEMO_STATS_TZ, hourCycle: 'h23' },
  ...{ year: 'numeric', month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit', second: '2-digit' },
});

/** "2026-01-01T22:30:00 ET", or null for what is no moment. */
export function formatET(value: unknown): string | null {
  // Null must not reach new Date, which would read it as the first moment of 1970.
  const moment = value ? new Date(value as string) : null;
  if (!moment || Number.isNaN(moment.getTime())) return null;
  return `${clock.format(moment).replace(' ', 'T')} ET`;
}

export const etDateKey = (value: unknown): string | null => formatET(value)?.slice(0, 10) ?? null;

interface VisitRow {
  created_at: Date;
  brand: string | null;
}

const count = 'count(*)::integer AS count';
/**
 * Reads the stored time as UTC and makes it an exact moment, which does not depend on the time
 * zone of the server or the session.
 */
const inUtc = "created_at AT TIME ZONE 'UTC' AS created_at";

export async function readStatistics(): Promise<object> {
  const [all, brands, recent, visitors] = await Promise.all([
    query<{ count: number }>(`SELECT ${count} FROM demo_sessions`),
    query(`SELECT brand, ${count} FROM demo_sessions GROUP BY brand ORDER BY count DESC, brand`),
    query<VisitRow>(
      `SELECT ${inUtc}, brand FROM demo_sessions WHERE created_at >= (now() AT TIME ZONE 'UTC') - interval '30 days'`,
    ),
    query<{ ip_address: string; brand: string | null; visits: number; last_visit: Date }>(
      `SELECT ip_address, brand, count(*)::integer AS visits, max(created_at) AT TIME ZONE 'UTC' AS last_visit
       FROM demo_sessions GROUP BY ip_address, brand ORDER BY last_visit DESC LIMIT 50`,
    ),
  ]);
  // The day takes ten characters and a space follows, so slice(0, 10) and slice(11) below split
  // the key again, even when a brand contains spaces. Visits without a brand become "unknown"
  // here, while byBrand keeps their null.
  const days = Map.groupBy(recent.rows, (visit) => `${etDateKey(visit.created_at)} ${visit.brand ?? 'unknown'}`);
  const today = etDateKey(new Date());
  return {
    total: all.rows[0]!.count,
    today: recent.rows.filter((visit) => etDateKey(visit.created_at) === today).length,
    timezone: DEMO_STATS_TZ,
    byBrand: brands.rows,
    last30Days: [...days]
      .map(([key, visits]) => ({ day: key.slice(0, 10), brand: key.slice(11), count: visits.length }))
      .sort((one, other) => other.day.localeCompare(one.day) || one.brand.localeCompare(other.brand)),
    recentVisitors: visitors.rows.map((row) => ({ ...row, last_visit: formatET(row.last_visit) })),
  };
}

export type Posted =
  | { skipped: true; reason: string }
  | {
      /**
       * A posted result leaves this out, so testing skipped is enough to tell the two shapes
       * apart.
       */
      skipped?: false;
      total: number;
      yesterdayTotal: number;
      velmoraCount: number;
      corvantaCount: number;
      embed: { title: string; description: string };
    };

/** Posts yesterday's visits to the operator's channel. Whatever keeps it from that is a reason, no failure. */
export async function buildAndPostDemoStats(): Promise<Posted> {
  const address = process.env.DEMO_STATS_WEBHOOK_URL;
  if (!address) return { skipped: true, reason: 'No channel is set (DEMO_STATS_WEBHOOK_URL)' };
  // The step back is one calendar day in New York, not 24 hours, so it also holds when the clocks
  // change.
  const yesterday = addDays(etDateKey(new Date())!, -1);
  // Yesterday began at most 49 hours ago, counting a day of 25 hours, so three days surely hold
  // all of it. The exact cut is made by the filter on the day.
  const [{ rows: all }, { rows: visits }] = await Promise.all([
    query<{ count: number }>(`SELECT ${count} FROM demo_sessions`),
    query<VisitRow>(
      `SELECT ${inUtc}, brand FROM demo_sessions WHERE created_at >= (now() AT TIME ZONE 'UTC') - interval '3 days'`,
    ),
  ]);
  const ofDay = visits.filter((visit) => etDateKey(visit.created_at) === yesterday);
  // Visits with another brand or none count in the day's total but in neither of the two numbers:
  // 4 and 2 may stand beside a total of 7.
  const countOf = (brand: string) => ofDay.filter((visit) => visit.brand === brand).length;
  const [total, velmoraCount, corvantaCount] = [all[0]!.count, countOf('velmora'), countOf('corvanta')];
  const embed = {
    title: `Demo visits on ${yesterday}`,
    description: `${ofDay.length} visits: Velmora ${velmoraCount}, Corvanta ${corvantaCount}. ${total} since the beginning.`,
  };
  const reason = await post(address, embed);
  if (reason) return { skipped: true, reason };
  return { total, yesterdayTotal: ofDay.length, velmoraCount, corvantaCount, embed };
}

/** Why it could not be posted; null when it was. */
async function post(address: string, embed: object): Promise<string | null> {
  try {
    // An answer such as 404 does not throw, so it is told by its status below. Only a failed
    // connection or the timeout after 15 seconds ends in the catch.
    const answer = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ embeds: [embed] }),
      signal: AbortSignal.timeout(15_000),
    });
    return answer.ok ? null : `The channel answered ${answer.status}`;
  } catch (error) {
    // The address is a secret, which the message may hold.
    return `The channel could not be reached (${(error as Error).name})`;
  }
}

/** Once a day, whatever the server was doing at that hour: a run that finds the day posted does nothing. */
export const statisticsJob: Job = {
  name: 'Demo statistics',
  schedule: '15 8 * * *',
  timeZone: DEMO_STATS_TZ,
  run: async () => {
    const today = etDateKey(new Date())!;
    // The claim comes last, so a server without demo mode or an address does not use up the day.
    // It also comes before the post, so a day whose post fails stays claimed and later runs on it
    // stop here.
    if (!isDemoMode() || !process.env.DEMO_STATS_WEBHOOK_URL || !(await claimDay(today))) return;
    const posted = await buildAndPostDemoStats();
    if (posted.skipped) console.warn('⚠️ Demo stats were not posted:', posted.reason);
  },
};

async function claimDay(day: string): Promise<boolean> {
  // A day that is already there conflicts and inserts no row, so rowCount is 0 and the caller
  // stops. This rests on day being unique in the table; of two servers at the same hour, one gets
  // true.
  const { rowCount } = await query('INSERT INTO demo_statistics_posts (day) VALUES ($1) ON CONFLICT DO NOTHING', [day]);
  return rowCount > 0;
}

/** Writes a visit and takes it back. A failure is what the operator asks for, so all of it is answered. */
export async function testVisitLog(): Promise<{ ok: boolean } & Record<string, unknown>> {
  const testIp = `diag-${Date.now()}`;
  try {
    const inserted = await insertVisit([
      testIp,
      'diagnostic',
      'https://example.com/diagnostic',
      'demo-stats-debug/1.0',
    ]);
    await query('DELETE FROM demo_sessions WHERE id = $1', [inserted.id]);
    const message = 'INSERT succeeded — session logging works on this server. Test row was cleaned up.';
    return { ok: true, inserted, testIp, message };
  } catch (error) {
    // The message of an Error is not enumerable, so the spread drops it and it has to be added by
    // name. Fields that the error lacks are answered as null.
    const told = fieldsOf({ ...(error as object), message: (error as Error).message });
    const names = ['code', 'message', 'detail', 'hint', 'position', 'schema', 'table', 'column', 'constraint'];
    return { ok: false, testIp, error: Object.fromEntries(names.map((name) => [name, told[name] ?? null])) };
  }
}

export async function readVisitErrors(): Promise<object> {
  const { rows } = await query<{ created_at: Date }>(
    `SELECT id, company_id, error_code, error_message, error_detail, attempted_ip, attempted_brand, ${inUtc}
     FROM demo_session_log_errors ORDER BY id DESC LIMIT 50`,
  );
  return { count: rows.length, errors: rows.map((row) => ({ ...row, created_at: formatET(row.created_at) })) };
}

export async function readVisitsFrom(ip: string): Promise<object> {
  const { rows } = await query<{ created_at: Date }>(
    `SELECT id, brand, referrer, user_agent, ${inUtc} FROM demo_sessions
     WHERE ip_address = $1 ORDER BY demo_sessions.created_at DESC, id DESC LIMIT 200`,
    [ip],
  );
  // The query stops at 200 rows, so the count below is the length of this list and not necessarily
  // all visits from the address.
  const sessions = rows.map((row) => ({ ...row, created_at: formatET(row.created_at) }));
  return { ip, count: sessions.length, timezone: DEMO_STATS_TZ, sessions };
}

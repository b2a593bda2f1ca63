// The packs that a company keeps.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import { lastOfMonth } from '../../common/month-end.ts';
import type { EntryFilters, LatestRevision, Pack, PackEntry, PackSettings } from '../../common/packs.ts';
import { MEMORIZED_TYPES, STANDARD_BY_KEY } from './catalog.ts';
import { readStaleness } from './fingerprint.ts';
import { type PlainSettings, readSettings, sanitizeFilters } from './pack-fields.ts';
import { localStamp, nextRunOf } from './schedule.ts';

export const missingPack = 'Pack not found';
/**
 * The limit counts the list as it was sent, before repeated keys are dropped, so 41 entries are
 * refused even when two of them are the same.
 */
const MAX_REPORTS = 40;

/** Members called `…_id` and `…Ids` are followed when a company moves to other ids. */
interface StoredEntry {
  /**
   * Holds the bare word 'memorized' for a memorized report, whose id then sits in the next member;
   * a standard report keeps its own key here.
   */
  key: string;
  memorized_report_id?: number;
  filters: Omit<EntryFilters, 'scenario_ids' | 'sales_rep_ids'> & { cfoScenarioIds?: number[]; salesRepIds?: number[] };
  /**
   * Only a refusal is stored. A missing member means that nobody switched it off, so true is never
   * written.
   */
  ai?: false;
}

/**
 * A row as the database gives it, with moments as Date and reports in their stored form;
 * packFromRow turns both into what callers outside get.
 */
export interface PackRow extends PlainSettings, Pick<Pack, 'id' | 'last_run_status' | 'last_run_error'> {
  company_id: number;
  reports: StoredEntry[];
  created_by: number | null;
  created_at: Date;
  updated_at: Date;
  next_run_at: Date | null;
  last_run_at: Date | null;
}

/**
 * Splits the id out of the key and renames the two id filters, so that ids stand under names that
 * can be followed. For example, key 'memorized:12' with scenario_ids [3] becomes key 'memorized',
 * memorized_report_id 12 and cfoScenarioIds [3]. Absent filters stay absent.
 */
function storeEntry({ key, filters, ...rest }: PackEntry): StoredEntry {
  const { scenario_ids, sales_rep_ids, ...plain } = filters;
  const memorizedId = memorizedIdOf(key);
  return {
    ...(memorizedId === null ? { key } : { key: 'memorized', memorized_report_id: memorizedId }),
    filters: {
      ...plain,
      ...(scenario_ids && { cfoScenarioIds: scenario_ids }),
      ...(sales_rep_ids && { salesRepIds: sales_rep_ids }),
    },
    ...rest,
  };
}

/**
 * The exact reverse of storeEntry. A member renamed in one of them has to be renamed in the other,
 * or stored packs lose that filter when they are read.
 */
function entryFromStored({ key, memorized_report_id, filters, ai }: StoredEntry): PackEntry {
  const { cfoScenarioIds, salesRepIds, ...plain } = filters;
  return {
    key: memorized_report_id === undefined ? key : `memorized:${memorized_report_id}`,
    filters: {
      ...plain,
      ...(cfoScenarioIds && { scenario_ids: cfoScenarioIds }),
      ...(salesRepIds && { sales_rep_ids: salesRepIds }),
    },
    ...(ai === false && { ai }),
  };
}

/**
 * Null means that the key is not of the memorized form at all. A key that has the form but whose
 * number readId does not accept gives 0, so it still counts as memorized and goes on to the lookup
 * in checkMemorized instead of being called an unknown report.
 */
export const memorizedIdOf = (key: string): number | null =>
  /^memorized:\d+$/.test(key) ? (readId(key.slice('memorized:'.length)) ?? 0) : null;

export function packFromRow(row: PackRow, latest: LatestRevision | null = null): Pack {
  // The members with an underscore are taken out only to keep them from the result. created_at and
  // updated_at remain in the rest as Date, so their text versions must come after the spread.
  const { company_id: _company, created_by: _creator, reports, next_run_at, last_run_at, ...settings } = row;
  return {
    ...settings,
    reports: reports.map(entryFromStored),
    created_at: row.created_at.toISOString(),
    updated_at: row.updated_at.toISOString(),
    next_run_at: next_run_at && localStamp(next_run_at),
    last_run_at: last_run_at && localStamp(last_run_at),
    latest,
  };
}

/**
 * The company is part of the condition, so a pack of another company is answered just like one
 * that does not exist. Taking the client lets a transaction read through its own connection.
 */
export async function loadPackRow(client: Runner, companyId: number, packId: number): Promise<PackRow> {
  const { rows } = await client.query<PackRow>('SELECT * FROM board_packs WHERE company_id = $1 AND id = $2', [
    companyId,
    packId,
  ]);
  if (!rows[0]) throw notFound(missingPack);
  return rows[0];
}

export async function listPacks(companyId: number): Promise<Pack[]> {
  const { rows } = await database.query<PackRow>(
    'SELECT * FROM board_packs WHERE company_id = $1 ORDER BY lower(name), id',
    [companyId],
  );
  return attachLatest(companyId, rows);
}

export async function getPack(companyId: number, packId: number): Promise<Pack> {
  // attachLatest returns one pack for each row it is given, in the same order, so the first
  // element exists once loadPackRow has not thrown.
  return (await attachLatest(companyId, [await loadPackRow(database, companyId, packId)]))[0]!;
}

/**
 * The two members left out are not columns: they are worked out from the fingerprint on each read.
 */
interface LatestRow extends Omit<LatestRevision, 'generated_at' | 'stale' | 'closed_period_changed'> {
  pack_id: number;
  generated_at: Date;
  data_fingerprint: string | null;
}

/** The revision that was made last, whatever its period, and whether the books have changed since. */
async function attachLatest(companyId: number, packs: readonly PackRow[]): Promise<Pack[]> {
  // The lateral part picks one revision per pack, with the higher id deciding between equal times.
  // A pack without revisions yields no row here and is still returned, with latest null.
  const { rows } = await database.query<LatestRow>(
    `SELECT latest.*, period_start, period_end
     FROM unnest($2::integer[]) AS pack (id)
     CROSS JOIN LATERAL (
       SELECT pack_id, edition_id, id AS revision_id, revision_no, as_of_date, generated_at, data_fingerprint,
         jsonb_path_exists(ai_insights, '$[*] ? (@.status == "draft")') AS ai_review_pending
       FROM board_pack_revisions WHERE pack_id = pack.id ORDER BY generated_at DESC, id DESC LIMIT 1
     ) latest
     JOIN board_pack_editions edition ON edition.id = edition_id
     WHERE edition.company_id = $1`,
    [companyId, packs.map(({ id }) => id)],
  );
  // Keeps the order of the rows, because the answers are matched to them by position further down.
  const stored = rows.map(({ period_start, period_end, as_of_date, data_fingerprint }) => ({
    days: { periodStart: period_start, periodEnd: period_end, asOf: as_of_date },
    fingerprint: data_fingerprint,
  }));
  // Staleness is an extra on these lists. When the check fails, the error is logged and each flag
  // falls back to false, so the packs can still be shown.
  const staleness = await readStaleness(companyId, stored).catch((error) => {
    console.error('Boardroom stale check failed:', error.message);
    return [];
  });
  const latest = new Map(
    rows.map(({ pack_id, data_fingerprint: _fingerprint, generated_at, ...revision }, index) => {
      const { stale = false, closed_period_changed = false } = staleness[index] ?? {};
      return [pack_id, { ...revision, generated_at: generated_at.toISOString(), stale, closed_period_changed }];
    }),
  );
  return packs.map((pack) => packFromRow(pack, latest.get(pack.id)));
}

export async function createPack({ companyId, userId, actor }: Author, body: unknown): Promise<Pack> {
  // Only the id leaves the callback. The pack is read again afterwards because the inserted row
  // dates from before scheduleChanged wrote next_run_at.
  const { id } = await saveOnce(companyId, body, async (client) => {
    const fields = fieldsOf(body);
    const settings = readSettings(fields, null);
    const reports = (await sanitizeReports(client, companyId, fields.reports)) ?? [];
    const columns = { ...storedColumns({ ...settings, reports }), created_by: userId };
    const row = await insertRow<PackRow>(client, 'board_packs', companyId, columns);
    await scheduleChanged(client, row);
    auditChange(client, companyId, actor, 'board pack', row.id, 'create', `Board pack "${row.name}" created`);
    return { id: row.id };
  });
  return getPack(companyId, id);
}

export async function updatePack({ companyId, actor }: Author, packId: number, body: unknown): Promise<Pack> {
  await transaction(async (client) => {
    // The lock comes before anything is read, so that two updates at once cannot both merge their
    // fields into the same old row.
    const stored = await holdPack(client, companyId, packId);
    const fields = fieldsOf(body);
    const settings = readSettings(fields, stored);
    // A body without reports keeps the stored ones, while an empty array removes them all. Kept
    // entries are turned back first, since storedColumns converts every entry to the stored form
    // again; they are not checked against the memorized reports anew.
    const reports = (await sanitizeReports(client, companyId, fields.reports)) ?? stored.reports.map(entryFromStored);
    const columns = { ...storedColumns({ ...settings, reports }), updated_at: new Date() };
    const row = (await updateRow<PackRow>(client, 'board_packs', companyId, packId, columns))!;
    // The row returned by the update still has the old next_run_at, which nextRunOf needs to tell
    // whether a run is due.
    await scheduleChanged(client, row);
    auditChange(client, companyId, actor, 'board pack', packId, 'update', `Board pack "${row.name}" changed`);
  });
  return getPack(companyId, packId);
}

async function holdPack(client: Transaction, companyId: number, packId: number): Promise<PackRow> {
  // This lock makes other updates of the pack wait but still lets rows that refer to it be
  // inserted. It selects no columns: the row is read by a second statement, which under the
  // default isolation of Postgres sees what was committed during the wait. A missing pack locks
  // nothing and is refused by that read.
  await client.query('SELECT FROM board_packs WHERE company_id = $1 AND id = $2 FOR NO KEY UPDATE', [
    companyId,
    packId,
  ]);
  return loadPackRow(client, companyId, packId);
}

function storedColumns({ reports, comparatives, branding, ...settings }: PackSettings): Record<string, unknown> {
  return {
    ...settings,
    reports: JSON.stringify(reports.map(storeEntry)),
    comparatives: JSON.stringify(comparatives),
    branding: JSON.stringify(branding),
  };
}

/** A run that is due already stays due, as long as the new settings have one by then. */
async function scheduleChanged(client: Runner, pack: PackRow): Promise<void> {
  const { rows } = await client.query<{ fiscal_year_end: string | null }>(
    'SELECT fiscal_year_end FROM companies WHERE id = $1',
    [pack.company_id],
  );
  // Say a weekly run was due today at 08:00 and it is 09:00 now. Moving run_time to 08:30 leaves
  // 08:00 standing, because 08:30 has passed since; moving it to 10:00 gives today at 10:00. With
  // the schedule off, or a custom period, the result is null and clears the column.
  const next = nextRunOf(pack, rows[0]!.fiscal_year_end, new Date());
  await client.query('UPDATE board_packs SET next_run_at = $2 WHERE id = $1', [pack.id, next]);
}

/** Null where nothing was said of them. What stands there twice counts once. */
async function sanitizeReports(client: Runner, companyId: number, list: unknown): Promise<PackEntry[] | null> {
  if (list === undefined) return null;
  if (!Array.isArray(list)) throw badRequest('reports must be an array');
  if (list.length > MAX_REPORTS) throw badRequest(`A pack can hold at most ${MAX_REPORTS} reports`);
  // A Map keeps the order of insertion, so the reports stay in the order in which they were sent.
  const entries = new Map<string, PackEntry>();
  for (const each of list) {
    // A plain string is short for an entry with that key and no filters.
    const { key, filters, ai } = typeof each === 'string' ? { key: each, filters: {}, ai: undefined } : fieldsOf(each);
    if (typeof key !== 'string' || key === '') throw badRequest('Each report needs a key');
    // The first entry with a key wins; the filters of a later one are dropped without being looked
    // at.
    if (entries.has(key)) continue;
    if (!STANDARD_BY_KEY.has(key) && memorizedIdOf(key) === null) throw badRequest(`Unknown report "${key}"`);
    entries.set(key, { key, filters: sanitizeFilters(filters), ...(ai === false && { ai }) });
  }
  await checkMemorized(
    client,
    companyId,
    [...entries.keys()].flatMap((key) => memorizedIdOf(key) ?? []),
  );
  return [...entries.values()];
}

/**
 * One query serves all ids, and the loop then refuses the first that is missing or of an unfit
 * type. Reports of other companies count as missing. Without ids nothing is refused.
 */
async function checkMemorized(client: Runner, companyId: number, ids: readonly number[]): Promise<void> {
  const { rows } = await client.query<{ id: number; report_type: string }>(
    'SELECT id, report_type FROM memorized_reports WHERE company_id = $1 AND id = ANY ($2)',
    [companyId, ids],
  );
  for (const id of ids) {
    const report = rows.find((row) => row.id === id);
    if (!report) throw badRequest(`Memorized report ${id} was not found`);
    if (!MEMORIZED_TYPES.has(report.report_type))
      throw badRequest(`Memorized report ${id} cannot be included in a pack (its report type has no pack renderer)`);
  }
}

/** The last whole month, quarter or year of the calendar. */
export function defaultPeriod(
  { period_type, custom_start, custom_end }: Pick<PackRow, 'period_type' | 'custom_start' | 'custom_end'>,
  today = todayLocal(),
): { start: string; end: string } {
  if (period_type === 'custom') {
    if (custom_start && custom_end) return { start: custom_start, end: custom_end };
    throw badRequest(
      'This pack uses a custom period but has no start and end dates. Set them, or pass periodStart and periodEnd.',
    );
  }
  const months = { month: 1, quarter: 3, year: 12 }[period_type];
  const month = Number(today.slice(5, 7)) - 1;
  // Steps back to the first month of the current period. For a quarter on 2024-05-14, month is 4
  // and 4 % 3 is 1, which gives 2024-04-01.
  const current = addMonths(`${today.slice(0, 8)}01`, -(month % months));
  // The day before is the end of the last whole period, here 2024-03-31. Going back two months
  // from 2024-03-01 then gives the start, 2024-01-01. The fiscal year plays no part, unlike in
  // targetPeriod.
  const end = addDays(current, -1);
  return { start: addMonths(`${end.slice(0, 8)}01`, 1 - months), end: lastOfMonth(end) };
}

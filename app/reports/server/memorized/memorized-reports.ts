// Memorized reports and their folders. Each is somebody's own or shared with the company; what is a colleague's own doesn't
// exist for anybody else.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { MemorizedReport, MemorizedReportFolder } from '../../common/memorized-reports.ts';

/**
 * Who is asking. Every query on behalf of a caller is narrowed by these values, never by anything
 * from the body.
 */
export interface Keeper {
  companyId: number;
  /** Null for remote accountants: they have no account here, and all that they keep is shared. */
  userId: number | null;
  /**
   * Needed to create, change or delete what is shared; a keeper's own rows don't ask for it.
   */
  mayShare: boolean;
}

/**
 * A row as the table has it. Whether it is shared is no column but follows from user_id, and
 * withShared adds it on the way out.
 */
type Stored<Row> = Omit<Row, 'is_shared'>;

const missingReport = 'Memorized report not found';
const missingFolder = 'Folder not found';
/**
 * No query here looks for the name beforehand: refuseDuplicate gets the insert or update as a
 * function and answers with this refusal if the name is taken.
 */
const duplicateReport = new Refusal(409, 'A memorized report with this name already exists in this location');
const duplicateFolder = new Refusal(409, 'A folder with this name already exists');

/**
 * An owner of null is the one mark of a shared row.
 */
const withShared = <Row extends { user_id: number | null }>(row: Row) => ({ ...row, is_shared: row.user_id === null });

/**
 * Statements with this piece must pass the user's id as $2. If that is null, the second comparison
 * is never true in SQL, and only shared rows are left.
 */
const isVisible = '(user_id IS NULL OR user_id = $2)';

export async function listReports({ companyId, userId }: Keeper): Promise<{
  folders: MemorizedReportFolder[];
  reports: MemorizedReport[];
}> {
  const folders = await database.query<Stored<MemorizedReportFolder>>(
    `SELECT id, name, user_id, display_order, created_at FROM memorized_report_folders
     WHERE company_id = $1 AND ${isVisible} ORDER BY display_order, name, id`,
    [companyId, userId],
  );
  const reports = await database.query<Stored<MemorizedReport>>(
    `SELECT * FROM memorized_reports WHERE company_id = $1 AND ${isVisible} ORDER BY display_order, name, id`,
    [companyId, userId],
  );
  // Holds the folders that this keeper sees. If ada's own folder 7 contains a shared report, ada
  // gets folder_id 7 and bob gets null; the stored row keeps its 7. Null is never in the set, and
  // a report at the top stays there.
  const seen = new Set<number | null>(folders.rows.map((folder) => folder.id));
  return {
    folders: folders.rows.map(withShared),
    // A shared report whose folder somebody has made their own stands at the top.
    reports: reports.rows.map((report) =>
      withShared({ ...report, folder_id: seen.has(report.folder_id) ? report.folder_id : null }),
    ),
  };
}

export async function readReport(keeper: Keeper, id: number): Promise<MemorizedReport> {
  return withShared(
    await findVisible<Stored<MemorizedReport>>(database, 'memorized_reports', keeper, id, missingReport),
  );
}

export async function createReport(keeper: Keeper, body: unknown): Promise<MemorizedReport> {
  const fields = fieldsOf(body);
  const name = readName(fields.name);
  if (!name) throw badRequest('Name is required');
  if (typeof fields.report_type !== 'string' || !fields.report_type) throw badRequest('report_type is required');
  if (!isObject(fields.config)) throw badRequest('config (object) is required');
  // Settled before the folder is checked, because the owner decides which folders will do. A
  // viewer who wants to share is refused here, before a transaction begins.
  const user_id = ownerOf(keeper, Boolean(fields.share));
  const columns = {
    name,
    description: textOf(fields.description),
    report_type: fields.report_type,
    config: JSON.stringify(fields.config),
    user_id,
  };
  return transaction(async (client) => {
    // Must run on the client of the transaction: the lock it takes on the folder then lasts until
    // the report is inserted.
    const folder_id = await checkFolder(client, keeper, fields.folder_id, user_id);
    const insert = () =>
      insertRow<Stored<MemorizedReport>>(client, 'memorized_reports', keeper.companyId, { ...columns, folder_id });
    return withShared(await refuseDuplicate(duplicateReport, insert));
  });
}

/** What the body says nothing of stays. */
export async function changeReport(keeper: Keeper, id: number, body: unknown): Promise<MemorizedReport> {
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    const stored = await findVisible<Stored<MemorizedReport>>(client, 'memorized_reports', keeper, id, missingReport);
    // Looks at the row as it stands, while ownerOf below looks at what it shall become. Together
    // they keep viewers from changing a shared report and from sharing one of their own.
    requireRight(keeper, stored);
    // Only a real boolean changes the owner. With false, a shared report becomes the caller's own,
    // whoever made it.
    const user_id = typeof fields.share === 'boolean' ? ownerOf(keeper, fields.share) : stored.user_id;
    // Left out, the folder stays; null, 0 or an empty string move the report to the top.
    const folder_id =
      fields.folder_id === undefined ? stored.folder_id : await checkFolder(client, keeper, fields.folder_id, user_id);
    // A blank name keeps the old one, but an empty description does replace the old one, since ??
    // falls back only on null. A config that is no plain object is passed over without a refusal.
    const columns = {
      name: readName(fields.name) || stored.name,
      description: textOf(fields.description) ?? stored.description,
      config: JSON.stringify(isObject(fields.config) ? fields.config : stored.config),
      user_id,
      folder_id,
      updated_at: new Date(),
    };
    const update = () => updateRow<Stored<MemorizedReport>>(client, 'memorized_reports', keeper.companyId, id, columns);
    return withShared((await refuseDuplicate(duplicateReport, update))!);
  });
}

export async function deleteReport(keeper: Keeper, id: number): Promise<void> {
  const stored = await findVisible<Stored<MemorizedReport>>(database, 'memorized_reports', keeper, id, missingReport);
  requireRight(keeper, stored);
  // The id alone is enough here, as findVisible has already matched it with the company and the
  // user.
  await database.query('DELETE FROM memorized_reports WHERE id = $1', [id]);
}

/** Notes that the report was run, which everybody may do who sees it. */
export async function touchReport(
  { companyId, userId }: Keeper,
  id: number,
): Promise<{ id: number; last_run_at: Date }> {
  // Visibility is part of the update itself, so no row is read first and requireRight isn't asked.
  // A hidden report and a missing one both update nothing and end in the same 404.
  const { rows } = await database.query<{ id: number; last_run_at: Date }>(
    `UPDATE memorized_reports SET last_run_at = now() WHERE company_id = $1 AND ${isVisible} AND id = $3
     RETURNING id, last_run_at`,
    [companyId, userId, id],
  );
  if (!rows[0]) throw notFound('Not found');
  return rows[0];
}

export async function createFolder(keeper: Keeper, body: unknown): Promise<MemorizedReportFolder> {
  const fields = fieldsOf(body);
  const name = readName(fields.name);
  if (!name) throw badRequest('Folder name is required');
  const columns = { name, user_id: ownerOf(keeper, Boolean(fields.share)) };
  const insert = () =>
    insertRow<Stored<MemorizedReportFolder>>(database, 'memorized_report_folders', keeper.companyId, columns);
  return withShared(await refuseDuplicate(duplicateFolder, insert));
}

export async function changeFolder(keeper: Keeper, id: number, body: unknown): Promise<MemorizedReportFolder> {
  const fields = fieldsOf(body);
  const stored = await findFolder(database, keeper, id);
  requireRight(keeper, stored);
  // The reports inside aren't touched when a folder changes hands; listReports sorts out who sees
  // them where.
  const columns = {
    name: readName(fields.name) || stored.name,
    user_id: typeof fields.share === 'boolean' ? ownerOf(keeper, fields.share) : stored.user_id,
    updated_at: new Date(),
  };
  const update = () =>
    updateRow<Stored<MemorizedReportFolder>>(database, 'memorized_report_folders', keeper.companyId, id, columns);
  const changed = await refuseDuplicate(duplicateFolder, update);
  // Nothing locks the folder between finding and updating it, so it may have been deleted in the
  // meantime.
  if (!changed) throw notFound(missingFolder);
  return withShared(changed);
}

/** Its reports move to the top, whoever owns them. One whose name is taken there gets a number. */
export async function deleteFolder(keeper: Keeper, id: number): Promise<void> {
  await transaction(async (client) => {
    requireRight(keeper, await findFolder(client, keeper, id));
    // This lock and the one in checkFolder exclude each other: nobody can put a report into the
    // folder while it is being emptied.
    await client.query('SELECT FROM memorized_report_folders WHERE id = $1 FOR UPDATE', [id]);
    const { rows } = await client.query<Stored<MemorizedReport>>(
      'SELECT * FROM memorized_reports WHERE folder_id = $1 ORDER BY id',
      [id],
    );
    // One after the other, so that each search for a name sees the reports moved before. With
    // "Month" at the top and "Month" and "Month (2)" in the folder, in this order, the first
    // becomes "Month (2)" and the second "Month (2) (2)".
    for (const report of rows) {
      const name = await findFreeName(client, report);
      await client.query('UPDATE memorized_reports SET folder_id = NULL, name = $2 WHERE id = $1', [report.id, name]);
    }
    // Comes last, when the reports found above no longer point to the folder.
    await client.query('DELETE FROM memorized_report_folders WHERE id = $1', [id]);
  });
}

/**
 * Names only compete with those of the same owner at the top. IS NOT DISTINCT FROM is needed
 * because shared reports have a null owner, which = would never match.
 */
async function findFreeName(client: Transaction, { id, name, user_id }: Stored<MemorizedReport>): Promise<string> {
  const { rows } = await client.query<{ name: string }>(
    `SELECT name FROM memorized_reports
     WHERE company_id = (SELECT company_id FROM memorized_reports WHERE id = $1) AND folder_id IS NULL
       AND user_id IS NOT DISTINCT FROM $2`,
    [id, user_id],
  );
  const taken = new Set(rows.map((row) => row.name));
  let free = name;
  // If "Month" and "Month (2)" are taken, this tries both and ends with "Month (3)".
  for (let number = 2; taken.has(free); number += 1) free = `${name} (${number})`;
  return free;
}

/**
 * The table's name goes into the SQL as text, which is why its type allows just these two
 * literals. A colleague's own row gets the same 404 as one that doesn't exist.
 */
async function findVisible<Row>(
  client: Runner,
  table: 'memorized_reports' | 'memorized_report_folders',
  { companyId, userId }: Keeper,
  id: number,
  missing: string,
): Promise<Row> {
  const { rows } = await client.query<Row>(
    `SELECT * FROM ${table} WHERE company_id = $1 AND ${isVisible} AND id = $3`,
    [companyId, userId, id],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

const findFolder = (client: Runner, keeper: Keeper, id: number) =>
  findVisible<Stored<MemorizedReportFolder>>(client, 'memorized_report_folders', keeper, id, missingFolder);

/** The folder that a report of this owner may go into; null for the top. */
async function checkFolder(
  client: Runner,
  { companyId, userId }: Keeper,
  value: unknown,
  reportOwner: number | null,
): Promise<number | null> {
  if (value === undefined || value === null || value === 0 || value === '') return null;
  // FOR KEY SHARE keeps the folder from being deleted until the caller's transaction ends, yet
  // lets others file reports in it at the same time.
  const { rows } = await client.query<{ id: number; user_id: number | null }>(
    'SELECT id, user_id FROM memorized_report_folders WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
    [readId(value), companyId],
  );
  const [folder] = rows;
  if (!folder) throw badRequest('folder_id not found');
  if (folder.user_id === null) return folder.id;
  // Anybody may see a shared report, but only one person the folder. This comes before the
  // comparison of owners, so even the folder's owner is refused.
  if (reportOwner === null) throw badRequest('Shared reports can only go in shared folders');
  if (folder.user_id !== userId) throw badRequest('Folder belongs to a different user');
  return folder.id;
}

/**
 * Keepers without an account always get null, even if they didn't ask to share, and so they need
 * the right to share for everything they keep.
 */
function ownerOf(keeper: Keeper, isShared: boolean): number | null {
  if (!isShared && keeper.userId !== null) return keeper.userId;
  requireRight(keeper, { user_id: null });
  return null;
}

/** Viewers keep reports of their own and leave the shared ones alone. */
function requireRight({ mayShare }: Keeper, { user_id }: { user_id: number | null }): void {
  // Doesn't compare owners: rows with an owner have come through findVisible or belong to the
  // keeper.
  if (user_id === null && !mayShare) throw forbidden('Viewers can run shared reports, but not change them');
}

/**
 * Anything but text becomes an empty name, which creating refuses and changing takes as "leave
 * it".
 */
const readName = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);
/**
 * Null and arrays need their own checks, as typeof calls both of them 'object'.
 */
const isObject = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

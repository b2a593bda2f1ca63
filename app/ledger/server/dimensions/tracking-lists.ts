// Classes and locations, the two lists that documents and journal lines name in `class_id` and `location_id`. Each
// entry is also a value of the built-in dimension of the same key, which follows every change made here.
import { sanitizeString } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate, refuseInUse } from '../../../frame/server/conflicts.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { isWithin, lockHierarchies } from '../hierarchy.ts';
import { invalidateReportCache } from '../journal/balances.ts';

export interface TrackingList {
  /** The key of the built-in dimension, and the `legacy_kind` of its values. */
  kind: 'class' | 'location';
  table: 'classes' | 'tracking_locations';
  /** The company's switch, which its dimension's `is_enabled` equals. */
  companyFlag: 'track_classes' | 'track_locations';
  word: string;
}

export interface TrackingEntry {
  id: number;
  company_id: number;
  name: string;
  parent_id: number | null;
  is_active: boolean;
}

/** What a request may change of an entry; an absent field stays as it is. */
export interface EntryChanges {
  name?: unknown;
  parentId?: number | null;
  isActive?: boolean | null;
}

export const trackingLists: TrackingList[] = [
  { kind: 'class', table: 'classes', companyFlag: 'track_classes', word: 'Class' },
  { kind: 'location', table: 'tracking_locations', companyFlag: 'track_locations', word: 'Location' },
];

export async function readEntries(client: Runner, list: TrackingList, companyId: number): Promise<TrackingEntry[]> {
  const { rows } = await client.query<TrackingEntry>(
    `SELECT l.*, p.name AS parent_name
     FROM ${list.table} l LEFT JOIN ${list.table} p ON p.id = l.parent_id
     WHERE l.company_id = $1
     ORDER BY l.name`,
    [companyId],
  );
  return rows;
}

export function createEntry(
  client: Runner,
  list: TrackingList,
  companyId: number,
  name: unknown,
  parentId: number | null,
): Promise<TrackingEntry> {
  return refuseDuplicate(nameIsTaken(list), async () => {
    await requireOwn(client, companyId, { [list.table]: [parentId] });
    const { rows } = await client.query<TrackingEntry>(
      `INSERT INTO ${list.table} (company_id, name, parent_id) VALUES ($1, $2, $3) RETURNING *`,
      [companyId, requireName(list, name), parentId],
    );
    await mirrorEntries(client, list, [rows[0]!.id]);
    return rows[0]!;
  });
}

/** Answers null when the company has no such entry. */
export function updateEntry(
  client: Transaction,
  list: TrackingList,
  companyId: number,
  id: number,
  { name, parentId, isActive }: EntryChanges,
): Promise<TrackingEntry | null> {
  return refuseDuplicate(nameIsTaken(list), async () => {
    if (parentId) {
      await lockHierarchies(client, companyId);
      await requireOwn(client, companyId, { [list.table]: [parentId] });
      if (await isWithin(client, list.table, parentId, id))
        throw badRequest(`A ${list.kind} cannot be placed under itself or under one of its own sub-entries.`);
    }
    const { rows } = await client.query<TrackingEntry>(
      `UPDATE ${list.table}
       SET name = COALESCE($3, name), is_active = COALESCE($4, is_active),
           parent_id = CASE WHEN $5 THEN $6::integer ELSE parent_id END, updated_at = now()
       WHERE id = $1 AND company_id = $2
       RETURNING *`,
      [
        id,
        companyId,
        (name ?? null) === null ? null : requireName(list, name),
        isActive ?? null,
        parentId !== undefined,
        parentId,
      ],
    );
    if (!rows[0]) return null;
    await mirrorEntries(client, list, [id]);
    await invalidateReportCache(companyId, client);
    return rows[0];
  });
}

/** Documents and journal lines refer to the entry or to its value: then it stays, and the refusal says so. */
export function deleteEntry(list: TrackingList, companyId: number, id: number): Promise<TrackingEntry> {
  const inUse = `Cannot delete ${list.kind} that is assigned to transactions. Deactivate it instead.`;
  return refuseInUse(badRequest(inUse), () =>
    transaction(async (client) => {
      const { rows } = await client.query<TrackingEntry>(
        `DELETE FROM ${list.table} WHERE id = $1 AND company_id = $2 RETURNING *`,
        [id, companyId],
      );
      if (!rows[0]) throw notFound(`${list.word} not found`);
      await client.query('DELETE FROM tracking_dimension_values WHERE legacy_id = $1 AND legacy_kind = $2', [
        id,
        list.kind,
      ]);
      return rows[0];
    }),
  );
}

/** Gives every entry that lacks one its value: those of older data, and those that imports wrote into the list. */
export async function mirrorMissingEntries(client: Runner): Promise<void> {
  for (const list of trackingLists) {
    const { rows } = await client.query<{ id: number }>(
      `SELECT l.id FROM ${list.table} l
       WHERE NOT EXISTS (
         SELECT FROM tracking_dimension_values v WHERE v.legacy_id = l.id AND v.legacy_kind = $1
       )`,
      [list.kind],
    );
    const ids = rows.map((row) => row.id);
    if (ids.length > 0) await mirrorEntries(client, list, ids);
  }
}

/** Brings the values of these entries in step with them. A free value of the same name becomes the entry's own. */
async function mirrorEntries(client: Runner, { kind, table }: TrackingList, ids: number[]): Promise<void> {
  await client.query(
    `INSERT INTO tracking_dimension_values (company_id, dimension_id, name, is_active, legacy_kind, legacy_id)
     SELECT l.company_id, d.id, l.name, l.is_active, d.dimension_key, l.id
     FROM ${table} l JOIN tracking_dimensions d ON d.company_id = l.company_id AND d.dimension_key = $1
     WHERE l.id = ANY($2)
       AND NOT EXISTS (SELECT FROM tracking_dimension_values v WHERE v.legacy_id = l.id AND v.legacy_kind = $1)
     ON CONFLICT (dimension_id, name) DO UPDATE
       SET legacy_kind = excluded.legacy_kind, legacy_id = excluded.legacy_id
       WHERE tracking_dimension_values.legacy_id IS NULL`,
    [kind, ids],
  );
  await client.query(
    `UPDATE tracking_dimension_values v
     SET name = l.name, is_active = l.is_active, parent_id = p.id
     FROM ${table} l LEFT JOIN tracking_dimension_values p ON p.legacy_id = l.parent_id AND p.legacy_kind = $1
     WHERE v.legacy_id = l.id AND v.legacy_kind = $1 AND l.id = ANY($2)`,
    [kind, ids],
  );
}

function requireName(list: TrackingList, name: unknown): string {
  const cleaned = sanitizeString(name);
  if (typeof cleaned !== 'string' || cleaned === '') throw badRequest(`${list.word} name is required`);
  return cleaned;
}

function nameIsTaken(list: TrackingList): Refusal {
  return new Refusal(409, `A ${list.kind} with this name already exists`);
}

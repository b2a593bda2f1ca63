// Entries of connected services carry the outside record that they belong to, such as a job, as a value of a tracking dimension of
// the service's own. So reports can be cut by it. Nothing here ever touches class, location or what a company has defined.
import type { Transaction } from '../../../frame/server/database.ts';
import type { TrackedEntity } from '../../../ledger/server/dimensions/tracking-assignments.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { findLinkedObject, repointObject } from './object-links.ts';

export interface DimensionSpec {
  /** By it the dimension is found, whatever people call it. */
  key: string;
  label_singular: string;
  label_plural: string;
}

export interface ExternalValue {
  companyId: number;
  connectionId: number;
  externalType: string;
  externalId: string;
  /** What the record is called there. It counts when the value is created; people may have renamed it since. */
  preferredName?: string | null;
  fallbackLabel: string;
}

export type Tagged =
  | { tagged: true; value_id: number; dimension_id: number }
  | { tagged: false; reason: 'no_external_id' | 'dimension_unavailable' | 'dimension_disabled' }
  | { tagged: false; reason: 'error'; message: string };

const VALUE_LOCAL_TYPE = 'tracking_value';
const longestName = 255;

export async function ensureDimension(
  client: Transaction,
  companyId: number,
  { key, label_singular, label_plural }: DimensionSpec,
): Promise<{ id: number; is_enabled: boolean } | null> {
  const find = async () =>
    (
      await client.query<{ id: number; is_enabled: boolean }>(
        'SELECT id, is_enabled FROM tracking_dimensions WHERE company_id = $1 AND dimension_key = $2',
        [companyId, key],
      )
    ).rows[0];
  const known = await find();
  if (known) return known;
  const { rows } = await client.query<{ id: number; is_enabled: boolean }>(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural, display_order)
     SELECT $1, $2, $3, $4, COALESCE(max(display_order) + 1, 0) FROM tracking_dimensions WHERE company_id = $1
     ON CONFLICT (company_id, dimension_key) DO NOTHING RETURNING id, is_enabled`,
    [companyId, key, label_singular, label_plural],
  );
  return rows[0] ?? (await find()) ?? null;
}

/** What people can recognise of an outside id; null for an empty one. */
export function readableIdSuffix(externalId: unknown): string | null {
  const id = String(externalId ?? '');
  if (id === '') return null;
  if (/^\d+$/.test(id)) return id;
  const number = /^gid:\/\/[^/]+\/[^/]+\/(\d+)$/.exec(Buffer.from(id, 'base64').toString('latin1'))?.[1];
  return number ?? (id.length > 12 ? `…${id.slice(-8)}` : id);
}

/** The value that stands for the outside record, found by its link and never by its name. */
export async function ensureValue(client: Transaction, dimensionId: number, value: ExternalValue): Promise<number> {
  const { companyId, connectionId, externalType, externalId, preferredName, fallbackLabel } = value;
  const link = await findLinkedObject(client, connectionId, externalType, externalId);
  if (link?.local_type === VALUE_LOCAL_TYPE && link.local_id) {
    const { rowCount } = await client.query(
      'SELECT FROM tracking_dimension_values WHERE id = $1 AND dimension_id = $2 FOR KEY SHARE',
      [link.local_id, dimensionId],
    );
    if (rowCount > 0) return link.local_id;
  }
  const name = preferredName?.trim() || `${fallbackLabel} ${readableIdSuffix(externalId)}`;
  for (let number = 1; number <= 20; number += 1) {
    const ending = number === 1 ? '' : ` (${number})`;
    const localId = await takeName(client, companyId, dimensionId, name.slice(0, longestName - ending.length) + ending);
    if (localId === null) continue;
    await repointObject(client, {
      connectionId,
      companyId,
      externalType,
      externalId,
      localType: VALUE_LOCAL_TYPE,
      localId,
    });
    return localId;
  }
  throw new Error(`Could not create a tracking value for ${externalType} ${externalId}`);
}

/** A value that somebody has typed before the service was connected is taken over, one of another outside record isn't. */
async function takeName(
  client: Transaction,
  companyId: number,
  dimensionId: number,
  name: string,
): Promise<number | null> {
  const { rows: created } = await client.query<{ id: number }>(
    `INSERT INTO tracking_dimension_values (company_id, dimension_id, name) VALUES ($1, $2, $3)
     ON CONFLICT (dimension_id, name) DO NOTHING RETURNING id`,
    [companyId, dimensionId, name],
  );
  if (created[0]) return created[0].id;
  const { rows: free } = await client.query<{ id: number }>(
    `SELECT id FROM tracking_dimension_values value WHERE dimension_id = $1 AND name = $2 AND NOT EXISTS (
       SELECT FROM integration_object_map WHERE company_id = $3 AND local_type = $4 AND local_id = value.id
     ) FOR KEY SHARE`,
    [dimensionId, name, companyId, VALUE_LOCAL_TYPE],
  );
  return free[0]?.id ?? null;
}

/** For whoever learns a record's proper title later. False when the name is empty or taken. */
export async function renameValue(client: Transaction, valueId: number, newName: string): Promise<boolean> {
  const name = newName.trim().slice(0, longestName);
  if (!name) return false;
  const { rowCount } = await client.query(
    `UPDATE tracking_dimension_values value SET name = $2 WHERE id = $1 AND NOT EXISTS (
       SELECT FROM tracking_dimension_values other
       WHERE other.dimension_id = value.dimension_id AND other.name = $2 AND other.id <> value.id
     )`,
    [valueId, name],
  );
  return rowCount > 0;
}

/** Never rejects: what a record is tagged with is no reason to lose it. */
export async function tagEntityWithExternalValue(
  client: Transaction,
  dimension: DimensionSpec,
  value: ExternalValue,
  entityType: TrackedEntity,
  entityId: number,
): Promise<Tagged> {
  const { companyId } = value;
  if (!value.externalId) return { tagged: false, reason: 'no_external_id' };
  try {
    return await client.savepoint(async () => {
      const found = await ensureDimension(client, companyId, dimension);
      if (!found) return { tagged: false, reason: 'dimension_unavailable' };
      if (!found.is_enabled) return { tagged: false, reason: 'dimension_disabled' };
      const valueId = await ensureValue(client, found.id, value);
      await client.query(
        `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
         VALUES ($1, $2, $3, $4, $5)
         ON CONFLICT (dimension_id, entity_type, entity_id) DO UPDATE SET value_id = excluded.value_id`,
        [companyId, found.id, valueId, entityType, entityId],
      );
      await invalidateReportCache(companyId, client);
      return { tagged: true, value_id: valueId, dimension_id: found.id };
    });
  } catch (error) {
    console.error('[integrations] could not tag entity with dimension:', error);
    return { tagged: false, reason: 'error', message: (error as Error).message };
  }
}

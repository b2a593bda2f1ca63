// Which record of an outside service became which record here. A link is also the claim that lets nobody post a record twice:
// links are never deleted, so that a service that is connected again brings nothing a second time.
import type { Runner } from '../../../frame/server/database.ts';

export interface ObjectLink {
  connectionId: number;
  companyId: number;
  externalType: string;
  /** Compared as text, whatever the service sends. */
  externalId: string | number;
  localType: string;
  /** Null while the record here isn't written yet. */
  localId: number | null;
  externalUpdatedAt?: string | Date | null;
}

/** Answers whether this call made the link. One that is there stays as it is. */
export async function linkObject(client: Runner, link: ObjectLink): Promise<boolean> {
  const { rowCount } = await client.query(`${insertLink} ON CONFLICT DO NOTHING`, valuesOf(link));
  return rowCount > 0;
}

/** Makes the link, or leads it to another record: for choices that people make and change. */
export async function repointObject(client: Runner, link: ObjectLink): Promise<void> {
  await client.query(
    `${insertLink} ON CONFLICT (connection_id, external_type, external_id)
     DO UPDATE SET local_type = excluded.local_type, local_id = excluded.local_id`,
    valuesOf(link),
  );
}

const insertLink = `
  INSERT INTO integration_object_map
    (connection_id, company_id, external_type, external_id, local_type, local_id, external_updated_at)
  VALUES ($1, $2, $3, $4, $5, $6, $7)`;

const valuesOf = (link: ObjectLink) => [
  link.connectionId,
  link.companyId,
  link.externalType,
  String(link.externalId),
  link.localType,
  link.localId,
  link.externalUpdatedAt ?? null,
];

export interface LinkedObject {
  local_type: string;
  local_id: number | null;
}

export async function findLinkedObject(
  client: Runner,
  connectionId: number,
  externalType: string,
  externalId: string | number,
): Promise<LinkedObject | null> {
  const { rows } = await client.query<LinkedObject>(
    `SELECT local_type, local_id FROM integration_object_map
     WHERE connection_id = $1 AND external_type = $2 AND external_id = $3`,
    [connectionId, externalType, String(externalId)],
  );
  return rows[0] ?? null;
}

/** The local ids behind many outside ones of one kind. Links without a record are left out. */
export async function findLinkedIds(
  client: Runner,
  connectionId: number,
  externalType: string,
  localType: string,
  externalIds: readonly string[],
): Promise<Map<string, number>> {
  if (externalIds.length === 0) return new Map();
  const { rows } = await client.query<{ external_id: string; local_id: number }>(
    `SELECT external_id, local_id FROM integration_object_map
     WHERE connection_id = $1 AND external_type = $2 AND external_id = ANY ($4) AND local_type = $3 AND local_id > 0`,
    [connectionId, externalType, localType, [...new Set(externalIds)]],
  );
  return new Map(rows.map((link) => [link.external_id, link.local_id]));
}

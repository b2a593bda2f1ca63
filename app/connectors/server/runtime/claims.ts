// Whoever claims an outside record first posts it, and nobody else ever does.
import type { Transaction } from '../../../frame/server/database.ts';
import type { ConnectionRow, ConnectorEntry, Refused } from './connector.ts';

/**
 * One entry's outcome. When isNew is false, transactionId comes from the link found in the table.
 */
export interface Recorded {
  isNew: boolean;
  /** The entry in the books, whoever posted it; null where there is none. */
  transactionId: number | null;
  /** Why it isn't there. Nothing is claimed then. */
  refusal?: Refused;
}

export const keyOf = (entry: Pick<ConnectorEntry, 'external_type' | 'external_id'>) =>
  `${entry.external_type} ${entry.external_id}`;

/** In one order for everybody. What is claimed already has its entry. */
export async function claimRecords(
  client: Transaction,
  connection: ConnectionRow,
  entries: readonly ConnectorEntry[],
): Promise<Map<ConnectorEntry, Recorded>> {
  // $1 to $3 for both queries below. The two arrays run in parallel: unnest pairs them by
  // position.
  const named = [connection.id, entries.map((entry) => entry.external_type), entries.map((entry) => entry.external_id)];
  // The sorted insert makes transactions with overlapping records wait for each other in the same
  // order, instead of deadlocking. RETURNING names only the rows that were really inserted, so a
  // link that was already there is missing from the answer.
  const { rows } = await client.query<ConnectorEntry>(
    `INSERT INTO integration_object_map (connection_id, company_id, external_type, external_id, local_type)
     SELECT $1, $4, external_type, external_id, 'transaction'
     FROM unnest($2::text[], $3::text[]) AS record (external_type, external_id) ORDER BY external_type, external_id
     ON CONFLICT DO NOTHING RETURNING external_type, external_id`,
    [...named, connection.company_id],
  );
  const free = new Set(rows.map(keyOf));
  // delete answers true only once per key, so of two entries with the same key only the first
  // counts as new. With keys A, A, B and B linked before, this gives true, false, false.
  const isClaimed = entries.map((entry) => free.delete(keyOf(entry)));
  // An empty list ends here too, with an empty map.
  if (isClaimed.every(Boolean)) return new Map(entries.map((entry) => [entry, { isNew: true, transactionId: null }]));
  const { rows: known } = await client.query<ConnectorEntry & { local_id: number | null }>(
    `SELECT external_type, external_id, local_id
     FROM unnest($2::text[], $3::text[]) AS record (external_type, external_id)
     JOIN integration_object_map USING (external_type, external_id) WHERE connection_id = $1`,
    named,
  );
  // local_id is null for a link that doesn't lead to an entry yet, which the insert above leaves
  // unset.
  const entryOf = new Map(known.map((link) => [keyOf(link), link.local_id]));
  return new Map(
    entries.map((entry, place) => {
      const isNew = isClaimed[place]!;
      return [entry, { isNew, transactionId: isNew ? null : (entryOf.get(keyOf(entry)) ?? null) }];
    }),
  );
}

/** The links lead to their entries; what was refused is free again. */
export async function settleClaims(
  client: Transaction,
  connection: ConnectionRow,
  fresh: readonly ConnectorEntry[],
  recorded: ReadonlyMap<ConnectorEntry, Recorded>,
): Promise<void> {
  // Each fresh entry must have its outcome in the map, or this throws. The refusal alone decides
  // what is deleted, not a null transactionId.
  const links = fresh.map((entry) => {
    const { refusal, transactionId } = recorded.get(entry)!;
    const { external_type, external_id } = entry;
    return { external_type, external_id, local_id: transactionId, is_refused: refusal !== undefined };
  });
  // Both statements read the same JSON, and is_refused splits it between them.
  const given = `json_to_recordset($2) AS given (external_type text, external_id text, local_id integer, is_refused boolean)`;
  const isSame = `link.connection_id = $1 AND link.external_type = given.external_type AND link.external_id = given.external_id`;
  const values = [connection.id, JSON.stringify(links)];
  await client.query(
    `UPDATE integration_object_map link SET local_id = given.local_id FROM ${given} WHERE ${isSame} AND NOT is_refused`,
    values,
  );
  if (links.some((link) => link.is_refused))
    await client.query(`DELETE FROM integration_object_map link USING ${given} WHERE ${isSame} AND is_refused`, values);
}

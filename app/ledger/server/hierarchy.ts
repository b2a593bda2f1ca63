// Accounts, classes, locations, dimension values and products lie in trees: a record names its parent.
import type { Runner } from '../../frame/server/database.ts';

const parentColumns = {
  accounts: 'parent_account_id',
  classes: 'parent_id',
  tracking_locations: 'parent_id',
  tracking_dimension_values: 'parent_id',
  products: 'parent_id',
};

/**
 * Lets the changes to a company's trees take turns until the transaction ends. Two moves at once could each put the
 * other record below its own.
 */
export async function lockHierarchies(client: Runner, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('hierarchies'), $1)", [companyId]);
}

/** Whether the record lies at or below the other one, which it then can't be the parent of. */
export async function isWithin(
  client: Runner,
  table: keyof typeof parentColumns,
  recordId: number,
  ancestorId: number,
): Promise<boolean> {
  const parent = parentColumns[table];
  const { rowCount } = await client.query(
    `WITH RECURSIVE ancestors AS (
       SELECT id, ${parent} AS parent FROM ${table} WHERE id = $1
       UNION
       SELECT t.id, t.${parent} FROM ${table} t JOIN ancestors a ON t.id = a.parent
     )
     SELECT 1 FROM ancestors WHERE id = $2`,
    [recordId, ancestorId],
  );
  return rowCount > 0;
}

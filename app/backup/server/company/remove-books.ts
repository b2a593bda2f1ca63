// Empties the books of a company, so that those of a file take their place.
import type { Transaction } from '../../../frame/server/database.ts';
import { type Catalog, childrenFirst, ofCompany, transferableTables } from '../tables/catalog.ts';
import { outsideLinks } from './outside-links.ts';

/** The record of what was done is added to and never replaced. */
export const auditLog = 'accounting_audit_log';

export async function removeBooks(client: Transaction, catalog: Catalog, companyId: number): Promise<void> {
  const tables = childrenFirst(transferableTables(catalog).filter((table) => table.name !== auditLog));
  const isAlone = !(await isNamedElsewhere(client, catalog, companyId));
  const isUnchecked = isAlone && (await leaveChecksOut(client));
  for (const table of tables) {
    await client.query(`DELETE FROM ${table.name} WHERE ${ofCompany(table, catalog)}`, [companyId]);
  }
  if (isUnchecked) await client.query('SET LOCAL session_replication_role TO DEFAULT');
  // Their answers name records that are gone.
  await client.query('DELETE FROM request_keys WHERE company_id = $1', [companyId]);
}

/**
 * Whether tables that stay refer to rows of these: what becomes of them then is up to their constraints. Those that belong to
 * such a row go with it here, or a single one would keep the checks at work for all others.
 */
async function isNamedElsewhere(client: Transaction, catalog: Catalog, companyId: number): Promise<boolean> {
  let isNamed = false;
  for (const { table, column, target } of outsideLinks(catalog)) {
    const naming = `${table.name} WHERE ${column.name} IN (SELECT id FROM ${target.name} WHERE ${ofCompany(target, catalog)})`;
    if (column.isOwner) await client.query(`DELETE FROM ${naming}`, [companyId]);
    else if ((await client.query(`SELECT FROM ${naming} LIMIT 1`, [companyId])).rowCount > 0) isNamed = true;
  }
  return isNamed;
}

/**
 * Everything that could refer to a row goes with it, but the database would ask dozens of tables for each: minutes in
 * large books. Only its administrators may leave that out; the role of a shared server waits.
 */
async function leaveChecksOut(client: Transaction): Promise<boolean> {
  try {
    await client.savepoint(() => client.query('SET LOCAL session_replication_role = replica'));
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === '42501') return false;
    throw error;
  }
}

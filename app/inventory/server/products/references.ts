// Records that a request names by their ids: they count only together with the company.
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';

const namedTables = {
  accounts: 'Account',
  classes: 'Class',
  vendors: 'Vendor',
  products: 'Product',
  product_categories: 'Category',
  inventory_locations: 'Location',
} as const;

/** Refuses an id that is no record of the company; empty ones pass. */
export async function requireRecords(
  client: Runner,
  companyId: number,
  named: Partial<Record<keyof typeof namedTables, readonly unknown[]>>,
): Promise<void> {
  for (const [table, ids] of Object.entries(named)) {
    const wanted = new Set(ids.filter((id) => typeof id === 'number'));
    if (wanted.size === 0) continue;
    const { rowCount } = await client.query(`SELECT FROM ${table} WHERE company_id = $1 AND id = ANY ($2)`, [
      companyId,
      [...wanted],
    ]);
    if (rowCount < wanted.size) throw badRequest(`${namedTables[table as keyof typeof namedTables]} not found`);
  }
}

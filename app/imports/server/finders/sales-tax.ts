// The account that owes the sales tax of invoices.
import type { Runner } from '../../../frame/server/database.ts';
import { isSalesTaxPayableSql } from '../../../tax/server/tax-accounts.ts';

/** The one that invoices would find; none is created for that. */
export async function findSalesTaxAccount(client: Runner, companyId: number): Promise<number | null> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts account WHERE company_id = $1 AND ${isSalesTaxPayableSql}
     ORDER BY is_active IS FALSE, lower(btrim(account_name)) = 'sales tax payable' DESC,
       account_name ~* 'sales[ -]?tax' DESC, id
     LIMIT 1`,
    [companyId],
  );
  return rows[0]?.id ?? null;
}

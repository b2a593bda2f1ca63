// Where money waits that has not been taken to the bank yet.
import type { Runner } from '../../../frame/server/database.ts';

/** The company's account for it, whatever it is called; an untagged one is known by its name. Null when there is none. */
export async function findUndepositedFunds(client: Runner, companyId: number): Promise<number | null> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts
     WHERE company_id = $1 AND is_active IS NOT FALSE
       AND (system_account_type = 'undeposited_funds' OR lower(btrim(account_name)) = 'undeposited funds')
     ORDER BY system_account_type IS NOT DISTINCT FROM 'undeposited_funds' DESC, id LIMIT 1`,
    [companyId],
  );
  return rows[0]?.id ?? null;
}

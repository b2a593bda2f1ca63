// What lies in trust for each lease. The ledgers of tenants know no leases, and what went back to a tenant from there may have
// been a deposit: what is left belongs to the leases that run, the latest first, so that no deposit pays for another flat's.
import type { Transaction } from '../../../frame/server/database.ts';

/** Rows of `lease_id`, `trust_account_id`, `held` and `paid_in`, the last day on which money came in. `whose` is constant SQL. */
export const heldDepositsSql = (whose: string): string => `
  SELECT lease_id, trust_account_id, paid_in, GREATEST(LEAST(paid, balance - of_later_leases), 0) AS held
  FROM (
    SELECT ledger.*, sum(paid) OVER (
        PARTITION BY customer_id, trust_account_id ORDER BY status = 'active' DESC, lease_id DESC
      ) - paid AS of_later_leases
    FROM (
      SELECT customer_id, trust_account_id, lease_id, GREATEST(sum(signed_amount), 0) AS paid,
        max(entry_date) FILTER (WHERE signed_amount > 0) AS paid_in,
        sum(sum(signed_amount)) OVER (PARTITION BY customer_id, trust_account_id) AS balance
      FROM trust_ledger_entries WHERE ${whose} AND matter_id IS NULL
      GROUP BY customer_id, trust_account_id, lease_id
    ) ledger JOIN pm_leases lease ON lease.id = lease_id
  ) deposit`;

export interface HeldDeposit {
  trust_account_id: number;
  account_name: string;
  held: string;
  paid_in: string;
}

/** A lease's deposit is paid into one account. */
export async function findDeposit(
  client: Transaction,
  lease: { id: number; tenant_customer_id: number },
): Promise<HeldDeposit | undefined> {
  const { rows } = await client.query<HeldDeposit>(
    `SELECT trust_account_id, account_name, held, paid_in
     FROM (${heldDepositsSql('customer_id = $2')}) deposit JOIN accounts ON accounts.id = trust_account_id
     WHERE lease_id = $1 AND held > 0`,
    [lease.id, lease.tenant_customer_id],
  );
  return rows[0];
}

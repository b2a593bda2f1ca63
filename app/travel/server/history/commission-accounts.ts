// Which accounts of an imported chart carry commissions: those of this edition, and the income that stood against what suppliers
// owed.
import type { Transaction } from '../../../frame/server/database.ts';
import { ensureTravelAccounts, type TravelAccounts } from '../travel-accounts.ts';

export interface CommissionAccounts {
  accounts: TravelAccounts;
  /** Commission Income, and what else earned commissions. */
  incomeIds: number[];
  ids: number[];
}

export async function readCommissionAccounts(client: Transaction, companyId: number): Promise<CommissionAccounts> {
  const accounts = await ensureTravelAccounts(client, companyId);
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts account
     WHERE company_id = $1 AND account_type ~* 'income|revenue' AND EXISTS (
       SELECT FROM transaction_entries earned JOIN transaction_entries owed USING (transaction_id)
       WHERE earned.account_id = account.id AND earned.credit > 0 AND owed.account_id = $2 AND owed.debit > 0
     )`,
    [companyId, accounts.receivable],
  );
  const incomeIds = [...new Set([accounts.income, ...rows.map(({ id }) => id)])];
  return { accounts, incomeIds, ids: [...new Set([...Object.values(accounts), ...incomeIds])] };
}

// The linked bank accounts that transfers leave from.
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';

export interface TransferSource {
  teller_account_id: string;
  /** The ledger account that the bank's account is mapped to. */
  linked_account_id: number;
  institution_name: string;
}

/** Only a pair that the company has mapped itself: otherwise one firm would pay from another's bank. */
export async function findSource(
  companyId: number,
  named: { id: number | null } | { tellerAccountId: string; accountId: number | null },
): Promise<TransferSource> {
  const { id, tellerAccountId, accountId } = { id: null, tellerAccountId: null, accountId: null, ...named };
  const { rows } = await query<TransferSource>(
    `SELECT teller_account_id, linked_account_id, institution_name
     FROM bank_sync_accounts account JOIN bank_sync_connections connection ON connection.id = connection_id
     WHERE account.company_id = $1 AND linked_account_id IS NOT NULL
       AND (account.id = $2 OR teller_account_id = $3 AND linked_account_id = $4)`,
    [companyId, id, tellerAccountId, accountId],
  );
  if (!rows[0]) throw badRequest('Please choose the bank account that the money comes from');
  return rows[0];
}

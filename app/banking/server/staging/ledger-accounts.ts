// The ledger account of lines whose account at the bank was mapped after they came, or is mapped to another one now.
import type { Transaction } from '../../../frame/server/database.ts';
import { takeStagingTurn } from './remove-lines.ts';

/** Lines that still wait follow the mapping; what was accepted stays where it was posted. */
export async function giveLedgerAccount(
  client: Transaction,
  companyId: number,
  sourceAccountId: string,
  ledgerAccountId: number,
): Promise<void> {
  await takeStagingTurn(client, companyId);
  await client.query(
    `UPDATE pending_transactions SET bank_account_id = $3, updated_at = now()
     WHERE company_id = $1 AND source_bank_account_id = $2 AND status = 'pending'
       AND bank_account_id IS DISTINCT FROM $3`,
    [companyId, sourceAccountId, ledgerAccountId],
  );
}

// The accounts that a law firm's postings need beside the trust accounts.
import type { Transaction } from '../../frame/server/database.ts';
import { findOrCreateAccount } from '../../ledger/server/accounts/posting-accounts.ts';

/** What clients are billed for work, and what the firm has paid for their cases. */
export async function ensureLawFirmAccounts(
  client: Transaction,
  companyId: number,
): Promise<{ fee_income: number; costs_advanced: number }> {
  const fees = { name: 'Legal Fees', type: 'Income', number: 4100, keepsNumber: true } as const;
  const costs = {
    name: 'Client Costs Advanced',
    type: 'Other Current Asset',
    number: 1250,
    keepsNumber: true,
  } as const;
  return {
    fee_income: await findOrCreateAccount(client, companyId, fees),
    costs_advanced: await findOrCreateAccount(client, companyId, costs),
  };
}

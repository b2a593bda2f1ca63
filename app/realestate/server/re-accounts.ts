// The accounts of brokers and landlords. Receivables from closings are kept apart from those of customers, whose aging they would
// only disturb. Travel agencies use three of them too.
import type { AccountType } from '../../frame/common/account-types.ts';
import type { Transaction } from '../../frame/server/database.ts';
import { findOrCreateAccount } from '../../ledger/server/accounts/posting-accounts.ts';

const accounts = {
  receivable: ['Commissions Receivable', 'Other Current Asset', 1201],
  income: ['Real Estate Commission Income', 'Income', 4110],
  agent_expense: ['Agent Commissions Expense', 'Expense', 6105],
  payable: ['Commissions Payable', 'Other Current Liability', 2205],
  referral_expense: ['Referral Fees Expense', 'Expense', 6110],
  rental_income: ['Rental Income', 'Income', 4120],
  deduction_income: ['Damage & Cleaning Recovery', 'Income', 4130],
} satisfies Record<string, [name: string, type: AccountType, number: number]>;

export type ReAccount = keyof typeof accounts;

export async function ensureReAccounts(client: Transaction, companyId: number): Promise<Record<ReAccount, number>> {
  const ids: Partial<Record<ReAccount, number>> = {};
  for (const [key, [name, type, number]] of Object.entries(accounts))
    ids[key as ReAccount] = await findOrCreateAccount(client, companyId, { name, type, number, keepsNumber: true });
  return ids as Record<ReAccount, number>;
}

// The accounts that commissions are posted to, and those that money goes to and leaves from.
import type { AccountType } from '../../frame/common/account-types.ts';
import { database, type Runner, type Transaction } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { ensureVerticalAccount } from '../../ledger/server/accounts/posting-accounts.ts';
import type { DepositAccount } from '../common/bookings.ts';

/** Commissions of suppliers are no receivables of customers, whose aging they would only disturb. */
const accounts = {
  receivable: ['Commissions Receivable', 'Other Current Asset', 1201],
  income: ['Commission Income', 'Income', 4015],
  expense: ['Agent Commissions Expense', 'Expense', 6105],
  payable: ['Commissions Payable', 'Other Current Liability', 2205],
} satisfies Record<string, [name: string, type: AccountType, number: number]>;

export type TravelAccounts = Record<keyof typeof accounts, number>;

/** Ask for them before other rows are locked, as for all accounts of the program. */
export async function ensureTravelAccounts(client: Transaction, companyId: number): Promise<TravelAccounts> {
  const found: Partial<TravelAccounts> = {};
  for (const [key, [name, type, number]] of Object.entries(accounts))
    found[key as keyof TravelAccounts] = await ensureVerticalAccount(client, companyId, name, type, number);
  return found as TravelAccounts;
}

/** Where adjustments go that name no account. */
export const ensureAdjustmentsAccount = (client: Transaction, companyId: number): Promise<number> =>
  ensureVerticalAccount(client, companyId, 'Commission Adjustments', 'Expense', 6106);

const isDepositAccountSql = `company_id = $1 AND is_active IS NOT FALSE
  AND (account_type = 'Bank' OR account_name ILIKE '%undeposited%')`;

/** Where commissions are deposited and agents are paid from. */
export async function listDepositAccounts(companyId: number, runner: Runner = database): Promise<DepositAccount[]> {
  const { rows } = await runner.query<DepositAccount>(
    `SELECT id, account_number, account_name, account_type FROM accounts WHERE ${isDepositAccountSql}
     ORDER BY account_type <> 'Bank', account_number, account_name`,
    [companyId],
  );
  return rows;
}

export async function requireDepositAccount(
  client: Runner,
  companyId: number,
  given: unknown,
  refusal: string,
): Promise<number> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT id FROM accounts WHERE ${isDepositAccountSql} AND id = $2 FOR KEY SHARE`,
    [companyId, readId(given)],
  );
  if (!rows[0]) throw badRequest(refusal);
  return rows[0].id;
}

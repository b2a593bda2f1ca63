// Accounts that don't take just any line: those that were put aside, and bank accounts that hold clients' money.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';
import { isReactivated, movesTrust } from './balances.ts';
import { trustRefusal } from './trust-refusal.ts';

export interface ClosedAccount {
  id: number;
  name: string;
  is_inactive: boolean;
  is_trust: boolean;
}

/** What keeps an account from taking any line that is written: a condition on a row of `accounts`. */
export const isClosedAccountSql = 'is_active IS FALSE OR is_trust_account';

/** An account as `ClosedAccount`, from its row. */
export const closedAccountJson = `json_build_object(
  'id', id, 'name', account_name, 'is_inactive', is_active IS FALSE, 'is_trust', is_trust_account)`;

/** Names the first of these accounts that this transaction doesn't make active again. */
export function inactiveRefusal(client: Transaction, accounts: readonly ClosedAccount[]): Refusal | undefined {
  const account = accounts.find(({ id, is_inactive }) => is_inactive && !isReactivated(client, id));
  return (
    account &&
    badRequest(`The account "${account.name}" is inactive. Make it active again first, or choose another one.`)
  );
}

/** The same for accounts with clients' money, which `noteTrustMove` opens to whoever keeps the clients' ledgers. */
export function foreignMoneyRefusal(client: Transaction, accounts: readonly ClosedAccount[]): Refusal | undefined {
  const account = accounts.find(({ id, is_trust }) => is_trust && !movesTrust(client, id));
  return account && trustRefusal(account.name);
}

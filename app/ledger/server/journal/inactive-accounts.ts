// Accounts that were put aside take no new lines.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';
import { isReactivated } from './balances.ts';

export interface InactiveAccount {
  id: number;
  name: string;
}

/** Names the first of these accounts that this transaction doesn't make active again. */
export function inactiveRefusal(client: Transaction, accounts: readonly InactiveAccount[]): Refusal | undefined {
  const account = accounts.find(({ id }) => !isReactivated(client, id));
  return (
    account &&
    badRequest(`The account "${account.name}" is inactive. Make it active again first, or choose another one.`)
  );
}

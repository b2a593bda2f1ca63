import { accountList } from '../../../frame/browser/lists.ts';

/** Longer chains keep the names at their lower end; it also ends a chain that runs in a circle. */
const longestPath = 10;

/** 'Parent:Child:Grandchild' for an account's id or name; an unknown one is answered as it is. */
export function getAccountFullPath(accountIdOrName: number | string): number | string {
  const accounts = accountList.current();
  const byId = (id: number | null) => accounts.find((account) => account.id === id);
  let account =
    typeof accountIdOrName === 'number'
      ? byId(accountIdOrName)
      : accounts.find(({ account_name: name }) => name === accountIdOrName);
  if (!account) return accountIdOrName;
  const names: string[] = [];
  while (account && names.length < longestPath) {
    names.unshift(account.account_name);
    account = byId(account.parent_account_id);
  }
  return names.join(':');
}

// How the chart of accounts is arranged on screen: by type, parents before their sub-accounts, each type with its sum.
import { inHierarchy, type PlacedAccount } from '../../../frame/browser/inputs/account-order.ts';
import type { Account } from '../../../frame/browser/lists.ts';
import { accountTypes } from '../../../frame/common/account-types.ts';
import { toCents } from '../../../frame/common/money.ts';
import { searchableText } from './account-candidates.ts';

export interface ChartSection {
  type: string;
  accounts: PlacedAccount[];
  /** Of the whole type, also while a search hides some of its accounts. */
  totalCents: number;
}

/**
 * One section for each type that has accounts; types of older books, which no form offers any more, come last. A search
 * leaves the accounts whose number or name holds the text, under their parents.
 */
export function chartSections(accounts: readonly Account[], search = ''): ChartSection[] {
  const groups = Map.groupBy(accounts, (account) => account.account_type || 'Other');
  const found = findAccounts(accounts, search);
  return [...new Set<string>([...accountTypes, ...groups.keys()])]
    .filter((type) => groups.has(type))
    .map((type) => ({
      type,
      accounts: inHierarchy(groups.get(type)!).filter(({ account }) => found.has(account)),
      totalCents: groups.get(type)!.reduce((sum, account) => sum + (toCents(account.balance) ?? 0), 0),
    }))
    .filter((section) => section.accounts.length > 0);
}

/** The sections as far as their first accounts go. */
export function firstRows(sections: readonly ChartSection[], rowCount: number): ChartSection[] {
  let left = rowCount;
  return sections
    .map((section) => {
      const accounts = section.accounts.slice(0, left);
      left -= accounts.length;
      return { ...section, accounts };
    })
    .filter((section) => section.accounts.length > 0);
}

function findAccounts(accounts: readonly Account[], search: string): Set<Account> {
  const text = search.trim().toLowerCase();
  if (text === '') return new Set(accounts);
  const byId = new Map(accounts.map((account) => [account.id, account]));
  const found = new Set<Account>();
  for (const match of accounts.filter((account) => searchableText(account).includes(text))) {
    for (let at: Account | undefined = match; at && !found.has(at); at = byId.get(at.parent_account_id ?? 0))
      found.add(at);
  }
  return found;
}

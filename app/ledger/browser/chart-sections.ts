// How the chart of accounts is arranged on screen: by type, parents before their sub-accounts, each section with its sum.

import { inHierarchy, type PlacedAccount } from '../../frame/browser/account-order.ts';
import type { Account } from '../../frame/browser/lists.ts';
import { accountTypes } from '../../frame/common/account-types.ts';
import { toCents } from '../../frame/common/money.ts';

export interface ChartSection {
  type: string;
  accounts: PlacedAccount[];
  totalCents: number;
}

/** One section for each type that has accounts. Types of older books, which no form offers any more, come last. */
export function chartSections(accounts: readonly Account[]): ChartSection[] {
  const groups = Map.groupBy(accounts, (account) => account.account_type || 'Other');
  const types = [...new Set<string>([...accountTypes, ...groups.keys()])];
  return types
    .filter((type) => groups.has(type))
    .map((type) => ({
      type,
      accounts: inHierarchy(groups.get(type)!),
      totalCents: groups.get(type)!.reduce((sum, account) => sum + (toCents(account.balance) ?? 0), 0),
    }));
}

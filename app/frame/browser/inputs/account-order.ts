// The order and the names under which accounts are offered wherever one is chosen: by type, parents before their
// sub-accounts.
import { accountTypes } from '../../common/account-types.ts';
import type { Account } from '../lists.ts';

/** How the user wants accounts shown. */
export interface AccountDisplay {
  /** Types in the order of their groups; accounts of other types are not offered. */
  typeOrder(): readonly string[];
  label(account: Account): string;
  /** Order among accounts with the same parent. */
  compare(a: Account, b: Account): number;
}

/** An account at its place in the hierarchy of its type; 0 is the top. */
export interface PlacedAccount {
  account: Account;
  depth: number;
}

const display: AccountDisplay = {
  typeOrder: () => accountTypes,
  label: ({ account_number: number, account_name: name }) => (number?.trim() ? `${number.trim()} - ${name}` : name),
  compare: (a, b) =>
    (a.account_number ?? '').localeCompare(b.account_number ?? '', 'en', { numeric: true }) ||
    a.account_name.localeCompare(b.account_name),
};

/** Lets the chart of accounts put the user's preference in place of the usual order and names. */
export function setAccountDisplay(wanted: Partial<AccountDisplay>): void {
  Object.assign(display, wanted);
}

export function accountLabel(account: Account): string {
  return display.label(account);
}

/** The accounts of each type, in the order in which they are offered. */
export function accountsByType(accounts: readonly Account[]): { type: string; accounts: PlacedAccount[] }[] {
  const groups = Map.groupBy(accounts, (account) => account.account_type);
  return display
    .typeOrder()
    .filter((type) => groups.has(type))
    .map((type) => ({ type, accounts: inHierarchy(groups.get(type)!) }));
}

/** Each account followed by its sub-accounts. One whose parent is not among them stands at the top. */
export function inHierarchy(accounts: readonly Account[]): PlacedAccount[] {
  const present = new Set(accounts.map((account) => account.id));
  const children = Map.groupBy([...accounts].sort(display.compare), ({ parent_account_id: parent }) =>
    parent !== null && present.has(parent) ? parent : null,
  );
  const placed: PlacedAccount[] = [];
  const place = (parent: number | null, depth: number) => {
    for (const account of children.get(parent) ?? []) {
      placed.push({ account, depth });
      place(account.id, depth + 1);
    }
  };
  place(null, 0);
  return placed;
}

// The accounts that a text field offers while the user types: by type, parents before their sub-accounts.
import {
  accountLabel,
  accountsByType,
  inHierarchy,
  type PlacedAccount,
} from '../../../frame/browser/inputs/account-order.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';

/** An account with its place in the list. */
export interface AccountCandidate extends Account {
  /** The label, indented under that of the parent. */
  displayName: string;
  /** Level below the accounts at the top. */
  depth: number;
  groupType: string;
}

export interface CandidateOptions {
  /** Instead of the open company's accounts. */
  accounts?: readonly Account[];
  /** Offers one type only. */
  restrictType?: string | null;
  /** Leaves out this account and everything below it, as for the choice of its parent. */
  excludeId?: number | string | null;
}

/** Accounts whose number or name holds the text, each with everything below it. */
export function filterAccountsForPicker(
  searchText: string,
  { accounts = accountList.current(), restrictType, excludeId }: CandidateOptions = {},
): AccountCandidate[] {
  const typed = searchText.trim().toLowerCase();
  const offered = restrictType ? accounts.filter((account) => account.account_type === restrictType) : accounts;
  const excluded = withinAccounts(offered, (account) => String(account.id) === String(excludeId ?? ''));
  const matching = withinAccounts(offered, (account) => searchableText(account).includes(typed));
  return accountsByType(offered)
    .flatMap((group) => group.accounts)
    .filter(({ account }) => matching.has(account.id) && !excluded.has(account.id))
    .map(candidate);
}

/** The accounts of one type, each followed by its sub-accounts. */
export function buildHierarchicalAccountList(accounts: readonly Account[]): AccountCandidate[] {
  return inHierarchy(accounts).map(candidate);
}

/** The number and the whole name, whatever the labels show of them. */
export function searchableText({ account_number: number, account_name: name }: Account): string {
  return `${number ?? ''} ${name}`.toLowerCase();
}

/** The ids of the accounts that meet the condition and of all that lie below them. */
function withinAccounts(accounts: readonly Account[], meets: (account: Account) => boolean): Set<number> {
  const within = new Set<number>();
  // Parents come first here.
  for (const { account } of inHierarchy(accounts)) {
    if (meets(account) || within.has(account.parent_account_id ?? 0)) within.add(account.id);
  }
  return within;
}

function candidate({ account, depth }: PlacedAccount): AccountCandidate {
  const displayName = `${'\u00a0\u00a0'.repeat(depth)}${depth > 0 ? '└─ ' : ''}${accountLabel(account)}`;
  return { ...account, displayName, depth, groupType: account.account_type };
}

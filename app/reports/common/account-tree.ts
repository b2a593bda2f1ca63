// Accounts of one section below their parents, as screen, paper and files show them alike. A parent shows itself and
// everything beneath it. Whoever has a parent in another section begins a tree of its own, so that nothing gets lost.
import { centsToNumber, toCents } from '../../frame/common/money.ts';

export interface ListedAccount {
  id: number | string;
  accountName?: string;
  account_name?: string;
  accountNumber?: string | null;
  parentAccountId?: number | string | null;
}

export interface TreeRow {
  id: number | string;
  accountName: string;
  accountNumber: string | null;
  /** 0 at the top. */
  depth: number;
  isParent: boolean;
  /** "Other …": what was posted to a parent itself. */
  isOwn: boolean;
  /** One for each column. */
  values: number[];
}

export interface TreeOptions {
  /** Leaves out accounts that have a cent or nothing in every column, and nothing more beneath them. */
  hideZeros?: boolean;
  /** Adds to each parent what was posted to it itself, as a row below its children. */
  ownRows?: boolean;
  /** Each row shows what was posted to that account itself, and accounts without such are left out: others hang below them. */
  ownAmounts?: boolean;
}

interface Branch<Account> {
  account: Account;
  own: number[];
  total: number[];
  children: Branch<Account>[];
}

export function arrangeAccounts<Account extends ListedAccount>(
  accounts: readonly Account[],
  amountsOf: (account: Account) => readonly number[],
  { hideZeros = false, ownRows = false, ownAmounts = false }: TreeOptions = {},
): TreeRow[] {
  const branches = growTrees(accounts, amountsOf);
  const rows: TreeRow[] = [];
  const add = (branch: Branch<Account>, depth: number) => {
    if (hideZeros && !hasAmounts(branch)) return;
    const { account, own, total } = branch;
    const children = hideZeros ? branch.children.filter(hasAmounts) : branch.children;
    const accountName = account.accountName ?? account.account_name ?? '';
    const row = { id: account.id, accountName, accountNumber: account.accountNumber ?? null, depth, isOwn: false };
    rows.push({ ...row, isParent: children.length > 0, values: total.map(centsToNumber) });
    for (const child of children) add(child, depth + 1);
    if (!ownRows || children.length === 0 || !isWorthARow(own)) return;
    const ownRow = { accountName: `Other ${accountName}`, depth: depth + 1, isParent: false, isOwn: true };
    rows.push({ ...row, ...ownRow, values: own.map(centsToNumber) });
  };
  const addOwn = ({ account, own, children }: Branch<Account>, depth: number) => {
    const isShown = own.some((cents) => cents !== 0);
    const accountName = account.accountName ?? account.account_name ?? '';
    const row = { id: account.id, accountName, accountNumber: account.accountNumber ?? null, depth };
    if (isShown) rows.push({ ...row, isParent: false, isOwn: false, values: own.map(centsToNumber) });
    for (const child of children) addOwn(child, isShown ? depth + 1 : depth);
  };
  for (const branch of branches) (ownAmounts ? addOwn : add)(branch, 0);
  return rows;
}

/** The rows of a comparison's section. */
export function buildComparativeRowTree(
  rows: readonly (ListedAccount & { values: readonly number[] })[],
  colCount: number,
  hideZeroBalances: boolean,
): TreeRow[] {
  const amountsOf = ({ values }: { values: readonly number[] }) =>
    Array.from({ length: colCount }, (_, column) => values[column] ?? 0);
  return arrangeAccounts(rows, amountsOf, { hideZeros: hideZeroBalances });
}

/** One cent counts as zero. */
export const isWorthARow = (cents: readonly number[]): boolean => cents.some((each) => Math.abs(each) > 1);

function growTrees<Account extends ListedAccount>(
  accounts: readonly Account[],
  amountsOf: (account: Account) => readonly number[],
): Branch<Account>[] {
  const branches = new Map(
    accounts.map((account): [string, Branch<Account>] => {
      const own = amountsOf(account).map((amount) => toCents(amount) ?? 0);
      return [String(account.id), { account, own, total: [...own], children: [] }];
    }),
  );
  const roots: Branch<Account>[] = [];
  for (const branch of branches.values()) {
    const parent = findParent(branch, branches);
    (parent?.children ?? roots).push(branch);
  }
  for (const root of roots) sumUp(root);
  return roots;
}

/** Null at the top of a tree. Accounts that are each other's parents would hang from nothing: one of them is on top. */
function findParent<Account extends ListedAccount>(
  branch: Branch<Account>,
  branches: ReadonlyMap<string, Branch<Account>>,
): Branch<Account> | null {
  const parentOf = ({ account }: Branch<Account>) => branches.get(String(account.parentAccountId ?? '')) ?? null;
  const seen = new Set([branch]);
  for (let each = parentOf(branch); each; each = parentOf(each)) {
    if (each === branch && isFirst(seen, branches)) return null;
    if (seen.has(each)) break;
    seen.add(each);
  }
  return parentOf(branch);
}

/** The branch is the first of its circle in the order of the list. */
function isFirst<Account>(circle: Set<Branch<Account>>, branches: ReadonlyMap<string, Branch<Account>>): boolean {
  const [branch] = circle;
  for (const each of branches.values()) if (circle.has(each)) return each === branch;
  return false;
}

function sumUp<Account>(branch: Branch<Account>): void {
  for (const child of branch.children) {
    sumUp(child);
    branch.total = branch.total.map((cents, column) => cents + child.total[column]!);
  }
}

/** Amounts below may add up to nothing and still be worth seeing. */
function hasAmounts<Account>({ own, children }: Branch<Account>): boolean {
  return isWorthARow(own) || children.some(hasAmounts);
}

// Accounts that other products name ambiguously: twice in a list, or by the last part of their path alone.
import { leafOf } from './master-lists.ts';

export interface HierarchyConflict {
  transactionAccountName: string;
  possibleMatches: string[];
}

export interface IIFAccountEntry {
  name: string;
  refNum: string;
  type: string;
}

/** The accounts that an exported list names, without any reading of quotes. */
export function parseIIFAccounts(text: string): IIFAccountEntry[] {
  const entries: IIFAccountEntry[] = [];
  for (const line of text.split('\n')) {
    if (!line.startsWith('ACCNT\t')) continue;
    const [, name = '', refNum = '', , type = ''] = line.replace(/\r$/, '').split('\t');
    if (name !== '' && name !== 'NAME') entries.push({ name, refNum, type });
  }
  return entries;
}

/** Names by which transactions call accounts, when several of these paths end in them. Without names, all such endings. */
export function findHierarchyConflicts(
  names: readonly string[] | null | undefined,
  paths: readonly string[],
): HierarchyConflict[] {
  const pathsByLeaf = new Map<string, string[]>();
  for (const path of paths) {
    const leaf = path.slice(path.lastIndexOf(':') + 1);
    pathsByLeaf.set(leaf, [...(pathsByLeaf.get(leaf) ?? []), path]);
  }
  const known = new Set(paths);
  const asked = names && names.length > 0 ? names.filter((name) => !known.has(name)) : [...pathsByLeaf.keys()];
  return asked.flatMap((name) => {
    const possibleMatches = pathsByLeaf.get(name) ?? [];
    return possibleMatches.length > 1 ? [{ transactionAccountName: name, possibleMatches }] : [];
  });
}

export interface ListedAccount {
  full_account_name?: string;
  account_name?: string;
  name?: string;
}

export interface IIFDuplicateCheck {
  hasDuplicates: boolean;
  conflicts: { leafName: string; fullPaths: string[]; count: number }[];
  allAccounts: string[];
  duplicateLeafNames: string[];
}

/** Full paths that a list has twice. Accounts under different parents may share their last name. */
export function checkForDuplicateIIFAccountNames(accounts: readonly ListedAccount[]): IIFDuplicateCheck {
  const counts = new Map<string, number>();
  for (const account of accounts) {
    const path = account.full_account_name || account.account_name || account.name;
    if (path) counts.set(path, (counts.get(path) ?? 0) + 1);
  }
  const conflicts = [...counts]
    .filter(([, count]) => count > 1)
    .map(([path, count]) => ({ leafName: leafOf(path), fullPaths: [path], count }));
  return {
    hasDuplicates: conflicts.length > 0,
    conflicts,
    allAccounts: [...new Set([...counts.keys()].map(leafOf))],
    duplicateLeafNames: conflicts.map((conflict) => conflict.leafName),
  };
}

// The lists that the first phase of a migration brings: what the page holds of them between upload and import.
import { countOf } from '../../frame/common/words.ts';

export const listNames = ['accounts', 'customers', 'vendors', 'items', 'classes', 'employees'] as const;
export type ListName = (typeof listNames)[number];

/** As the server has read it; it goes back unchanged but for the mark. */
export interface ListRecord {
  /** The user leaves it out. */
  excluded?: boolean;
  /** The company has this customer or vendor already. */
  isDuplicate?: boolean;
  [field: string]: unknown;
}

export type MasterLists = Record<ListName, ListRecord[]>;

/** What the duplicate accounts of a list are, and how to get rid of them in the other product. */
export interface DuplicateAccounts {
  type: 'DUPLICATE_ACCOUNTS';
  duplicates: ({ leafName?: string; fullPaths?: string[]; count?: number } | string)[];
  instructions: string | string[];
}

const nameFields: Record<ListName, readonly string[]> = {
  accounts: ['account_name', 'name'],
  customers: ['customer_name', 'name'],
  vendors: ['vendor_name', 'name'],
  items: ['name', 'item_name'],
  classes: ['name'],
  employees: ['name'],
};

export const textOf = (value: unknown): string => String(value ?? '').trim();

export function nameOfRecord(list: ListName, record: ListRecord): string {
  const fullName = list === 'employees' && [record.first_name, record.last_name].map(textOf).filter(Boolean).join(' ');
  return fullName || nameFields[list].map((field) => textOf(record[field])).find(Boolean) || 'Unnamed';
}

/** '120 accounts, 45 customers' of what is not left out. */
export function describeIncluded(lists: MasterLists): string {
  return listNames
    .map((list) => ({ list, count: lists[list].filter(({ excluded }) => !excluded).length }))
    .filter(({ count }) => count > 0)
    .map(({ list, count }) => countOf(count, singular[list]))
    .join(', ');
}

export const singular: Record<ListName, string> = {
  accounts: 'account',
  customers: 'customer',
  vendors: 'vendor',
  items: 'item',
  classes: 'class',
  employees: 'employee',
};

export const leafOf = (path: string): string => path.slice(path.lastIndexOf(':') + 1).trim();

/** Income accounts of items that no uploaded account is called like. The import on the server finds them by the same rule. */
export function findUnmatchedItemIncomeAccounts(
  items: readonly ListRecord[],
  accounts: readonly ListRecord[],
): string[] {
  const known = new Set(
    accounts.flatMap((account) => {
      const name = textOf(account.account_name || account.name).toLowerCase();
      return [name, leafOf(name)];
    }),
  );
  const wanted = items.filter(({ excluded }) => !excluded).map((item) => textOf(item.income_account_name));
  const unmatched = wanted.filter((name) => {
    const path = name.toLowerCase();
    return name !== '' && !known.has(path) && !known.has(leafOf(path));
  });
  return [...new Set(unmatched)].sort((a, b) => (a < b ? -1 : 1));
}

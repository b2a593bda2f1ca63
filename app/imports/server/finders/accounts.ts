// Which account of the chart a file means. Other products call accounts by their path, their number, or only the last part of
// their name; a name that may mean several accounts means none of them.
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { leafOf } from '../../common/master-lists.ts';

export interface KnownAccount {
  id: number;
  account_name: string;
  account_type: string;
  account_number: string | null;
  parent_account_id: number | null;
  is_active: boolean | null;
  system_account_type: string | null;
}

/** Marks accounts that hold what an import could not place. */
export const suspenseTag = '(IMPORT SUSPENSE)';

export const isSuspense = (name: string): boolean => name.toUpperCase().includes(suspenseTag);

/** The name that the file had. */
export const sourceNameOf = (name: string): string => name.replace(/\s*\(IMPORT SUSPENSE\)\s*$/i, '').trim();

export interface AccountFinder {
  accounts: ReadonlyMap<number, KnownAccount>;
  find(name: string, number?: string | null): KnownAccount | null;
  /** Makes an account known that was created since. */
  add(account: KnownAccount): void;
  pathOf(id: number): string;
}

/** The account for a name as a file writes it, or null. */
export async function findAccountForImport(
  client: Runner,
  companyId: number,
  name: string,
  number?: string | null,
): Promise<KnownAccount | null> {
  return (await readAccountFinder(client, companyId)).find(name, number);
}

export async function readAccountFinder(client: Runner = database, companyId: number): Promise<AccountFinder> {
  const { rows: accounts } = await client.query<KnownAccount>(
    `SELECT id, account_name, account_type, account_number, parent_account_id, is_active, system_account_type
     FROM accounts WHERE company_id = $1 ORDER BY id`,
    [companyId],
  );
  const { rows: choices } = await client.query<{ source_name: string; account_id: number }>(
    'SELECT source_name, account_id FROM import_account_choices WHERE company_id = $1',
    [companyId],
  );
  return createAccountFinder(accounts, new Map(choices.map((choice) => [choice.source_name, choice.account_id])));
}

export function createAccountFinder(
  accounts: readonly KnownAccount[],
  choices: ReadonlyMap<string, number> = new Map(),
): AccountFinder {
  const byId = new Map(accounts.map((account) => [account.id, account]));
  const byPath = new Map<string, KnownAccount[]>();
  const byName = new Map<string, KnownAccount[]>();
  const byNumber = new Map<string, KnownAccount[]>();
  const found = new Map<string, KnownAccount | null>();

  function pathOf(id: number): string {
    const names: string[] = [];
    const seen = new Set<number>();
    for (let at = byId.get(id); at && !seen.has(at.id); at = byId.get(at.parent_account_id ?? 0)) {
      seen.add(at.id);
      names.unshift(at.account_name.trim());
    }
    return names.join(':');
  }
  function index(account: KnownAccount): void {
    if (isSuspense(account.account_name)) return;
    put(byPath, keyOf(pathOf(account.id)), account);
    put(byName, keyOf(account.account_name), account);
    if (account.account_number) put(byNumber, keyOf(account.account_number), account);
  }
  for (const account of accounts) index(account);

  function search(name: string, number: string | null): KnownAccount | null {
    const chosen = byId.get(choices.get(keyOf(name)) ?? 0);
    if (chosen) return chosen;
    const written = numberedName(name);
    const paths = [...new Set([keyOf(name), keyOf(written.name)])];
    const givenNumber = keyOf(number ?? written.number ?? (/^\s*\d{2,8}\s*$/.test(name) ? name : ''));
    return (
      first(paths, (path) => onlyOne(byPath.get(path))) ??
      first(paths, (path) => onlyOne(byName.get(path))) ??
      (givenNumber ? onlyOne(byNumber.get(givenNumber)) : null) ??
      first(paths, (path) => onlyOne(byName.get(leafOf(path))))
    );
  }

  return {
    accounts: byId,
    pathOf,
    find(name, number = null) {
      const key = `${name}\n${number ?? ''}`;
      let account = found.get(key);
      if (account === undefined) {
        account = name.trim() === '' && !number ? null : search(name, number);
        found.set(key, account);
      }
      return account;
    },
    add(account) {
      byId.set(account.id, account);
      index(account);
      found.clear();
    },
  };
}

export const keyOf = (name: string): string =>
  name
    .toLowerCase()
    .split(':')
    .map((segment) => segment.trim())
    .join(':');

/**
 * '1200 · Expenses:1210 · Rent' has a number before each part. Without the dot only what looks like a number and can't be
 * a part of the name is one.
 */
export function numberedName(written: string): { name: string; number: string | null } {
  const parts = written.split(':').map((segment) => /^\s*([\w.-]*\d[\w.-]*)\s*[·•]\s*(.+)$/.exec(segment));
  const plain = /^\s*(\d{3,8})[\s-]+(\D.*)$/.exec(written);
  if (parts.some((part) => part !== null)) {
    const names = written.split(':').map((segment, index) => (parts[index]?.[2] ?? segment).trim());
    return { name: names.join(':'), number: parts.at(-1)?.[1] ?? null };
  }
  return plain ? { name: plain[2]!.trim(), number: plain[1]! } : { name: written.trim(), number: null };
}

/** Of several, the one that is in use; the first of several in use would be a guess. */
function onlyOne(accounts: readonly KnownAccount[] | undefined): KnownAccount | null {
  if (!accounts) return null;
  if (accounts.length === 1) return accounts[0]!;
  const active = accounts.filter((account) => account.is_active !== false);
  return active.length === 1 ? active[0]! : null;
}

function first<Each, Found>(each: readonly Each[], find: (one: Each) => Found | null): Found | null {
  for (const one of each) {
    const found = find(one);
    if (found) return found;
  }
  return null;
}

function put<Value>(map: Map<string, Value[]>, key: string, value: Value): void {
  const values = map.get(key);
  if (values) values.push(value);
  else map.set(key, [value]);
}

/** Remembers which account people chose for names of their files, in place of what they chose before. */
export async function keepAccountChoices(
  client: Transaction,
  companyId: number,
  choices: ReadonlyMap<string, number>,
): Promise<void> {
  const given = new Map([...choices].map(([name, id]) => [keyOf(name), id]));
  await client.query(
    `INSERT INTO import_account_choices (company_id, source_name, account_id)
     SELECT $1, name, id FROM unnest($2::text[], $3::integer[]) AS given (name, id)
     ON CONFLICT (company_id, source_name) DO UPDATE SET account_id = excluded.account_id`,
    [companyId, [...given.keys()], [...given.values()]],
  );
}

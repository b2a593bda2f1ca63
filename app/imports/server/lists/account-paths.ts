// The chart of accounts as paths, while lists add to it.
import { accountTypes } from '../../../frame/common/account-types.ts';
import { textOrNull, validateAccountNumber } from '../../../frame/common/field-rules.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { type ListRecord, textOf } from '../../common/master-lists.ts';
import { type AccountFinder, type KnownAccount, keepAccountChoices, keyOf } from '../finders/accounts.ts';

/**
 * The account of a path of parents, walked from the top; of several the one with the lowest id. Null when a part is missing.
 * A single name is a top-level account, never a leaf that was written before.
 */
export function resolveParentPath(accounts: readonly KnownAccount[], path: string): KnownAccount | null {
  let parent: KnownAccount | undefined;
  for (const segment of path.split(':').map((part) => part.trim().toLowerCase())) {
    const above: KnownAccount | undefined = parent;
    parent = accounts.find(
      (account) =>
        account.parent_account_id === (above?.id ?? null) && account.account_name.trim().toLowerCase() === segment,
    );
    if (!parent) return null;
  }
  return parent ?? null;
}

/** Creates the accounts that the chart lacks, those above before those below. Answers their ids. */
export async function createAccounts(
  client: Transaction,
  companyId: number,
  finder: AccountFinder,
  records: readonly ListRecord[],
): Promise<number[]> {
  const accounts = [...finder.accounts.values()].sort((one, other) => one.id - other.id);
  const paths = new Map(accounts.map((account) => [keyOf(finder.pathOf(account.id)), account]));
  const names = new Set(accounts.map((account) => keyOf(account.account_name)));
  const elsewhere = new Map<string, number>();
  const ids: number[] = [];
  const given = records
    .map((record) => ({ record, path: textOf(record.account_name || record.name) }))
    .filter(({ path }) => path !== '')
    .sort((one, other) => one.path.split(':').length - other.path.split(':').length);
  for (const { record, path } of given) {
    if (paths.has(keyOf(path))) continue;
    const segments = path.split(':').map((segment) => segment.trim());
    const type = accountTypes.find((known) => known === record.account_type) ?? 'Other Asset';
    const above = segments.length > 1 ? resolveParentPath(accounts, segments.slice(0, -1).join(':')) : null;
    // An account lies below one of its own type only.
    const parent = above?.account_type === type ? above : null;
    const isPlaced = segments.length === 1 || parent !== null;
    const isTaken = !isPlaced && names.has(keyOf(segments.at(-1)!));
    const name = isTaken ? segments.join(' - ') : segments.at(-1)!;
    const account = await insertAccount(client, companyId, { ...record, account_type: type }, name, parent?.id ?? null);
    if (!account) continue;
    ids.push(account.id);
    accounts.push(account);
    names.add(keyOf(name));
    finder.add(account);
    paths.set(keyOf(finder.pathOf(account.id)), account);
    if (!isPlaced) elsewhere.set(path, account.id);
  }
  if (elsewhere.size > 0) await keepAccountChoices(client, companyId, elsewhere);
  return ids;
}

/** Null when somebody has just created an account of this name. */
export async function insertAccount(
  client: Transaction,
  companyId: number,
  record: ListRecord,
  name: string,
  parentId: number | null,
): Promise<KnownAccount | null> {
  const number = textOf(record.account_number);
  const { rows } = await client.query<KnownAccount>(
    `INSERT INTO accounts
       (company_id, account_name, account_type, parent_account_id, account_number, description, is_bank_account, is_active)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8) ON CONFLICT DO NOTHING
     RETURNING id, account_name, account_type, account_number, parent_account_id, is_active, system_account_type`,
    [
      companyId,
      name,
      record.account_type,
      parentId,
      number !== '' && validateAccountNumber(number) ? number : null,
      textOrNull(record.description),
      record.account_type === 'Bank',
      record.is_active !== false,
    ],
  );
  return rows[0] ?? null;
}

/** The income account of an item: what the user chose for the name in the file, else what the name means. */
export function resolveAccount(
  finder: AccountFinder,
  written: unknown,
  choices: ReadonlyMap<string, string> = new Map(),
): KnownAccount | null {
  const name = textOf(written);
  return finder.find(choices.get(name.toLowerCase()) ?? name);
}

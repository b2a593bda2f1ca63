// The list of accounts that an administrator may have put beside the program: with it, a history whose accounts can't be told
// apart is refused before anything is written.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { database } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { findHierarchyConflicts, parseIIFAccounts } from '../../common/account-names.ts';
import type { AccountFinder } from '../finders/accounts.ts';

const listFile = join(import.meta.dirname, '../../../../QB Export/SelectLists.IIF');

/** Names that the chart or people's earlier choices settle are clear. */
export async function refuseSharedNames(
  names: readonly string[],
  finder: AccountFinder,
  file = listFile,
): Promise<void> {
  const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') console.warn(`Error reading IIF file: ${error.message}`);
    return null;
  });
  if (text === null || !(await isOnlyCompany())) return;
  const unclear = names.filter((name) => finder.find(name) === null);
  if (unclear.length === 0) return;
  const paths = parseIIFAccounts(text).map((account) => account.name);
  const duplicates = findHierarchyConflicts(unclear, paths);
  if (duplicates.length === 0) return;
  const told = duplicates.map(
    ({ transactionAccountName: name, possibleMatches }) => `"${name}" (${possibleMatches.join(', ')})`,
  );
  throw badRequest(
    `Several accounts share a name: ${told.join('; ')}. Rename them in the other product, and export the file again.`,
    { duplicates },
  );
}

/** The list says nothing of other companies' accounts. */
async function isOnlyCompany(): Promise<boolean> {
  const { rows } = await database.query<{ is_only: boolean }>(
    'SELECT count(*) < 2 AS is_only FROM (SELECT FROM companies LIMIT 2) company',
  );
  return rows[0]!.is_only;
}

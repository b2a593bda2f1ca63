// The classes that lines of a history name, as 'Cruises:Blue Line'. Those that no list has brought are created.
import type { Transaction } from '../../../frame/server/database.ts';
import { lockHierarchies } from '../../../ledger/server/hierarchy.ts';
import type { SourceTransaction } from '../../common/transaction-rows.ts';
import { createClasses } from '../lists/parties.ts';

export interface ClassFinder {
  createdIds: readonly number[];
  find(written: string | undefined): number | null;
}

export async function provideClasses(
  client: Transaction,
  companyId: number,
  transactions: readonly SourceTransaction[],
): Promise<ClassFinder> {
  const written = new Set(transactions.flatMap(({ lines }) => lines.flatMap((line) => line.class ?? [])));
  if (written.size === 0) return { createdIds: [], find: () => null };
  await lockHierarchies(client, companyId);
  const known = await readClasses(client, companyId);
  const missing = [...written].filter((name) => findClass(known, name) === null).flatMap(levelsOf);
  const createdIds = await createClasses(client, companyId, missing);
  const all = createdIds.length > 0 ? await readClasses(client, companyId) : known;
  return { createdIds, find: (name) => (name ? findClass(all, name) : null) };
}

/** A class below others needs them first. */
const levelsOf = (written: string) => {
  const names = namesOf(written);
  return names.map((name, level) => ({ name, parent_full_name: names.slice(0, level).join(':') }));
};

const namesOf = (written: string): string[] =>
  written
    .split(':')
    .map((name) => name.trim())
    .filter(Boolean);

/** By path, and by name: names are taken once, so a second one of the name stands there behind its parent's. */
async function readClasses(client: Transaction, companyId: number): Promise<ReadonlyMap<string, number>> {
  const { rows } = await client.query<{ id: number; name: string; parent_name: string | null }>(
    `SELECT class.id, lower(class.name) AS name, lower(parent.name) AS parent_name
     FROM classes class LEFT JOIN classes parent ON parent.id = class.parent_id WHERE class.company_id = $1`,
    [companyId],
  );
  const ids = new Map(rows.map(({ id, name }) => [name, id]));
  for (const { id, name, parent_name: parent } of rows) if (parent) ids.set(`${parent}:${name}`, id);
  return ids;
}

function findClass(known: ReadonlyMap<string, number>, written: string): number | null {
  const [name = '', parent] = namesOf(written.toLowerCase()).reverse();
  if (!parent) return known.get(name) ?? null;
  return known.get(`${parent}:${name}`) ?? known.get(`${parent} - ${name}`) ?? null;
}

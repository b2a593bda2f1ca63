// Writing records whose columns depend on what a request carries. The names of tables and columns stand in the code
// that calls this; only the values may come from outside.
import { isDeepStrictEqual } from 'node:util';
import type { Runner, Transaction } from './database.ts';
import { notFound, Refusal } from './refusal.ts';

export type Columns = Record<string, unknown>;

/**
 * `company_id = $1` for statements that reach many rows by their ids. PostgreSQL takes a company that has just moved in
 * beside large ones for nearly empty, and otherwise looks through all its rows for each id.
 */
export const reachedByIdSql = (table: string) => `${table}.company_id + 0 = $1`;

export async function insertRow<Row>(client: Runner, table: string, companyId: number, columns: Columns): Promise<Row> {
  const names = Object.keys(columns);
  const { rows } = await client.query<Row>(
    `INSERT INTO ${table} (company_id, ${names.join(', ')})
     VALUES ($1, ${names.map((_, index) => `$${index + 2}`).join(', ')}) RETURNING *`,
    [companyId, ...Object.values(columns)],
  );
  return rows[0]!;
}

/**
 * Locks a record that is about to be changed and answers it. Two people may have it open: the second to save would undo
 * unasked what the first one has changed, so forms send back the `updated_at` that they read. Callers that send none
 * replace what is there.
 */
export async function holdRecord<Row extends { updated_at: Date | null }>(
  client: Transaction,
  table: string,
  companyId: number,
  id: number,
  updatedAt?: unknown,
  missing = 'This record does not exist, or it was deleted meanwhile.',
): Promise<Row> {
  const { rows } = await client.query<Row>(
    `SELECT * FROM ${table} WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE`,
    [id, companyId],
  );
  const [record] = rows;
  if (!record) throw notFound(missing);
  refuseIfChanged(record, updatedAt);
  return record;
}

/** For a record that its caller has found and holds already. */
export function refuseIfChanged(record: { updated_at: Date | null }, updatedAt: unknown): void {
  if (updatedAt === undefined || (record.updated_at?.toISOString() ?? null) === updatedAt) return;
  throw new Refusal(409, 'Somebody else has changed this since you opened it.', { changedMeanwhile: true });
}

/**
 * Refuses ids of records that the company doesn't have: another company's record is as good as none. Keeps the others from
 * being deleted until the transaction ends. Null passes; whoever needs a record sends 0, which is nobody's id.
 */
export async function requireOwn(
  client: Runner,
  companyId: number,
  named: Readonly<Record<string, readonly unknown[]>>,
): Promise<void> {
  for (const [table, given] of Object.entries(named)) {
    const ids = new Set(given.filter((id) => id !== null && id !== undefined));
    if (ids.size === 0) continue;
    const { rowCount } = await client.query(
      `SELECT FROM ${table} WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR KEY SHARE`,
      [companyId, [...ids]],
    );
    if (rowCount < ids.size) throw notFound(`${wordOf(table)} not found`);
  }
}

/** 'Tax code' for 'tax_codes'. What a list belongs to is not said: people know only a "Location". */
function wordOf(table: string): string {
  const word = table
    .replace(/^(inventory|product|tracking|cn|pm|ps|re)_/, '')
    .replace(/ies$/, 'y')
    .replace(/(?<=ss)es$|s$/, '')
    .replaceAll('_', ' ');
  return word.charAt(0).toUpperCase() + word.slice(1);
}

/**
 * Whether saving has changed anything but the moment. Programs that keep two systems alike write back whatever they hear of: they
 * would never come to rest if that were news.
 */
export function isChanged(before: object, after: object): boolean {
  const withoutMoment = (row: object) => ({ ...row, updated_at: null });
  return !isDeepStrictEqual(withoutMoment(before), withoutMoment(after));
}

/** Answers null when the company has no such record. */
export async function updateRow<Row>(
  client: Runner,
  table: string,
  companyId: number,
  id: number,
  columns: Columns,
): Promise<Row | null> {
  const assignments = Object.keys(columns).map((name, index) => `${name} = $${index + 3}`);
  const { rows } = await client.query<Row>(
    `UPDATE ${table} SET ${assignments.join(', ')} WHERE id = $1 AND company_id = $2 RETURNING *`,
    [id, companyId, ...Object.values(columns)],
  );
  return rows[0] ?? null;
}

// Takes rows down as they are before a repair, so that undoing it puts back every column, and tells whether somebody has
// changed them since. The rows go from the database into the log without becoming JavaScript's numbers.
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { sealOf } from '../../../frame/server/encryption.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { noteBalanceChange } from '../../../ledger/server/journal/balances.ts';
import type { EntryOwner } from '../../../ledger/server/journal/posting.ts';

/** Rows of one table. The names stand in the code of the kinds. */
export interface Watched {
  table: string;
  /** The column that has the ids; 'id' unless it says otherwise. */
  by?: string;
  ids: readonly number[];
  /** A further condition, where several tables share the column. */
  where?: string;
  /** Only these columns are the repair's: the rows themselves stay. */
  columns?: readonly string[];
}

export interface KeptRows extends Watched {
  /** The rows as JSON text. */
  before: string;
  /** What tells whether they are still as the repair left them. */
  after: string;
  /** The columns that the table had then: later versions of the program add others. */
  known: readonly string[];
  /** The columns that must not have changed, where they are more than those that are put back. */
  guard?: readonly string[];
}

/** What a repair has done, as far as undoing it needs that. */
export interface Carried {
  correctingId?: number;
  replacedId?: number;
  deletedIds?: readonly number[];
  snapshot: Snapshot;
  reopenedYears: ReopenedYear[];
}

export interface Snapshot {
  /** The log's row. Where an import has given that another id, the ids in here are wrong too. */
  logId?: number;
  rows: KeptRows[];
  /** Entries that the repair has posted, with the record that owns them. */
  posted?: { id: number; owner?: EntryOwner }[];
  /** A payment or sales receipt that only its own area can take back. */
  booked?: { type: 'payment' | 'receipt'; id: number };
  /** By so much the balance of an account was moved, debits above 0. */
  moved?: { accountId: number; cents: number };
}

/** Of the snapshot's text as the database has it. */
export const sealOfSnapshot = (companyId: number, text: string): string => sealOf(`${companyId} ${text}`);

/** Everything that belongs to these entries. */
export const wholeEntries = (ids: readonly number[]): Watched[] => [
  { table: 'transactions', ids },
  { table: 'transaction_entries', by: 'transaction_id', ids },
  { table: 'tracking_assignments', by: 'entity_id', ids, where: "entity_type = 'transaction'" },
  { table: 'custom_field_values', by: 'entity_id', ids, where: "entity_type = 'transaction'" },
];

/** Does the work and answers how the rows were before and are after it. */
export async function keepRows<T>(
  client: Transaction,
  watched: readonly Watched[],
  work: () => Promise<T>,
): Promise<{ result: T; rows: KeptRows[] }> {
  const before: string[] = [];
  for (const each of watched) before.push((await readRows(client, each)).rows);
  const result = await work();
  const rows: KeptRows[] = [];
  for (const [index, each] of watched.entries()) {
    const { digest: after, known } = await readRows(client, each);
    rows.push({ ...each, before: before[index]!, after, known });
  }
  return { result, rows };
}

/** Rows that the repair has added: undoing it takes them away again. */
export async function keepAdded(client: Transaction, added: Watched): Promise<KeptRows> {
  const { digest: after, known } = await readRows(client, added);
  return { ...added, before: '[]', after, known };
}

export async function areUnchanged(client: Transaction, kept: readonly KeptRows[]): Promise<boolean> {
  for (const each of kept) {
    const { digest } = await readRows(client, { ...each, columns: each.guard ?? each.columns });
    if (digest !== each.after) return false;
  }
  return true;
}

/** Puts the rows back. Refuses when one of them isn't as the repair has left it. */
export async function restoreRows(client: Transaction, kept: readonly KeptRows[]): Promise<void> {
  if (!(await areUnchanged(client, kept)))
    throw badRequest('What this repair wrote has changed since, and undoing it would undo that change too.');
  for (const rows of kept) await (rows.columns ? restoreColumns(client, rows) : restoreWhole(client, rows));
}

const conditionOf = ({ by = 'id', where = 'TRUE' }: Watched) => `kept.${by} = ANY ($1) AND ${where}`;

interface ReadRows {
  rows: string;
  digest: string;
  known: string[];
}

async function readRows(client: Transaction, watched: Watched & Partial<Pick<KeptRows, 'known'>>): Promise<ReadRows> {
  const { table, ids, columns, known } = watched;
  const chosen = columns && ['id', ...columns].map((name) => `'${name}', kept.${name}`).join(', ');
  const { rows } = await client.query<ReadRows>(
    `WITH present AS (
       SELECT array_agg(attname::text) AS known,
         COALESCE(array_agg(attname::text) FILTER (WHERE attname::text <> ALL ($2::text[])), '{}') AS added
       FROM pg_attribute WHERE attrelid = '${table}'::regclass AND attnum > 0 AND NOT attisdropped
     )
     SELECT COALESCE(jsonb_agg(stored ORDER BY id), '[]')::text AS rows, md5(COALESCE(jsonb_agg(stored ORDER BY id), '[]')::text) AS digest,
       (SELECT known FROM present) AS known
     FROM (
       SELECT kept.id, ${chosen ? `jsonb_build_object(${chosen})` : 'to_jsonb(kept) - present.added'} AS stored
       FROM present, ${table} kept WHERE ${conditionOf(watched)}
     ) found`,
    [ids, known ?? null],
  );
  return rows[0]!;
}

async function restoreColumns(client: Transaction, { table, columns, before }: KeptRows): Promise<void> {
  const assignments = columns!.map((name) => `${name} = former.${name}`).join(', ');
  await client.query(
    `UPDATE ${table} SET ${assignments} FROM jsonb_populate_recordset(NULL::${table}, $1) former
     WHERE ${table}.id = former.id`,
    [before],
  );
}

async function restoreWhole(client: Transaction, kept: KeptRows): Promise<void> {
  const { table, ids, before, known } = kept;
  const movesBalances = table === 'transaction_entries';
  if (movesBalances) await noteLines(client, ids, -1);
  await client.query(`DELETE FROM ${table} kept WHERE ${conditionOf(kept)}`, [ids]);
  const columns = known.join(', ');
  await client.query(
    `INSERT INTO ${table} (${columns}) SELECT ${columns} FROM jsonb_populate_recordset(NULL::${table}, $1)`,
    [before],
  );
  if (movesBalances) await noteLines(client, ids, 1);
}

async function noteLines(client: Transaction, transactionIds: readonly number[], sign: 1 | -1): Promise<void> {
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account_id, sum(debit - credit) AS amount FROM transaction_entries
     WHERE transaction_id = ANY ($1) GROUP BY account_id`,
    [transactionIds],
  );
  for (const { account_id, amount } of rows) noteBalanceChange(client, account_id, sign * toCents(amount)!);
}

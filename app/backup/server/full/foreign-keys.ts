// Foreign keys and indexes that have to go for a moment, so that whole tables can be replaced.
import type { Runner } from '../../../frame/server/database.ts';

export interface ForeignKey {
  table: string;
  target: string;
  name: string;
  definition: string;
}

export async function readForeignKeys(client: Runner): Promise<ForeignKey[]> {
  const { rows } = await client.query<ForeignKey>(
    `SELECT relation.relname AS table, target.relname AS target, conname AS name, pg_get_constraintdef(entry.oid) AS definition
     FROM pg_constraint entry
       JOIN pg_class relation ON relation.oid = conrelid
       JOIN pg_class target ON target.oid = confrelid
     WHERE contype = 'f' AND connamespace = 'public'::regnamespace ORDER BY 1, 3`,
  );
  return rows;
}

export interface Index {
  table: string;
  name: string;
  definition: string;
}

/** Those that only make reading quick. They are built in a third of the time once all rows are there. */
export async function readIndexes(client: Runner): Promise<Index[]> {
  const { rows } = await client.query<Index>(
    `SELECT indrelid::regclass::text AS table, indexrelid::regclass::text AS name, pg_get_indexdef(indexrelid) AS definition
     FROM pg_index JOIN pg_class ON pg_class.oid = indexrelid
     WHERE relnamespace = 'public'::regnamespace AND NOT indisunique ORDER BY 1, 2`,
  );
  return rows;
}

export const dropKey = ({ table, name }: ForeignKey) => `ALTER TABLE ${table} DROP CONSTRAINT ${name}`;
export const addKey = ({ table, name, definition }: ForeignKey) =>
  `ALTER TABLE ${table} ADD CONSTRAINT ${name} ${definition}`;

/** For tables that may name companies which are gone. */
export const addKeyForNewRows = (key: ForeignKey) => `${addKey(key).replace(/ NOT VALID$/, '')} NOT VALID`;

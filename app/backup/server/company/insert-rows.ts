// Writes what `incoming.ts` has taken in into the books of a company. Every row gets its new id, and whatever refers to it
// follows; what leads out of the file is emptied, since the same number may be another company's record here.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';
import { columnList, storedColumns } from '../books-file/stored-rows.ts';
import type { Catalog, CatalogColumn, CatalogTable } from '../tables/catalog.ts';
import { type Incoming, incomingName } from './incoming.ts';
import { isStillOwned } from './outside-links.ts';
import { tellsMaker } from './people.ts';

export interface Destination {
  companyId: number;
  /** Who imports; null when no user of this installation does. */
  userId: number | null;
  /** The file is the company's own: the other companies that it names are still the same ones. */
  isOwnFile: boolean;
}

/** For a SELECT of a table's incoming rows, called `entry`, with their columns as they will be here. */
export interface Translation {
  columns: string;
  /** What stands behind FROM. */
  source: string;
  params: unknown[];
}

/** Answers how many rows were added. Their order is no matter, since the constraints wait for all of them. */
export async function insertRows(
  client: Transaction,
  catalog: Catalog,
  incoming: Incoming,
  destination: Destination,
): Promise<number> {
  let count = 0;
  for (const table of incoming.tables.values()) {
    if (table.name === 'companies') continue;
    const translation = await translate(client, catalog, incoming, table, destination);
    const insert = `
      INSERT INTO ${table.name} AS mine (${columnList(table)})
      SELECT ${translation.columns} FROM ${translation.source} WHERE NOT entry.is_known ${meeting(table)}`;
    try {
      count += (await client.savepoint(() => client.query(insert, translation.params))).rowCount;
    } catch (error) {
      throw (await explainRefusal(client, table, translation, error as DatabaseError)) ?? error;
    }
  }
  return count;
}

/** What a row becomes that the company already has, where both count. */
function meeting({ name, facts }: CatalogTable): string {
  const changes = Object.entries(facts.inMerges ?? {}).map(([column, sql]) => `${column} = ${sql}`);
  return changes.length > 0 ? `ON CONFLICT ON CONSTRAINT ${name}_pkey DO UPDATE SET ${changes.join(', ')}` : '';
}

export async function translate(
  client: Runner,
  catalog: Catalog,
  incoming: Incoming,
  table: CatalogTable,
  { companyId, userId, isOwnFile }: Destination,
): Promise<Translation> {
  const params: unknown[] = [];
  const joins: string[] = [];
  const param = (value: unknown, type: string) => `$${params.push(value)}::${type}`;
  // The condition is asked for only where it will stand: the database refuses parameters that nothing uses.
  const newId = (target: string, id: string, condition = () => '') => {
    if (target === 'companies') {
      const fileCompany = param(Number(incoming.metadata.company_id) || 0, 'integer');
      const others = isOwnFile
        ? `ELSE (SELECT company_id FROM company_users WHERE company_id = ${id} AND user_id = ${param(userId, 'integer')})`
        : '';
      return `CASE WHEN ${id} = ${fileCompany} ${condition()} THEN ${param(companyId, 'integer')} ${others} END`;
    }
    const source = target === 'users' ? 'people' : target;
    if (source !== 'people' && !incoming.tables.has(target)) return 'NULL';
    const name = `target_${joins.length}`;
    joins.push(`LEFT JOIN ${incomingName(source)} ${name} ON ${name}.id = ${id} ${condition()}`);
    return `${name}.new_id`;
  };
  const outsideOwner = (word: string) => {
    const owner = catalog.tables.get(catalog.tableCalled(word) ?? '');
    return owner?.facts.ownsWhile ? owner : null;
  };
  const valueHere = async (column: CatalogColumn): Promise<string> => {
    const { name, ids } = column;
    const id = `entry.${name}`;
    if (name === 'id') return 'entry.new_id';
    if (name === 'company_id') return param(companyId, 'integer');
    if (name === 'owner_type') {
      // An entry is a plain one when its owner stays behind, such as a transfer to a company that isn't there.
      const words = await wordsIn(client, table, name);
      const arrived = words.filter((word) => incoming.tables.has(catalog.tableCalled(word) ?? ''));
      const kept = words.flatMap((word) => {
        const owner = outsideOwner(word);
        return owner ? [`WHEN ${id} = ${param(word, 'text')} AND ${isStillOwned(owner, table)} THEN ${id}`] : [];
      });
      return `CASE WHEN ${id} = ANY (${param(arrived, 'text[]')}) THEN ${id} ${kept.join(' ')} END`;
    }
    if (!ids || typeof ids === 'string') return id;
    if ('typeColumn' in ids) {
      const words = await wordsIn(client, table, ids.typeColumn);
      const byTarget = Map.groupBy(words, (word) => catalog.tableCalled(word));
      const values = [...byTarget].map(([target, called]) => {
        const isMeant = () => `AND entry.${ids.typeColumn} = ANY (${param(called, 'text[]')})`;
        const owner = name === 'owner_id' && outsideOwner(called[0]!);
        if (owner) return `CASE WHEN ${isStillOwned(owner, table)} ${isMeant()} THEN ${id} END`;
        return target ? newId(target, id, isMeant) : 'NULL';
      });
      // Such as the 0 of a template that is for nobody.
      const none = column.isRequired && column.usual ? column.usual : 'NULL::integer';
      return `COALESCE(${[...values, none].join(', ')})`;
    }
    // Such as 'session_12'; one without an id means nothing here.
    if (column.type === 'text') {
      const value = newId(ids.table, `substring(${id} FROM '[0-9]{1,18}')::bigint`);
      return `regexp_replace(${id}, '[0-9]+', ${value}::text)`;
    }
    const value = newId(ids.table, id);
    if (ids.table !== 'users' || !tellsMaker(column)) return value;
    return `CASE WHEN ${id} IS NOT NULL THEN COALESCE(${value}, ${param(userId, 'integer')}) END`;
  };
  const values: string[] = [];
  for (const column of storedColumns(table))
    values.push(`(${await valueHere(column)})::${column.type} AS ${column.name}`);
  return { columns: values.join(', '), source: `${incomingName(table.name)} entry ${joins.join(' ')}`, params };
}

/** What the file calls the tables to which a column such as `owner_id` refers. */
async function wordsIn(client: Runner, { name }: CatalogTable, typeColumn: string): Promise<string[]> {
  const { rows } = await client.query<{ word: string }>(
    `SELECT DISTINCT ${typeColumn} AS word FROM ${incomingName(name)} WHERE ${typeColumn} IS NOT NULL`,
  );
  return rows.map((row) => row.word);
}

interface DatabaseError extends Error {
  code?: string;
  column?: string;
  detail?: string;
}

/** Names the record that can't be added, so that somebody can do something about it. */
async function explainRefusal(
  client: Runner,
  table: CatalogTable,
  { columns, source, params }: Translation,
  { code, column, detail }: DatabaseError,
): Promise<Refusal | null> {
  const kind = table.name.replaceAll('_', ' ');
  if (code === '23505') {
    const value = /\)=\((.*)\) already exists/.exec(detail ?? '')?.[1]?.replace(/^\d+, /, '');
    return badRequest(`These books already have another record "${value}" among the ${kind}. Nothing was imported.`);
  }
  if (code !== '23502') return null;
  const { rows } = await client.query<Record<string, unknown>>(
    `SELECT * FROM (SELECT ${columns} FROM ${source} WHERE NOT entry.is_known) translated WHERE ${column} IS NULL LIMIT 1`,
    params,
  );
  const name = Object.entries(rows[0] ?? {}).find(([key, value]) => value && /(number|name|description)$/.test(key));
  const record = name ? `"${name[1]}" among the ${kind}` : `A record among the ${kind}`;
  return badRequest(`${record} has no ${column}, or one that the file doesn't hold. Nothing was imported.`);
}

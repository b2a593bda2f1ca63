// Ids within JSON follow their records too: the accounts of a memorized report, the classes of a rule.
import type { Runner } from '../../../frame/server/database.ts';
import type { Catalog, CatalogTable } from '../tables/catalog.ts';
import { type Incoming, incomingName } from './incoming.ts';

const rowsAtOnce = 500;

export async function renumberJson(client: Runner, catalog: Catalog, incoming: Incoming): Promise<void> {
  for (const table of incoming.tables.values()) {
    for (const { name, type, ids } of table.columns) {
      if (ids === 'members') await renumberColumn(client, catalog, incoming, table, name, type);
    }
  }
}

async function renumberColumn(
  client: Runner,
  catalog: Catalog,
  incoming: Incoming,
  { name }: CatalogTable,
  column: string,
  type: string,
): Promise<void> {
  await client.query(
    `DECLARE json_with_ids NO SCROLL CURSOR FOR SELECT ctid::text AS place, ${column} AS value FROM ${incomingName(name)}
     WHERE ${column}::text ~ '(_id|Id)s?" *:'`,
  );
  const fetch = () =>
    client.query<{ place: string; value: unknown }>(`FETCH ${rowsAtOnce} FROM json_with_ids`).then(({ rows }) => rows);
  for (let rows = await fetch(); rows.length > 0; rows = await fetch()) {
    const newIds = await findNewIds(client, catalog, incoming, rows);
    await client.query(
      `UPDATE ${incomingName(name)} SET ${column} = renumbered.value::${type}
       FROM unnest($1::tid[], $2::text[]) renumbered (place, value) WHERE ctid = renumbered.place`,
      [rows.map((row) => row.place), rows.map((row) => JSON.stringify(exchangeIds(row.value, newIds)))],
    );
  }
  await client.query('CLOSE json_with_ids');
}

/**
 * Answers the id here, null for a record that isn't in the file, and what it was given where the member names none. `type` is
 * what `entity_type` says beside `entity_id`.
 */
type Exchange = (member: string, id: unknown, type: unknown) => unknown;

async function findNewIds(
  client: Runner,
  catalog: Catalog,
  incoming: Incoming,
  rows: readonly { value: unknown }[],
): Promise<Exchange> {
  const named = new Map<string, Map<number, number | null>>();
  exchangeIds(
    rows.map((row) => row.value),
    (member, id, type) => {
      const target = tableMeant(catalog, member, type);
      if (target) named.set(target, (named.get(target) ?? new Map()).set(Number(id), null));
      return id;
    },
  );
  for (const [target, ids] of named) {
    const source = target === 'users' ? 'people' : target;
    if (source !== 'people' && !incoming.tables.has(source)) continue;
    const found = await client.query<{ id: number; new_id: string }>(
      `SELECT id, new_id FROM ${incomingName(source)} WHERE id = ANY ($1)`,
      [[...ids.keys()]],
    );
    for (const row of found.rows) ids.set(Number(row.id), Number(row.new_id));
  }
  return (member, id, type) => {
    const ids = named.get(tableMeant(catalog, member, type) ?? '');
    if (!ids) return id;
    const newId = ids.get(Number(id)) ?? null;
    return typeof id === 'string' && newId !== null ? String(newId) : newId;
  };
}

/**
 * An `account_id` is an account's whatever `account_type` says; an `entity_id` beside the type 'vendor' is a vendor's. The last word
 * tells of the others: a `sales_account_id` is an account's.
 */
export function tableMeant(
  { tableCalled }: Pick<Catalog, 'tableCalled'>,
  member: string,
  type: unknown,
): string | null {
  const word = member.replace(/_?ids?$/i, '');
  const meant = tableCalled(word) ?? (typeof type === 'string' ? tableCalled(type) : null);
  return meant ?? tableCalled(/([A-Z]?[a-z]+)$/.exec(word)?.[1] ?? word);
}

/** A copy of the value in which every member called `…_id` or `…Ids` holds what `exchange` answers. */
export function exchangeIds(value: unknown, exchange: Exchange, member = '', type?: unknown): unknown {
  if (Array.isArray(value)) return value.map((part) => exchangeIds(part, exchange, member, type));
  if (typeof value === 'object' && value !== null) {
    const fields = value as Record<string, unknown>;
    const typeOf = (name: string) => fields[`${name.replace(/_id$/, '')}_type`];
    return Object.fromEntries(
      Object.entries(fields).map(([name, part]) => [name, exchangeIds(part, exchange, name, typeOf(name))]),
    );
  }
  const isId = /(_id|Id)s?$/.test(member) && /^[1-9]\d{0,9}$/.test(String(value));
  return isId ? exchange(member, value, type) : value;
}

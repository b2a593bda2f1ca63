// Where a file is added to books that have records already: an account, a customer or a tax code of the same name is the
// same one, and the file's entries go to it.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { isDebitIncreaseType, isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { type Catalog, type CatalogTable, ofCompany } from '../tables/catalog.ts';
import { type Incoming, incomingName } from './incoming.ts';
import { type Destination, translate } from './insert-rows.ts';

interface UniqueKey {
  table: string;
  /** Columns, or expressions over them. */
  parts: string[];
  columns: string[];
  condition: string | null;
}

/** Gives the incoming rows that the company has already the ids of these, and answers how many there are. */
export async function recognizeRecords(
  client: Transaction,
  catalog: Catalog,
  incoming: Incoming,
  destination: Destination,
): Promise<number> {
  const keys = (await readKeys(client)).filter((key) => incoming.tables.has(key.table) && key.table !== 'companies');
  const naming = keys.filter((key) => namesRecord(key, incoming.tables.get(key.table)!));
  // An account is found once its parent is, and a value once its list is: so on until nothing more turns up.
  for (let found = 1; found > 0; ) {
    found = 0;
    for (const key of naming) found += await recognize(client, catalog, incoming, destination, key);
  }
  await refuseOtherAccounts(client, incoming);
  await leavePartsOut(client, incoming, new Set(naming.map((key) => key.table)));
  for (const key of keys) await keepOwnDefault(client, key, destination.companyId);
  let count = 0;
  for (const name of incoming.tables.keys()) {
    count += (await client.query(`SELECT FROM ${incomingName(name)} WHERE is_known`)).rowCount;
  }
  return count;
}

async function readKeys(client: Transaction): Promise<UniqueKey[]> {
  const { rows } = await client.query<UniqueKey>(
    `SELECT indrelid::regclass::text AS table, pg_get_expr(indpred, indrelid) AS condition,
       ARRAY(SELECT pg_get_indexdef(indexrelid, part, true) FROM generate_series(1, indnkeyatts) part) AS parts,
       ARRAY(SELECT attname::text FROM pg_depend JOIN pg_attribute ON attrelid = refobjid AND attnum = refobjsubid
             WHERE objid = indexrelid AND refobjid = indrelid AND refobjsubid > 0
             UNION SELECT attname::text FROM pg_attribute WHERE attrelid = indrelid AND attnum = ANY (indkey::smallint[])
            ) AS columns
     FROM pg_index JOIN pg_class ON pg_class.oid = indrelid
     WHERE indisunique AND relnamespace = current_schema()::regnamespace`,
  );
  return rows;
}

/**
 * Whether two records with the same key are one. Numbers of documents and ids of other services name an event, which
 * can't have happened twice: such a row is refused.
 */
function namesRecord({ columns, condition }: UniqueKey, { columns: all, facts }: CatalogTable): boolean {
  if (facts.inMerges || columns.includes('id') || (condition && !/IS NOT NULL/.test(condition))) return false;
  const isEvent = /number|gateway_\w+_id|stripe|token/;
  return !columns.some((name) => isEvent.test(name) && !all.find((column) => column.name === name)?.ids);
}

async function recognize(
  client: Transaction,
  catalog: Catalog,
  incoming: Incoming,
  destination: Destination,
  { table: name, parts }: UniqueKey,
): Promise<number> {
  const table = incoming.tables.get(name)!;
  const hasId = table.columns.some((column) => column.name === 'id');
  const { columns, source, params } = await translate(client, catalog, incoming, table, destination);
  const named = parts.map((part, index) => `${part} AS key_${index}`).join(', ');
  const own = ofCompany(table, catalog, `$${params.length + 1}`);
  const { rowCount } = await client.query(
    `UPDATE ${incomingName(name)} SET is_known = true, new_id = mine.id
     FROM (SELECT place, ${named} FROM (SELECT entry.ctid AS place, ${columns} FROM ${source}) translated) theirs
     JOIN (SELECT ${hasId ? 'id' : 'NULL::integer AS id'}, ${named} FROM ${name} WHERE ${own}) mine
       USING (${parts.map((_, index) => `key_${index}`).join(', ')})
     WHERE ${incomingName(name)}.ctid = theirs.place AND NOT is_known`,
    [...params, destination.companyId],
  );
  return rowCount;
}

/** Under one name, entries would go from the income statement to the balance sheet. */
async function refuseOtherAccounts(client: Transaction, incoming: Incoming): Promise<void> {
  if (!incoming.tables.has('accounts')) return;
  const { rows } = await client.query<{ name: string; theirs: string; mine: string }>(
    `SELECT entry.account_name AS name, entry.account_type AS theirs, mine.account_type AS mine
     FROM ${incomingName('accounts')} entry JOIN accounts mine ON mine.id = entry.new_id
     WHERE entry.is_known AND mine.account_type <> entry.account_type`,
  );
  const sideOf = (type: string) => `${isDebitIncreaseType(type)} ${isIncomeStatementType(type)}`;
  const other = rows.find(({ mine, theirs }) => sideOf(mine) !== sideOf(theirs));
  if (!other) return;
  const { name, mine, theirs } = other;
  throw badRequest(
    `The account "${name}" is of the type ${mine} here and ${theirs} in the file. Rename one of them first.`,
  );
}

/** The rates of a tax code that is known, or the contacts of a customer: they would stand there twice. */
async function leavePartsOut(client: Transaction, incoming: Incoming, named: ReadonlySet<string>): Promise<void> {
  for (let found = 1; found > 0; ) {
    found = 0;
    for (const { name, columns, facts } of incoming.tables.values()) {
      if (named.has(name) || facts.inMerges) continue;
      for (const { name: column, ids, isOwner } of columns) {
        if (!isOwner || !ids || typeof ids === 'string' || !('table' in ids) || !incoming.tables.has(ids.table))
          continue;
        const { rowCount } = await client.query(
          `UPDATE ${incomingName(name)} part SET is_known = true, new_id = NULL
           FROM ${incomingName(ids.table)} owner WHERE owner.id = part.${column} AND owner.is_known AND NOT part.is_known`,
        );
        found += rowCount;
      }
    }
  }
}

/** A company has one usual stock location: that of the file becomes one of the others. */
async function keepOwnDefault(client: Transaction, { table, condition }: UniqueKey, companyId: number): Promise<void> {
  if (!condition || !/^\w+$/.test(condition)) return;
  await client.query(
    `UPDATE ${incomingName(table)} SET ${condition} = false
     WHERE NOT is_known AND EXISTS (SELECT FROM ${table} WHERE company_id = $1 AND ${condition})`,
    [companyId],
  );
}

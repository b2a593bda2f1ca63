// Reads from the database itself which tables there are, which rows are a company's and what every column refers to, so
// that tables and columns of all areas are copied and moved without being listed anywhere.
import type { Runner } from '../../../frame/server/database.ts';
import type { TableFacts, TableKind } from '../../../frame/server/tables.ts';
import { registeredTables } from './table-registry.ts';

export interface Catalog {
  tables: Map<string, CatalogTable>;
  /** The table that a word means: 'bill payment', `owner_type` or the stem of a column or member called `…_id`. */
  tableCalled(word: string): string | null;
}

export interface CatalogTable {
  name: string;
  /** Unset for data that moves with its company. */
  kind: TableKind | undefined;
  facts: TableFacts;
  columns: CatalogColumn[];
  /** The column that leads to the company, and the table that it leads over where it isn't the company's own id. */
  company: { column: string; parent: string | null } | null;
}

export interface CatalogColumn {
  name: string;
  /** As `format_type` writes it: 'numeric(15,2)'. */
  type: string;
  /** What numbers the rows, if anything does. */
  sequence: string | null;
  isRequired: boolean;
  /** The SQL of what a new row holds here by itself. */
  usual: string | null;
  isGenerated: boolean;
  isEncrypted: boolean;
  /** Whether the row is part of the one that it names here, and goes with it. */
  isOwner: boolean;
  ids: Meaning;
}

/**
 * What an id in the column names: a row of a table, or of the table that another column names. JSON holds ids in members;
 * null means that there are none, and 'unknown' that nobody has said which table it is.
 */
export type Meaning = { table: string } | { typeColumn: string } | 'members' | 'unknown' | null;

/** The tables of the database as they are now, in the order of their names. */
export async function readCatalog(client: Runner): Promise<Catalog> {
  const { rows } = await client.query<ColumnRow>(columnsOfTables);
  const byTable = Map.groupBy(rows, (row) => row.table);
  const tableCalled = wordsFor([...byTable.keys()]);
  const tables = new Map<string, CatalogTable>();
  for (const [name, columns] of byTable) {
    const facts = registeredTables().get(name) ?? {};
    const described = columns.map((column) => describeColumn(column, columns, facts, tableCalled));
    tables.set(name, { name, kind: facts.kind, facts, columns: described, company: null });
  }
  for (const table of tables.values()) table.company = wayToCompany(table, tables);
  return { tables, tableCalled };
}

/** The tables that move with a company, and so those that an import may write. */
export function transferableTables({ tables }: Catalog): CatalogTable[] {
  return [...tables.values()].filter(({ name, kind, company }) => name !== 'companies' && !kind && company);
}

/** A condition on the table's rows that holds for those of the company. */
export function ofCompany(table: CatalogTable, catalog: Catalog, companyId = '$1'): string {
  const { column, parent } = table.company!;
  const { foundBy } = table.facts;
  if (!parent && foundBy) {
    const { table: owner } = table.columns.find(({ name }) => name === foundBy)!.ids as { table: string };
    return `(${column} = ${companyId} AND ${foundBy} IN (SELECT id FROM ${owner} WHERE company_id = ${companyId}))`;
  }
  if (!parent) return `${column} = ${companyId}`;
  return `${column} IN (SELECT id FROM ${parent} WHERE ${ofCompany(catalog.tables.get(parent)!, catalog, companyId)})`;
}

export function refersTo({ ids }: CatalogColumn, table: string): boolean {
  return ids !== null && typeof ids === 'object' && 'table' in ids && ids.table === table;
}

/** The order in which rows go without leaving others behind that refer to them, as far as there is one. */
export function childrenFirst(tables: readonly CatalogTable[]): CatalogTable[] {
  const isParent = ({ name }: CatalogTable, table: CatalogTable) =>
    table.columns.some((column) => refersTo(column, name));
  const ordered: CatalogTable[] = [];
  let rest = [...tables];
  while (rest.length > 0) {
    const free = rest.filter((table) => !rest.some((other) => other !== table && isParent(table, other)));
    const next = free.length > 0 ? free : rest.slice(0, 1);
    ordered.push(...next);
    rest = rest.filter((table) => !next.includes(table));
  }
  return ordered;
}

interface ColumnRow {
  table: string;
  name: string;
  type: string;
  sequence: string | null;
  is_required: boolean;
  usual: string | null;
  is_generated: boolean;
  /** The table of the foreign key. */
  refers_to: string | null;
  is_owner: boolean;
}

const columnsOfTables = `
  SELECT relname AS table, attname AS name, format_type(atttypid, atttypmod) AS type, attnotnull AS is_required,
    (SELECT pg_get_expr(adbin, adrelid) FROM pg_attrdef WHERE adrelid = attrelid AND adnum = attnum) AS usual,
    CASE WHEN attname = 'id' THEN pg_get_serial_sequence(relname, attname) END AS sequence,
    attgenerated <> '' AS is_generated,
    (SELECT confrelid::regclass::text FROM pg_constraint
     WHERE contype = 'f' AND conrelid = pg_class.oid AND conkey = ARRAY[attnum]) AS refers_to,
    EXISTS (SELECT FROM pg_constraint
      WHERE contype = 'f' AND conrelid = pg_class.oid AND conkey = ARRAY[attnum] AND confdeltype = 'c') AS is_owner
  FROM pg_class JOIN pg_attribute ON attrelid = pg_class.oid AND attnum > 0 AND NOT attisdropped
  WHERE relkind = 'r' AND relnamespace = current_schema()::regnamespace
  ORDER BY relname, attnum`;

function describeColumn(
  { name, type, sequence, is_required, usual, is_generated, refers_to, is_owner }: ColumnRow,
  columns: readonly ColumnRow[],
  { ids = {}, encrypted = [] }: TableFacts,
  tableCalled: Catalog['tableCalled'],
): CatalogColumn {
  const meaning = (): Meaning => {
    if (refers_to) return { table: refers_to };
    const said = ids[name];
    if (said !== undefined) return said === null ? null : { table: said };
    if (type.startsWith('json')) return 'members';
    const stem = /^(integer|bigint)$/.test(type) && /^(.+)_id$/.exec(name)?.[1];
    if (!stem) return null;
    const typeColumn = [`${stem}_type`, `${stem}_kind`].find((sister) => columns.some((each) => each.name === sister));
    if (typeColumn) return { typeColumn };
    const table = tableCalled(stem);
    return table ? { table } : 'unknown';
  };
  return {
    name,
    type,
    sequence,
    isRequired: is_required,
    usual,
    isGenerated: is_generated,
    isEncrypted: encrypted.includes(name) || name.endsWith('_encrypted'),
    isOwner: is_owner,
    ids: meaning(),
  };
}

/** Names that areas have given go before those that follow from a table's own. */
function wordsFor(tables: readonly string[]): Catalog['tableCalled'] {
  const given = new Map<string, string>();
  for (const [name, { calledAs = [] }] of registeredTables())
    for (const word of calledAs) given.set(stemOf(word), name);
  return (word) => {
    const stem = stemOf(word);
    const plurals = [`${stem}s`, `${stem}es`, stem.replace(/y$/, 'ies')];
    return given.get(stem) ?? plurals.find((plural) => tables.includes(plural)) ?? null;
  };
}

/** 'Bill payment', 'bill-payment' and 'billPayment' are one word. */
export function stemOf(word: string): string {
  return word
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .replace(/[ -]/g, '_')
    .toLowerCase();
}

/**
 * The column `company_id`, or else a foreign key to a table that leads to the company: a required one if there is one,
 * since rows without the reference would be nobody's.
 */
function wayToCompany(
  { name, columns }: CatalogTable,
  tables: ReadonlyMap<string, CatalogTable>,
  passed: readonly string[] = [],
): CatalogTable['company'] {
  if (name === 'companies') return { column: 'id', parent: null };
  if (columns.some((column) => column.name === 'company_id')) return { column: 'company_id', parent: null };
  const leads = columns.filter(({ ids }) => {
    if (!ids || typeof ids === 'string' || !('table' in ids)) return false;
    const parent = tables.get(ids.table);
    const isDeadEnd = !parent || parent.kind || parent.name === 'companies' || [name, ...passed].includes(parent.name);
    return !isDeadEnd && wayToCompany(parent, tables, [name, ...passed]) !== null;
  });
  const lead = leads.find((column) => column.isRequired) ?? leads[0];
  return lead ? { column: lead.name, parent: (lead.ids as { table: string }).table } : null;
}

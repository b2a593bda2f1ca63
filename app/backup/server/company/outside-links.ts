// References from rows that no file carries, such as transfers between companies, into the books of one company. When its own
// file takes the place of these books, its records are the same ones as before: they keep their ids and their links.
import type { Runner } from '../../../frame/server/database.ts';
import {
  type Catalog,
  type CatalogColumn,
  type CatalogTable,
  ofCompany,
  refersTo,
  transferableTables,
} from '../tables/catalog.ts';
import { type Incoming, incomingName } from './incoming.ts';

interface OutsideLink {
  table: CatalogTable;
  column: CatalogColumn;
  /** Whose rows the column names. */
  target: CatalogTable;
}

export function outsideLinks(catalog: Catalog): OutsideLink[] {
  const targets = transferableTables(catalog);
  const staying = [...catalog.tables.values()].filter(({ kind }) => kind);
  return staying.flatMap((table) =>
    table.columns.flatMap((column) => {
      const target = targets.find(({ name }) => refersTo(column, name));
      return target ? [{ table, column, target }] : [];
    }),
  );
}

/**
 * Lets go of the records before they are deleted, or these rows would go with them. Until `takeLinksUp` the ids stand there
 * as negative numbers, which nobody else gets to see and no constraint looks at before the end.
 */
export async function putLinksAside(client: Runner, catalog: Catalog, companyId: number): Promise<void> {
  for (const { table, column, target } of outsideLinks(catalog)) {
    await client.query(
      `UPDATE ${table.name} SET ${column.name} = -${column.name}
       WHERE ${column.name} IN (SELECT id FROM ${target.name} WHERE ${ofCompany(target, catalog)})`,
      [companyId],
    );
  }
}

/** What names a record that the file doesn't have goes, as if that had been deleted. */
export async function takeLinksUp(client: Runner, catalog: Catalog, companyId: number): Promise<void> {
  for (const { table, column, target } of outsideLinks(catalog)) {
    await client.query(
      `UPDATE ${table.name} SET ${column.name} = -${column.name}
       WHERE -${column.name} IN (SELECT id FROM ${target.name} WHERE ${ofCompany(target, catalog)})`,
      [companyId],
    );
    const release = column.isRequired ? `DELETE FROM ${table.name}` : `UPDATE ${table.name} SET ${column.name} = NULL`;
    await client.query(`${release} WHERE ${column.name} < 0`);
  }
}

/** Only ids that were given before and are free now: anybody could have written others into the file. */
export async function keepIds(client: Runner, { tables }: Incoming): Promise<void> {
  for (const { name, columns } of tables.values()) {
    if (!columns.some((column) => column.name === 'id' && column.sequence)) continue;
    const rows = incomingName(name);
    await client.query(
      `UPDATE ${rows} SET new_id = id
       WHERE id BETWEEN 1 AND (SELECT min(new_id) - 1 FROM ${rows})
         AND NOT EXISTS (SELECT FROM ${name} taken WHERE taken.id = ${rows}.id)`,
    );
  }
}

/**
 * A condition on an incoming row of `table` whose owner is a row of `owner`: that one still names it, and it holds what an
 * owner has to hold.
 */
export function isStillOwned(owner: CatalogTable, table: CatalogTable): string {
  const links = owner.columns.filter((column) => refersTo(column, table.name)).map((column) => column.name);
  return `EXISTS (SELECT FROM ${owner.name}
    WHERE id = entry.owner_id AND ${owner.facts.ownsWhile} AND -entry.id IN (${links.join(', ')}))`;
}

// Rows from such a file as the database stores them, whichever table takes them in.
import type { CatalogColumn, CatalogTable } from '../tables/catalog.ts';

/** The database works the others out by itself. */
export const storedColumns = (table: CatalogTable) => table.columns.filter((column) => !column.isGenerated);

export const columnList = (table: CatalogTable) =>
  storedColumns(table)
    .map((column) => column.name)
    .join(', ');

/** The values of these columns, of rows that `json_populate_recordset` has read. */
export const storedValues = (table: CatalogTable) => storedColumns(table).map(storedValue).join(', ');

/** Takes back what was written as text, and fills columns that an older version didn't have yet. */
function storedValue({ name, type, isRequired, sequence, usual }: CatalogColumn): string {
  const value = /^jsonb?$/.test(type)
    ? `CASE WHEN ${type}_typeof(${name}) = 'string' THEN (${name} #>> '{}')::${type} ELSE ${name} END`
    : name;
  return isRequired && usual && !sequence ? `COALESCE(${value}, (${usual})::${type})` : value;
}

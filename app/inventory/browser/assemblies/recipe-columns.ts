// Which columns of a file hold the recipes of assemblies: a plain sheet, or an export of another program's item lines.
import type { RecipeRow } from '../../common/assemblies.ts';

/** Positions from 0; -1 for a column that isn't there. */
export interface RecipeColumns {
  assembly: number;
  component: number;
  quantity: number;
  yield: number;
}

const names = {
  component: ['component', 'componentname', 'componentitem', 'componentfullname', 'part', 'partname', 'material'],
  quantity: ['quantity', 'qty', 'qtyperunit', 'quantityperunit', 'qtyper', 'qtyneeded'],
  assembly: [
    ...['assembly', 'assemblyname', 'assemblyitem', 'assemblyfullname'],
    ...['parent', 'parentitem', 'fullname', 'name', 'item', 'itemname'],
  ],
  yield: ['yield', 'yield%', 'yieldpercent', 'yieldpct'],
};

/** A column that holds one thing holds nothing else: 'FullName' is the assembly once the component has its own. */
export function guessColumns(headers: readonly string[]): RecipeColumns {
  const keys = headers.map((header) => header.toLowerCase().replace(/[^a-z0-9%]/g, ''));
  const taken = new Set<number>();
  const take = (...tests: ((key: string) => boolean)[]): number => {
    for (const test of tests) {
      const found = keys.findIndex((key, position) => !taken.has(position) && test(key));
      if (found < 0) continue;
      taken.add(found);
      return found;
    }
    return -1;
  };
  const isOneOf = (list: readonly string[]) => (key: string) => list.includes(key);
  const holds =
    (...parts: string[]) =>
    (key: string) =>
      parts.every((part) => key.includes(part));
  const component = take(holds('lineitemref', 'fullname'), isOneOf(names.component));
  const quantity = take(holds('assemblyline', 'quantity'), isOneOf(names.quantity));
  const assembly = take(isOneOf(names.assembly));
  return { assembly, component, quantity, yield: take(isOneOf(names.yield)) };
}

export function recipeRows(rows: readonly (readonly string[])[], columns: RecipeColumns): RecipeRow[] {
  const cell = (row: readonly string[], column: number) => (row[column] ?? '').trim();
  return rows.map((row) => ({
    assembly: cell(row, columns.assembly),
    component: cell(row, columns.component),
    quantity: cell(row, columns.quantity),
    yield_percent: columns.yield < 0 ? null : cell(row, columns.yield),
  }));
}

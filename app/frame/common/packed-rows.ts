// Lists of thousands of rows travel without their columns' names in each row, and with what all rows have in common only
// once. Most of a large chart or catalogue is that, and arriving takes longer than all else.

type Row = object;

export interface PackedRows {
  common: Record<string, unknown>;
  columns: string[];
  packed: unknown[][];
}

/** All rows must have the same columns, as those of one statement do, or `names` tells all that there are. */
export function packRows(rows: readonly Row[], names: readonly string[] = Object.keys(rows[0] ?? {})): PackedRows {
  const [first = {}, ...others] = rows as Record<string, unknown>[];
  const columns = names.filter((name) => others.some((row) => row[name] !== first[name]));
  const common = { ...first };
  for (const name of columns) delete common[name];
  return { common, columns, packed: rows.map((row) => columns.map((name) => (row as typeof first)[name])) };
}

/** The rows as they were, also of an answer that wasn't packed. Undefined for any other. */
export function unpackRows<Kind extends Row>(answer: unknown): Kind[] | undefined {
  if (Array.isArray(answer)) return answer;
  const { common, columns, packed } = (answer ?? {}) as Partial<PackedRows>;
  return packed?.map((values) => {
    const row: Record<string, unknown> = { ...common };
    for (const [index, name] of columns!.entries()) row[name] = values[index];
    return row as Kind;
  });
}

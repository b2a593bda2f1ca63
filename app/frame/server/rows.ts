// Writing records whose columns depend on what a request carries. The names of tables and columns stand in the code
// that calls this; only the values may come from outside.
import type { Runner } from './database.ts';

export type Columns = Record<string, unknown>;

export async function insertRow<Row>(client: Runner, table: string, companyId: number, columns: Columns): Promise<Row> {
  const names = Object.keys(columns);
  const { rows } = await client.query<Row>(
    `INSERT INTO ${table} (company_id, ${names.join(', ')})
     VALUES ($1, ${names.map((_, index) => `$${index + 2}`).join(', ')}) RETURNING *`,
    [companyId, ...Object.values(columns)],
  );
  return rows[0]!;
}

/** Answers null when the company has no such record. */
export async function updateRow<Row>(
  client: Runner,
  table: string,
  companyId: number,
  id: number,
  columns: Columns,
): Promise<Row | null> {
  const assignments = Object.keys(columns).map((name, index) => `${name} = $${index + 3}`);
  const { rows } = await client.query<Row>(
    `UPDATE ${table} SET ${assignments.join(', ')} WHERE id = $1 AND company_id = $2 RETURNING *`,
    [id, companyId, ...Object.values(columns)],
  );
  return rows[0] ?? null;
}

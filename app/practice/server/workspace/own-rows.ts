// Records that are one user's own, whichever company is open: everybody else's look like missing ones.
import { query, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { Columns } from '../../../frame/server/rows.ts';

/**
 * Table and column names go into the SQL text itself, so they must come from code and never from a
 * request; values travel as parameters. At least one column is needed, or the list of names would
 * end in a comma.
 */
export async function insertOwn<Row>(client: Runner, table: string, userId: number, columns: Columns): Promise<Row> {
  const names = Object.keys(columns);
  // $1 is the user, so columns start at $2: { company_id: 4, note_text: 'x' } gives VALUES ($1,
  // $2, $3) with [userId, 4, 'x'].
  const { rows } = await client.query<Row>(
    `INSERT INTO ${table} (user_id, ${names.join(', ')})
     VALUES ($1, ${names.map((_, index) => `$${index + 2}`).join(', ')}) RETURNING *`,
    [userId, ...Object.values(columns)],
  );
  return rows[0]!;
}

export async function updateOwn<Row>(
  table: string,
  userId: number,
  id: number,
  columns: Columns,
  missing: string,
): Promise<Row> {
  // Counting starts at $3, after the id and the user in the WHERE clause. As in insertOwn, the
  // names must come from code.
  const assignments = Object.keys(columns).map((name, index) => `${name} = $${index + 3}`);
  const { rows } = await query<Row>(
    `UPDATE ${table} SET ${assignments.join(', ')}, updated_at = now() WHERE id = $1 AND user_id = $2 RETURNING *`,
    [id, userId, ...Object.values(columns)],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

/** What isn't there, or is somebody else's, stays as it is. */
export async function deleteOwn(table: string, userId: number, id: number | null): Promise<{ success: true }> {
  // A null id equals nothing in SQL, so no row is deleted.
  await query(`DELETE FROM ${table} WHERE id = $1 AND user_id = $2`, [id, userId]);
  return { success: true };
}

// The numbers of records of stock that people give none.
import type { Transaction } from '../../../frame/server/database.ts';

interface Series {
  table: 'inventory_receipts' | 'inventory_adjustments' | 'inventory_builds';
  column: 'reference_number' | 'adjustment_number' | 'build_number';
  prefix: string;
}

/** The next number after the highest one, such as 'REC-0007'. Whoever else needs one waits for this transaction. */
export async function takeNextNumber(
  client: Transaction,
  companyId: number,
  { table, column, prefix }: Series,
): Promise<string> {
  await client.query('SELECT pg_advisory_xact_lock(hashtext($1), $2)', [`numbers of ${table}`, companyId]);
  const { rows } = await client.query<{ highest: number | null }>(
    `SELECT max(substring(${column} FROM $2)::integer) AS highest FROM ${table} WHERE company_id = $1`,
    [companyId, `^${prefix}(\\d{1,8})$`],
  );
  return prefix + String((rows[0]!.highest ?? 0) + 1).padStart(4, '0');
}

import type { Transaction } from '../../frame/server/database.ts';
import { notFound } from '../../frame/server/refusal.ts';

/** Attorneys and timekeepers are members of the company: anybody else is as good as unknown. Null passes. */
export async function requireMembers(
  client: Transaction,
  companyId: number,
  userIds: readonly (number | null | undefined)[],
  sentence: string,
): Promise<void> {
  const ids = new Set(userIds.filter((id) => id !== null && id !== undefined));
  if (ids.size === 0) return;
  const { rowCount } = await client.query('SELECT FROM company_users WHERE company_id = $1 AND user_id = ANY ($2)', [
    companyId,
    [...ids],
  ]);
  if (rowCount < ids.size) throw notFound(sentence);
}

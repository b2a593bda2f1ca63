// How many entries or lines a list has. Counting half a million of them takes longer than reading a page, so each count
// is kept until the journal changes.
import type { Runner } from '../../../frame/server/database.ts';

const mostCounts = 1000;
const counts = new Map<string, { state: string; count: number }>();

/** `counted` names what is counted. It must not depend on anything that changes without the company's data version. */
export async function countOnce(
  client: Runner,
  companyId: number,
  counted: unknown,
  count: () => Promise<number>,
): Promise<number> {
  const key = JSON.stringify([companyId, counted]);
  // Whoever writes the company's row leaves another xmin there; a data version may come back with an old backup.
  const { rows } = await client.query<{ state: string }>('SELECT xmin::text AS state FROM companies WHERE id = $1', [
    companyId,
  ]);
  const { state } = rows[0]!;
  const kept = counts.get(key);
  if (kept?.state === state) return kept.count;
  const result = { state, count: await count() };
  counts.delete(key);
  counts.set(key, result);
  if (counts.size > mostCounts) counts.delete(counts.keys().next().value!);
  return result.count;
}

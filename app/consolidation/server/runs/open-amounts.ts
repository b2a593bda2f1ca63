// What companies still owe each other on a day.
import { dollarCents } from '../../../documents/common/totals.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { readUnpaidDocuments } from '../../../reports/server/engine/cash-basis.ts';
import type { MatchPair } from '../../common/runs.ts';

/**
 * Ids alone are enough here, so pairs that a scan has only just found can be asked about before
 * they are stored.
 */
type Sides = Pick<MatchPair, 'a_company_id' | 'a_source_id' | 'b_company_id' | 'b_source_id'>;

/** By invoice, in US dollars: the smaller of what the seller still gets and the buyer still owes. */
export async function readOpenAmounts(
  client: Runner,
  pairs: readonly Sides[],
  day: string,
): Promise<Map<number, number>> {
  // Each map is keyed by ids of its own table, so an invoice and a bill with the same id don't
  // mix. A document that is missing from its map counts as 0: with 500.00 open on the invoice and
  // 300.00 on the bill the result is 300.00, with no open bill it is 0, and it never goes below 0.
  const [invoices, bills] = [await readOpen(client, 'a', pairs, day), await readOpen(client, 'b', pairs, day)];
  return new Map(
    pairs.map((pair) => [
      pair.a_source_id,
      Math.max(Math.min(invoices.get(pair.a_source_id) ?? 0, bills.get(pair.b_source_id) ?? 0), 0),
    ]),
  );
}

async function readOpen(
  client: Runner,
  side: 'a' | 'b',
  pairs: readonly Sides[],
  day: string,
): Promise<Map<number, number>> {
  const [type, table] = side === 'a' ? (['invoice', 'invoices'] as const) : (['bill', 'bills'] as const);
  const ids = pairs.map((pair) => pair[`${side}_source_id`]);
  // The table name is one of the two literals above, and the ids go in as a parameter.
  const { rows } = await client.query<{ id: number; exchange_rate: string | null }>(
    `SELECT id, exchange_rate FROM ${table} WHERE id = ANY ($1)`,
    [ids],
  );
  const rates = new Map(rows.map((row) => [row.id, row.exchange_rate]));
  const open = new Map<number, number>();
  // The set asks for each company once, however many pairs it has. The id list is that of the
  // whole side, so it also holds documents of the other companies.
  for (const companyId of new Set(pairs.map((pair) => pair[`${side}_company_id`]))) {
    for (const [id, cents] of await readUnpaidDocuments(client, companyId, type, ids, day))
      open.set(id, dollarCents(cents, rates.get(id)));
  }
  return open;
}

// What donors have given for a purpose is a dimension of its own, so that forms, voids, templates and reports treat it like any
// other tag. Its values stand for the restrictions that the company keeps; it comes with the first of them.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { lockHierarchies } from '../hierarchy.ts';
import { invalidateReportCache } from '../journal/balances.ts';
import type { Assignment, TrackedEntity } from './tracking-assignments.ts';

export const restrictionKey = 'donor_restriction';

/** For whoever changes dimensions by hand. */
export function refuseForRestrictions({ dimension_key: key }: { dimension_key: string }, sentence: string): void {
  if (key === restrictionKey) throw badRequest(sentence);
}

export interface NamedRestriction {
  id: number;
  /** Two restrictions may share a name, and values of a dimension can't: the first free one is taken, else a numbered one. */
  names: readonly [string, ...string[]];
  isActive: boolean;
}

/** Creates the value of a restriction, or brings it in step. */
export async function saveRestrictionTag(
  client: Transaction,
  companyId: number,
  { id, names, isActive }: NamedRestriction,
): Promise<void> {
  await lockHierarchies(client, companyId);
  await client.query(
    `INSERT INTO tracking_dimensions (company_id, dimension_key, label_singular, label_plural, is_built_in, display_order)
     SELECT $1, $2, 'Donor restriction', 'Donor restrictions', TRUE, COALESCE(max(display_order) + 1, 0)
     FROM tracking_dimensions WHERE company_id = $1
     ON CONFLICT (company_id, dimension_key) DO NOTHING`,
    [companyId, restrictionKey],
  );
  const { rows } = await client.query<{ name: string }>(
    `SELECT name FROM tracking_dimension_values value JOIN tracking_dimensions dimension ON dimension.id = dimension_id
     WHERE dimension.company_id = $1 AND dimension_key = $2 AND legacy_id IS DISTINCT FROM $3`,
    [companyId, restrictionKey, id],
  );
  const name = freeName(names, new Set(rows.map((value) => value.name)));
  await client.query(
    `INSERT INTO tracking_dimension_values (company_id, dimension_id, name, is_active, legacy_kind, legacy_id)
     SELECT $1, id, $4, $5, dimension_key, $3 FROM tracking_dimensions WHERE company_id = $1 AND dimension_key = $2
     ON CONFLICT (legacy_id, legacy_kind) WHERE legacy_id IS NOT NULL
       DO UPDATE SET name = excluded.name, is_active = excluded.is_active`,
    [companyId, restrictionKey, id, name, isActive],
  );
  await invalidateReportCache(companyId, client);
}

const longestName = 255;

function freeName(names: readonly string[], taken: ReadonlySet<string>): string {
  const fitting = names.map((name) => name.slice(0, longestName));
  const free = fitting.find((name) => !taken.has(name));
  if (free) return free;
  for (let number = 2; ; number += 1) {
    const ending = ` (${number})`;
    const numbered = names[0]!.slice(0, longestName - ending.length) + ending;
    if (!taken.has(numbered)) return numbered;
  }
}

/** The caller has made sure that no record carries it. */
export async function deleteRestrictionTag(client: Runner, id: number): Promise<void> {
  await client.query('DELETE FROM tracking_dimension_values WHERE legacy_id = $1 AND legacy_kind = $2', [
    id,
    restrictionKey,
  ]);
}

/** The pair that stands for a restriction, without a value for none; null where the company keeps no restrictions. */
export async function pairOfRestriction(
  client: Runner,
  companyId: number,
  id: number | null,
): Promise<Assignment | null> {
  const { rows } = await client.query<Assignment>(
    `SELECT dimension.id AS dimension_id, value.id AS value_id
     FROM tracking_dimensions dimension
     LEFT JOIN tracking_dimension_values value ON value.legacy_id = $3 AND legacy_kind = dimension_key
       AND value.company_id = $1
     WHERE dimension.company_id = $1 AND dimension_key = $2`,
    [companyId, restrictionKey, id],
  );
  if (id !== null && !rows[0]?.value_id) throw notFound('Donor restriction not found');
  return rows[0] ?? null;
}

/** After a document got another restriction, for the payments that it has already. */
export async function followRestriction(
  client: Runner,
  companyId: number,
  type: 'invoice' | 'bill',
  id: number,
): Promise<void> {
  const payments = type === 'invoice' ? 'invoice_payment_rows' : 'bill_payments';
  const { rows } = await client.query<{ transaction_id: number; paid_ids: number[] }>(
    `SELECT transaction_id, array_agg(${type}_id) AS paid_ids FROM ${payments}
     WHERE transaction_id IN (SELECT transaction_id FROM ${payments} WHERE ${type}_id = $1)
     GROUP BY transaction_id`,
    [id],
  );
  for (const payment of rows) await shareRestriction(client, companyId, type, payment.paid_ids, payment.transaction_id);
}

/**
 * The entry of a payment belongs to the restriction that everything it pays shares: without it, the restriction would keep
 * what it owes and the money alike.
 */
export async function shareRestriction(
  client: Runner,
  companyId: number,
  type: Extract<TrackedEntity, 'invoice' | 'bill'>,
  paidIds: readonly number[],
  transactionId: number,
): Promise<void> {
  const ids = [...new Set(paidIds)];
  const { rows } = await client.query<Assignment>(
    `SELECT dimension.id AS dimension_id, (
       SELECT min(value_id) FROM tracking_assignments
       WHERE dimension_id = dimension.id AND entity_type = $3 AND entity_id = ANY ($4)
       HAVING count(*) = $5 AND min(value_id) = max(value_id)
     ) AS value_id
     FROM tracking_dimensions dimension WHERE company_id = $1 AND dimension_key = $2`,
    [companyId, restrictionKey, type, ids, ids.length],
  );
  if (!rows[0]) return;
  const { dimension_id, value_id } = rows[0];
  if (value_id === null)
    await client.query(
      `DELETE FROM tracking_assignments WHERE dimension_id = $1 AND entity_type = 'transaction' AND entity_id = $2`,
      [dimension_id, transactionId],
    );
  else
    await client.query(
      `INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
       VALUES ($1, $2, $3, 'transaction', $4)
       ON CONFLICT (dimension_id, entity_type, entity_id) DO UPDATE SET value_id = excluded.value_id`,
      [companyId, dimension_id, value_id, transactionId],
    );
}

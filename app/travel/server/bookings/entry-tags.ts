// Entries of bookings say whose sale they are and which supplier pays, so that reports of the books can be read by both.
import type { Transaction } from '../../../frame/server/database.ts';

export interface EntryTags {
  transaction_id: number;
  sales_rep_id: number | null;
  supplier_value_id: number | null;
}

/** In place of whatever tags they have. Lines name a supplier who is a class as lines of other entries name theirs. */
export async function tagEntries(client: Transaction, companyId: number, tags: readonly EntryTags[]): Promise<void> {
  if (tags.length === 0) return;
  const given = [
    tags.map((tag) => tag.transaction_id),
    tags.map((tag) => tag.sales_rep_id),
    tags.map((tag) => tag.supplier_value_id),
  ];
  await client.query("DELETE FROM tracking_assignments WHERE entity_type = 'transaction' AND entity_id = ANY ($1)", [
    given[0],
  ]);
  await client.query(
    `WITH given AS MATERIALIZED (
       SELECT transaction_id, sales_rep_id, value.id AS value_id, dimension_id,
         CASE legacy_kind WHEN 'class' THEN legacy_id END AS class_id
       FROM unnest($2::integer[], $3::integer[], $4::integer[]) AS given (transaction_id, sales_rep_id, value_id)
         LEFT JOIN tracking_dimension_values value ON value.id = given.value_id
     ), entry AS (
       UPDATE transactions SET sales_rep_id = given.sales_rep_id, class_id = given.class_id
       FROM given WHERE id = given.transaction_id
     ), line AS (
       UPDATE transaction_entries SET class_id = given.class_id
       FROM given WHERE transaction_entries.transaction_id = given.transaction_id
         AND transaction_entries.class_id IS DISTINCT FROM given.class_id
     )
     INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
     SELECT $1, dimension_id, value_id, 'transaction', transaction_id FROM given WHERE value_id IS NOT NULL`,
    [companyId, ...given],
  );
}

// Before a firm takes a case, it looks whether the other side is a client of its own, or close to one. Each search is kept
// with what it found and what the firm decided.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { ConflictCheck, ConflictHits } from '../../common/matters.ts';

/**
 * What a new search hands back: the stored row beside the hits it was made from. `id` repeats
 * `check.id`, and `results_count` is the number that was stored in the row.
 */
export interface CheckedConflicts {
  id: number;
  check: ConflictCheck;
  results: ConflictHits;
  results_count: number;
}

/**
 * Searches first and stores afterwards, both through the caller's transaction. A search without
 * hits is stored too, with a count of 0. The INSERT leaves `cleared_for_engagement` out, so a new
 * record is undecided until `decideConflict` fills it.
 */
export async function checkConflicts(
  client: Transaction,
  { companyId, userId }: Author,
  body: unknown,
): Promise<CheckedConflicts> {
  const fields = fieldsOf(body);
  const text = readText(fields.search_query);
  // An empty search would give the pattern `%%`, which fits every name, and a null would be
  // searched as the word "null".
  if (!text) throw badRequest('search_query is required');
  const results = await findConflicts(client, companyId, text);
  // Each of the three lists stops at 50 rows, so the count is at most 150 and tells what is shown,
  // not all that would fit: 80 clients with a fitting name count as 50. A client found by name and
  // again through a related party counts twice.
  const count = results.customers.length + results.coi_parties.length + results.matters.length;
  const { rows } = await client.query<ConflictCheck>(
    `INSERT INTO conflict_check_records
       (company_id, search_query, prospective_client_name, results_count, results_summary, performed_by)
     VALUES ($1, $2, $3, $4, $5, $6) RETURNING *`,
    [companyId, text, readText(fields.prospective_client_name), count, JSON.stringify(results), userId],
  );
  // An INSERT without ON CONFLICT either returns its row or throws, so the first row is there.
  return { id: rows[0]!.id, check: rows[0]!, results, results_count: count };
}

/** Percent signs and underscores stand for any letters, for whoever isn't sure of a name. */
async function findConflicts(client: Transaction, companyId: number, text: string): Promise<ConflictHits> {
  // The three queries share these two parameters. "smith" becomes `%smith%`, which ILIKE finds
  // anywhere in a name, in capitals or not. `ESCAPE ''` makes a backslash an ordinary character;
  // otherwise one at the end of the text would take the closing percent sign literally.
  const parameters = [companyId, `%${text}%`];
  // Only active clients are found by their own name. The two searches below don't look at
  // `is_active`, so a client who is no longer active can still turn up there.
  const customers = await client.query<ConflictHits['customers'][number]>(
    `SELECT id, customer_name, client_type FROM customers
     WHERE company_id = $1 AND is_active AND customer_name ILIKE $2 ESCAPE '' ORDER BY customer_name LIMIT 50`,
    parameters,
  );
  // Unfolds the JSON list of each client into one row per party, so a client with two fitting
  // parties comes twice. A client whose list is empty or null gives no row, and a value that is no
  // list makes the query fail.
  const parties = await client.query<ConflictHits['coi_parties'][number]>(
    `SELECT customer.id AS customer_id, customer_name, party->>'name' AS party_name, party->>'relationship' AS relationship,
       party->>'notes' AS notes
     FROM customers customer, jsonb_array_elements(coi_related_parties) AS party
     WHERE company_id = $1 AND party->>'name' ILIKE $2 ESCAPE '' ORDER BY customer_name, party->>'name' LIMIT 50`,
    parameters,
  );
  // Looks at matters of every status, closed ones too. One fitting column is enough, and an empty
  // one does no harm to the others. The newest come first, so the limit cuts off the oldest and
  // those without an opening date.
  const matters = await client.query<ConflictHits['matters'][number]>(
    `SELECT matter.id, matter_number, matter_name, status, opposing_party_name, opposing_counsel_name,
       opposing_counsel_firm, customer_name
     FROM matters matter JOIN customers customer ON customer.id = matter.customer_id
     WHERE matter.company_id = $1 AND (
       matter_name ILIKE $2 ESCAPE '' OR opposing_party_name ILIKE $2 ESCAPE ''
       OR opposing_counsel_name ILIKE $2 ESCAPE '' OR opposing_counsel_firm ILIKE $2 ESCAPE '')
     ORDER BY opened_date DESC NULLS LAST, matter.id DESC LIMIT 50`,
    parameters,
  );
  return { customers: customers.rows, coi_parties: parties.rows, matters: matters.rows };
}

/** Keeps what the firm decided, and for whom the check was made. What the body leaves empty stays. */
export async function decideConflict(
  client: Transaction,
  { companyId }: Author,
  id: number,
  body: unknown,
): Promise<ConflictCheck> {
  const fields = fieldsOf(body);
  const [customerId, matterId] = [readId(fields.linked_customer_id), readId(fields.linked_matter_id)];
  // The foreign keys of the two links ask only whether a row exists, not whose it is. So the ids
  // are checked against the company before the update writes them.
  await requireOwn(client, companyId, { customers: [customerId], matters: [matterId] });
  const { cleared_for_engagement: cleared } = fields;
  // A null parameter means no change, since COALESCE then falls back to the stored value. So
  // `false` can replace `true`, but nothing here makes a decided check undecided again. Only a
  // real boolean is a decision: the text "true" goes in as null and changes nothing.
  const { rows } = await client.query<ConflictCheck>(
    `UPDATE conflict_check_records SET
       cleared_for_engagement = COALESCE($3, cleared_for_engagement), cleared_notes = COALESCE($4, cleared_notes),
       linked_customer_id = COALESCE($5, linked_customer_id), linked_matter_id = COALESCE($6, linked_matter_id)
     WHERE id = $1 AND company_id = $2 RETURNING *`,
    [
      id,
      companyId,
      typeof cleared === 'boolean' ? cleared : null,
      readText(fields.cleared_notes),
      customerId,
      matterId,
    ],
  );
  const [check] = rows;
  // The update asks for the id and the company together, so another company's check gets the same
  // answer as one that doesn't exist, and no matter is touched.
  if (!check) throw notFound('Conflict check not found');
  // Copies the decision to the matters that name this check in `conflict_check_id`;
  // `linked_matter_id` plays no part here. An undecided check counts as not cleared, by the same
  // rule as in `checkedColumns` of matters.ts. That function reads the record with FOR SHARE,
  // which clashes with the update above, so one of the two waits for the other.
  await client.query('UPDATE matters SET conflict_check_cleared = $2 WHERE conflict_check_id = $1', [
    id,
    check.cleared_for_engagement === true,
  ]);
  return check;
}

/**
 * Gives the latest 200 checks, each with its stored hits; the id settles the order of checks from
 * the same moment. The LEFT JOIN keeps checks whose user was deleted: `performed_by` is null then,
 * and so is the name.
 */
export async function listConflictChecks(companyId: number): Promise<ConflictCheck[]> {
  const { rows } = await query<ConflictCheck>(
    `SELECT record.*, username AS performed_by_name
     FROM conflict_check_records record LEFT JOIN users ON users.id = performed_by
     WHERE company_id = $1 ORDER BY performed_at DESC, record.id DESC LIMIT 200`,
    [companyId],
  );
  return rows;
}

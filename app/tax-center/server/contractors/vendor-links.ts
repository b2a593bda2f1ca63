// Which vendor rows are the same contractor. Somebody says so: two people can share a name.
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { isUnsentSql, takeFormTurn } from './forms.ts';

interface LinkedVendor {
  id: number;
  vendor_name: string;
  is_active: boolean;
  same_person_as_id: number | null;
}

/** Lets a vendor row count as the contractor who carries the 1099, or with an empty target for itself. */
export async function linkSamePerson(companyId: number, id: number, target: unknown, actor: Actor) {
  // The checks, the update and the deletion share one transaction, so a refusal thrown on the way
  // leaves both vendors and the forms as they were.
  return transaction(async (client) => {
    await takeFormTurn(client, companyId);
    // Null means unlink. Text that doesn't begin with a number becomes NaN, which is not null, so
    // it goes on to checkLink and is refused there.
    const targetId = isEmptyField(target) ? null : Number.parseInt(String(target), 10);
    const rows = await holdVendors(client, companyId, [id, targetId]);
    const vendor = rows.get(id);
    if (!vendor) throw notFound('Vendor not found');
    if (targetId !== null) await checkLink(client, companyId, id, targetId, rows);
    // The condition needs no company: the row was found under this company above and stays locked
    // until the transaction ends.
    await client.query('UPDATE vendors SET same_person_as_id = $2 WHERE id = $1', [id, targetId]);
    // What it would report stands on the other one's form from now on.
    if (targetId !== null) await client.query(`DELETE FROM form_1099s WHERE vendor_id = $1 AND ${isUnsentSql}`, [id]);
    const summary =
      targetId === null
        ? `1099 no longer joined with another vendor's: ${vendor.vendor_name}`
        : `1099 of ${vendor.vendor_name} joined with that of ${rows.get(targetId)!.vendor_name}`;
    auditChange(client, companyId, actor, 'vendor', id, 'update', summary);
    return { success: true, vendor: { id, vendor_name: vendor.vendor_name, same_person_as_id: targetId } };
  });
}

/** Both are locked: two links at one moment could otherwise make a chain. */
async function holdVendors(
  client: Transaction,
  companyId: number,
  ids: readonly (number | null)[],
): Promise<Map<number, LinkedVendor>> {
  // Rows are locked in order of id, so two requests that link the same pair in opposite directions
  // wait for each other instead of deadlocking. Null and NaN are filtered out first, and an id of
  // another company is simply missing from the map.
  const { rows } = await client.query<LinkedVendor>(
    `SELECT id, vendor_name, is_active, same_person_as_id FROM vendors
     WHERE company_id = $1 AND id = ANY ($2::bigint[]) ORDER BY id FOR NO KEY UPDATE`,
    [companyId, ids.filter((id) => Number.isSafeInteger(id))],
  );
  return new Map(rows.map((row) => [row.id, row]));
}

/**
 * Keeps links one level deep: a target must carry its own 1099, and a vendor that others point to
 * can't be linked away. With 7 linked to 9, linking 12 to 7 fails because 7 has a target already,
 * and linking 9 to 12 fails because 7 points to 9.
 */
async function checkLink(
  client: Transaction,
  companyId: number,
  id: number,
  targetId: number,
  rows: Map<number, LinkedVendor>,
): Promise<void> {
  if (Number.isNaN(targetId)) throw badRequest('Invalid vendor');
  if (targetId === id) throw badRequest('A contractor cannot be linked to themselves');
  const target = rows.get(targetId);
  if (!target) throw notFound('That contractor was not found');
  if (!target.is_active) throw badRequest('Link to an active contractor — an inactive one is left off the 1099 list');
  if (target.same_person_as_id !== null)
    throw badRequest('That contractor is already linked to someone else — link to the one carrying the 1099 instead');
  // Selects no columns, since the row count alone tells whether somebody points to this vendor.
  const { rowCount } = await client.query(
    'SELECT FROM vendors WHERE company_id = $1 AND same_person_as_id = $2 LIMIT 1',
    [companyId, id],
  );
  if (rowCount > 0)
    throw badRequest(
      'Other contractors are linked to this one — unlink them first, or link them to the same person instead',
    );
}

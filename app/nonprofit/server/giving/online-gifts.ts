// The office's look at what came in over the giving page: who gave it, where that was not certain.
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { GivingStats, OnlineGift } from '../../common/online-giving.ts';
import { findDonor } from '../gifts/contributions.ts';
import { readMentions } from '../gifts/donors.ts';
import { fromGivingPage } from './giver.ts';

/**
 * There are no further pages: older gifts beyond this number do not appear in the list.
 */
const mostListed = 200;

/**
 * donor_name is what came with the payment, member_name the donor credited now; after assignDonor
 * the two may differ. With onlyForReview false the second condition holds for every row.
 */
export async function readOnlineGifts(companyId: number, onlyForReview: boolean): Promise<OnlineGift[]> {
  const { rows } = await query<OnlineGift>(
    `SELECT gift.id, fund_id, donor_id, gift.donor_name, donor_email, gross, fee, refunded, fee_covered, kind, subscription_id,
       occurred_at, status, needs_donor_review, fund.name AS fund_name, donor.donor_name AS member_name
     FROM ch_online_gifts gift JOIN ch_funds fund ON fund.id = fund_id JOIN donors donor ON donor.id = donor_id
     WHERE gift.company_id = $1 AND (needs_donor_review OR NOT $2)
     ORDER BY occurred_at DESC, gift.id DESC LIMIT ${mostListed}`,
    [companyId, onlyForReview],
  );
  return rows;
}

/**
 * A gift counts as kept while its status is 'recorded', which includes partly refunded ones:
 * 100.00 with 30.00 paid back adds 70.00 to the total and 1 to the gifts. needs_review counts
 * refunded gifts too. One-time gifts have no subscription_id, and count(DISTINCT) passes over
 * nulls.
 */
export async function readGivingStats(companyId: number): Promise<GivingStats> {
  const { rows } = await query<GivingStats>(
    `SELECT count(*) FILTER (WHERE is_kept) AS gifts, COALESCE(sum(gross - refunded) FILTER (WHERE is_kept), 0.00) AS total,
       COALESCE(sum(gross - refunded) FILTER (WHERE is_kept AND occurred_at >= now() - interval '30 days'), 0.00) AS last_30,
       count(*) FILTER (WHERE needs_donor_review) AS needs_review,
       count(DISTINCT subscription_id) FILTER (WHERE is_kept) AS recurring_donors
     FROM (SELECT *, status = 'recorded' AS is_kept FROM ch_online_gifts WHERE company_id = $1) gift`,
    [companyId],
  );
  // An aggregate without GROUP BY yields exactly one row, even for a company without gifts.
  return rows[0]!;
}

interface ReviewedGift {
  donor_id: number;
  transaction_id: number | null;
  contribution_detail_id: number | null;
}

/**
 * One statement clears the review flag, locks the row until the transaction ends and hands back
 * the donor as it was before any change. An id of another company matches nothing and reads as not
 * found.
 */
async function holdGift(client: Transaction, companyId: number, id: number): Promise<ReviewedGift> {
  const { rows } = await client.query<ReviewedGift>(
    `UPDATE ch_online_gifts SET needs_donor_review = FALSE WHERE id = $1 AND company_id = $2
     RETURNING donor_id, transaction_id, contribution_detail_id`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Gift not found');
  return rows[0];
}

/**
 * Confirms the donor already credited: clearing the flag in holdGift is all there is to do.
 */
export function keepDonor(companyId: number, id: number): Promise<{ success: true }> {
  return transaction(async (client) => {
    await holdGift(client, companyId, id);
    return { success: true };
  });
}

/** Credits the gift to somebody else. Whoever was made for it goes, unless anything names them by now. */
export function assignDonor(
  { companyId, actor }: Author,
  id: number,
  donorId: number | null,
): Promise<{ success: true; removed_placeholder: boolean }> {
  return transaction(async (client) => {
    // Comes first because the former donor is needed at the end, after the row has been
    // overwritten. If findDonor then refuses, the rollback also restores the review flag.
    const gift = await holdGift(client, companyId, id);
    const donor = await findDonor(client, companyId, donorId, 'Member not found');
    // The donor stands in four places: the gift, its contribution, the entry and the entry's
    // lines. All have to change together, or the giving records and the books would name different
    // people. The gift's own donor_name stays as it came with the payment.
    await client.query('UPDATE ch_online_gifts SET donor_id = $2 WHERE id = $1', [id, donor.id]);
    await client.query('UPDATE contribution_details SET donor_id = $2, updated_at = now() WHERE id = $1', [
      gift.contribution_detail_id,
      donor.id,
    ]);
    await client.query("UPDATE transactions SET entity_id = $2 WHERE id = $1 AND entity_type = 'donor'", [
      gift.transaction_id,
      donor.id,
    ]);
    // The lines hold a copy of the name as well as the id. Lines without a donor are left alone by
    // the entity_type condition.
    await client.query(
      `UPDATE transaction_entries SET entity_id = $2, entity_name = $3
       WHERE transaction_id = $1 AND entity_type = 'donor'`,
      [gift.transaction_id, donor.id, donor.donor_name],
    );
    auditChange(client, companyId, actor, 'online_gift', id, 'update', `Online gift credited to ${donor.donor_name}`);
    // Has to follow the four updates: before them this very gift would still speak for the former
    // donor. Choosing the same donor again removes nobody.
    const removed_placeholder = gift.donor_id !== donor.id && (await removePlaceholder(client, gift.donor_id));
    return { success: true, removed_placeholder };
  });
}

/**
 * Deletes only a donor that the giving page itself created, and only if no gift or other mention
 * is left. The row is locked while this is checked; false means the donor stays.
 */
async function removePlaceholder(client: Transaction, donorId: number): Promise<boolean> {
  const { rowCount } = await client.query('SELECT FROM donors WHERE id = $1 AND created_from = $2 FOR UPDATE', [
    donorId,
    fromGivingPage,
  ]);
  if (rowCount === 0) return false;
  const { gifts, is_named } = await readMentions(client, donorId);
  if (gifts > 0 || is_named) return false;
  await client.query('DELETE FROM donors WHERE id = $1', [donorId]);
  return true;
}

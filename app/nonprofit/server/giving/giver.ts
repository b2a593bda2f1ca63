// Whose gift it is that came in over the giving page.

import type { Runner } from '../../../frame/server/database.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { Donor } from '../../common/gifts.ts';

/** Made from a gift, and perhaps somebody who is there already. */
export const fromGivingPage = 'online_giving';

export interface Giver {
  donorId: number;
  isNew: boolean;
}

export async function matchOrCreateDonor(
  client: Runner,
  companyId: number,
  email: string | null,
  name: string | null,
): Promise<Giver> {
  const address = email?.trim().toLowerCase() || null;
  if (address) {
    const { rows } = await client.query<{ id: number }>(
      'SELECT id FROM donors WHERE company_id = $1 AND lower(email) = $2 ORDER BY is_active DESC, id LIMIT 1',
      [companyId, address],
    );
    if (rows[0]) return { donorId: rows[0].id, isNew: false };
  }
  const donor = await insertRow<Donor>(client, 'donors', companyId, {
    donor_name: name?.trim() || address?.split('@')[0] || 'Online donor',
    email: address,
    donor_type: 'household',
    created_from: fromGivingPage,
    statement_delivery: address ? 'email' : 'print',
    notes: 'Created automatically from an online gift — confirm this is not a duplicate.',
  });
  return { donorId: donor.id, isNew: true };
}

/** Whoever gives monthly stays who they are, also after the office has found out that they are somebody else. */
export async function findMonthlyGiver(
  client: Runner,
  companyId: number,
  subscriptionId: string | null,
): Promise<Giver | null> {
  if (!subscriptionId) return null;
  const { rows } = await client.query<{ donor_id: number }>(
    `SELECT donor_id FROM ch_online_gifts WHERE company_id = $1 AND subscription_id = $2
     ORDER BY occurred_at DESC, id DESC LIMIT 1`,
    [companyId, subscriptionId],
  );
  return rows[0] ? { donorId: rows[0].donor_id, isNew: false } : null;
}

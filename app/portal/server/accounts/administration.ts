// What the company sees of its customers' accounts, and how it ends one.
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { outsideOrigin, publicAddress } from '../../../frame/server/secure/own-address.ts';
import type { PortalAccounts } from '../../common/administration.ts';

/**
 * Written straight into the SQL text below, so it has to remain a constant number and never come
 * from a request.
 */
const shownEvents = 20;

/**
 * Reads all accounts of the company but only its latest events, side by side. The join gives the
 * events the customer's present name.
 */
export async function listAccounts(companyId: number): Promise<PortalAccounts> {
  const [{ rows: accounts }, { rows: activity }] = await Promise.all([
    query<PortalAccounts['accounts'][number] & { is_recent: boolean }>(
      `SELECT customer_id, email, email_verified, last_login,
         COALESCE(last_login >= date_trunc('month', now()), FALSE) AS is_recent
       FROM customer_portal_users WHERE company_id = $1 ORDER BY customer_id`,
      [companyId],
    ),
    query<PortalAccounts['activity'][number]>(
      `SELECT event.id, customer_id, customer_name, action_type, action_description, ip_address, event.created_at
       FROM customer_activity_log event JOIN customers customer ON customer.id = customer_id
       WHERE event.company_id = $1 ORDER BY event.created_at DESC, event.id DESC LIMIT ${shownEvents}`,
      [companyId],
    ),
  ]);
  // The figures are counted from the rows already read. The database decides what is recent, by
  // its own clock: a login on the first of this month counts, one on the last day before does not,
  // and an account never used is FALSE through COALESCE. is_recent serves only this count and is
  // taken out of the answer.
  return {
    portal_url: publicAddress('/customer-portal.html'),
    opens_outside: outsideOrigin() !== null,
    statistics: {
      total: accounts.length,
      active_this_month: accounts.filter((account) => account.is_recent).length,
      pending: accounts.filter((account) => !account.email_verified).length,
    },
    accounts: accounts.map(({ is_recent: _, ...account }) => account),
    activity,
  };
}

/** The customer is signed out everywhere, and can get another account. */
export async function revokeAccount({ companyId, actor }: Author, customerId: number): Promise<void> {
  // Deletion and log entry share a transaction, so neither stays without the other. RETURNING
  // supplies the address for the entry, which could not be read afterwards.
  await transaction(async (client) => {
    const { rows } = await client.query<{ email: string }>(
      'DELETE FROM customer_portal_users WHERE company_id = $1 AND customer_id = $2 RETURNING email',
      [companyId, customerId],
    );
    if (!rows[0]) throw notFound('This customer has no portal account');
    const summary = `Portal access of ${rows[0].email} revoked`;
    auditChange(client, companyId, actor, 'customer', customerId, 'update', summary);
  });
}

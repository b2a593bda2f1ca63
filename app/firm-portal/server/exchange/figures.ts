/*
 * Counts accounts, messages, documents, invitations and recent activity of one company in a single
 * statement, then sorts the flat row into the groups of the answer. Each subquery is an aggregate
 * without GROUP BY and so gives exactly one row, even for a company that has nothing yet. That is
 * why they can stand side by side without a join condition: one row times one row stays one. A
 * subquery that gave several rows would break this.
 */
import { query } from '../../../frame/server/database.ts';
import type { PortalFigures } from '../../common/firm-portal.ts';
import type { FirmCall } from '../firm-access.ts';

/** How much the portal is used. */
export async function readFigures({ companyId }: FirmCall): Promise<{ success: true; analytics: PortalFigures }> {
  // The counts are cast because the driver hands over PostgreSQL's bigint as text, and the
  // subtraction below needs numbers.
  const { rows } = await query<Record<string, number>>(
    `SELECT
       (SELECT count(*) FROM firm_portal_activity_log
        WHERE company_id = $1 AND created_at > now() - interval '7 days')::integer AS recent,
       account.*, message.*, document.*, invitation.*
     FROM
       (SELECT count(*)::integer AS accounts,
          count(*) FILTER (WHERE last_login > now() - interval '30 days')::integer AS active_accounts
        FROM firm_portal_users WHERE company_id = $1 AND is_active) account,
       (SELECT count(*)::integer AS messages, count(*) FILTER (WHERE sender_type = 'client')::integer AS client_messages
        FROM firm_portal_messages WHERE company_id = $1) message,
       (SELECT count(*)::integer AS documents,
          count(*) FILTER (WHERE uploaded_by_type = 'client')::integer AS client_documents
        FROM firm_portal_documents WHERE company_id = $1) document,
       (SELECT count(*) FILTER (WHERE status = 'pending')::integer AS pending,
          count(*) FILTER (WHERE status = 'accepted')::integer AS accepted,
          count(*) FILTER (WHERE status = 'revoked')::integer AS revoked
        FROM firm_portal_invitations WHERE company_id = $1) invitation`,
    [companyId],
  );
  const found = rows[0]!;
  // What is not from a client is the accountant's, so that figure is derived: 12 messages with 5
  // from clients leave 7.
  const analytics: PortalFigures = {
    users: { total: found.accounts!, active30d: found.active_accounts! },
    messages: {
      total: found.messages!,
      fromClients: found.client_messages!,
      fromAccountant: found.messages! - found.client_messages!,
    },
    documents: { total: found.documents!, fromClients: found.client_documents! },
    recentActivity: found.recent!,
    invitations: { pending: found.pending!, accepted: found.accepted!, revoked: found.revoked! },
  };
  return { success: true, analytics };
}

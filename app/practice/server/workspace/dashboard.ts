// All clients of an accountant at a glance, those of last week on top.
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import type { ClientCompany, ClientDashboard, ClientMetrics } from '../../common/workspace.ts';
import { clientsOf } from './clients.ts';

/**
 * Thirty days in milliseconds, not a calendar month, to compare with differences of Date.now().
 */
const monthMs = 30 * 24 * 60 * 60 * 1000;

/**
 * The ids from clientsOf bound what both queries read, so that a company the caller may not open
 * can't get in. The order of the list is that of readClients; the metrics are only looked up by
 * id.
 */
export async function readDashboard(call: CompanyCall): Promise<ClientDashboard> {
  const ids = (await clientsOf(call)).map(({ id }) => id);
  const today = todayLocal();
  // Without clients neither query runs. On 2024-03-15 tasks count as waiting up to 2024-03-22, and
  // revenue counts from 2024-03-01.
  const [clients, metrics] =
    ids.length === 0
      ? [[], new Map()]
      : await Promise.all([
          readClients(ids, call.localUserId, addDays(today, 7)),
          readMetrics(ids, `${today.slice(0, 7)}-01`),
        ]);
  // A company without accounts has no row in readMetrics and gets the zeros. That object is shared
  // by all such companies, so it must not be changed in place.
  const companies = clients.map((client) => ({ ...client, metrics: metrics.get(client.id) ?? noMetrics }));
  // A company that was never used is not active; one last used exactly 30 days ago still is.
  const isActive = ({ last_accessed: last }: ClientCompany) =>
    last !== null && Date.now() - Date.parse(last) <= monthMs;
  return {
    companies,
    summary: {
      totalClients: companies.length,
      activeClients: companies.filter(isActive).length,
      totalPendingItems: companies.reduce((sum, client) => sum + client.pending_items_count, 0),
    },
  };
}

/**
 * With userId null the comparisons to $2 match nothing: role and last_accessed are null, and the
 * order falls back to the name.
 */
async function readClients(
  ids: readonly number[],
  userId: number | null,
  dueUntil: string,
): Promise<Omit<ClientCompany, 'metrics'>[]> {
  // UNION ALL matters in waiting: UNION would merge equal rows, and a company with 3 new entries
  // and 3 open notes would show 3 items instead of 6. The sum is cast to integer because
  // readDashboard adds it up. NULLS LAST is needed as well, since PostgreSQL puts nulls first in
  // descending order and companies never used would lead the list.
  const { rows } = await query<Omit<ClientCompany, 'metrics' | 'last_accessed'> & { last_accessed: Date | null }>(
    `WITH used AS (
       SELECT company_id, max(last_activity_at) AS last_accessed FROM (
         SELECT company_id, last_activity_at FROM company_users WHERE user_id = $2
         UNION ALL SELECT company_id, last_activity_at FROM active_sessions WHERE user_id = $2
       ) activity GROUP BY company_id
     ), waiting AS (
       SELECT company_id, sum(items)::integer AS items FROM (
         SELECT company_id, count(*) AS items FROM transactions
         WHERE company_id = ANY ($1) AND created_at > now() - interval '7 days' GROUP BY company_id
         UNION ALL SELECT company_id, count(*) FROM client_notes WHERE NOT is_resolved GROUP BY company_id
         UNION ALL SELECT company_id, count(*) FROM accountant_tasks
         WHERE status = 'pending' AND due_date <= $3 GROUP BY company_id
       ) item GROUP BY company_id
     )
     SELECT company.id, company.name, company.created_at, company.accounting_method, member.role_id, role.role_name,
       used.last_accessed, COALESCE(waiting.items, 0) AS pending_items_count,
       (SELECT count(*)::integer FROM company_users WHERE company_id = company.id) AS user_count
     FROM companies company
     LEFT JOIN company_users member ON member.company_id = company.id AND member.user_id = $2
     LEFT JOIN user_roles role ON role.id = member.role_id
     LEFT JOIN used ON used.company_id = company.id
     LEFT JOIN waiting ON waiting.company_id = company.id
     WHERE company.id = ANY ($1)
     ORDER BY used.last_accessed DESC NULLS LAST, company.name, company.id`,
    [ids, userId, dueUntil],
  );
  return rows.map((row) => ({ ...row, last_accessed: row.last_accessed?.toISOString() ?? null }));
}

const noMetrics: ClientMetrics = { total_assets: 0, total_liabilities: 0, current_month_revenue: 0 };

/**
 * Revenue is credits less debits of income lines: 1,000 credited and 200 debited since the first
 * of the month make 800.
 */
async function readMetrics(ids: readonly number[], monthStart: string): Promise<Map<number, ClientMetrics>> {
  // The lateral subquery gives one row per account. Joined directly, an account with a balance of
  // 500 and three lines this month would count as 1,500. COALESCE turns the null of an empty sum
  // into 0.
  const { rows } = await query<ClientMetrics & { company_id: number }>(
    `SELECT company_id,
       COALESCE(sum(balance) FILTER (WHERE account_type LIKE '%Asset%'), 0)::float8 AS total_assets,
       COALESCE(sum(balance) FILTER (WHERE account_type LIKE '%Liabilit%'), 0)::float8 AS total_liabilities,
       COALESCE(sum(revenue), 0)::float8 AS current_month_revenue
     FROM accounts account
     LEFT JOIN LATERAL (
       SELECT sum(credit - debit) AS revenue FROM transaction_entries
       WHERE account_type = 'Income' AND account_id = account.id AND transaction_date >= $2
     ) line ON TRUE
     WHERE company_id = ANY ($1) GROUP BY company_id`,
    [ids, monthStart],
  );
  return new Map(rows.map(({ company_id: id, ...metrics }) => [id, metrics]));
}

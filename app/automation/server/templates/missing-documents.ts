/*
 * Builds at most one dashboard alert about a company's active, automatic templates that are behind
 * their date or carry a failure. The query puts the oldest first, and that one supplies the date
 * and reason shown for all.
 */
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import type { Runner } from '../../../frame/server/database.ts';
import type { Insight } from '../../../reports/common/dashboard.ts';

/** What should have been created by itself, and was not: people who rely on it don't look at the list of templates. */
export async function findMissingDocuments(client: Runner, companyId: number, today: string): Promise<Insight[]> {
  // The comparison is strict: a template due today is reported only once a failure has been noted.
  const { rows } = await client.query<{ name: string; since: string; reason: string | null }>(
    `SELECT template_name AS name, next_date AS since, last_failure AS reason FROM memorized_transactions
     WHERE company_id = $1 AND is_active AND status = 'active' AND auto_create
       AND (next_date < $2 OR last_failure IS NOT NULL)
     ORDER BY next_date, id`,
    [companyId, today],
  );
  const [first] = rows;
  if (!first) return [];
  const { name, since, reason } = first;
  // The id holds the count and the oldest date, so it changes when either does.
  return [
    {
      id: `missing-documents-${rows.length}-${since}`,
      type: 'alert',
      icon: 'repeat',
      title: rows.length === 1 ? `${name} was not created` : `${rows.length} recurring transactions were not created`,
      message: `${rows.length === 1 ? 'It' : name} has been due since ${formatDateOnPaper(since)}${reason ? `: ${reason}` : '.'}`,
      action: { view: 'memorized-transactions', label: 'Show templates' },
    },
  ];
}

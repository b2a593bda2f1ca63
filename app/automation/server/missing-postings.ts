/*
 * Looks for recurring work that is overdue or has failed and turns it into one alert for the
 * dashboard. A query gathers templates, accrual schedules and revenue contracts in the same form,
 * the oldest first. The alert names that oldest one, or counts them if there are more, and links
 * to where it is dealt with.
 */
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import type { Runner } from '../../frame/server/database.ts';
import type { Insight } from '../../reports/common/dashboard.ts';

interface Missing {
  name: string;
  since: string;
  reason: string | null;
  /** Where it is dealt with. */
  view: string;
}

/** What should have been created by itself, and was not: people who rely on it don't look at its list. */
export async function findMissingPostings(client: Runner, companyId: number, today: string): Promise<Insight[]> {
  // The column names come from the first SELECT, so the others must keep its order. A template
  // counts once its date is before today, even without a failure; the other two need a recorded
  // failure. Revenue is grouped by contract, so several failed entries count once, with the
  // earliest period.
  const { rows } = await client.query<Missing>(
    `SELECT template_name AS name, next_date AS since, last_failure AS reason, 'memorized-transactions' AS view
     FROM memorized_transactions
     WHERE company_id = $1 AND is_active AND status = 'active' AND auto_create
       AND (next_date < $2 OR last_failure IS NOT NULL)
     UNION ALL
     SELECT schedule_name, next_accrual_date, last_failure, 'accrual-schedules' FROM accrual_schedules
     WHERE company_id = $1 AND is_active AND auto_post AND last_failure IS NOT NULL
     UNION ALL
     SELECT contract_name, min(period_end), min(failure_reason), 'revenue-recognition'
     FROM revenue_recognition_entries entry JOIN revenue_contracts contract ON contract.id = contract_id
     WHERE entry.company_id = $1 AND entry.status = 'pending' AND contract.status = 'active' AND failure_reason IS NOT NULL
     GROUP BY contract.id
     ORDER BY since, name`,
    [companyId, today],
  );
  // The rows are sorted by date, so the first has waited longest. The reason and the link are its
  // own, even when the title counts several.
  const [first] = rows;
  if (!first) return [];
  const { name, since, reason, view } = first;
  return [
    {
      id: `missing-documents-${rows.length}-${since}`,
      type: 'alert',
      icon: 'repeat',
      title: rows.length === 1 ? `${name} was not created` : `${rows.length} recurring transactions were not created`,
      message: `${rows.length === 1 ? 'It' : name} has been due since ${formatDateOnPaper(since)}${reason ? `: ${reason}` : '.'}`,
      action: { view, label: view === 'memorized-transactions' ? 'Show templates' : 'Show schedules' },
    },
  ];
}

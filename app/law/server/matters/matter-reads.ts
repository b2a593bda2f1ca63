// Matters with what hangs off them: money in trust, work that waits to be billed, invoices and history.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { query } from '../../../frame/server/database.ts';
import { readChoices } from '../../../frame/server/filters.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { workValueSql } from '../../../time/server/entries/entry-reads.ts';
import type { ListedMatter, MatterDetail } from '../../common/matters.ts';

/** Holds for a row of `time_entries` that waits to be billed. */
export const isUnbilledWorkSql = 'billable AND NOT invoiced';

/** Whether a matter's statute of limitations matters still. */
const isWatched = "statute_of_limitations_date IS NOT NULL AND status NOT IN ('closed', 'settled', 'withdrawn')";

/**
 * Answers all filters with one query. A filter that isn't given goes in as null, and its condition
 * then holds for every row; those given must all hold together. There is no limit, so without
 * filters all matters of the company come back.
 */
export async function listMatters(
  companyId: number,
  filters: Record<string, string | undefined>,
): Promise<ListedMatter[]> {
  // An id that can't be read becomes 0 below, not null. Null would lift the filter and show
  // everything, while 0 finds nothing, as serial ids start at 1.
  const { customer_id, status, attorney_id, q, sol_within } = filters;
  // A missing `sol_within` gives NaN, which turns into null and so into no filter. A number is
  // kept between 0 and 100,000: -5 counts as 0, and a huge one can't overflow the integer or the
  // date. With 0 come the deadlines of today and those already past.
  const days = Number.parseInt(sol_within ?? '', 10);
  // Each LATERAL part sums for one matter on its own. Joined directly, two ledger rows and three
  // time entries would make six rows and swell both sums. A sum without GROUP BY gives one row
  // even for no entries, so matters without any stay, with 0. `sol_alert` has no lower bound: it
  // holds for a deadline 90 days ahead and for one long past. In the last filter AND binds before
  // OR, so a null `$6` lets every matter through.
  const { rows } = await query<ListedMatter>(
    `SELECT matter.*, customer_name, attorney.username AS responsible_attorney_name,
       trust.balance::float8 AS trust_balance, work.hours::float8 AS unbilled_hours, work.amount::float8 AS unbilled_amount,
       ${isWatched} AND statute_of_limitations_date <= $7::date + 90 AS sol_alert
     FROM matters matter
       JOIN customers customer ON customer.id = matter.customer_id
       LEFT JOIN users attorney ON attorney.id = responsible_attorney_id
       CROSS JOIN LATERAL (
         SELECT COALESCE(sum(signed_amount), 0) AS balance FROM trust_ledger_entries WHERE matter_id = matter.id
       ) trust
       CROSS JOIN LATERAL (
         SELECT COALESCE(sum(hours), 0) AS hours, COALESCE(sum(${workValueSql}), 0) AS amount
         FROM time_entries WHERE matter_id = matter.id AND ${isUnbilledWorkSql}
       ) work
     WHERE matter.company_id = $1
       AND ($2::integer IS NULL OR matter.customer_id = $2)
       AND ($3::text[] IS NULL OR matter.status = ANY ($3))
       AND ($4::integer IS NULL OR responsible_attorney_id = $4)
       AND ($5::text IS NULL OR matter_name ILIKE $5 ESCAPE '' OR matter_number ILIKE $5 ESCAPE ''
         OR opposing_party_name ILIKE $5 ESCAPE '')
       AND ($6::integer IS NULL OR ${isWatched} AND statute_of_limitations_date <= $7::date + $6::integer)
     ORDER BY opened_date DESC NULLS LAST, matter.id DESC`,
    [
      companyId,
      customer_id ? (readId(customer_id) ?? 0) : null,
      readChoices(status),
      attorney_id ? (readId(attorney_id) ?? 0) : null,
      q?.trim() ? `%${q.trim()}%` : null,
      Number.isNaN(days) ? null : Math.min(Math.max(days, 0), 100_000),
      todayLocal(),
    ],
  );
  return rows;
}

export async function readMatter(companyId: number, id: number): Promise<MatterDetail> {
  // The client is joined firmly, since `customer_id` can't be null. The attorneys may be missing,
  // so their joins must not drop the matter.
  const { rows } = await query<MatterDetail>(
    `SELECT matter.*, customer_name, responsible.username AS responsible_attorney_name,
       originating.username AS originating_attorney_name
     FROM matters matter
       JOIN customers customer ON customer.id = matter.customer_id
       LEFT JOIN users responsible ON responsible.id = responsible_attorney_id
       LEFT JOIN users originating ON originating.id = originating_attorney_id
     WHERE matter.id = $1 AND matter.company_id = $2`,
    [id, companyId],
  );
  // This is the one place where the company is checked. The five queries below ask by the matter's
  // id alone, so they must not start before it.
  if (!rows[0]) throw notFound('Matter not found');
  // The queries don't need each other and run side by side; the names on the left follow their
  // order in the list, and one failure fails the whole read. Balance and unbilled work are summed
  // over all rows, while the lists stop at 25, so the trust activity shown needn't add up to the
  // balance. Voided postings are listed but add 0, because `signed_amount` is 0 for them.
  const [trust, wip, invoices, activity, history] = await Promise.all([
    query<{ balance: number }>(
      'SELECT COALESCE(sum(signed_amount), 0)::float8 AS balance FROM trust_ledger_entries WHERE matter_id = $1',
      [id],
    ),
    query<MatterDetail['wip']>(
      `SELECT COALESCE(sum(hours), 0)::float8 AS hours, COALESCE(sum(${workValueSql}), 0)::float8 AS amount,
         count(*)::integer AS entry_count
       FROM time_entries WHERE matter_id = $1 AND ${isUnbilledWorkSql}`,
      [id],
    ),
    query<MatterDetail['invoices'][number]>(
      `SELECT id, invoice_number, invoice_date, status, total_amount, amount_paid, balance_due, payment_status
       FROM invoices WHERE matter_id = $1 ORDER BY invoice_date DESC, id DESC LIMIT 25`,
      [id],
    ),
    query<MatterDetail['trust_activity'][number]>(
      `SELECT entry.*, username AS created_by_name
       FROM trust_ledger_entries entry LEFT JOIN users ON users.id = entry.created_by
       WHERE matter_id = $1 ORDER BY entry_date DESC, entry.id DESC LIMIT 25`,
      [id],
    ),
    query<MatterDetail['status_history'][number]>(
      `SELECT history.*, username AS changed_by_name
       FROM matter_status_history history LEFT JOIN users ON users.id = changed_by
       WHERE matter_id = $1 ORDER BY changed_at DESC, history.id DESC LIMIT 25`,
      [id],
    ),
  ]);
  // The matter's own columns come first, so an added field would win over a column of the same
  // name. The two sums have their one row even when the matter has no entries.
  return {
    ...rows[0],
    trust_balance: trust.rows[0]!.balance,
    wip: wip.rows[0]!,
    invoices: invoices.rows,
    trust_activity: activity.rows,
    status_history: history.rows,
  };
}

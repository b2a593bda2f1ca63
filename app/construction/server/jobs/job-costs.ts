// What jobs cost beside what they have billed: the bills and hours that are tagged to them. Tagging posts nothing.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber, sumCents, toCents } from '../../../frame/common/money.ts';
import { query, readSnapshot, type Transaction } from '../../../frame/server/database.ts';
import { containing, readChoices } from '../../../frame/server/filters.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { billCostSql } from '../../../purchases/server/bills/bill-kind.ts';
import { workValueSql } from '../../../time/server/entries/entry-reads.ts';
import { refuseOthers, type Timekeeper } from '../../../time/server/entries/time-entries.ts';
import {
  type CostEntry,
  type CostOfCode,
  type Job,
  type JobCosting,
  type ListedJob,
  type ListedPayApp,
  mostCostEntries,
} from '../../common/construction.ts';
import { jobColumns, jobTables } from './jobs.ts';

export async function listJobs(companyId: number, filters: Record<string, string | undefined>): Promise<ListedJob[]> {
  // Bills, hours and applications are each summed in a subquery of their own. Joined directly they
  // would multiply, so that two bills and three entries of hours would make six rows and count
  // each bill three times. Each subquery gives exactly one row, with 0 where nothing is found, so
  // a job without costs stays in the list. A filter that is null restricts nothing.
  const { rows } = await query<ListedJob>(
    `SELECT ${jobColumns}, bills.cost + work.cost AS cost_to_date, billed AS billed_to_date,
       CASE WHEN release.id IS NULL THEN withheld ELSE 0 END AS retainage_held, applications AS pay_app_count
     FROM ${jobTables}
       CROSS JOIN LATERAL (SELECT COALESCE(sum(${billCostSql}), 0) AS cost FROM bills bill WHERE cn_job_id = job.id) bills
       CROSS JOIN LATERAL (SELECT COALESCE(sum(${workValueSql}), 0) AS cost FROM time_entries WHERE cn_job_id = job.id) work
       CROSS JOIN LATERAL (
         SELECT COALESCE(sum(this_period_total + materials_stored_total), 0) AS billed,
           COALESCE(sum(retainage_this_period), 0) AS withheld, count(*) AS applications
         FROM cn_pay_apps WHERE job_id = job.id
       ) billing
     WHERE job.company_id = $1 AND ($2::text[] IS NULL OR status = ANY ($2))
       AND ($3::text IS NULL OR job_name ILIKE $3 OR job_number ILIKE $3 OR site_address ILIKE $3)
     ORDER BY status = 'active' DESC, job.created_at DESC, job.id DESC`,
    [companyId, readChoices(filters.status), containing(filters.q)],
  );
  return rows;
}

/**
 * The queries share one snapshot, so the totals agree with the rows shown beside them. The job
 * must be read first, because only that query checks the company; the later ones go by the job's
 * id alone.
 */
export function readCosting(companyId: number, id: number): Promise<JobCosting> {
  return readSnapshot(async (client) => {
    const { rows } = await client.query<Job>(
      `SELECT ${jobColumns} FROM ${jobTables} WHERE job.id = $1 AND job.company_id = $2`,
      [id, companyId],
    );
    const [job] = rows;
    if (!job) throw notFound('Job not found');
    // Entries without a code fall into one group with a null id, shown as Uncoded and sorted last.
    // A bill that costs nothing still adds to entry_count.
    const { rows: costs } = await client.query<CostOfCode>(
      `SELECT cost_code.id AS cost_code_id, COALESCE(code, '—') AS code, COALESCE(name, 'Uncoded') AS name, COALESCE(cost_type, 'other') AS cost_type,
         sum(cost) AS cost, count(*) AS entry_count
       FROM (
         SELECT cn_cost_code_id, ${billCostSql} AS cost FROM bills bill WHERE cn_job_id = $1
         UNION ALL
         SELECT cn_cost_code_id, ${workValueSql} FROM time_entries WHERE cn_job_id = $1
       ) entry LEFT JOIN cn_cost_codes cost_code ON cost_code.id = cn_cost_code_id
       GROUP BY cost_code.id ORDER BY cost_code.code NULLS LAST`,
      [id],
    );
    const { rows: payApps } = await client.query<ListedPayApp>(
      `SELECT application.*, invoice_number, payment_status, invoice.status
       FROM cn_pay_apps application JOIN invoices invoice ON invoice.id = invoice_id
       WHERE job_id = $1 ORDER BY application_number`,
      [id],
    );
    return { job, cost_by_code: costs, pay_apps: payApps, totals: totalsOf(job, costs, payApps) };
  });
}

/** The single bills and hours behind a sum, the newest first. */
export async function listCostEntries(
  companyId: number,
  jobId: number,
  codeId: string | undefined,
): Promise<CostEntry[]> {
  // IS NOT DISTINCT FROM lets a null code match the entries without one, where a plain equals sign
  // would find none. Hours carry the username, or the employee's name if there is no user.
  // trim_scale turns 8.00 into 8, and concat_ws leaves out a missing description.
  const { rows } = await query<CostEntry>(
    `SELECT kind, id, date, name, details, cost FROM (
       SELECT 'bill' AS kind, bill.id, bill_date AS date, vendor_name AS name, bill_number AS details, ${billCostSql} AS cost,
         cn_cost_code_id
       FROM bills bill LEFT JOIN vendors vendor ON vendor.id = vendor_id
       WHERE cn_job_id = $1 AND bill.company_id = $2
       UNION ALL
       SELECT 'hours', entry.id, entry_date, COALESCE(username, concat_ws(' ', employee.first_name, employee.last_name)),
         concat_ws(' ', trim_scale(hours) || ' h', description), ${workValueSql}, cn_cost_code_id
       FROM time_entries entry LEFT JOIN users ON users.id = entry.user_id
         LEFT JOIN employees employee ON employee.id = entry.employee_id
       WHERE cn_job_id = $1 AND entry.company_id = $2
     ) entry
     WHERE cn_cost_code_id IS NOT DISTINCT FROM $3 ORDER BY date DESC, kind, id DESC LIMIT ${mostCostEntries}`,
    [jobId, companyId, readId(codeId)],
  );
  return rows;
}

/**
 * Adds in whole cents and converts only at the end, so that fractions can't drift. Billed is the
 * sum before retainage: a contract of 20,000 with 12,445.67 billed leaves 7,554.33. Margin and
 * remainder may fall below zero.
 */
function totalsOf(job: Job, costs: readonly CostOfCode[], payApps: readonly ListedPayApp[]): JobCosting['totals'] {
  const cost = sumCents(costs.map((each) => each.cost));
  const billed = sumCents(payApps.flatMap((each) => [each.this_period_total, each.materials_stored_total]));
  const withheld = sumCents(payApps.map((each) => each.retainage_this_period));
  // Null means that no amount was agreed. It is kept apart from 0, which would make the remainder
  // look overbilled.
  const contract = toCents(job.contract_amount);
  return {
    contract_amount: contract === null ? null : centsToNumber(contract),
    cost_to_date: centsToNumber(cost),
    billed_to_date: centsToNumber(billed),
    retainage_held: job.retainage_released ? 0 : centsToNumber(withheld),
    margin_to_date: centsToNumber(billed - cost),
    remaining_to_bill: contract === null ? null : centsToNumber(contract - billed),
  };
}

/**
 * The names are those of the columns, since tagBill hands the object to updateRow as it is.
 */
interface Tags {
  cn_job_id: number | null;
  cn_cost_code_id: number | null;
}

/** Without a job the tag goes. */
async function readTags(client: Transaction, companyId: number, body: unknown): Promise<Tags> {
  // A field that is left out clears its tag, so a body with only a job also takes off the cost
  // code. To keep a tag, the caller has to send it again.
  const fields = fieldsOf(body);
  const [cn_job_id, cn_cost_code_id] = [readReference(fields.cn_job_id), readReference(fields.cn_cost_code_id)];
  // Both ids come from the body, so they must belong to the company before they are written.
  await requireOwn(client, companyId, { cn_jobs: [cn_job_id], cn_cost_codes: [cn_cost_code_id] });
  return { cn_job_id, cn_cost_code_id };
}

export async function tagBill(
  client: Transaction,
  companyId: number,
  id: number,
  body: unknown,
): Promise<{ id: number } & Tags> {
  const tags = await readTags(client, companyId, body);
  if (!(await updateRow(client, 'bills', companyId, id, { ...tags }))) throw notFound('Bill not found');
  return { id, ...tags };
}

/**
 * Bounds the ids that one request can put into the checks and the update.
 */
const mostTagged = 5000;

/** Tags a crew's week at once. Hours that are billed or come from the time clock cost the job just as much. */
export async function tagHours(
  client: Transaction,
  timekeeper: Timekeeper,
  body: unknown,
): Promise<{ updated: number }> {
  const { companyId } = timekeeper;
  const { ids: given } = fieldsOf(body);
  if (!Array.isArray(given) || given.length === 0) throw badRequest('Select the hours');
  if (given.length > mostTagged) throw badRequest(`At most ${mostTagged} time entries can be tagged at once`);
  // An id that can't be read becomes 0 and stays in the list for requireOwn to look up. Dropping
  // it would tag the rest and say nothing.
  const ids = given.map((id) => readId(id) ?? 0);
  const tags = await readTags(client, companyId, body);
  await requireOwn(client, companyId, { time_entries: ids });
  // An id given twice matches its row once, so updated can be lower than the count of ids sent.
  // RETURNING brings the owner of each entry along for the check below.
  const { rows } = await client.query<{ user_id: number | null }>(
    `UPDATE time_entries SET cn_job_id = $3, cn_cost_code_id = $4 WHERE id = ANY ($1) AND company_id = $2 RETURNING user_id`,
    [ids, companyId, tags.cn_job_id, tags.cn_cost_code_id],
  );
  // This check comes after the update, so it depends on the caller's transaction: a refusal has to
  // undo the tags already written. Outside one, they would stay.
  for (const entry of rows) refuseOthers(timekeeper, entry);
  return { updated: rows.length };
}

// Jobs: projects under contract with an owner. Bills, hours and applications for payment hang off them.
import { takeNumber } from '../../../documents/server/numbers.ts';
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { amountColumn, decimalColumn, readDay, readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { type Job, jobStatuses } from '../../common/construction.ts';

/**
 * Both writes take the same path: the body goes through this table of readers, the customer is
 * checked against the company, one row of cn_jobs is written, and readJob fetches the job again
 * with its joins, so that callers get the owner's name and the state of the retainage. All of it
 * runs in the caller's transaction. In what the readers give, null means emptied and an absent key
 * means not mentioned; createJob and changeJob treat the two differently.
 */
const columns: BodyColumns = {
  job_name: [readText],
  customer_id: [readReference],
  site_address: [readText],
  contract_amount: [amountColumn('The contract amount')],
  retainage_percent: [readRetainage],
  start_date: [readDay],
  expected_end_date: [readDay],
  status: [readStatus],
  notes: [readText],
};

/**
 * The row as cn_jobs holds it. The omitted names come from the joins of jobTables or need another
 * form here.
 */
export type JobRow = Omit<
  Job,
  'updated_at' | 'retainage_released' | 'retainage_release_invoice_id' | 'customer_name'
> & {
  updated_at: Date;
};

/** With the job's owner and what became of its retainage. */
export const jobColumns = `job.*, customer_name, release.id IS NOT NULL AS retainage_released,
  release.invoice_id AS retainage_release_invoice_id`;
/**
 * Both joins are outer, so a job without an owner or a release still appears. A job has at most
 * one release, so it never appears twice.
 */
export const jobTables = `cn_jobs job LEFT JOIN customers customer ON customer.id = customer_id
  LEFT JOIN cn_retainage_releases release ON release.job_id = job.id`;

/**
 * Looks by id alone. The caller must have made sure before that the job exists and belongs to the
 * company, by inserting or holding it.
 */
async function readJob(client: Transaction, id: number): Promise<Job> {
  const { rows } = await client.query<Job>(`SELECT ${jobColumns} FROM ${jobTables} WHERE job.id = $1`, [id]);
  return rows[0]!;
}

export async function createJob(client: Transaction, author: Author, body: unknown): Promise<Job> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  // A status in the body is dropped: a new job takes the column's default, 'active'.
  const { status: _, ...given } = readColumns(fields, columns);
  if (!given.job_name) throw badRequest('job_name is required');
  // The foreign key alone would accept the customer of another company.
  await requireOwn(client, companyId, { customers: [given.customer_id] });
  // An emptied retainage is left out of the insert, so the column's default of 10 applies; an
  // explicit null would break its NOT NULL.
  const job = await insertRow<JobRow>(client, 'cn_jobs', companyId, {
    ...withoutEmpty(given, ['retainage_percent']),
    job_number: await takeNumber(client, companyId, numberingOf(todayLocal()), readText(fields.job_number)),
    created_by: userId,
  });
  auditChange(client, companyId, actor, 'cn_job', job.id, 'create', `Job ${job.job_number}: ${job.job_name}`);
  return readJob(client, job.id);
}

/** Each year begins with 0001. */
const numberingOf = (today: string) => ({
  type: 'job',
  table: 'cn_jobs',
  number: { column: 'job_number', prefix: `JOB-${today.slice(0, 4)}-`, beginsAnew: true },
});

/** Changes what the body carries. A job keeps its number. */
export async function changeJob(client: Transaction, { companyId }: Author, id: number, body: unknown): Promise<Job> {
  const fields = fieldsOf(body);
  const given = readColumns(fields, columns);
  // Neither updated_at nor job_number is among the columns, so a body with nothing else is refused
  // here.
  if (Object.keys(given).length === 0) throw badRequest('No fields to update');
  await holdJob(client, companyId, id, fields.updated_at);
  await requireOwn(client, companyId, { customers: [given.customer_id] });
  // Only null is refused: an absent name is undefined and stays as it is.
  if (given.job_name === null) throw badRequest('A job needs a name');
  // The column's default sets updated_at on insert only, so each change has to set it.
  const changes = { ...withoutEmpty(given, ['retainage_percent', 'status']), updated_at: new Date() };
  await updateRow(client, 'cn_jobs', companyId, id, changes);
  return readJob(client, id);
}

export const holdJob = (client: Transaction, companyId: number, id: number, updatedAt?: unknown): Promise<JobRow> =>
  holdRecord<JobRow>(client, 'cn_jobs', companyId, id, updatedAt, 'Job not found');

/** What a job can't be without keeps its value, or takes the usual one. */
const withoutEmpty = (given: Columns, required: readonly string[]): Columns =>
  Object.fromEntries(Object.entries(given).filter(([column, value]) => value !== null || !required.includes(column)));

function readRetainage(value: unknown): string | null {
  const percent = decimalColumn('The retainage', { digits: 7, decimals: 4 })(value);
  // Seven digits with four decimals leave room for 100.0000 but also for 250.0000, hence the
  // range. The negated test refuses NaN too. The number serves the comparison only; the text is
  // what gets stored.
  if (percent !== null && !(Number(percent) >= 0 && Number(percent) <= 100))
    throw badRequest('The retainage is a percentage from 0 to 100');
  return percent;
}

function readStatus(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  // Asks for own keys, since names such as 'toString' are inherited by plain objects.
  if (!Object.hasOwn(jobStatuses, String(value)))
    throw badRequest(`The status must be one of ${Object.keys(jobStatuses).join(', ')}`);
  return String(value);
}

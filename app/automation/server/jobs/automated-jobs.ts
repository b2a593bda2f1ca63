// What a company lets the server do by itself, and when. Each company has three such jobs, which are off until somebody
// enables them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { holdRecord, updateRow } from '../../../frame/server/rows.ts';
import { type AutomatedJob, isExport, type JobFrequency, type JobRun, jobFrequencies } from '../../common/jobs.ts';

export const missingJob = 'Job not found';

const usualTime = '02:00';
const usualRuns = 20;

export async function listJobs(companyId: number): Promise<AutomatedJob[]> {
  const read = () =>
    database.query<AutomatedJob>('SELECT * FROM automated_jobs WHERE company_id = $1 ORDER BY job_type', [companyId]);
  const { rows } = await read();
  if (rows.length > 0) return rows;
  await database.query(
    `INSERT INTO automated_jobs (company_id, job_type, job_name, schedule_time, schedule_days)
     VALUES ($1, 'company_backup', 'Company Data Export', '03:00', 'weekly'),
       ($1, 'monthly_reports', 'Monthly Report PDFs', '06:00', 'monthly'),
       ($1, 'bank_sync', 'Bank Feed Sync', '07:00', 'daily')
     ON CONFLICT (company_id, job_type) DO NOTHING`,
    [companyId],
  );
  return (await read()).rows;
}

export async function readJob(companyId: number, id: number): Promise<AutomatedJob> {
  const { rows } = await database.query<AutomatedJob>(
    'SELECT * FROM automated_jobs WHERE id = $1 AND company_id = $2',
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missingJob);
  return rows[0];
}

/** The latest runs. */
export async function readRuns(companyId: number, id: number, limit?: unknown): Promise<JobRun[]> {
  await readJob(companyId, id);
  const { rows } = await database.query<JobRun>(
    'SELECT * FROM automated_job_runs WHERE job_id = $1 ORDER BY started_at DESC, id DESC LIMIT $2',
    [id, Math.min(Math.max(Math.trunc(Number(limit)) || usualRuns, 1), 1000)],
  );
  return rows;
}

/** Companies as files hold pay, bank details and credentials, so they are their administrators' business. */
export function requireJobRole({ company }: CompanyCall, job: AutomatedJob): void {
  if (isExport(job) && company.role_name !== 'admin') throw forbidden('Only admins can export company data');
}

export function toggleJob(call: CompanyCall, id: number): Promise<AutomatedJob> {
  return changeJob(call, id, ({ is_enabled }) => ({ is_enabled: !is_enabled }));
}

export function configureJob(call: CompanyCall, id: number): Promise<AutomatedJob> {
  const { schedule_time: time = null, schedule_days: days = null, config = null } = fieldsOf(call.body);
  const schedule = { ...(time !== null && readTime(time)), ...(days !== null && readFrequency(days)) };
  return changeJob(call, id, () => ({ ...schedule, ...(config !== null && { config: JSON.stringify(config) }) }));
}

/** Another schedule begins now. Whatever else changes leaves the next run where it is. */
function changeJob(
  call: CompanyCall,
  id: number,
  change: (job: AutomatedJob) => Partial<AutomatedJob>,
): Promise<AutomatedJob> {
  return transaction(async (client) => {
    const job = await holdJob(client, call.companyId, id);
    requireJobRole(call, job);
    const changes = change(job);
    const isRescheduled = ['is_enabled', 'schedule_time', 'schedule_days'].some((column) => column in changes);
    const columns = {
      ...changes,
      updated_at: new Date(),
      ...(isRescheduled && { next_run_at: nextRunOf({ ...job, ...changes }) }),
    };
    return (await updateRow<AutomatedJob>(client, 'automated_jobs', call.companyId, id, columns))!;
  });
}

export function holdJob(client: Transaction, companyId: number, id: number): Promise<HeldJob> {
  return holdRecord<HeldJob>(client, 'automated_jobs', companyId, id, undefined, missingJob);
}
type HeldJob = AutomatedJob & { updated_at: any };

/** Null for a job that only runs when somebody asks for it. */
export function nextRunOf({ is_enabled, schedule_time, schedule_days }: AutomatedJob): Date | null {
  return is_enabled ? calculateNextRunTime(schedule_time, schedule_days) : null;
}

/**
 * The next time that the server's clock shows it. So a weekly job keeps the day of the week on which this was asked, and a
 * monthly one the day of the month; a day that the next month doesn't have runs over into the month after.
 */
export function calculateNextRunTime(scheduleTime: string, frequency: JobFrequency, now = new Date()): Date {
  const [hours, minutes] = (scheduleTime || usualTime).split(':').map(Number) as [number, number];
  const next = new Date(now);
  next.setHours(hours, minutes, 0, 0);
  if (next > now) return next;
  if (frequency === 'monthly') next.setMonth(next.getMonth() + 1);
  else next.setDate(next.getDate() + (frequency === 'weekly' ? 7 : 1));
  return next;
}

function readTime(value: unknown): Pick<AutomatedJob, 'schedule_time'> {
  const time = isEmptyField(value) ? usualTime : readText(value);
  if (!time || !/^([01]\d|2[0-3]):[0-5]\d$/.test(time)) throw badRequest('The schedule time is written like 03:00');
  return { schedule_time: time };
}

function readFrequency(value: unknown): Pick<AutomatedJob, 'schedule_days'> {
  const frequency = jobFrequencies.find((each) => each === value);
  if (!frequency) throw badRequest('A job runs daily, weekly or monthly');
  return { schedule_days: frequency };
}

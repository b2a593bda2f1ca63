// Runs automated jobs, by schedule and by button. Each run has a row of its own, and no job runs twice at a time.
import { refusalOf } from '../../../frame/server/answers.ts';
import { database, isConnectionError, transaction, withOwnConnection } from '../../../frame/server/database.ts';
import { fewAtOnce } from '../../../frame/server/few-at-once.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import type { AutomatedJob, JobResult } from '../../common/jobs.ts';
import { holdJob, nextRunOf, readJob, requireJobRole } from './automated-jobs.ts';
import { executeBankSyncJob } from './bank-sync.ts';
import { executeCompanyBackupJob } from './company-backup.ts';
import { executeMonthlyReportsJob } from './monthly-reports.ts';

/** Does the work of one type for a company. The user is null in runs by schedule. A failure may be thrown. */
type JobBody = (companyId: number, userId: number | null) => Promise<JobResult>;

const bodies = new Map<string, JobBody>([
  ['company_backup', executeCompanyBackupJob],
  ['monthly_reports', executeMonthlyReportsJob],
  ['bank_sync', executeBankSyncJob],
]);

const runLocks = 7_301_006;

export const automatedJobs: Job = { name: 'Automated jobs', schedule: '* * * * *', run: checkAndRunDueJobs };

/** Each run holds a connection of its own. */
const fewRuns = fewAtOnce(3, 'Three of your jobs are running already. Wait until one of them is done.');

export async function runJobNow(call: CompanyCall, id: number): Promise<JobResult & { run_id: number }> {
  const job = await readJob(call.companyId, id);
  requireJobRole(call, job);
  const answer = await fewRuns(call, () => unlessRunning(id, () => run(job, call.localUserId)));
  if (!answer) throw new Refusal(409, 'This job is running already.');
  return answer;
}

export async function checkAndRunDueJobs(): Promise<void> {
  if (isDemoMode()) return;
  await endAbandonedRuns();
  for (const { id } of await readDueJobs()) {
    try {
      await unlessRunning(id, async () => {
        // The jobs before it took their time: somebody may have run or disabled it meanwhile.
        const [job] = await readDueJobs(id);
        if (job) await runDueJob(job);
      });
    } catch (error) {
      if (isConnectionError(error)) throw error;
      console.error('[Automated Jobs] Scheduler error:', error);
    }
  }
}

type DueJob = AutomatedJob & { company_name: string };

/** Those of a deactivated company wait: nobody can open it to disable them. */
async function readDueJobs(id: number | null = null): Promise<DueJob[]> {
  const { rows } = await database.query<DueJob>(
    `SELECT job.*, company.name AS company_name
     FROM automated_jobs job JOIN companies company ON company.id = company_id
     WHERE is_enabled AND company.is_active AND next_run_at <= now() AND ($1::integer IS NULL OR job.id = $1)
     ORDER BY next_run_at, job.id`,
    [id],
  );
  return rows;
}

async function runDueJob(job: DueJob): Promise<void> {
  const { job_name: name, job_type: type, company_name: company } = job;
  console.log(`[Automated Jobs] Running due job: ${name} (${type}) for company ${company}`);
  const { success, message } = await run(job, null);
  console.log(`[Automated Jobs] Job ${name} completed: ${success ? 'SUCCESS' : 'FAILED'} - ${message}`);
}

/** Answers null when the job is running, on whichever server. The lock goes with the connection, so a crash frees it. */
function unlessRunning<Result>(id: number, work: () => Promise<Result>): Promise<Result | null> {
  return withOwnConnection(async (client) => {
    const { rows } = await client.query<{ is_free: boolean }>('SELECT pg_try_advisory_lock($1, $2) AS is_free', [
      runLocks,
      id,
    ]);
    return rows[0]!.is_free ? work() : null;
  });
}

async function run(job: AutomatedJob, userId: number | null): Promise<JobResult & { run_id: number }> {
  const { rows } = await database.query<{ id: number }>(
    'INSERT INTO automated_job_runs (job_id, company_id) VALUES ($1, $2) RETURNING id',
    [job.id, job.company_id],
  );
  const run_id = rows[0]!.id;
  const result = await resultOf(job, userId);
  await recordEnd(job, [run_id], result);
  return { ...result, run_id };
}

async function resultOf({ job_type, company_id }: AutomatedJob, userId: number | null): Promise<JobResult> {
  const body = bodies.get(job_type);
  if (!body) return { success: false, message: `Unknown job type: ${job_type}` };
  try {
    return await body(company_id, userId);
  } catch (error) {
    const refusal = refusalOf(error);
    if (!refusal) console.error(`The automated job ${job_type} failed:`, error);
    return { success: false, message: (refusal ?? (error as Error)).message };
  }
}

/** The next run counts from now; that of an abandoned one is still due. */
async function recordEnd(
  { id, company_id }: Pick<AutomatedJob, 'id' | 'company_id'>,
  runIds: readonly number[],
  { success, message, details = {} }: JobResult,
  wasAbandoned = false,
): Promise<void> {
  const status = success ? 'success' : 'failed';
  await transaction(async (client) => {
    const job = await holdJob(client, company_id, id);
    const { rowCount } = await client.query(
      `UPDATE automated_job_runs SET status = $2, completed_at = now(), message = $3, details = $4
       WHERE id = ANY ($1) AND status = 'running'`,
      [runIds, status, message, JSON.stringify(details)],
    );
    // It has ended by itself just now.
    if (rowCount === 0) return;
    await client.query(
      `UPDATE automated_jobs SET last_run_at = now(), last_run_status = $2, last_run_message = $3, next_run_at = $4,
         run_count = run_count + $5, error_count = error_count + $6, updated_at = now() WHERE id = $1`,
      [id, status, message, wasAbandoned ? job.next_run_at : nextRunOf(job), rowCount, success ? 0 : rowCount],
    );
  });
}

/** Of servers that were ended meanwhile. */
async function endAbandonedRuns(): Promise<void> {
  const { rows } = await database.query<{ id: number; company_id: number; run_ids: number[] }>(
    `SELECT job_id AS id, company_id, array_agg(id) AS run_ids FROM automated_job_runs WHERE status = 'running'
     GROUP BY job_id, company_id`,
  );
  const failure = { success: false, message: 'The server was stopped during this run.' };
  for (const job of rows) await unlessRunning(job.id, () => recordEnd(job, job.run_ids, failure, true));
}

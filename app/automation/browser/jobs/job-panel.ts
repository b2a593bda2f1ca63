// What the server does by itself for the company, each with its switch.
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { confirmDialog, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite, state } from '../../../frame/browser/state.ts';
import { type AutomatedJob, isExport, type JobResult } from '../../common/jobs.ts';

export const jobsPath = '/api/automated-jobs';

interface JobKind {
  icon: IconName;
  description: string;
}

/**
 * Icon and description by job type. A type that isn't listed here still appears in the panel, with
 * the fallback in jobTemplate.
 */
const kinds = new Map<string, JobKind>([
  ['company_backup', { icon: 'download', description: 'Export company data to JSON backup file' }],
  ['monthly_reports', { icon: 'report', description: 'Generate Income Statement & Balance Sheet' }],
  ['bank_sync', { icon: 'bank', description: 'Sync transactions from connected banks' }],
]);

/**
 * The jobs as last drawn, kept so that runAutomatedJobNow can name the job in its question without
 * another request.
 */
let shownJobs: readonly AutomatedJob[] = [];

/** Who may not have them, such as accountants from outside, sees the reminders alone. */
export async function loadAutomatedJobs(): Promise<void> {
  const panel = document.getElementById('automatedJobs');
  // The panel is part of only some screens, and the functions below call this after every change,
  // so its absence is no error.
  if (!panel) return;
  try {
    const jobs = await latest(panel, request<AutomatedJob[]>('GET', jobsPath));
    // A reading that no longer counts gives nothing, and the panel keeps what it shows.
    if (!jobs) return;
    shownJobs = jobs;
    draw(panel, html`<h2>Automated jobs</h2><ul class="attention">${shownJobs.map(jobTemplate)}</ul>`);
  } catch (error) {
    // Only a warning in the console: a user who may not read the jobs would otherwise get an error
    // message at each visit, though the rest of the screen works.
    console.warn('The automated jobs could not be read:', error);
  }
}

/**
 * A job without a time of its own shows 02:00, so a daily one reads "Daily at 02:00".
 */
export const formatJobSchedule = ({ schedule_days, schedule_time }: AutomatedJob): string =>
  `${capitalize(schedule_days)} at ${schedule_time || '02:00'}`;

function jobTemplate(job: AutomatedJob): Content {
  const { id, job_type, job_name: name, is_enabled } = job;
  const kind = kinds.get(job_type) ?? { icon: 'settings' as const, description: 'Automated job' };
  // Whoever may write can run and change a job, except that exports are left to admins. Others see
  // the same row without its controls.
  const mayRun = mayWrite() && (!isExport(job) || state.role === 'admin');
  // The next run is read only for a job that is switched on, as one that is off needn't have a
  // date for it.
  const schedule = is_enabled
    ? html`${formatJobSchedule(job)}, next on ${formatMoment(job.next_run_at!)}`
    : formatJobSchedule(job);
  const controls = html`<button type="button" class="btn btn-small" @click=${() => runAutomatedJobNow(id)}>Run now</button>
    <button type="button" class="row-button" title="Configure" aria-label="Configure ${name}"
      @click=${() => configureAutomatedJob(id)}>${icon('settings')}</button>
    <input type="checkbox" class="switch" aria-label=${name} ?checked=${is_enabled} @change=${() => toggleAutomatedJob(id)}>`;
  return html`<li><span class="attention-sign text-muted">${icon(kind.icon)}</span>
    <div><strong>${name}</strong><p>${kind.description}</p><p>${schedule}</p>${lastRunTemplate(job)}</div>
    ${mayRun ? controls : nothing}</li>`;
}

function lastRunTemplate({
  last_run_at: moment,
  last_run_status: status,
  last_run_message: message,
}: AutomatedJob): Content {
  // A job that has never run has no moment, and the line is left out altogether.
  if (!moment) return null;
  return html`<p class=${status === 'failed' ? 'text-danger' : nothing}>${formatMoment(moment)}: ${message}</p>`;
}

/**
 * Sends no wanted state, only the request to switch, so calling it twice switches the job there
 * and back. The panel is read again after success and failure alike.
 */
export async function toggleAutomatedJob(id: number): Promise<void> {
  try {
    const { message } = await request('POST', `${jobsPath}/${id}/toggle`);
    showNotice(message, 'success');
  } catch (error) {
    showFailure(error);
  }
  // A switch that was refused goes back.
  await loadAutomatedJobs();
}

export const configureAutomatedJob = (id: number): Promise<boolean> => openModal('automatedJobConfigModal', id);

export async function runAutomatedJobNow(id: number): Promise<void> {
  // The function is published for use with an id alone, so the job may not be among those shown;
  // the question then speaks of "this job".
  const job = shownJobs.find((each) => each.id === id);
  const message = `Run "${job?.job_name ?? 'this job'}" now?`;
  if (!(await confirmDialog({ title: 'Run job', message, confirmText: 'Run' }))) return;
  const work = request<JobResult>('POST', `${jobsPath}/${id}/run`);
  const result = await showProgress('Running job...', work);
  // A job that ran but failed still comes back as a normal answer, with success set to false, so
  // its message is shown as an error here. Reading the panel again then brings the new last run.
  showNotice(result.message, result.success ? 'success' : 'error');
  await loadAutomatedJobs();
}

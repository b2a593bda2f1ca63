// The company's jobs, the open ones first.
import { html } from '../../frame/browser/draw.ts';
import { request } from '../../frame/browser/request.ts';
import { listInTab } from '../../frame/browser/tabbed-view.ts';
import type { ListedJob } from '../common/construction.ts';
import { cnOpenJob } from './job.ts';
import { cnOpenNewJob, editJob } from './job-form.ts';
import { jobStatus } from './job-status.ts';
import { cnOpenPayApp } from './pay-app-form.ts';
import { cnTagCost } from './tag-forms.ts';

/**
 * Fills a pane with the table of jobs by handing listInTab one description of its columns,
 * filters, actions and reading. What is searched or filtered reaches read as a query, which
 * becomes parameters for readJobs, the one place that asks the server. Opening a row, tagging a
 * bill and billing pass on the job's id alone, while editing passes the whole row. The last
 * argument reads the jobs once more without filters and tells whether there are none.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<ListedJob, unknown>(
    pane,
    {
      records: 'jobs',
      columns: [
        { title: 'Job #', className: 'col-type roomy', show: (job) => job.job_number },
        { title: 'Name', show: (job) => job.job_name },
        { title: 'Customer', show: (job) => job.customer_name ?? '' },
        { title: 'Status', className: 'col-status', show: (job) => jobStatus(job.status) },
        { title: 'Contract', className: 'col-amount spare', show: (job) => job.contract_amount },
        { title: 'Cost to Date', className: 'col-amount roomy', show: (job) => job.cost_to_date },
        { title: 'Billed', className: 'col-amount', leads: true, show: (job) => job.billed_to_date },
        { title: 'Retainage Held', className: 'col-amount spare', show: (job) => job.retainage_held },
      ],
      nameOf: (job) => `${job.job_number} ${job.job_name}`,
      search: { id: 'cnJobSearch' },
      filters: html`<select class="form-select" id="cnJobStatus" name="status" aria-label="Status">
        <option value="active,on_hold" selected>Open</option><option value="completed">Completed</option><option value="">All</option></select>`,
      async read(query) {
        // The name status is that of the select above, so the two must stay alike. Its value can
        // be several statuses at once, as active,on_hold for Open.
        const [q, status] = [query.get('search'), query.get('status')];
        // An empty value is left out instead of being sent empty: All with no search gives {}, and
        // so a request without parameters.
        return { rows: await readJobs({ ...(q && { q }), ...(status && { status }) }) };
      },
      open: (job) => cnOpenJob(job.id),
      rowActions: [
        { text: 'Tag a bill', icon: 'tag', run: (job) => cnTagCost(job.id) },
        { text: 'New pay application', icon: 'invoice', run: (job) => cnOpenPayApp(job.id) },
        { text: 'Edit', icon: 'edit', run: (job) => editJob(job) },
      ],
      create: { text: 'New Job', icon: 'add', run: () => cnOpenNewJob() },
      empty: {
        icon: 'helmet',
        title: 'No jobs yet',
        text: 'A job is one project under contract. Click + New Job (top right) with the contract amount and retainage % — then tag bills and time to it, and bill the owner with pay applications.',
      },
    },
    async () => (await readJobs({})).length === 0,
  );

/**
 * URLSearchParams does the escaping, so a search for A&B goes out as q=A%26B and does not start a
 * second parameter.
 */
const readJobs = (filters: Record<string, string>): Promise<ListedJob[]> =>
  request('GET', `/api/construction/jobs?${new URLSearchParams(filters)}`);

// One job: what it costs by code, what it has billed, and what the owner holds back.
import { notePlace, type Place } from '../../frame/browser/address.ts';
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { draw, html } from '../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../frame/browser/figures.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { openPdf } from '../../frame/browser/pdf-window.ts';
import { factList, recordPart } from '../../frame/browser/record-parts.ts';
import { newRequestKey, request } from '../../frame/browser/request.ts';
import { mountView, nameRecord, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import { openInvoiceDetailModal } from '../../sales/browser/invoices/invoice-detail.ts';
import type { CostOfCode, Job, JobCosting, ListedPayApp, ReleasedRetainage } from '../common/construction.ts';
import { jobsChanged, onJobsChanged } from './changes.ts';
import './help-tips.ts';
import { openCosts } from './job-costs.ts';
import { editJob } from './job-form.ts';
import { jobStatus } from './job-status.ts';
import { cnOpenPayApp } from './pay-app-form.ts';
import { cnTagCost, cnTagHours } from './tag-forms.ts';

const view = 'construction-job';
/**
 * The costing last drawn, or null before the first answer. The buttons and the followers take
 * their job from here.
 */
let shown: JobCosting | null = null;
/**
 * The job is looked up at the click, not when the button is drawn. The buttons in the heading are
 * mounted once, before any job is known, yet they act on the job then on screen. Until one has
 * been read, a click does nothing.
 */
const withJob = (work: (job: Job) => unknown) => () => shown && work(shown.job);

/**
 * The figures, body and aside are empty holders here. `read` finds them by their classes and fills
 * them, so a change to this layout must be matched by its selectors.
 */
const section = mountView(view, {
  parent: 'construction',
  actions: html`<button type="button" class="btn btn-quiet writes" @click=${withJob(editJob)}>${icon('edit')}Edit</button>
    <button type="button" class="btn writes" @click=${withJob(({ id }) => cnTagCost(id))}>${icon('bill')}Tag a Bill</button>
    <button type="button" class="btn writes" @click=${withJob(({ id }) => cnTagHours(id))}>${icon('clock')}Tag Hours</button>
    <button type="button" class="btn btn-primary writes" @click=${withJob(({ id }) => cnOpenPayApp(id))}>${icon('invoice')}New Pay Application</button>`,
  figures: html`<div></div>`,
  body: html`<div class="stack"></div>`,
  aside: html`<section></section>`,
});

registerView(view, {
  // The id comes from `cnOpenJob` first, then from the address, then from the job last shown. An
  // address with id "12" gives 12. With none of them, `Number(undefined)` is NaN, and `read` turns
  // to the list.
  onShow: (options: { id?: number } = {}, place: Place = {}) => read(options.id ?? Number(place.id ?? shown?.job.id)),
});
// The journal is followed as well, because posting or paying an invoice changes the status shown
// here without touching the job.
for (const follow of [onJobsChanged, onJournalChanged]) follow(whileShown(view, () => shown && read(shown.job.id)));

export const cnOpenJob = (id: number): Promise<void> => showContent(view, { id });

/**
 * `shown` and the address change only once an answer has arrived. Until then the page, its buttons
 * and its followers all stay with the job drawn before.
 */
async function read(id: number): Promise<void> {
  // Nobody came here from a job: the list has them all.
  if (!id) return showContent('construction');
  const costing = await latest(section, request<JobCosting>('GET', `/api/construction/jobs/${id}/costing`));
  if (!costing) return;
  shown = costing;
  notePlace(view, { id: String(id) });
  const { job, totals, cost_by_code, pay_apps } = costing;
  nameRecord(view, job.job_name, html`${job.job_number}${job.customer_name ? ` • ${job.customer_name}` : ''}`);
  // A margin turns red only below zero, not at zero. A null `remaining_to_bill` means there is no
  // such sum, so the figure is left out instead of being shown as 0.
  draw(section.querySelector('.figures')!, [
    figure('Billed to date', leadingAmount(totals.billed_to_date)),
    figure('Cost to date', leadingAmount(totals.cost_to_date)),
    figure('Margin to date', leadingAmount(totals.margin_to_date), totals.margin_to_date < 0 ? 'text-danger' : ''),
    figure(html`Retainage held<span data-help-tip="cn-retainage"></span>`, leadingAmount(totals.retainage_held)),
    ...(totals.remaining_to_bill === null
      ? []
      : [figure('Remaining to bill', leadingAmount(totals.remaining_to_bill))]),
  ]);
  draw(section.querySelector('.with-aside > .stack > .stack')!, [billing(costing, pay_apps), costs(cost_by_code)]);
  draw(section.querySelector('.aside')!, facts(job));
  // The marks for the help tips were drawn just above, so they can be activated only now, and
  // again after each read.
  activateHelpTips(section);
}

/**
 * The work of an application is this period's sum plus the materials stored. `Number` matters
 * there: as text, "100.00" and "50.00" would join to "100.0050.00". The action depends on the
 * retainage: while any is held the release is offered, and only with none held does the link to
 * the release invoice appear. A job with neither gets no action.
 */
const billing = ({ job, totals }: JobCosting, applications: readonly ListedPayApp[]) =>
  recordPart({
    title: 'Pay applications',
    heads: html`<th class="col-number">#</th><th class="col-date roomy">Period to</th><th class="col-amount amount">Work</th>
      <th class="col-amount amount roomy">Retainage</th><th>Invoice</th><th class="col-status">Status</th><th></th>`,
    rows: applications.map(
      (application) => html`<tr><td>${application.application_number}</td>
        <td class="date roomy">${formatDateDisplay(application.period_to)}</td>
        ${amountCell(Number(application.this_period_total) + Number(application.materials_stored_total), 'col-amount')}
        ${amountCell(application.retainage_this_period, 'roomy')}
        <td><button type="button" class="btn-link" @click=${() => openInvoiceDetailModal(application.invoice_id)}>${application.invoice_number}</button></td>
        <td class="col-status">${invoiceStatus(application)}</td>
        <td class="row-actions"><button type="button" class="btn btn-small btn-quiet" aria-label="G702/G703 of application ${application.application_number}"
          @click=${() => openPdf(`/api/construction/pay-apps/${application.id}/g703.pdf`)}>PDF</button></td></tr>`,
    ),
    empty: 'Nothing was billed yet. A pay application asks the owner for the work of a period and drafts the invoice.',
    actions:
      totals.retainage_held > 0
        ? html`<button type="button" class="btn btn-small writes" @click=${() => cnReleaseRetainage(job.id, totals.retainage_held)}>${icon('unlock')}Release retainage</button>`
        : job.retainage_release_invoice_id &&
          html`<button type="button" class="btn-link" @click=${() => openInvoiceDetailModal(job.retainage_release_invoice_id!)}>Retainage was released</button>`,
  });

/**
 * A draft is shown as such whatever its payment status. After that only "paid" gets the paid
 * colour; any other payment status keeps its own wording in the pending colour.
 */
function invoiceStatus({ status, payment_status }: ListedPayApp) {
  if (status === 'draft') return html`<span class="status status-draft">draft</span>`;
  return html`<span class="status ${payment_status === 'paid' ? 'status-paid' : 'status-pending'}">${payment_status}</span>`;
}

/**
 * The whole row is handed to `openCosts`, which needs the code's id for its request and the code
 * and name for its title.
 */
const costs = (rows: readonly CostOfCode[]) =>
  recordPart({
    title: html`Costs by code<span data-help-tip="cn-job-costing"></span>`,
    heads: html`<th class="col-number">Code</th><th>Name</th><th class="col-type roomy">Type</th>
      <th class="col-quantity amount roomy">Entries</th><th class="col-amount amount">Cost</th>`,
    rows: rows.map(
      (
        row,
      ) => html`<tr><td class="date">${row.code}</td><td><button type="button" class="btn-link" @click=${withJob((job) => openCosts(job.id, row))}>${row.name}</button></td><td class="roomy">${row.cost_type}</td>
        <td class="amount roomy">${row.entry_count}</td>${amountCell(row.cost, 'col-amount')}</tr>`,
    ),
    empty: 'No costs yet. Tag bills and hours to this job, and they add up here.',
  });

/**
 * Without a contract amount the empty value itself is passed on, so no sum is formatted from
 * nothing. A retainage of "7.50" shows as 7.5%.
 */
const facts = (job: Job) =>
  factList('Details', [
    ['Status', jobStatus(job.status)],
    ['Contract', job.contract_amount && formatCurrency(job.contract_amount)],
    ['Retainage', `${Number(job.retainage_percent)}%`],
    ['Site', job.site_address],
    ['Start', formatDateDisplay(job.start_date)],
    ['Completion', formatDateDisplay(job.expected_end_date)],
    ['Notes', job.notes],
  ]);

/**
 * `held` serves only the question. The request carries no amount, so the server works out what is
 * released.
 */
export async function cnReleaseRetainage(id: number, held: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Release retainage',
    message: `Release ${formatCurrency(held)} of withheld retainage? This drafts the final invoice and closes retainage on this job.`,
    confirmText: 'Release',
    method: 'POST',
    path: `/api/construction/jobs/${id}/release-retainage`,
    body: { request_key: newRequestKey() },
    // The notice takes the amount from the answer, so it tells what was really drafted even if the
    // page's figure had grown old.
    done: ({ invoice, amount }: ReleasedRetainage) =>
      `Retainage released — invoice ${invoice.invoice_number} drafted for ${formatCurrency(amount)}`,
  });
  // The announcement makes this page read the job again, which replaces the release button with
  // the link to the invoice. Without a completed release nothing is read again.
  if (isDone) await jobsChanged();
}

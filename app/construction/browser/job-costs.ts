// The bills and hours behind a sum of a job. One that was tagged by mistake is taken off here.
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { amountCell } from '../../frame/browser/figures.ts';
import { formatNumber } from '../../frame/browser/format.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { type CostEntry, type CostOfCode, mostCostEntries } from '../common/construction.ts';
import { jobsChanged } from './changes.ts';

/**
 * The job and code whose entries the dialog lists. `onOpen` sets it before the first `read`, and
 * `read` uses it again after an entry is taken off.
 */
let shown: { jobId: number; code: CostOfCode };

const modal = mountModal({
  id: 'cnCostsModal',
  title: html`<span id="cnCostsTitle"></span>`,
  size: 'large',
  body: html`<div id="cnCostsList"></div>`,
  // Costs tagged without a code come as a group whose `cost_code_id` is null, so the title is then
  // the name alone.
  async onOpen(jobId: number, code: CostOfCode) {
    shown = { jobId, code };
    document.getElementById('cnCostsTitle')!.textContent =
      code.cost_code_id === null ? code.name : `${code.code} ${code.name}`;
    await read();
  },
});

export const openCosts = (jobId: number, code: CostOfCode): Promise<boolean> => openModal('cnCostsModal', jobId, code);

async function read(): Promise<void> {
  // The parameter is sent even without a code: for job 7 the path ends in
  // `/jobs/7/costs?cost_code_id=`, which asks for the group that has none.
  const path = `/api/construction/jobs/${shown.jobId}/costs?cost_code_id=${shown.code.cost_code_id ?? ''}`;
  const entries = await latest(modal, request<CostEntry[]>('GET', path));
  if (!entries) return;
  // A list as long as the limit may have been cut, so the note appears then. It also appears when
  // there are exactly that many entries.
  draw(
    document.getElementById('cnCostsList')!,
    entries.length === 0
      ? html`<p class="text-muted">Nothing is tagged here any more.</p>`
      : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>From</th><th class="roomy">What</th>
          <th class="col-amount amount">Cost</th><th></th></tr></thead><tbody>${entries.map(entryRow)}</tbody></table></div>
        ${entries.length === mostCostEntries ? html`<p class="text-muted">These are the newest ${formatNumber(mostCostEntries, 0)}.</p>` : nothing}`,
  );
}

const entryRow = (
  entry: CostEntry,
) => html`<tr><td class="date">${formatDateDisplay(entry.date)}</td><td>${entry.name ?? ''}</td>
  <td class="roomy">${entry.details ?? ''}</td>${amountCell(entry.cost)}
  <td class="row-actions"><button type="button" class="btn btn-small btn-quiet writes" aria-label="Take ${entry.name} ${entry.details} off this job"
    @click=${() => untag(entry)}>Take off</button></td></tr>`;

/**
 * A bill is addressed by its path and gets an empty body, while hours go through a route that
 * takes a list of ids. Neither request names a job, and that is what takes the entry off.
 */
async function untag({ kind, id }: CostEntry): Promise<void> {
  if (kind === 'bill') await request('PATCH', `/api/bills/${id}/job-cost`, {});
  else await request('PATCH', '/api/time-entries/job-cost', { ids: [id] });
  showNotice('Taken off this job', 'success');
  // The dialog stays open and reads its own list again, while the announcement renews the job page
  // behind it.
  await Promise.all([read(), jobsChanged()]);
}

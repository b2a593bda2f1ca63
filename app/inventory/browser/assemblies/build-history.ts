// When an assembly was built.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { BuildHistoryEntry } from '../../common/assemblies.ts';
import { viewBuild } from '../stock/stored-records.ts';

const modalId = 'buildHistoryModal';
// Mounted once, when the module is loaded. There is no `save`, as this window only shows what is
// stored.
mountModal({
  id: modalId,
  title: 'Build history',
  body: html`<div id="buildHistoryList"></div>`,
  onOpen: fill,
});

/** Takes the assembly that is open in the form of the item. */
export async function openAssemblyBuildHistory(): Promise<boolean> {
  // An item that has not been saved yet has no id. The empty field gives 0, and the window stays
  // closed.
  const id = Number(field('productId').value);
  return id > 0 && openModal(modalId, id);
}

async function fill(assemblyId: number): Promise<void> {
  const place = document.getElementById('buildHistoryList')!;
  // Replaces the list of the assembly looked at before, which would otherwise stand there until
  // the answer comes.
  place.textContent = 'Loading…';
  try {
    // Asks for no more than 50 entries, so a longer history is not shown in full.
    const path = `/api/products/${assemblyId}/build-history?limit=50`;
    const { history } = await request<{ history: BuildHistoryEntry[] }>('GET', path);
    draw(place, history.length > 0 ? tableTemplate(history) : noBuilds());
  } catch {
    // Whatever went wrong, this replaces the loading text, and the error goes no further. The
    // window stays open with the sentence in it.
    draw(place, html`<p class="text-danger">Failed to load history.</p>`);
  }
}

const noBuilds = () => html`<div class="empty-state"><strong>No builds yet</strong>
  <p>Click Build This Assembly to record your first build.</p></div>`;

function tableTemplate(history: readonly BuildHistoryEntry[]): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th class="col-date">Date</th><th class="col-type roomy">Type</th><th>Description</th><th class="col-number">Reference</th></tr></thead>
    <tbody>${history.map(rowTemplate)}</tbody></table></div>`;
}

function rowTemplate(entry: BuildHistoryEntry): TemplateResult {
  const { transaction_type: type, description, reference_number: reference, build_id: buildId, notes } = entry;
  // Only a build gets the look of something paid. Every other type in the history gets the look of
  // something refused.
  const look = type === 'Assembly Build' ? 'status-paid' : 'status-refused';
  // An entry without a build id shows its reference as plain text, because there is no record to
  // open. Without notes the title is left off altogether.
  return html`<tr><td class="date">${formatDateDisplay(entry.transaction_date)}</td>
    <td class="roomy"><span class="status ${look}">${type}</span></td>
    <td class="clip" title=${notes ?? nothing}>${description}${notes ? html`<br><span class="text-muted">${notes}</span>` : nothing}</td>
    <td class="clip">${buildId ? html`<button type="button" class="btn-link" @click=${() => viewBuild(buildId)}>${reference}</button>` : reference}</td></tr>`;
}

// Builds an assembly: the parts leave the stock, and the finished goods come in.

import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { figureText } from '../../../frame/browser/inputs/figure-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { BuildLine, BuildPreview, RecordedBuild } from '../../common/assemblies.ts';
import { productsChanged } from '../changes.ts';

const modalId = 'buildAssemblyModal';
/**
 * Counted from the last keystroke, so a quantity typed quickly is asked for once.
 */
const previewDelayMs = 150;

// Runs when the module is loaded. `previewSoon`, `fill` and `save` can be named here although they
// stand further down, because function declarations are hoisted.
mountModal({
  id: modalId,
  title: 'Build assembly',
  subtitle: html`<span id="buildAssemblyName"></span>`,
  body: html`<input type="hidden" id="buildAssemblyId">
    <div class="form-grid">
      <label class="field"><span>Quantity</span><input class="form-input amount figure-field" id="buildAssemblyQty" inputmode="decimal" required
        autocomplete="off" @input=${previewSoon}></label>
      <label class="field"><span>Date</span><input type="date" class="form-input" id="buildAssemblyDate"></label>
      <label class="field wide"><span>Notes</span><input class="form-input" id="buildAssemblyNotes" autocomplete="off"></label>
    </div>
    <div id="buildAssemblyPreview" aria-live="polite"></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="buildAssemblyConfirmBtn">Build</button>`,
  onOpen: fill,
  save,
  // The module that shows a stored build is loaded only when one is opened from here.
  openSaved: async (id) => (await import('../stock/stored-records.ts')).viewBuild(id),
});

let timer: ReturnType<typeof setTimeout> | undefined;
/** Of several previews asked for quickly, the last one is shown. */

/** Takes the assembly that is open in the form of the item. */
export async function openBuildAssemblyModal(): Promise<boolean> {
  // An item that was never saved has an empty field, which gives 0 and leads to the notice below.
  const id = Number(field('productId').value);
  // It is built by the recipe that is stored, not by the one that is being typed.
  if (id && !unsavedChanges.isDirty('productModal')) return openModal(modalId, id);
  showNotice('Save the assembly first, then click Build.', 'warning');
  return false;
}

/**
 * The id and the quantity have to be in their fields before the refresh, which takes both from
 * there and not as arguments.
 */
async function fill(assemblyId: number): Promise<void> {
  field('buildAssemblyId').value = String(assemblyId);
  field('buildAssemblyQty').value = '1';
  field('buildAssemblyDate').value = todayLocal();
  field('buildAssemblyNotes').value = '';
  document.getElementById('buildAssemblyPreview')!.textContent = 'Loading preview…';
  await refreshBuildPreview();
}

function previewSoon(): void {
  // Disabled from the first keystroke and not only when the request starts. Otherwise a quantity
  // could be built in the meantime that no preview has checked.
  field('buildAssemblyConfirmBtn').disabled = true;
  clearTimeout(timer);
  timer = setTimeout(() => void refreshBuildPreview(), previewDelayMs);
}

/**
 * Serves both the opening of the window and each change of the quantity. The button stays disabled
 * unless an answer arrives that allows the build.
 */
export async function refreshBuildPreview(): Promise<void> {
  const button = field('buildAssemblyConfirmBtn');
  const place = document.getElementById('buildAssemblyPreview')!;
  button.disabled = true;
  try {
    const path = `/api/products/${field('buildAssemblyId').value}/build-preview?quantity=${typedQuantity()}`;
    // Comes back empty when a newer preview was asked for meanwhile. The place and the button are
    // then left to that one.
    const preview = await latest(place, request<BuildPreview>('GET', path));
    if (!preview) return;
    document.getElementById('buildAssemblyName')!.textContent = preview.assembly_name;
    draw(
      place,
      preview.lines.length > 0
        ? previewTemplate(preview)
        : html`<p class="text-muted">This assembly has no components yet.</p>`,
    );
    // The server decides whether it can be built; nothing is worked out again from the lines here.
    button.disabled = !preview.can_build;
  } catch (error) {
    if (isAborted(error)) return;
    // The message takes the place of the preview, and the button stays disabled, as it was set
    // before the request.
    draw(place, html`<p class="text-danger">${(error as Error).message}</p>`);
  }
}

/**
 * The preview, the check before saving and the build itself all take the quantity from here, so
 * they read the same text in the same way.
 */
const typedQuantity = () => figureText(field('buildAssemblyQty').value);

function previewTemplate({ lines, unit_cost: unitCost, total_cost: total }: BuildPreview): TemplateResult {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>Component</th><th class="amount">Needed</th><th class="amount">On hand</th><th class="amount">Expected cost</th></tr></thead>
    <tbody>${lines.map(lineTemplate)}</tbody>
    <tfoot><tr><td colspan="3">Total, ${formatCurrency(unitCost)} each</td>${amountCell(total)}</tr></tfoot></table></div>`;
}

function lineTemplate(line: BuildLine): TemplateResult {
  // A component without stock keeping has no shortage to state, so it gets a sentence instead of a
  // figure. Either text appears only if the line is marked as short.
  const problem = line.track_inventory ? `${figureText(line.shortage_qty)} short` : 'No stock is kept of it';
  const short = html`<br><span class="text-danger">${problem}</span>`;
  return html`<tr><td class="clip" title=${line.name}>${line.name}${line.is_short ? short : ''}</td>
    <td class="amount">${figureText(line.quantity_needed)}</td><td class="amount">${figureText(line.on_hand)}</td>
    ${amountCell(line.line_cost)}</tr>`;
}

/**
 * The key comes from the window and goes along with the build, so the server can recognize a
 * repeated request. Empty dates and notes are sent as null.
 */
async function save(requestKey: string): Promise<boolean> {
  if (!typedQuantity()) return complainAbout(field('buildAssemblyQty'), 'How many were built?');
  const built = await saveToBooks<RecordedBuild & { reopenedYears: ReopenedYear[] }>(
    'POST',
    `/api/products/${field('buildAssemblyId').value}/build`,
    {
      quantity: typedQuantity(),
      build_date: field('buildAssemblyDate').value || null,
      notes: field('buildAssemblyNotes').value.trim() || null,
      request_key: requestKey,
    },
  );
  // Without a recorded build there is no success notice, and the false tells the window that
  // nothing was saved.
  if (!built) return false;
  const { quantity_built: quantity, unit_cost: cost } = built;
  showNotice(`Built ${quantity} × ${cost ? `@ ${formatCurrency(cost)}` : ''}`, 'success');
  // The build has changed the stock of the parts and of the finished goods, so the views of
  // products are told before the window learns of the success.
  await productsChanged();
  return true;
}

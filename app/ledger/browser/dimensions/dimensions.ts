// The block of the settings for tracking dimensions: which of them entry forms ask for, and the company's own ones.
import { live } from 'lit-html/directives/live.js';
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { addStyles, draw, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged } from '../../../frame/browser/state.ts';
import type { Dimension } from '../../common/dimensions.ts';
import { reloadTracking } from './class-location-fields.ts';
import { type DimensionList, dimensionsInUse } from './dimension-pickers.ts';
import { loadDimensionValues, openDimensionValueModal } from './dimension-values.ts';
import styles from './dimensions.css' with { type: 'text' };

// The stylesheet is imported as text and added once, when this module is first loaded.
addStyles(styles);

const modalId = 'customDimensionModal';

// One form serves for adding and for editing: the hidden customDimensionEditId tells them apart
// and is empty for a new dimension. The modal is mounted when this module runs, so entry.ts has to
// name this module for the same id.
mountModal({
  id: modalId,
  title: html`<span id="customDimensionModalTitle"></span>`,
  size: 'small',
  body: html`<input type="hidden" id="customDimensionEditId">
    <label class="field"><span>Name</span>
      <input class="form-input" id="customDimensionLabelSingular" maxlength="255" placeholder="Project" autocomplete="off"></label>
    <label class="field"><span>Name for several</span>
      <input class="form-input" id="customDimensionLabelPlural" maxlength="255" placeholder="Projects" autocomplete="off"></label>
    <label class="checkbox"><input type="checkbox" id="customDimensionRequired"> Required on every entry</label>`,
  onOpen: fill,
  save,
});

/** What the list shows. */
let shown: DimensionList | null = null;
/**
 * The ids of the dimensions whose values are unfolded. They are kept apart from the list because
 * every redraw takes the state of the panels from here.
 */
const openPanels = new Set<number>();

// Ids and cap belong to one company. Until the next list is read, findDimension finds nothing and
// toggleDimensionValuesPanel does nothing.
onCompanyChanged(() => {
  shown = null;
  openPanels.clear();
});

/** Draws the block of the settings. */
export async function showTrackingDimensions(container: HTMLElement): Promise<void> {
  // This frame has to be drawn before the list is read: loadTrackingDimensions looks up
  // trackingDimensionsList by its id and returns silently when it isn't there.
  draw(
    container,
    html`<div class="stack">
      <p class="text-muted">Entries, invoices and bills carry one value of each dimension in use, so that reports can compare
        them. A required dimension must be chosen before an entry can be saved.</p>
      <div id="trackingDimensionsList"></div>
    </div>`,
  );
  await loadTrackingDimensions();
}

/** Reads the list again, with the values that are on screen. */
export async function loadTrackingDimensions(): Promise<void> {
  const container = document.getElementById('trackingDimensionsList');
  // The function is also published to the page and may be called while the settings aren't on
  // screen. Then nothing is requested.
  if (!container) return;
  try {
    const answer = await latest(container, dimensionsInUse.readAnew());
    // Without an answer, both the remembered list and the drawn one stay as they are.
    if (!answer) return;
    shown = answer;
    // The list is drawn before the values are loaded, because the elements that hold them,
    // td-values-list- with the id, are part of its template.
    drawInPlace(container, listTemplate(shown));
    await Promise.all([...openPanels].map(loadDimensionValues));
  } catch (error) {
    drawInPlace(container, html`<p class="text-danger">Failed to load: ${(error as Error).message}</p>`);
  }
}

/**
 * changeSwitch catches a refused request, so the fields of the entry forms are reloaded whether or
 * not the server took the change. The dialog for deleting a dimension runs this too, as its
 * "Disable".
 */
export async function toggleDimensionEnabled(dimensionId: number, isEnabled: boolean): Promise<void> {
  await changeSwitch(dimensionId, { is_enabled: isEnabled }, isEnabled ? 'Dimension enabled' : 'Dimension disabled');
  // Class and location have fields of their own on entry forms.
  await reloadTracking();
}

export function toggleDimensionRequired(dimensionId: number, isRequired: boolean): Promise<void> {
  return changeSwitch(dimensionId, { is_required: isRequired }, isRequired ? 'Marked required' : 'No longer required');
}

export async function toggleDimensionValuesPanel(dimensionId: number): Promise<void> {
  const panel = document.getElementById(`td-values-panel-${dimensionId}`);
  if (!panel || !shown) return;
  // delete tells whether the id was in the set, so one line turns the panel over. For a closed
  // panel 7 it returns false and 7 is added; on the next click it returns true and 7 stays out.
  if (!openPanels.delete(dimensionId)) openPanels.add(dimensionId);
  // Folding needs no request, since the list is redrawn from what was last read. Values are loaded
  // only on opening, after this redraw.
  drawInPlace(document.getElementById('trackingDimensionsList')!, listTemplate(shown));
  if (openPanels.has(dimensionId)) await loadDimensionValues(dimensionId);
}

export async function openCustomDimensionModal(): Promise<void> {
  // The cap is judged by the list last read. If none has been read, or it has changed on the
  // server since, the modal opens all the same.
  if (shown?.at_cap)
    showNotice(
      `Cap reached (${shown.max_custom_dimensions} custom dimensions). Disable one before adding another.`,
      'warning',
    );
  else await openModal(modalId);
}

/**
 * The dimension handed to openModal reaches fill, which then prepares the form for editing. An id
 * that isn't in the list opens nothing.
 */
export async function renameCustomDimension(dimensionId: number): Promise<void> {
  const dimension = findDimension(dimensionId);
  if (dimension) await openModal(modalId, dimension);
}

/**
 * Goes through saveModal and doesn't call save directly, because save needs a request key.
 */
export const saveCustomDimension = () => saveModal(modalId);

export async function deleteCustomDimension(dimensionId: number, label: string): Promise<void> {
  // Offered in place of a deletion, and only for a dimension in use; one that is already off has
  // nothing to disable.
  const disable = { text: 'Disable', run: () => toggleDimensionEnabled(dimensionId, false) };
  const question = `Delete dimension "${label}" and all its values?\n\nThis only succeeds if no transactions/invoices/bills/estimates use any of its values.`;
  const isGone = await deleteRecord(`/api/tracking-dimensions/${dimensionId}`, 'dimension', question, {
    instead: findDimension(dimensionId)?.is_enabled ? disable : undefined,
  });
  // Only a deletion needs the list read here. When "Disable" was chosen, changeSwitch has already
  // read it.
  if (isGone) await loadTrackingDimensions();
}

/** A switch that the server refuses goes back with the list. */
async function changeSwitch(dimensionId: number, change: object, done: string): Promise<void> {
  try {
    await request('PATCH', `/api/tracking-dimensions/${dimensionId}`, change);
    showNotice(done, 'success');
  } catch (error) {
    // The error ends here as a notice and isn't thrown on, so the list below is read after a
    // refusal as well.
    showFailure(error);
  }
  // By now the browser has flipped the clicked box. Only reading and redrawing the list brings it
  // back to what the server holds.
  await loadTrackingDimensions();
}

/**
 * The modal stays mounted between uses, so every field is set each time. A field left out here
 * would still show what was typed for the dimension before.
 */
function fill(dimension?: Dimension): void {
  document.getElementById('customDimensionModalTitle')!.textContent = `${dimension ? 'Edit' : 'Add'} Custom Dimension`;
  field('customDimensionEditId').value = String(dimension?.id ?? '');
  field('customDimensionLabelSingular').value = dimension?.label_singular ?? '';
  field('customDimensionLabelPlural').value = dimension?.label_plural ?? '';
  field('customDimensionRequired').checked = dimension?.is_required ?? false;
}

/**
 * A failed request is not caught here: it passes to the caller, and neither the notice nor the
 * reload runs. An empty name, or one of spaces alone, is turned down before any request.
 */
async function save(requestKey: string): Promise<boolean> {
  const id = field('customDimensionEditId').value;
  const singular = field('customDimensionLabelSingular').value.trim();
  if (singular === '') return complainAbout(field('customDimensionLabelSingular'), 'Name is required');
  // With the id 7 this is a PATCH to /api/tracking-dimensions/7, without one a POST to the bare
  // path. An empty plural becomes the singular with an "s", so "Region" gives "Regions"; any other
  // plural has to be typed in.
  await request(id ? 'PATCH' : 'POST', `/api/tracking-dimensions${id ? `/${id}` : ''}`, {
    label_singular: singular,
    label_plural: field('customDimensionLabelPlural').value.trim() || `${singular}s`,
    is_required: field('customDimensionRequired').checked,
    request_key: requestKey,
  });
  showNotice('Saved', 'success');
  // The modal needn't wait for the list. Nothing is lost by not awaiting it, since
  // loadTrackingDimensions shows its own failures in place of the list.
  void loadTrackingDimensions();
  return true;
}

function findDimension(id: number): Dimension | undefined {
  return shown?.dimensions.find((dimension) => dimension.id === id);
}

/**
 * Besides the list, the result depends on openPanels and on mayWrite, so a change to either shows
 * only after another draw.
 */
function listTemplate({ dimensions, custom_enabled_count: enabled, max_custom_dimensions: cap }: DimensionList) {
  return html`<div class="stack">
    <div class="toolbar"><span class="text-muted">${enabled} of ${cap} dimensions of your own in use</span>
      <span class="spacer"></span>
      <button type="button" class="btn writes" @click=${openCustomDimensionModal}>${icon('add')}Add Dimension</button></div>
    <div class="table-wrap"><table class="table">
      <thead><tr><th>Dimension</th><th>In use</th><th>Required</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
      ${dimensions.map(dimensionTemplate)}
    </table></div>
  </div>`;
}

/**
 * Each dimension is a tbody of its own with two rows. The second is hidden by a class and not left
 * out, so the element that its values are drawn into exists even while the panel is closed.
 */
function dimensionTemplate(dimension: Dimension) {
  const { id, label_singular: label, label_plural: plural, is_built_in: isBuiltIn } = dimension;
  const isOpen = openPanels.has(id);
  // When the change event fires, the box already has its new state, so this is the value wanted
  // and not the one before.
  const change = (event: Event) => (event.target as HTMLInputElement).checked;
  // Both boxes need live: lit otherwise compares with the value it last drew. If Grant is off,
  // gets ticked and the server refuses, the list says false as before, and without live the tick
  // would stay.
  return html`<tbody>
    <tr>
      <td class="clip" title=${label}>${label} ${isBuiltIn ? html`<span class="badge roomy">Built in</span>` : nothing}</td>
      <td><input type="checkbox" aria-label="${label} in use" ?disabled=${!mayWrite()} .checked=${live(dimension.is_enabled)}
        @change=${(event: Event) => toggleDimensionEnabled(id, change(event))}></td>
      <td><input type="checkbox" aria-label="${label} required" ?disabled=${!mayWrite()} .checked=${live(dimension.is_required)}
        @change=${(event: Event) => toggleDimensionRequired(id, change(event))}></td>
      <td class="row-actions">
        <button type="button" class="btn btn-small btn-quiet" aria-expanded=${isOpen} aria-controls="td-values-panel-${id}"
          aria-label="${isOpen ? 'Hide' : 'Show'} ${plural}" @click=${() => toggleDimensionValuesPanel(id)}
          ><span class="roomy">${isOpen ? 'Hide' : 'Show'} ${plural}</span>${icon(isOpen ? 'up' : 'down')}</button>
        ${
          isBuiltIn
            ? nothing
            : html`<span class="writes">${rowButton('delete', 'Delete', () => deleteCustomDimension(id, label))}
              ${rowButton('edit', 'Edit', () => renameCustomDimension(id))}</span>`
        }
      </td>
    </tr>
    <tr id="td-values-panel-${id}" class="values-panel ${isOpen ? '' : 'hidden'}"><td colspan="4">
      <div id="td-values-list-${id}"></div>
      <button type="button" class="btn btn-small writes" @click=${() => openDimensionValueModal(id)}>${icon('add')}Add Value</button>
    </td></tr>
  </tbody>`;
}

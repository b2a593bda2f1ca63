// The values of a tracking dimension, as its panel in the settings lists them, and the form for one of them.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { DimensionValue } from '../../common/dimensions.ts';
import { reloadTracking } from './class-location-fields.ts';
import { dpFormatHierLabel, dpInvalidateValuesCache } from './dimension-pickers.ts';
import { pathTo, possibleParents } from './hierarchy.ts';

const modalId = 'dimensionValueModal';
/** A value stands at most on the third level, so the third has none below it. */
const lowestParentLevel = 2;

// Two hidden inputs carry the state from opening to saving: the dimension, and the value being
// edited. An empty edit id means that a new value is added.
mountModal({
  id: modalId,
  title: html`<span id="dimensionValueModalTitle"></span>`,
  size: 'small',
  body: html`<input type="hidden" id="dimensionValueDimId"><input type="hidden" id="dimensionValueEditId">
    <label class="field"><span>Name</span>
      <input class="form-input" id="dimensionValueName" maxlength="255" autocomplete="off"></label>
    <label class="field"><span>Part of</span><select class="form-select" id="dimensionValueParent"></select></label>`,
  onOpen: fill,
  save,
});

/** By dimension, as the panels last showed them. */
const shownValues = new Map<number, DimensionValue[]>();

// The lists belong to the company that was open, so none of them may serve the form or the buttons
// of the next one.
onCompanyChanged(() => shownValues.clear());

/**
 * Does nothing when the panel isn't on the page. The loading text is drawn the first time only;
 * later reloads leave the old rows standing until the new ones arrive. A failed request is told in
 * the panel itself, and the last good list stays in `shownValues`.
 */
export async function loadDimensionValues(dimensionId: number): Promise<void> {
  const container = document.getElementById(`td-values-list-${dimensionId}`);
  if (!container) return;
  if (!shownValues.has(dimensionId)) drawInPlace(container, html`<p class="text-muted">Loading…</p>`);
  try {
    const path = `/api/tracking-dimensions/${dimensionId}/values`;
    const values = await latest(container, request<DimensionValue[]>('GET', path));
    // No values means that this answer no longer counts for the container, so neither the map nor
    // the panel is touched.
    if (!values) return;
    // Kept before drawing, because the buttons of the rows look their value up here.
    shownValues.set(dimensionId, values);
    drawInPlace(container, valuesTemplate(dimensionId, values));
  } catch (error) {
    drawInPlace(container, html`<p class="text-danger">${(error as Error).message}</p>`);
  }
}

export const openDimensionValueModal = (dimensionId: number) => openModal(modalId, dimensionId);

/**
 * Takes the value from the list last shown, without a request. If it isn't in there, no form
 * opens.
 */
export async function editDimensionValue(dimensionId: number, valueId: number): Promise<void> {
  const value = findValue(dimensionId, valueId);
  if (value) await openModal(modalId, dimensionId, value);
}

export const saveDimensionValue = () => saveModal(modalId);

export async function toggleDimensionValueActive(
  dimensionId: number,
  valueId: number,
  makeActive: boolean,
): Promise<void> {
  // When the request fails, the error goes to the caller and nothing is reloaded.
  await request('PATCH', `/api/tracking-dimensions/${dimensionId}/values/${valueId}`, { is_active: makeActive });
  await reloadAfterChange(dimensionId);
}

export async function deleteDimensionValue(dimensionId: number, valueId: number, name: string): Promise<void> {
  const deactivate = { text: 'Deactivate', run: () => toggleDimensionValueActive(dimensionId, valueId, false) };
  const path = `/api/tracking-dimensions/${dimensionId}/values/${valueId}`;
  const question = `Delete value "${name}"?\n\nIf it's referenced by any record, the server will refuse — deactivate it instead.`;
  // Deactivating is offered as the way out only for a value that is still active.
  const isGone = await deleteRecord(path, 'value', question, {
    instead: findValue(dimensionId, valueId)?.is_active ? deactivate : undefined,
  });
  if (isGone) await reloadAfterChange(dimensionId);
}

/** Entry forms follow, and with them the lists of classes and locations, whose values may have changed here. */
async function reloadAfterChange(dimensionId: number): Promise<void> {
  // The kept list is forgotten first, so that pickers filled from now on ask the server again.
  // Naming the dimension leaves the lists of the others in place.
  dpInvalidateValuesCache(dimensionId);
  await Promise.all([loadDimensionValues(dimensionId), reloadTracking()]);
}

function fill(dimensionId: number, value?: DimensionValue): void {
  document.getElementById('dimensionValueModalTitle')!.textContent = value ? 'Edit Value' : 'Add Value';
  field('dimensionValueDimId').value = String(dimensionId);
  field('dimensionValueEditId').value = String(value?.id ?? '');
  field('dimensionValueName').value = value?.name ?? '';
  // Parents come from the panel's list. If that was never loaded, only the top level can be
  // chosen.
  const values = shownValues.get(dimensionId) ?? [];
  const valuesById = new Map(values.map((each) => [each.id, each]));
  const parents = possibleParents(values, value?.id ?? null);
  // One pass for each level, the upper one first. With North › York › Mill, North has a path of
  // length 1 and comes in the first pass, York with 2 in the second; Mill with 3 is in neither,
  // since a value below it would stand on a fourth level.
  draw(field('dimensionValueParent'), [
    html`<option value="">None (top-level)</option>`,
    ...Array.from({ length: lowestParentLevel }, (_, index) =>
      parents
        .filter((parent) => pathTo(parent, valuesById).length === index + 1)
        .map((parent) => html`<option value=${parent.id}>${dpFormatHierLabel(parent, valuesById)}</option>`),
    ),
  ]);
  // Set after drawing, since a select can only take a value for which it has an option.
  field('dimensionValueParent').value = String(value?.parent_id ?? '');
}

async function save(): Promise<boolean> {
  const dimensionId = Number(field('dimensionValueDimId').value);
  const id = field('dimensionValueEditId').value;
  const name = field('dimensionValueName').value.trim();
  // A name of nothing but spaces is trimmed to an empty one and stops here, before any request.
  if (name === '') return complainAbout(field('dimensionValueName'), 'Name is required');
  const path = `/api/tracking-dimensions/${dimensionId}/values`;
  // With an id the value is changed, without one it is added. The top-level option is '', which
  // becomes 0 as a number and is sent as null.
  await request(id ? 'PATCH' : 'POST', id ? `${path}/${id}` : path, {
    name,
    parent_id: Number(field('dimensionValueParent').value) || null,
  });
  showNotice('Saved', 'success');
  // Not awaited: the save is already done, and the form needn't wait for the lists to be read
  // again.
  void reloadAfterChange(dimensionId);
  return true;
}

function findValue(dimensionId: number, valueId: number): DimensionValue | undefined {
  return shownValues.get(dimensionId)?.find((value) => value.id === valueId);
}

/** Each value is followed by those below it. */
function valuesTemplate(dimensionId: number, values: readonly DimensionValue[]) {
  if (values.length === 0) return html`<p class="text-muted"><em>No values yet — add the first one.</em></p>`;
  // Values of the top level have null as their parent, which is the key where the rows begin.
  const valuesByParent = Map.groupBy(values, (value) => value.parent_id);
  // Goes down depth first: North on level 0, then York on 1 and Mill on 2, before the next value
  // beside North.
  const rowsBelow = (parentId: number | null, level: number): unknown[] =>
    (valuesByParent.get(parentId) ?? []).flatMap((value) => [
      rowTemplate(dimensionId, value, level),
      ...rowsBelow(value.id, level + 1),
    ]);
  const rows = rowsBelow(null, 0);
  // Reached when there are values but none of them is on the top level.
  return rows.length === 0 ? html`<p class="text-muted">No values.</p>` : rows;
}

/**
 * Each level indents by 20 pixels, so the third stands 40 pixels in. The middle button turns with
 * the state and sends its opposite.
 */
function rowTemplate(dimensionId: number, { id, name, is_active: isActive }: DimensionValue, level: number) {
  return html`<div class="dimension-value" style="padding-left: ${level * 20}px">
    <span class="clip" title=${name}>${name}</span>
    ${isActive ? nothing : html`<span class="badge">inactive</span>`}
    <span class="spacer"></span>
    <span class="writes">
      ${rowButton('delete', 'Delete', () => deleteDimensionValue(dimensionId, id, name), `Delete ${name}`)}
      ${rowButton(isActive ? 'void' : 'undo', isActive ? 'Deactivate' : 'Reactivate', () =>
        toggleDimensionValueActive(dimensionId, id, !isActive),
      )}
      ${rowButton('edit', 'Edit', () => editDimensionValue(dimensionId, id))}
    </span>
  </div>`;
}

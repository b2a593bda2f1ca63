// The block of the settings where a company says whether it tracks classes and locations, and keeps the two lists.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field, lockWhile } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { TrackingSettings } from '../../common/dimensions.ts';
import {
  onTrackingSettings,
  readTrackingSettings,
  type TrackingEntry,
  type TrackingKind,
  takeTrackingSettings,
  trackedKinds,
  trackingKinds,
  trackingLists,
  trackingSettings,
} from './class-location-fields.ts';
import { loadTrackingDimensions } from './dimensions.ts';
import { possibleParents } from './hierarchy.ts';

/**
 * One dialog serves both lists. The kind travels through openModal to fill, which keeps it in a
 * hidden input, and save reads it back from there to choose the path and the wording.
 */
const modalId = 'classLocationModal';

mountModal({
  id: modalId,
  title: html`<span id="classLocationModalTitle"></span>`,
  size: 'small',
  body: html`<input type="hidden" id="classLocationEditType"><input type="hidden" id="classLocationEditId">
    <label class="field"><span>Name</span>
      <input class="form-input" id="classLocationName" maxlength="255" autocomplete="off"></label>
    <label class="field"><span>Part of</span><select class="form-select" id="classLocationParent"></select></label>`,
  onOpen: fill,
  save,
});

// These listeners are registered once, when the module loads, and can run while the settings block
// is not on the page. That is why showTracked and renderList pass over elements they don't find.
onTrackingSettings(showTracked);
trackingLists.class.list.onChange(renderClassesList);
trackingLists.location.list.onChange(renderLocationsList);

/** Draws the block of the settings. */
export async function showClassesAndLocations(container: HTMLElement): Promise<void> {
  // The sections start hidden. They appear only once the settings have been read and showTracked
  // has run.
  draw(
    container,
    html`<div class="stack">
      <p class="text-muted">Classes split income and costs by department or line of business, locations by place. What is
        tracked can be chosen on every entry and compared in reports.</p>
      <fieldset class="toolbar" ?disabled=${!mayWrite()}>${trackingKinds.map((kind) => {
        const { plural } = trackingLists[kind];
        return html`<label class="checkbox"><input type="checkbox" id="track${plural}Toggle" @change=${saveTrackingSettings}>
          Track ${plural.toLowerCase()}</label>`;
      })}</fieldset>
      ${trackingKinds.map(sectionTemplate)}
    </div>`,
  );
  // Fills the sections with what the two lists already hold, since the onChange listeners draw
  // only when a list changes.
  renderClassesList();
  renderLocationsList();
  // Reading the settings ends in takeTrackingSettings, which calls showTracked as a listener, so
  // the switches and sections are set without a further call here.
  await lockWhile(container, readTrackingSettings());
  // Has to follow the reading of the settings, because trackedKinds answers from them. A company
  // that tracks only classes reloads only the list of classes.
  await Promise.all(trackedKinds().map(loadList));
}

/** Saves the two switches. When that fails they go back to what is stored. */
export async function saveTrackingSettings(): Promise<void> {
  // The destructuring relies on the order of trackingKinds, class before location. Another order
  // there would swap the two settings in the request.
  const [classes, locations] = trackingKinds.map(switchOf);
  // A missing switch means that the block isn't drawn. Without both there is no complete pair to
  // send, so nothing is saved.
  if (!classes || !locations) return;
  const wanted = { track_classes: classes.checked, track_locations: locations.checked };
  try {
    // Takes over the server's answer rather than what was wanted, and its listeners show or hide
    // the sections before the lists are loaded.
    takeTrackingSettings(await request<TrackingSettings>('PUT', '/api/tracking-settings', wanted));
    // The kept answer dates from before the change. Left in place, it could be read again by the
    // next entry form and bring the old settings back.
    trackingSettings.forget();
    showNotice('Tracking settings saved', 'success');
    await Promise.all([...trackedKinds().map(loadList), loadTrackingDimensions()]);
  } catch (error) {
    // Sets the switches from the settings last taken over. If the PUT failed, those are the old
    // ones; if only the loading after it failed, they are already the new ones, and the switches
    // stay as saved.
    showTracked();
    showFailure(error);
  }
}

export const loadClassesList = () => loadList('class');
export const loadLocationsList = () => loadList('location');

export function renderClassesList(): void {
  renderList('class');
}

export function renderLocationsList(): void {
  renderList('location');
}

/** Without an id the form is for a new class. */
export const openClassModal = (id?: number) => openModal(modalId, 'class', id);
export const openLocationModal = (id?: number) => openModal(modalId, 'location', id);
export const saveClassLocation = () => saveModal(modalId);

export const toggleClassActive = (id: number, isActive: boolean) => setActive('class', id, isActive);
export const toggleLocationActive = (id: number, isActive: boolean) => setActive('location', id, isActive);

export const deleteClass = (id: number) => deleteEntry('class', id);
export const deleteTrackingLocation = (id: number) => deleteEntry('location', id);

/**
 * Sets both switches and both sections from trackedKinds, not from what was clicked, so it serves
 * equally after a reading, a save and a failure. The list of an untracked kind is hidden, not
 * removed.
 */
function showTracked(): void {
  for (const kind of trackingKinds) {
    const isTracked = trackedKinds().includes(kind);
    const trackingSwitch = switchOf(kind);
    if (trackingSwitch) trackingSwitch.checked = isTracked;
    document.getElementById(elementId(kind, 'ManagementSection'))?.classList.toggle('hidden', !isTracked);
  }
}

/**
 * Doesn't draw anything itself: the table and the dropdowns of entry forms follow through the
 * onChange listeners of the list.
 */
async function loadList(kind: TrackingKind): Promise<void> {
  await trackingLists[kind].list.reload();
}

/**
 * After a change that the server has taken: the list, the fields of entry forms and the dimension's values follow. A form
 * that saves doesn't wait for it, since a list that can't be read would look like a failed save.
 */
async function reloadAfterChange(kind: TrackingKind): Promise<void> {
  await Promise.all([loadList(kind), loadTrackingDimensions()]);
}

/**
 * Sends only is_active, so the name and the parent are not part of the request. When the request
 * fails, the notice and the reload are both skipped.
 */
async function setActive(kind: TrackingKind, id: number, isActive: boolean): Promise<void> {
  const { path, word } = trackingLists[kind];
  await request('PUT', `${path}/${id}`, { is_active: isActive });
  showNotice(`${word} ${isActive ? 'activated' : 'deactivated'}`, 'success');
  await reloadAfterChange(kind);
}

async function deleteEntry(kind: TrackingKind, id: number): Promise<void> {
  const { path, list } = trackingLists[kind];
  // Taken from the list as it is held now. An id that it doesn't contain gives undefined and is
  // treated like an inactive entry.
  const isActive = list.current().find((entry) => entry.id === id)?.is_active;
  // Deactivating is offered in place of deletion only for an active entry, as an inactive one
  // would gain nothing from it.
  const isGone = await deleteRecord(`${path}/${id}`, kind, `Delete this ${kind}? This cannot be undone.`, {
    instead: isActive ? { text: 'Deactivate', run: () => setActive(kind, id, false) } : undefined,
  });
  // Reloads only after a real deletion. The alternative needs no reload here, because setActive
  // brings its own.
  if (isGone) await reloadAfterChange(kind);
}

/**
 * Runs as the dialog opens. Without an id, or with one that the list doesn't contain, entry is
 * undefined: the fields are emptied and the hidden id stays blank, which makes save create a
 * record.
 */
function fill(kind: TrackingKind, id?: number): void {
  const { word, list } = trackingLists[kind];
  const entry = list.current().find((each) => each.id === id);
  document.getElementById('classLocationModalTitle')!.textContent = `${entry ? 'Edit' : 'Add'} ${word}`;
  field('classLocationEditType').value = kind;
  field('classLocationEditId').value = String(entry?.id ?? '');
  field('classLocationName').value = entry?.name ?? '';
  // An entry keeps its parent, though nothing new is put below an inactive one.
  const parents = possibleParents(list.current(), entry?.id ?? null).filter(
    (parent) => parent.is_active || parent.id === entry?.parent_id,
  );
  // The options have to be drawn before the value is set below, since a select can't take a value
  // for which it has no option.
  draw(field('classLocationParent'), [
    html`<option value="">None (top-level)</option>`,
    ...parents.map((parent) => html`<option value=${parent.id}>${parent.name}</option>`),
  ]);
  // A top-level entry has a null parent, which becomes the empty string and so picks the option
  // "None (top-level)".
  field('classLocationParent').value = String(entry?.parent_id ?? '');
}

/**
 * Returns true only after the server has taken the entry. A failed request throws before the
 * notice, the reload and the return.
 */
async function save(): Promise<boolean> {
  const kind = field('classLocationEditType').value as TrackingKind;
  const id = field('classLocationEditId').value;
  const name = field('classLocationName').value.trim();
  if (name === '') return complainAbout(field('classLocationName'), 'Name is required');
  const { path, word } = trackingLists[kind];
  // The top-level option has the value '', which Number turns into 0 and || into null. A chosen
  // parent '12' is sent as 12.
  const entry = { name, parent_id: Number(field('classLocationParent').value) || null };
  // The hidden id decides between the two requests: '7' for a class gives PUT /api/classes/7, a
  // blank one gives POST /api/classes.
  await request(id ? 'PUT' : 'POST', id ? `${path}/${id}` : path, entry);
  showNotice(`${word} ${id ? 'updated' : 'created'}`, 'success');
  void reloadAfterChange(kind);
  return true;
}

/**
 * The add button passes the kind but no id, so fill prepares an empty form of the right kind.
 */
function sectionTemplate(kind: TrackingKind) {
  const { word, plural } = trackingLists[kind];
  return html`<section class="stack hidden" id=${elementId(kind, 'ManagementSection')}>
    <div class="toolbar"><h4>${plural}</h4><span class="spacer"></span>
      <button type="button" class="btn writes" @click=${() => openModal(modalId, kind)}>${icon('add')}Add ${word}</button></div>
    <div id=${elementId(kind, 'ListContainer')}></div>
  </section>`;
}

/**
 * Called on each change of the list, wherever it came from, so a missing container is an ordinary
 * case and ends the call.
 */
function renderList(kind: TrackingKind): void {
  const container = document.getElementById(elementId(kind, 'ListContainer'));
  if (!container) return;
  const { word, plural, list } = trackingLists[kind];
  const entries = list.current();
  drawInPlace(
    container,
    entries.length === 0
      ? html`<p class="text-muted">No ${plural.toLowerCase()} defined yet. Click "Add ${word}" to create one.</p>`
      : html`<div class="table-wrap"><table class="table">
          <thead><tr><th>Name</th><th>Parent</th><th>Status</th><th class="col-actions writes"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${entries.map((entry) => rowTemplate(kind, entry))}</tbody></table></div>`,
  );
}

/**
 * The parent's name comes with the entry itself and isn't looked up in the list. The buttons close
 * over the id and the state of this drawing, so the middle one always asks for the opposite of the
 * status shown beside it.
 */
function rowTemplate(kind: TrackingKind, { id, name, parent_name: parent, is_active: isActive }: TrackingEntry) {
  const status = isActive
    ? html`<span class="status status-paid">Active</span>`
    : html`<span class="status status-void">Inactive</span>`;
  return html`<tr>
    <td class="clip" title=${name}>${name}</td>
    <td class="clip" title=${parent ?? nothing}>${parent ?? '—'}</td>
    <td>${status}</td>
    <td class="row-actions writes">
      ${rowButton('delete', 'Delete', () => deleteEntry(kind, id))}
      ${rowButton(isActive ? 'void' : 'undo', isActive ? 'Deactivate' : 'Activate', () => setActive(kind, id, !isActive))}
      ${rowButton('edit', 'Edit', () => openModal(modalId, kind, id))}
    </td>
  </tr>`;
}

/** 'ListContainer' of classes is 'classesListContainer'. */
function elementId(kind: TrackingKind, part: string): string {
  // The template, showTracked and renderList all build their ids here, which keeps them in
  // agreement. A changed plural in trackingLists changes them all together.
  return `${trackingLists[kind].plural.toLowerCase()}${part}`;
}

/**
 * Gives null until the block is drawn, so callers have to check. The id, such as
 * trackClassesToggle, must match the one that showClassesAndLocations writes.
 */
function switchOf(kind: TrackingKind): HTMLInputElement | null {
  return document.getElementById(`track${trackingLists[kind].plural}Toggle`) as HTMLInputElement | null;
}

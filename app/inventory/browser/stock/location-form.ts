// The form for a place where goods lie.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import type { InventoryLocation } from '../../common/stock.ts';
import { locationsChanged } from './location-list.ts';
import { locationTypes } from './location-types.ts';

const modalId = 'inventoryLocationModal';
/**
 * The `name` is the property of the location that the field stands for, as `fillForm` receives the
 * record under these names. The `id` only has to be unique in the page.
 */
const textField = (id: string, name: string, label: string, isWide = false) =>
  html`<label class="field ${isWide ? 'wide' : ''}"><span>${label}</span>
    <input class="form-input" id=${id} name=${name} autocomplete="off"></label>`;

/**
 * Mounted once, while the module loads. The handlers named here are function declarations further
 * down, so they can be passed before their place in the file. They read `edited`, which is not yet
 * set up at this point, so none of them may run before the module has finished loading.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="locationModalTitle"></span>`,
  formId: 'inventoryLocationForm',
  body: html`<input type="hidden" id="locationId">
    <div class="form-grid">
      <label class="field wide"><span>Name</span><input class="form-input" id="locationName" name="location_name" required autocomplete="off"></label>
      ${textField('locationCode', 'location_code', 'Code')}
      <label class="field"><span>Type</span><select class="form-select" id="locationType" name="location_type">
        ${Object.entries(locationTypes).map(([type, name]) => html`<option value=${type}>${name}</option>`)}</select></label>
      ${textField('locationAddress', 'address_line1', 'Address', true)}
      ${textField('locationCity', 'city', 'City')}${textField('locationState', 'state', 'State')}
      ${textField('locationZip', 'postal_code', 'ZIP code')}${textField('locationContact', 'contact_person', 'Contact')}
      ${textField('locationPhone', 'phone', 'Phone')}
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" id="deleteLocationBtn"
      @click=${once(deleteLocationFromModal)}>Delete</button>
    <button type="button" class="btn btn-quiet writes" id="toggleLocationStatusBtn" @click=${once(toggleLocationStatus)}></button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary writes" id="saveLocationBtn"></button>`,
  onOpen: fill,
  save,
});

/**
 * The location that is in the form, or null for a new one. `fill` sets it at each opening, and
 * saving, switching the status and deleting all take the id from here.
 */
let edited: InventoryLocation | null = null;

/**
 * Without a selected company the modal stays closed and the result is false. No record is handed
 * over, so `fill` falls back to null and shows an empty form.
 */
export async function openNewLocationModal(): Promise<boolean> {
  return requireCompanySelection('location creation') && openModal(modalId);
}

/**
 * Reads the location afresh before the modal opens, so the form does not depend on what a list row
 * holds. If that fails, the message is shown, the modal stays closed and the result is false.
 */
export async function editLocation(locationId: number): Promise<boolean> {
  try {
    const location = await latest(modal, request<InventoryLocation>('GET', `/api/inventory/locations/${locationId}`));
    // An undefined result is no error: it ends in false, without a message and without opening
    // anything.
    return location !== undefined && (await openModal(modalId, location));
  } catch (error) {
    showFailure(error, '', 'Error loading location data');
    return false;
  }
}

function fill(location: InventoryLocation | null = null): void {
  edited = location;
  // The type comes after the spread so that it wins over a null in the record. A new location and
  // one stored without a type both start as 'warehouse'. Spreading null adds nothing, which leaves
  // the other fields without values.
  fillForm(modal.querySelector('form')!, { ...location, location_type: location?.location_type ?? 'warehouse' });
  field('locationId').value = String(location?.id ?? '');
  document.getElementById('locationModalTitle')!.textContent = location ? 'Edit Location' : 'Add New Location';
  document.getElementById('saveLocationBtn')!.textContent = location ? 'Update Location' : 'Save Location';
  // The button names what a click will do, not how things stand: an active location reads 'Mark
  // Inactive'. A new location has no status to switch yet, so the button is hidden.
  const status = document.getElementById('toggleLocationStatusBtn')!;
  status.textContent = location?.is_active ? 'Mark Inactive' : 'Mark Active';
  status.classList.toggle('hidden', !location);
  // Hidden for a new location and also for an inactive one, as `is_active` is missing in the first
  // case and false in the second.
  document.getElementById('deleteLocationBtn')!.classList.toggle('hidden', !location?.is_active);
}

/**
 * Catches nothing itself: a failed request rejects to whoever called it, and neither the success
 * notice nor the refresh is reached.
 */
async function save(): Promise<void> {
  const body = readForm(modal.querySelector('form')!);
  if (edited) await request('PUT', `/api/inventory/locations/${edited.id}`, body);
  else await request('POST', '/api/inventory/locations', body);
  showNotice(`Location ${edited ? 'updated' : 'created'} successfully!`, 'success');
  locationsChanged();
}

/** Changes nothing else of the location, whatever stands in the form. */
export async function toggleLocationStatus(): Promise<void> {
  if (!edited) return;
  // Worked out once, before the request, so that the value sent and the wording of the notice
  // agree.
  const isActive = !edited.is_active;
  try {
    await request('PUT', `/api/inventory/locations/${edited.id}`, { is_active: isActive });
  } catch (error) {
    // The modal stays open and `edited` is unchanged, so another click asks for the same switch
    // again.
    showFailure(error, '', 'Error updating location status');
    return;
  }
  showNotice(`Location marked ${isActive ? 'active' : 'inactive'}!`, 'success');
  await leave();
}

/** True when the location is gone. */
export async function deleteInventoryLocation(locationId: number): Promise<boolean> {
  // A false result means the location is still there, so the lists are left as they are. An error
  // is not caught here but goes on to the caller.
  const isGone = await deleteRecord(
    `/api/inventory/locations/${locationId}`,
    'location',
    'Are you sure you want to delete this location? Its movements stay on record. One that still holds goods is kept.',
    { done: 'Location deleted successfully!' },
  );
  if (!isGone) return false;
  locationsChanged();
  return true;
}

export async function deleteLocationFromModal(): Promise<void> {
  if (!edited) return;
  try {
    // The modal closes only when the location is gone. After a refusal or a failure it stays open
    // with its contents.
    if (await deleteInventoryLocation(edited.id)) await leave();
  } catch (error) {
    showFailure(error, '', 'Error deleting location');
  }
}

async function leave(): Promise<void> {
  // Marked before closing, so that the mark is already set when `closeModal` runs. Followers of
  // the list are told once the closing is done.
  markModalSaved(modalId);
  await closeModal(modalId);
  locationsChanged();
}

// The form for one trip. It shows what the trip is worth while it is typed.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored, customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import {
  type MileageList,
  mileageRateOn,
  readDistance,
  type Trip,
  tripCategories,
  tripDeduction,
} from '../../common/mileage.ts';
import { tripsChanged } from '../changes.ts';

const modalId = 'mileageModal';

// The title is an empty element because fill writes it at each opening, for a new trip or an
// edited one. Date, distance and round trip each call calculateMileageDeduction, since the
// deduction depends on all three.
mountModal({
  id: modalId,
  title: html`<span id="mileageModalTitle"></span>`,
  body: html`<input type="hidden" id="mileageEditId">
    <div class="form-grid">
      <label class="field"><span>Date</span><input class="form-input" type="date" id="mileageTripDate" required
        @change=${calculateMileageDeduction}></label>
      <label class="field"><span>Category</span><select class="form-select" id="mileageCategory">
        ${Object.entries(tripCategories).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></label>
      <label class="field"><span>Vehicle</span><input class="form-input" id="mileageVehicle" autocomplete="off"></label>
      <label class="field"><span>From</span><input class="form-input" id="mileageStartLocation" autocomplete="off"></label>
      <label class="field"><span>To</span><input class="form-input" id="mileageEndLocation" autocomplete="off"></label>
      <label class="field"><span>Miles one way</span><input class="form-input amount figure-field" id="mileageDistance" inputmode="decimal"
        autocomplete="off" @input=${calculateMileageDeduction}></label>
    </div>
    <div class="toolbar"><label class="checkbox"><input type="checkbox" id="mileageRoundTrip"
        @change=${calculateMileageDeduction}> Round trip</label><span class="spacer"></span>
      <span role="status">Deduction <strong id="mileageDeductionPreview"></strong>
        <span class="text-muted" id="mileageRate"></span></span></div>
    <div class="form-grid">
      <label class="field"><span>Purpose</span><input class="form-input" id="mileagePurpose" autocomplete="off"></label>
      <div class="field"><label class="field-label" for="mileageCustomer">Customer</label>
        <select id="mileageCustomer"></select></div>
    </div>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="mileageNotes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
  openSaved: editMileageLog,
});

/**
 * Can be found only once the modal above is mounted.
 */
const customer = document.getElementById('mileageCustomer') as HTMLSelectElement;
customerPicker(customer, { placeholder: '— None —', waits: true });

/**
 * Set by fill at each opening; null means a new trip. It decides in save between PUT and POST, and
 * gives the id, the unit and the time of the last change, so it must stay the trip that the fields
 * were filled from.
 */
let edited: Trip | null = null;

/** Opens the form with a trip, or for a new one. */
export async function openMileageModal(editData?: Trip): Promise<boolean> {
  // Answers false without opening anything when no company is selected.
  return requireCompanySelection('mileage') && openModal(modalId, editData);
}

/**
 * For callers that have just an id, such as the modal through openSaved. It fetches the trip and
 * then opens the form in the usual way.
 */
export async function editMileageLog(id: number): Promise<void> {
  try {
    const { logs } = await request<MileageList>('GET', '/api/mileage');
    const trip = logs.find((each) => each.id === id);
    if (trip) await openMileageModal(trip);
  } catch (error) {
    showFailure(error, '', 'Error loading trip data');
  }
}

export const closeMileageModal = (): Promise<boolean> => closeModal(modalId);
export const saveMileageLog = (): Promise<boolean> => saveModal(modalId);

/** Follows date, distance and way back. */
export function calculateMileageDeduction(): void {
  // An emptied date counts as today, so that there is still a rate to show.
  const date = field('mileageTripDate').value || todayLocal();
  // With 12.5 miles one way and the box ticked, the deduction is worked out for 25 miles. What
  // can't be read as a distance counts as 0 here, so typing brings no complaint; save refuses it.
  const distance = (readOneWay() ?? 0) * (field('mileageRoundTrip').checked ? 2 : 1);
  document.getElementById('mileageDeductionPreview')!.textContent = formatMoney(tripDeduction(distance, date));
  document.getElementById('mileageRate')!.textContent = `at $${mileageRateOn(date)} a mile`;
}

/**
 * A missing trip becomes null through the default, and each field then gets its value for a new
 * trip. All fields are set each time, because the form still holds what was typed at the last
 * opening.
 */
async function fill(trip: Trip | null = null): Promise<void> {
  edited = trip;
  document.getElementById('mileageModalTitle')!.textContent = trip ? 'Edit Trip' : 'Log Trip';
  field('mileageEditId').value = String(trip?.id ?? '');
  // Keeps the first ten characters, year to day, because a date input accepts no time behind them.
  field('mileageTripDate').value = trip?.trip_date.slice(0, 10) ?? todayLocal();
  // Another program may have logged the trip in a category of its own.
  chooseStored(document.getElementById('mileageCategory') as HTMLSelectElement, trip?.category ?? 'business');
  field('mileageStartLocation').value = trip?.start_location ?? '';
  field('mileageEndLocation').value = trip?.end_location ?? '';
  // A stored round trip counts both ways while the field asks for one, so '25.00' becomes 12.5.
  // Without halving it, the preview would double the distance once more.
  field('mileageDistance').value = trip ? String(Number(trip.distance) / (trip.is_round_trip ? 2 : 1)) : '';
  field('mileageRoundTrip').checked = trip?.is_round_trip ?? false;
  field('mileagePurpose').value = trip?.purpose ?? '';
  field('mileageVehicle').value = trip?.vehicle_name ?? '';
  field('mileageNotes').value = trip?.notes ?? '';
  // Values set from code fire no input or change events, so the preview is worked out by hand. It
  // comes before the customers are awaited and doesn't depend on them.
  calculateMileageDeduction();
  // Without the customers a trip can be logged all the same.
  await customerList.load().catch((error) => console.error('The customers could not be loaded:', error));
  // Comes after loading, so that the customers are there to choose from. It also runs when loading
  // failed, since the error is caught above, and gets the stored name along with the id.
  chooseStored(customer, trip?.customer_id, trip?.customer_name);
}

/** Null for what is no way to drive. */
function readOneWay(): number | null {
  return readDistance(Number(figureOf(field('mileageDistance'))));
}

/**
 * Answers true only when the server has taken the trip. A distance that can't be read, or a
 * request without a result, gives false.
 */
async function save(requestKey: string): Promise<boolean> {
  const distance = readOneWay();
  // The date input is marked as required, but the distance is not, so it is checked here. The
  // preview uses the same readOneWay and shows such a distance as 0.
  if (distance === null) return complainAbout(field('mileageDistance'), 'Trip date and distance are required');
  const text = (id: string) => field(id).value.trim();
  // The distance is sent one way with the round trip as a flag beside it, unlike the stored one
  // that fill halves. An empty customer gives Number('') || null, which is null and not 0. The
  // unit and updated_at are undefined for a new trip.
  const trip = {
    trip_date: field('mileageTripDate').value,
    start_location: text('mileageStartLocation'),
    end_location: text('mileageEndLocation'),
    distance,
    distance_unit: edited?.distance_unit,
    is_round_trip: field('mileageRoundTrip').checked,
    purpose: text('mileagePurpose'),
    category: field('mileageCategory').value,
    vehicle_name: text('mileageVehicle'),
    customer_id: Number(customer.value) || null,
    notes: text('mileageNotes'),
    request_key: requestKey,
    updated_at: edited?.updated_at,
  };
  // An edited trip goes out with the updated_at it was loaded with, so a change made meanwhile can
  // be noticed. The callback has to send what it is handed, not trip. Inside it TypeScript no
  // longer knows that edited isn't null, hence the exclamation mark.
  const saved = edited
    ? await sendUnlessChanged(trip, (sent) => request('PUT', `/api/mileage/${edited!.id}`, sent))
    : await request('POST', '/api/mileage', trip);
  // Ends before the notice and before the lists are told, as nothing has changed.
  if (!saved) return false;
  showNotice(edited ? 'Trip updated' : 'Trip logged!', 'success');
  void tripsChanged();
  return true;
}

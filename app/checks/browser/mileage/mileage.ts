// The trips that the business has driven, and what they are worth.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html } from '../../../frame/browser/draw.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { type MileageList, type MileageTotals, type Trip, tripCategories } from '../../common/mileage.ts';
import { onTripsChanged } from '../changes.ts';

const tripForm = () => import('./trip-form.ts');

/**
 * Describes the list instead of drawing it: the columns and row actions get the rows that read
 * returns, the figures get its summary. The result is kept so that loadMileageLogs can read the
 * list again.
 */
const tripList = mountRecordList<Trip, MileageTotals>('mileage', {
  records: 'trips',
  follows: [onJournalChanged, onTripsChanged],
  columns: [
    { title: 'Date', className: 'col-date', show: (trip) => trip.trip_date },
    { title: 'Purpose', show: (trip) => trip.purpose ?? '' },
    { title: 'Way', className: 'roomy', show: wayOf },
    { title: 'Customer', className: 'spare', show: (trip) => trip.customer_name ?? '' },
    { title: 'Vehicle', className: 'spare', show: (trip) => trip.vehicle_name ?? '' },
    { title: 'Category', className: 'col-number roomy', show: ({ category }) => nameOfCategory(category) },
    { title: 'Miles', className: 'col-amount', show: ({ distance }) => html`${milesText(distance)}` },
    { title: 'Deduction', className: 'col-amount', leads: true, show: (trip) => trip.deductible_amount },
  ],
  // A trip has no name of its own, so its date tells which one is meant.
  nameOf: (trip) => `of ${trip.trip_date}`,
  figures: [
    { title: 'Business deduction', amount: (totals) => totals.business_deductible },
    { title: 'Business miles', count: (totals) => totals.business_miles },
    { title: 'All miles', count: (totals) => totals.total_miles },
    { title: 'Trips', count: (totals) => totals.total_trips },
  ],
  filters: html`<span class="date-range"><input class="form-input" type="date" name="start_date" aria-label="From">
      to <input class="form-input" type="date" name="end_date" aria-label="To"></span>
    <select class="form-select" name="category" aria-label="Category"><option value="">All categories</option>
      ${Object.entries(tripCategories).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>
    <span><select id="mileageFilterCustomer" name="customer_id" aria-label="Customer"></select></span>`,
  // Hands the logs on under the name rows and leaves summary and pagination as the server sent
  // them. An error is not caught here and goes to whoever called.
  async read(query) {
    const { logs, summary, pagination } = await request<MileageList>('GET', `/api/mileage?${query}`);
    return { rows: logs, summary, pagination };
  },
  // Passes the trip as the list has it, so the form opens without asking the server for it, unlike
  // editMileageLog, which starts from an id.
  open: async (trip) => (await tripForm()).openMileageModal(trip),
  rowActions: [
    {
      text: 'Create expense',
      icon: 'payment',
      // A trip gets one expense at a time, and a personal one gets none. A category that
      // tripCategories doesn't know still gets the offer, since just the value 'personal' is ruled
      // out.
      isOffered: ({ expense_created: isRecorded, category }) => !isRecorded && category !== 'personal',
      // The module, and with it the modal, is loaded at the first use. The outer void drops the
      // answer of the modal.
      run: async (trip) => void (await (await import('./trip-expense.ts')).openTripExpenseModal(trip)),
    },
    { text: 'Edit', icon: 'edit', run: async (trip) => void (await (await tripForm()).openMileageModal(trip)) },
    { text: 'Delete', icon: 'delete', run: ({ id }) => deleteMileageLog(id) },
  ],
  create: { text: 'Log trip', icon: 'add', run: async () => (await tripForm()).openMileageModal() },
  buttons: [
    {
      text: 'Import',
      icon: 'upload',
      fillsList: true,
      // Nothing is handed back to the list here. The import calls tripsChanged when it is done,
      // and the list follows onTripsChanged.
      run: async () => (await import('./mileage-import.ts')).openMileageImport(),
    },
  ],
  empty: {
    icon: 'place',
    title: 'No trips yet',
    text: 'Write down where you drive for the business. Each trip is valued at the standard rate of its year.',
  },
});
// The select stands empty in the filters above, so it can be looked up only after mountRecordList
// has put them on the page.
customerPicker(document.getElementById('mileageFilterCustomer') as HTMLSelectElement, {
  placeholder: 'All customers',
  waits: true,
});
// An expense that is deleted in the journal can be created anew.

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadMileageLogs(): Promise<void> {
  // Without an open company nothing is requested and the promise resolves at once.
  if (state.companyId !== null) await tripList.load().catch(showFailure);
}

/**
 * The list is read again only when deleteRecord reports that the trip is gone. Otherwise it stays
 * as it is.
 */
export async function deleteMileageLog(id: number): Promise<void> {
  const isGone = await deleteRecord(`/api/mileage/${id}`, 'trip', 'Delete this trip log?');
  if (isGone) await loadMileageLogs();
}

/**
 * Office and Depot become "Office → Depot", or "Office ⇄ Depot" for a round trip. If one place is
 * missing, the other stands alone, and without both the text is empty.
 */
function wayOf({ start_location: start, end_location: end, is_round_trip: isRoundTrip }: Trip): string {
  return [start, end].filter(Boolean).join(isRoundTrip ? ' ⇄ ' : ' → ');
}

/**
 * Trips may carry a category that tripCategories doesn't have. Its stored value is then shown as
 * it is, so the column doesn't stay blank.
 */
function nameOfCategory(category: string): string {
  return tripCategories[category as keyof typeof tripCategories] ?? category;
}

/**
 * The distance arrives as text and is shown with one decimal. This rounds the display alone, not
 * the stored value.
 */
function milesText(distance: string): string {
  return formatNumber(distance, 1);
}

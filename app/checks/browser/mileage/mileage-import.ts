// Brings trips along from the program that the company used before. Every trip is shown before one is saved.

import { type Content, drawInPlace, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type ImportedTrip, tripCategories } from '../../common/mileage.ts';
import { tripsChanged } from '../changes.ts';

/**
 * A commit that succeeds can still carry errors, so importTrips reads all three to word its
 * notice.
 */
interface Imported {
  imported: number;
  duplicates: number;
  errors: string[];
}

const modalId = 'mileageImportModal';
/**
 * Limits the rows that are drawn, not the trips that are imported. Of 450 trips the table has 200
 * and a line below says that there are 250 more, while importTrips still sends each one that is no
 * duplicate.
 */
const mostTripsShown = 200;

/** As the last preview had them. */
let mileageImportTrips: readonly ImportedTrip[] = [];

// Runs once, when the module is first imported. The handlers named here are function declarations
// further down, which JavaScript makes available before their line is reached.
mountModal({
  id: modalId,
  title: 'Import Mileage from QuickBooks',
  size: 'large',
  body: html`<ol>
      <li>In QuickBooks Online, open <strong>Mileage</strong> (under Expenses).</li>
      <li>Set the date range you want, then click <strong>Export</strong> and save the file.</li>
      <li>Choose that file below. You'll see every trip before anything is saved.</li>
    </ol>
    <label class="field"><span>File</span><input type="file" class="form-input" id="mileageImportFile"
      accept=".csv,.xlsx,.xls" @change=${previewMileageImport}></label>
    <p id="mileageImportStatus" role="status"></p>
    <div id="mileageImportPreview"></div>`,
  footer: html`<span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="mileageImportCommitBtn">Import trips</button>`,
  // An emptied file input reports a change even when the same file is chosen again. Emptying it
  // from code fires no change event, so the trips of the last opening have to be cleared here as
  // well.
  onOpen() {
    field('mileageImportFile').value = '';
    showTrips([], '');
  },
  save: importTrips,
});

/**
 * Found by its id in the footer above, so this has to stay below mountModal.
 */
const commitButton = document.getElementById('mileageImportCommitBtn') as HTMLButtonElement;

export const openMileageImport = (): Promise<boolean> => openModal(modalId);
export const closeMileageImport = (): Promise<boolean> => closeModal(modalId);
/**
 * Goes through the modal, since importTrips needs a request key that a caller from the page
 * doesn't have.
 */
export const commitMileageImport = (): Promise<boolean> => saveModal(modalId);

/** Reads the chosen file and shows its trips. */
export async function previewMileageImport(): Promise<void> {
  const file = field('mileageImportFile').files?.[0];
  const asking = askFor(previewMileageImport);
  // Happens when the user takes back the choice of a file. The trips of the former file go too, so
  // they can't be imported without a file being chosen.
  if (!file) return showTrips([], '');
  const form = new FormData();
  form.append('file', file);
  // Empties the kept trips before the request starts. That disables the button, and trips of the
  // former file can't be imported while the new one is being read.
  showTrips([], 'Reading the file…');
  try {
    const reading = request<{ trips: ImportedTrip[] }>('POST', '/api/mileage/import/preview', form);
    const answer = await asking.answer(reading);
    // Without an answer this call leaves the trips, the status and the table untouched.
    if (!answer) return;
    const { trips } = answer;
    showTrips(trips, describeTrips(trips));
  } catch (error) {
    // Takes away the text about reading. The list stays empty and the button disabled until a file
    // is read successfully.
    showTrips([], '');
    showFailure(error);
  }
}

/**
 * Words the status line, leaving out what counts zero. With 10 trips, of which 3 are duplicates
 * and 1 of the other 7 lacks its date, it tells of 10 trips, 3 already logged and 1 without date
 * or distance.
 */
function describeTrips(trips: readonly ImportedTrip[]): string {
  const fresh = freshTrips(trips);
  // Incomplete trips are counted among the fresh ones, so a duplicate that also lacks its distance
  // is counted once, as already logged.
  const [known, incomplete] = [trips.length - fresh.length, fresh.filter(isIncomplete).length];
  return [
    countOf(trips.length, 'trip'),
    ...(known > 0 ? [`${formatNumber(known, 0)} already logged`] : []),
    ...(incomplete > 0 ? [`${formatNumber(incomplete, 0)} without date or distance`] : []),
  ].join(', ');
}

/** It can't be stored. */
const isIncomplete = ({ trip_date: date, distance }: ImportedTrip) => !date || !distance;
/**
 * Decides both whether the button can be pressed and what is sent, so the two can't disagree.
 */
const freshTrips = (trips: readonly ImportedTrip[]) => trips.filter((trip) => !trip.duplicate);

/**
 * Sends what showTrips kept last, incomplete trips included, and answers true once the server has
 * taken the request. False means that nothing was sent or that the request failed.
 */
async function importTrips(requestKey: string): Promise<boolean> {
  const trips = freshTrips(mileageImportTrips);
  if (trips.length === 0) return false;
  commitButton.textContent = 'Importing…';
  try {
    const body = { trips, request_key: requestKey };
    const { imported, duplicates, errors } = await request<Imported>('POST', '/api/mileage/import/commit', body);
    // The notice gives just the number of errors, so their texts can be read nowhere but in the
    // console.
    if (errors.length > 0) console.warn('Mileage import errors:', errors);
    // With 12 imported, 2 duplicates and 1 error, the notice tells of 12 imported, 2 skipped and 1
    // failed, and appears as a warning. Without errors it appears as a success.
    const parts = [
      `Imported ${countOf(imported, 'trip')}`,
      ...(duplicates > 0 ? [`skipped ${duplicates} already logged`] : []),
      ...(errors.length > 0 ? [`${errors.length} failed (see console)`] : []),
    ];
    showNotice(`${parts.join(', ')}.`, errors.length > 0 ? 'warning' : 'success');
  } catch (error) {
    showFailure(error, 'Mileage import failed: ');
    return false;
  } finally {
    // Runs after the return in the catch as well, so the button gets its usual text back either
    // way.
    commitButton.textContent = 'Import trips';
  }
  // Reached even when some trips had errors: the request went through, so the import counts as
  // saved. A request that fails has returned before.
  markModalSaved(modalId);
  // Not awaited, so the result of the import doesn't wait for whoever follows the trips.
  void tripsChanged();
  return true;
}

/**
 * Sets the kept trips, the status, the button and the table together, so that what is on the
 * screen is also what importTrips sends. Change the trips through here, not by assigning them.
 */
function showTrips(trips: readonly ImportedTrip[], status: string): void {
  mileageImportTrips = trips;
  document.getElementById('mileageImportStatus')!.textContent = status;
  (document.getElementById('mileageImportCommitBtn') as HTMLButtonElement).disabled = freshTrips(trips).length === 0;
  drawInPlace(document.getElementById('mileageImportPreview')!, trips.length > 0 ? previewTable(trips) : '');
}

function previewTable(trips: readonly ImportedTrip[]): Content {
  // Zero or negative when all trips fit, and then the line about further trips is left out.
  const hidden = trips.length - mostTripsShown;
  // What is missing should be seen before the rest is saved.
  const shown = [...trips.filter(isIncomplete), ...trips.filter((trip) => !isIncomplete(trip))].slice(
    0,
    mostTripsShown,
  );
  return html`<div class="table-wrap"><table class="table">
      <thead><tr><th class="col-date">Date</th><th>Purpose</th><th class="roomy">Way</th><th class="roomy">Vehicle</th>
        <th class="roomy">Category</th><th class="col-number amount">Miles</th><th>Status</th></tr></thead>
      <tbody>${shown.map(rowTemplate)}</tbody></table></div>
    ${hidden > 0 ? html`<p class="text-muted">and ${formatNumber(hidden, 0)} more</p>` : ''}`;
}

function rowTemplate(trip: ImportedTrip): Content {
  const { trip_date: date, distance, purpose, start_location: start, end_location: end, vehicle_name: vehicle } = trip;
  // A missing place is dropped before joining, so a trip with just a start shows that place
  // without an arrow.
  const way = [start, end].filter(Boolean).join(' → ');
  return html`<tr class=${trip.duplicate ? 'text-muted' : ''}>
    <td class="date">${date ? formatDateDisplay(date) : '–'}</td><td class="clip" title=${purpose ?? ''}>${purpose}</td>
    <td class="clip roomy" title=${way}>${way}</td><td class="clip roomy" title=${vehicle ?? ''}>${vehicle}</td>
    <td class="roomy">${tripCategories[trip.category as keyof typeof tripCategories]}</td>
    <td class="amount">${distance === null ? '–' : formatNumber(distance, 1)}</td><td>${statusOf(trip)}</td></tr>`;
}

/**
 * A duplicate is named as such even when it is incomplete, since it won't be sent. Of a trip that
 * lacks both date and distance, the missing date is told.
 */
function statusOf(trip: ImportedTrip): Content {
  if (trip.duplicate) return 'Already logged';
  return isIncomplete(trip) ? html`<span class="text-danger">No ${trip.trip_date ? 'distance' : 'date'}</span>` : 'New';
}

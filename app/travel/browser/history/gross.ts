// Fills in what imported trips cost, from the invoices behind their commissions.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { GrossPreview } from '../../common/history.ts';
import { readInto } from './history-kit.ts';

const modalId = 'travelBackfillGrossModal';
/**
 * Preview and commit share this path; only the preview flag in the body tells whether anything is
 * written.
 */
const path = '/api/travel/backfill-gross-from-invoices';

// Runs when the module is loaded, and so once, before any function here can open the modal or look
// for its body.
mountModal({
  id: modalId,
  title: 'Backfill Gross from QB',
  size: 'medium',
  body: html`<div id="travelBackfillGrossBody"></div>`,
  footer: html`<span class="spacer"></span><button type="button" class="btn" data-close>Close</button>`,
});

const body = () => document.getElementById('travelBackfillGrossBody')!;

/**
 * Opens the modal first, so the waiting text has a place to show. Its promise is awaited last:
 * awaited earlier, it would hold back the reading until it settles.
 */
export async function openTravelBackfillGross(): Promise<void> {
  const opened = openModal(modalId);
  const read = () => request<GrossPreview>('POST', path, { preview: true });
  await readInto(body(), 'Looking for synthesized bookings with linked QB invoices…', read, previewTemplate);
  await opened;
}

/**
 * Limits the table only. With 230 bookings, 200 rows are drawn, followed by "and 30 more", while
 * the button still says 230, because the commit is not bound to the rows shown.
 */
const shownAtMost = 200;

function previewTemplate(preview: GrossPreview): TemplateResult {
  const { bookings, without_invoice: without, with_several_invoices: several } = preview;
  // A count of zero gives false and is filtered out, so the sentence names only what occurs, and
  // with both at zero it is left out entirely.
  const left = [
    without > 0 && `${countOf(without, 'booking')} without an invoice`,
    several > 0 && `${countOf(several, 'booking')} with several, of which none is taken`,
  ].filter(Boolean);
  const rest = left.length > 0 ? html`<p class="text-muted">Left as they are: ${left.join('; ')}.</p>` : '';
  // With nothing to fill in there is no table and no button, but the bookings left as they are
  // still get told.
  if (bookings.length === 0) return html`<p class="message">No booking lacks a gross that an invoice tells.</p>${rest}`;
  return html`<div class="stack"><div class="table-wrap"><table class="table"><thead><tr><th>Guest</th><th class="col-date roomy">Travel start</th>
        <th class="col-number">Invoice</th><th class="col-amount amount">Gross</th></tr></thead>
      <tbody>${bookings.slice(0, shownAtMost).map(
        (
          booking,
        ) => html`<tr><td class="clip">${booking.guest_name}</td><td class="date roomy">${formatDateDisplay(booking.travel_start)}</td>
          <td class="clip">${booking.invoice_number}</td>${amountCell(booking.gross)}</tr>`,
      )}</tbody></table></div>
    ${bookings.length > shownAtMost ? html`<p class="text-muted">and ${bookings.length - shownAtMost} more</p>` : ''}${rest}
    <div class="toolbar"><span class="spacer"></span><button type="button" class="btn btn-primary writes" id="travelBackfillGrossBtn"
      @click=${travelBackfillGrossCommit}>Fill in ${countOf(bookings.length, 'booking')}</button></div></div>`;
}

/**
 * Sends no ids, so the server chooses the bookings itself. The number reported afterwards is
 * therefore taken from its answer and not from the preview. Declining the question ends here
 * without a request.
 */
export async function travelBackfillGrossCommit(): Promise<void> {
  const message = `Commit the gross backfill?

This writes the gross trip cost onto all eligible synthesized bookings based on their linked QB invoice totals. Only fills empty values — won't overwrite anything you've manually entered.`;
  if (!(await confirmDialog({ title: 'Backfill gross', message, confirmText: 'Fill in' }))) return;
  // The button is found by its id and not through the click, because this function is also
  // published and can be called without one.
  await whileBusy(document.getElementById('travelBackfillGrossBtn'), 'Writing…', async () => {
    const { updated } = await request<{ updated: number }>('POST', path, { preview: false });
    // Replaces the whole preview, its button included, so the same preview cannot be committed
    // again. If the request fails, this is not reached and the preview stays.
    draw(
      body(),
      html`<div class="message message-success"><div>Done. Updated ${updated} booking(s) with gross trip cost. Go to Travel Bookings →
        Reports tab — Sales by Rep and Gross Sales by Vendor should now show real numbers for your historical bookings.</div></div>`,
    );
    showNotice(`Backfilled gross on ${updated} bookings`, 'success');
  });
}

// The journal entries behind a booking, to be looked at or sent to support.
import { copyText } from '../../../frame/browser/clipboard.ts';
import { html } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../../frame/browser/request.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { DiagnosedBooking, DiagnosedEntry } from '../../common/bookings.ts';

/**
 * Shows the entries in a dialog, or a sentence if there are none. A failed request isn't caught
 * here: no dialog opens, and the caller gets the error.
 */
export async function travelDiagnoseBooking(id: number): Promise<void> {
  const { booking, transactions } = await request<DiagnosedBooking>('GET', `/api/travel/bookings/${id}/diagnose`);
  const body =
    transactions.length > 0
      ? transactions.map(entryTemplate)
      : html`<p class="text-muted">No journal entry belongs to this booking.</p>`;
  // Copying asks the server again by id instead of using what is shown, so the copy can be newer
  // than the dialog.
  const foot = html`<button type="button" class="btn btn-quiet" @click=${() => travelCopyDiag(id)}>${icon('copy')}Copy for support</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Close</button>`;
  // A booking without a guest goes by its number, as in "Journal entries of booking 12".
  await vxUi.openModal(
    `Journal entries of ${booking.guest_name ?? `booking ${id}`}`,
    html`<div class="stack">${body}</div>`,
    foot,
    true,
  );
}

/**
 * Draws one journal entry as a heading with a table of its lines. Parts that are missing drop out
 * before the rest is joined, so an entry with a type but no reference number shows the type alone,
 * without a dangling dot. The account column does the same with number and name.
 */
const entryTemplate = (
  entry: DiagnosedEntry,
) => html`<section><h3>${formatDateDisplay(entry.transaction_date)} · ${entry.description}
    <span class="text-muted">${[entry.transaction_type, entry.reference_number].filter(Boolean).join(' · ')}</span></h3>
  <div class="table-wrap"><table class="table"><thead><tr><th>Account</th><th class="roomy">Type</th><th class="roomy">Memo</th>
      <th class="col-amount amount">Debit</th><th class="col-amount amount">Credit</th></tr></thead>
    <tbody>${entry.entries.map(
      (line) => html`<tr><td>${[line.account_number, line.account_name].filter(Boolean).join(' · ')}</td>
        <td class="roomy">${line.account_type}</td><td class="roomy">${line.memo}</td>${amountCell(line.debit)}${amountCell(line.credit)}</tr>`,
    )}</tbody></table></div></section>`;

/** Copies the server's answer as it stands, a refusal too: support wants to see either. */
export async function travelCopyDiag(id: number): Promise<void> {
  // A refusal becomes an ordinary result here, so both cases take the same path to the clipboard.
  const answer = await request('GET', `/api/travel/bookings/${id}/diagnose`).catch((error) => {
    // Only a server's refusal has a body worth copying. An aborted request is passed on first,
    // whatever its class, and so is any other error, which would otherwise be copied as if it were
    // an answer.
    if (isAborted(error) || !(error instanceof RequestError)) throw error;
    return error.body;
  });
  // Indented by two spaces, so that people can read it where it is pasted. The result decides
  // which notice appears, as a clipboard can refuse.
  const isCopied = await copyText(JSON.stringify(answer, null, 2));
  showNotice(isCopied ? 'Copied — paste to support' : 'Copy failed', isCopied ? 'success' : 'error');
}

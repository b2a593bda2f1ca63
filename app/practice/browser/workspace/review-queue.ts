// Recent entries of all clients, to be approved or flagged.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type { QueuedEntry, ReviewQueue } from '../../common/workspace.ts';
import { openSectionIn } from './client-dashboard.ts';
import { loadReview } from './section-loading.ts';

/**
 * Draws the queue of journal entries and sends the accountant's marks on them. Each entry becomes
 * a row whose buttons depend on its company: in the open one it can be edited and marked, in
 * another one a button first opens that company at this same queue. A mark goes through
 * reviewJournalEntry, which then loads the whole queue again, so statuses and counts come from the
 * server and are not adjusted on screen.
 */
const statuses: Record<string, [text: string, className: string]> = {
  flagged: ['Flagged', 'refused'],
  pending: ['Pending', 'draft'],
  reviewed: ['Reviewed', 'paid'],
};

export const loadJEReviewQueue = (): Promise<void> =>
  loadReview<ReviewQueue>({
    id: 'je-review-queue',
    // The open company is not sent. It matters only in entryRow, which compares it with the
    // company of each entry.
    path: () => '/api/accountant/je-review-queue',
    failure: 'Error loading journal entry review queue',
    draw: ({ entries, summary }) => html`<h2 class="card-title">Recent journal entries of all clients</h2>
      <dl class="figures">${figure('Flagged', summary.flagged)}${figure('Pending', summary.pending)}${figure('Reviewed', summary.reviewed)}</dl>
      ${
        entries.length > 0
          ? html`<div class="table-wrap"><table class="table">
              <thead><tr><th class="col-date">Date</th><th>Description</th><th class="roomy">Company</th><th class="col-type spare">Entered by</th>
                <th class="col-amount amount">Amount</th><th class="col-status roomy">Status</th>
                <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
              <tbody>${entries.map(entryRow)}</tbody></table></div>`
          : html`<p>No entries were made in the last 90 days.</p>`
      }`,
  });

function entryRow(entry: QueuedEntry): TemplateResult {
  const { id, company_id: companyId, company_name: company } = entry;
  // An empty description is replaced too, so entry 12 without one is called "entry #12". The name
  // also serves in the titles and in the labels of the buttons.
  const name = entry.description || `entry #${id}`;
  // A status missing from the table is shown by its own word in the style of void, so an unknown
  // one does not break the row.
  const [text, className] = statuses[entry.review_status] ?? [entry.review_status, 'void'];
  // Marks are accepted in the open company alone.
  const isHere = companyId === state.companyId;
  // Only marks that would change something are offered: a reviewed entry can be flagged, a flagged
  // one approved, and a pending one either. While no company is open, the rows have just the
  // button that opens theirs.
  return html`<tr><td class="date">${formatDateDisplay(entry.transaction_date)}</td>
    <td class="clip fills" title=${name}>${isHere ? html`<button type="button" class="btn-link row-link" @click=${() => editTransaction(id)}>${name}</button>` : name}
      <small class="company-below text-muted">${company}</small></td>
    <td class="clip queue-company roomy" title=${company}>${company}</td><td class="clip spare">${entry.created_by_username}</td>
    ${amountCell(entry.total_amount)}<td class="roomy"><span class="status status-${className}">${text}</span></td>
    <td class="review-actions">${
      isHere
        ? html`${entry.review_status === 'reviewed' ? nothing : actionButton(id, name, 'approve')}
            ${entry.review_status === 'flagged' ? nothing : actionButton(id, name, 'flag')}`
        : html`<button type="button" class="btn btn-small" aria-label="Open ${company}"
            @click=${() => openSectionIn(companyId, company, 'je-review-queue')}>Open</button>`
    }</td></tr>`;
}

/**
 * The action decides the word, the icon and what is sent. The button shows only an icon, so its
 * label carries the word and the entry's name, which tells the rows apart for a screen reader.
 */
const actionButton = (id: number, name: string, action: 'approve' | 'flag') => {
  const word = action === 'approve' ? 'Approve' : 'Flag';
  return html`<button type="button" class="row-button writes" title=${word} aria-label="${word} ${name}"
    @click=${() => reviewJournalEntry(id, action)}>${icon(action === 'approve' ? 'done' : 'flag')}</button>`;
};

/**
 * Called from the row buttons with the id of an entry in the open company. Only the request is
 * inside the try, so a failed mark ends with its own notice and leaves the queue on screen as it
 * was.
 */
export async function reviewJournalEntry(transactionId: number, action: 'approve' | 'flag'): Promise<void> {
  try {
    await request('PATCH', `/api/accountant/je-review/${transactionId}`, { action });
  } catch {
    showNotice('Error reviewing journal entry', 'error');
    return;
  }
  showNotice(action === 'approve' ? 'Journal entry approved' : 'Journal entry flagged', 'success');
  // loadReview draws its own failure with a retry, so trouble in this reload does not take back
  // the notice of success.
  await loadJEReviewQueue();
}

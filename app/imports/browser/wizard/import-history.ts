// What was imported, and the way to take a batch back with all that it brought.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { changeYears } from '../../../ledger/browser/year-end/closing.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { customerKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import type { ImportBatch } from '../../common/migration-answers.ts';
import { footTemplate, phases, showView } from './phase-views.ts';

/**
 * Shows the imported batches as a table and lets a batch be deleted. showQBImportHistory switches
 * to the view, loadQBImportHistory fetches the batches and renderImportHistory draws them. The
 * button in a row calls rollbackQBImportBatch, which asks first, sends the DELETE, tells the
 * journal and the parties, and loads the table anew. If closed years stand in the way, they are
 * reopened after a second question and the deletion starts over. The template must be in the page
 * before the others run, since they find the place for the rows by its id.
 */
export const historyTemplate = () => html`<div class="wizard-page qb-phase-view hidden" id="qbImportHistory">
  <header><h2>Import history</h2><p>Deleting an import removes everything that it brought, and nothing else.</p></header>
  <div id="importHistoryRows"></div>${footTemplate('')}</div>`;

/**
 * The view is shown before the request goes out, so rows of an earlier visit stand there until the
 * new ones are drawn.
 */
export async function showQBImportHistory(): Promise<void> {
  showView('qbImportHistory');
  await loadQBImportHistory();
}

export async function loadQBImportHistory(): Promise<void> {
  const place = document.getElementById('importHistoryRows')!;
  try {
    const answer = await latest(place, request<{ history: ImportBatch[] }>('GET', '/api/qb-import/history'));
    // Without an answer nothing is drawn, and the rows stay as they are.
    if (answer) renderImportHistory(answer.history);
  } catch (error) {
    // Only a failed request brings a message of its own. Whatever else is thrown, also while the
    // rows are drawn, gets the general sentence.
    if (error instanceof RequestError) showFailure(error);
    else showNotice('Failed to load import history', 'error');
  }
}

/**
 * A status that isn't listed here is shown by its own word and without a class.
 */
const statuses: Record<string, readonly [className: string, text: string]> = {
  completed: ['status-paid', 'Completed'],
  processing: ['status-pending', 'Under way'],
  failed: ['status-overdue', 'Failed'],
  rolled_back: ['', 'Taken back'],
};

export function renderImportHistory(history: readonly ImportBatch[]): void {
  const place = document.getElementById('importHistoryRows')!;
  if (history.length === 0) {
    draw(place, html`<p class="text-muted">Nothing was imported yet.</p>`);
    return;
  }
  // Gaps in a batch don't break its row: a phase outside 1 to 4 reads like "Phase 5", and a
  // missing record count becomes 0. A count of 1234 reads "1,234".
  draw(
    place,
    html`<div class="table-wrap"><table class="table"><thead><tr><th>Import</th><th class="roomy">Phase</th>
      <th class="col-status roomy">Date</th><th class="roomy">By</th><th class="col-quantity amount roomy">Records</th><th class="col-status">Status</th>
      <th class="col-action"></th></tr></thead><tbody>${history.map((batch) => {
        const [className, text] = statuses[batch.status] ?? ['', batch.status];
        const phase = phases[batch.import_phase as keyof typeof phases]?.title ?? `Phase ${batch.import_phase}`;
        return html`<tr><td class="clip" title=${batch.batch_name}>${batch.batch_name}</td><td class="roomy">${phase}</td>
          <td class="date roomy">${formatMoment(batch.import_date)}</td><td class="clip roomy">${batch.imported_by_name}</td>
          <td class="amount roomy">${(batch.records_imported ?? 0).toLocaleString('en-US')}</td>
          <td><span class="status ${className}">${text}</span></td>
          <td class="row-actions stays"><button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${batch.batch_name}"
            @click=${() => rollbackQBImportBatch(batch.id, batch.batch_name)}>${icon('delete')}</button></td></tr>`;
      })}</tbody></table></div>`,
  );
}

/**
 * Calls itself once the closed years are open again, so the user confirms the deletion a second
 * time before it is retried.
 */
export async function rollbackQBImportBatch(id: number, name: string): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Delete import',
    message:
      `Delete the import "${name}"?\n\nThis will permanently remove this batch from history and delete all imported records ` +
      '(accounts, customers, vendors).\n\nThis cannot be undone.',
    confirmText: 'Delete',
    danger: true,
  });
  if (!agrees) return;
  try {
    await showProgress('Deleting the import…', request('DELETE', `/api/qb-import-batches/${id}`));
  } catch (error) {
    const closedYears = closedYearsOf(error);
    // Null means that closed years were not the reason: the error is shown and the batch stays.
    if (!closedYears) showFailure(error, 'Failed to delete import batch: ');
    else if (await reopenYears(closedYears)) await rollbackQBImportBatch(id, name);
    // Ends here even when the retry worked, because the inner call has then given the notice and
    // loaded the table already.
    return;
  }
  showNotice(`Import batch "${name}" deleted successfully`, 'success');
  // Told only after the server has deleted the batch, since what is on show elsewhere may have
  // come from it.
  journalChanged();
  for (const kind of [customerKind, vendorKind]) partiesChanged(kind);
  await showQBImportHistory();
}

/**
 * Null stands for any other error. A refusal that names no years gives an empty array, which still
 * counts as true for the caller, so the question about reopening is asked all the same.
 */
function closedYearsOf(error: unknown): number[] | null {
  const isClosed = error instanceof RequestError && error.body?.error === 'year_end_closing_exists';
  return isClosed ? ((error.body.closedYears as number[] | undefined) ?? []) : null;
}

/** What an import brought into closed years can only go once they are open again. */
async function reopenYears(years: readonly number[]): Promise<boolean> {
  const agrees = await confirmDialog({
    title: 'Years are closed',
    message:
      `Cannot delete import: Year-end closing entries exist\n\nClosed years: ${years.join(', ')}\n\n` +
      'Would you like to REOPEN all closed years first?\n\nThis will delete the year-end closing entries, allowing you to delete the import batch.',
    confirmText: 'Reopen',
  });
  // After a no, no year is touched, and the caller leaves the batch in place.
  if (!agrees) return false;
  showNotice('Reopening closed years...', 'info');
  // Has to be finished before true is returned, because the caller sends the DELETE again at once
  // and it would be refused while the years are closed.
  await changeYears(years, (year) => request('POST', `/api/year-end/reopen/${year}`));
  showNotice('Years reopened. Retrying delete...', 'success');
  return true;
}

// Posts the history, and says what became of it: what could not be posted, and which accounts were not found.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { isModalOpen, mountModal, onModalClosed, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { booksChanged } from '../../../ledger/browser/journal/closed-year.ts';
import type { ImportedTransactions, SuspenseListing } from '../../common/migration-answers.ts';
import { autoBuildBillsAndInvoices } from './built-documents.ts';
import { runImport } from './import-runs.ts';
import { qbImportState } from './import-state.ts';
import { completePhase, returnToPhaseSelection } from './phase-views.ts';
import { hidePhase3ProgressOverlay, showPhase3ProgressOverlay } from './phase3-progress.ts';
import {
  downloadSkippedTransactionsCSV,
  keepSkippedTransactions,
  printSkippedTransactions,
} from './skipped-transactions.ts';
import { showResolveSuspenseModal } from './suspense.ts';

/**
 * Sends the uploaded file off to be posted and shows the outcome in a results dialog.
 * executePhase3Import takes the file id from qbImportState, keeps the progress overlay up during
 * the run and hands the answer to the dialog, whose onOpen draws the figures, the skipped
 * transactions and the suspense notice. That notice comes from a request of its own, so it can be
 * drawn afresh when the dialog for resolving suspense closes on top of this one. The true or false
 * at the end tells the caller whether to let go of the file.
 */
const modalId = 'phase3ResultsModal';

mountModal({
  id: modalId,
  title: 'Transactions imported',
  size: 'large',
  body: html`<dl class="figures" id="phase3Results"></dl><div id="phase3Suspense"></div>
    <section class="stack" id="skippedTransactions"><div class="toolbar"><h4>Skipped transactions</h4><span class="spacer"></span>
      <button type="button" class="btn btn-small" @click=${downloadSkippedTransactionsCSV}>${icon('download')}Download CSV</button>
      <button type="button" class="btn btn-small" @click=${printSkippedTransactions}>${icon('print')}Print</button></div>
      <div class="stack" id="skippedTransactionsContent"></div></section>`,
  footer: html`<button type="button" class="btn btn-primary" data-close>Done</button>`,
  onOpen: async (result: ImportedTransactions) => {
    const { imported, alreadyImported, skipped, failedTransactions } = result;
    draw(document.getElementById('phase3Results')!, [
      figure('Posted', imported.toLocaleString('en-US')),
      figure('Here already', alreadyImported.toLocaleString('en-US')),
      figure('Skipped', skipped.toLocaleString('en-US'), skipped > 0 ? 'text-danger' : ''),
    ]);
    // This also replaces the list of the import before, which the CSV button in this dialog reads
    // from. With an empty list the whole section is hidden, its buttons included.
    keepSkippedTransactions(failedTransactions);
    document.getElementById('skippedTransactions')!.classList.toggle('hidden', failedTransactions.length === 0);
    await tellSuspense();
  },
  onClose: returnToPhaseSelection,
});

onModalClosed(({ id }) => {
  // Resolving may have emptied some suspense accounts, so the notice is asked for again, but only
  // while the results are still open to show it. Nobody awaits this handler, hence the catch of
  // its own.
  if (id === 'resolveSuspenseModal' && isModalOpen(modalId)) void tellSuspense().catch(showFailure);
});

async function tellSuspense(): Promise<void> {
  const { suspenseAccounts } = await request<SuspenseListing>('GET', '/api/qb-import/suspense-accounts');
  draw(
    document.getElementById('phase3Suspense')!,
    suspenseAccounts.length > 0
      ? html`<div class="message message-warning toolbar"><span>${countOf(suspenseAccounts.length, 'account')} of the file could not be found here.
          What belongs there waits in suspense.</span><span class="spacer"></span>
          <button type="button" class="btn btn-small" @click=${showResolveSuspenseModal}>Resolve…</button></div>`
      : nothing,
  );
}

/**
 * Stands in for the counts when a run fails and its error brings just the list of failures. onOpen
 * calls toLocaleString on both and would throw if they were undefined.
 */
const nothingPosted = { imported: 0, alreadyImported: 0 };

/** True when the file is done with. */
export async function executePhase3Import(): Promise<boolean> {
  const { platform, phase3Data } = qbImportState;
  const { file } = phase3Data;
  if (!file) return false;
  showPhase3ProgressOverlay(file.count);
  try {
    const body = { fileId: file.fileId, platform };
    const result = await runImport<ImportedTransactions>('/api/qb-import/execute-phase3', body);
    // Comes before openModal because hiding the overlay may put the focus back on the page, which
    // would take it out of a dialog opened earlier.
    hidePhase3ProgressOverlay();
    if (!result) return false;
    booksChanged(result);
    completePhase(3, `Complete (${countOf(result.imported, 'transaction')})`);
    await openModal(modalId, result);
    // The caller empties the upload and goes on to the detailed records after this returns, so the
    // documents are built before either of these.
    if (platform === 'quickbooks-online') await autoBuildBillsAndInvoices();
    return true;
  } catch (error) {
    hidePhase3ProgressOverlay();
    // Any other kind of error gives false here and goes straight to the notice. With three
    // failures in the body, the dialog shows Posted 0, Here already 0 and Skipped 3, and the
    // notice follows.
    const failedTransactions = error instanceof RequestError && error.body?.failedTransactions;
    if (failedTransactions)
      await openModal(modalId, { ...nothingPosted, skipped: failedTransactions.length, failedTransactions });
    showFailure(error, 'Failed to import transactions: ');
    return false;
  }
}

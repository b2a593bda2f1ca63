// The third phase: the transactions since the migration date.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { amountCell, figure } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { centsToNumber, sumCents } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { historyExports } from '../../common/export-instructions.ts';
import type { ParsedTransactions, PreviewedTransaction } from '../../common/migration-answers.ts';
import { downloadTransactionsTemplate } from '../import-templates.ts';
import { detailedReportsTemplate, dropReports, importDetailedRecords } from './detailed-reports.ts';
import { emptyStatus, fileField, listFiles } from './file-field.ts';
import { sendFile } from './import-runs.ts';
import { qbImportState } from './import-state.ts';
import { loadMigrationDateFromDatabase, updatePhase3MigrationDate } from './migration-date.ts';
import { completePhase, footTemplate, showPhase, stepsTemplate } from './phase-views.ts';
import { executePhase3Import } from './phase3-import.ts';

/**
 * Lays out the page for the history and carries a chosen file from upload through preview to
 * import. An upload is parsed by the server, and its answer is kept in qbImportState.phase3Data,
 * where executePhase3Import finds the file id. The import button follows that state: it is enabled
 * by an answer with at least one transaction and disabled whenever the state is emptied. A new
 * date sends the chosen file again, because the preview depends on it. The functions look their
 * elements up by id, so the page has to be mounted before they run.
 */
export const phase3Template = () => html`<div class="wizard-page qb-phase-view hidden" id="qbPhase3">
  <header><h2>Transactions</h2><p>Everything that happened after <strong id="p3DateDisplay"></strong>. What is there already is not posted again.</p></header>
  <div class="toolbar"><label class="field"><span>Migration date</span>
    <input class="form-input" type="date" id="p3MigrationDateInput" @change=${changeDate}></label></div>
  <div id="phase3Instructions"></div>
  <div class="import-files">${fileField({
    id: 'p3TransactionsInput',
    title: 'Transactions',
    statusId: 'p3TransactionsStatus',
    accept: listFiles,
    onChoose: handlePhase3Upload,
  })}</div>
  ${detailedReportsTemplate()}
  <div class="stack hidden" id="phase3Preview"><dl class="figures" id="p3Figures"></dl><div id="p3Unreadable"></div>
    <div class="table-wrap" id="p3Rows"></div></div>
  ${footTemplate(html`<button type="button" class="btn" id="clearPhase3DataBtn" disabled @click=${clearPhase3Data}>Clear</button>
    <button type="button" class="btn btn-primary writes" id="executePhase3Btn" disabled @click=${importTransactions}>Import transactions</button>`)}
</div>`;

/** It begins where the opening balances end, so their date has to be known. */
export async function startPhase3(): Promise<void> {
  if (!qbImportState.platform) {
    showNotice('Please select a platform first', 'error');
    return;
  }
  // Awaited before the check below, which reads phase2Data and not the date field. startPhase3
  // goes no further without a date there.
  await loadMigrationDateFromDatabase();
  if (!qbImportState.phase2Data.migrationDate) {
    showNotice('Please complete Phase 2 (set migration date) first', 'error');
    return;
  }
  showPhase(3);
  displayPhase3Instructions();
}

export function skipPhase3(): void {
  completePhase(3, 'Skipped');
  showNotice('Phase 3 skipped. Without a history, nothing has to be built in Phase 4.', 'success');
}

/**
 * Without a platform there is no entry of historyExports to show, so what is drawn stays as it is.
 * The template button is for manual entry alone.
 */
export function displayPhase3Instructions(): void {
  const { platform } = qbImportState;
  if (!platform) return;
  draw(
    document.getElementById('phase3Instructions')!,
    html`${stepsTemplate(historyExports[platform])}${
      platform === 'manual'
        ? html`<p class="import-templates"><button type="button" class="btn btn-small" @click=${downloadTransactionsTemplate}>
            ${icon('download')}Transactions template</button></p>`
        : nothing
    }`,
  );
}

/** The file holds other transactions after another date. */
async function changeDate(): Promise<void> {
  const [file] = field('p3TransactionsInput').files ?? [];
  // The date is updated first, whether or not a file is chosen. The file goes out again only if an
  // upload is still held: after an import the input may keep its file, but phase3Data.file is
  // null, so a change of date does not bring the posted file back.
  if ((await updatePhase3MigrationDate()) && file && qbImportState.phase3Data.file) await uploadTransactions(file);
}

export async function handlePhase3Upload({ target }: Event): Promise<void> {
  // The list is empty when the choice was cancelled; the upload held so far then stays.
  const [file] = (target as HTMLInputElement).files ?? [];
  if (file) await uploadTransactions(file);
}

/** True when the file could be read. */
export async function uploadTransactions(file: File): Promise<boolean> {
  const status = document.getElementById('p3TransactionsStatus')!;
  // Of the file before, nothing may be imported any more.
  emptyTransactions();
  const asking = askFor(status);
  status.textContent = 'Uploading...';
  try {
    const fields = { platform: qbImportState.platform ?? 'manual' };
    const sent = sendFile<ParsedTransactions>('/api/qb-import/parse-transactions', file, fields);
    const answer = await asking.answer(sent);
    // The state was emptied before sending, so stopping here puts nothing into it, and status and
    // buttons are left alone.
    if (!answer) return false;
    // The rows and the whole answer are kept side by side: the import needs fileId and count from
    // the answer.
    qbImportState.phase3Data = { transactions: answer.transactions, file: answer };
    status.textContent = countOf(answer.count, 'transaction');
    displayPhase3Preview(answer);
    // A file that was read but holds nothing to post, with a count of 0, can be cleared but not
    // imported.
    field('executePhase3Btn').disabled = answer.count === 0;
    field('clearPhase3DataBtn').disabled = false;
    return true;
  } catch (error) {
    status.textContent = 'Error';
    showFailure(error, 'Failed to upload transactions: ');
    return false;
  }
}

/**
 * Asks first and leaves everything untouched on a refusal. The emptying itself is in emptyPhase3,
 * which the wizard also calls without a question when the company changes.
 */
export async function clearPhase3Data(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Clear',
    message:
      'Clear all transaction uploads? This will reset all transaction data including customer and vendor transactions.',
    confirmText: 'Clear',
  });
  if (!agrees) return;
  emptyPhase3();
  showNotice('All transaction data cleared', 'success');
}

export function emptyPhase3(): void {
  emptyTransactions();
  // Browsers fire no change event when the same file is picked twice in a row, so the value is
  // emptied to let it be chosen again.
  field('p3TransactionsInput').value = '';
  dropReports();
  field('clearPhase3DataBtn').disabled = true;
}

/**
 * Drops the uploaded transactions but not the chosen file or the detailed reports.
 * uploadTransactions relies on that, as it runs while the input still holds the file, and so does
 * importTransactions, which needs the reports afterwards.
 */
function emptyTransactions(): void {
  qbImportState.phase3Data = { transactions: [], file: null };
  emptyStatus('p3TransactionsStatus');
  document.getElementById('phase3Preview')!.classList.add('hidden');
  field('executePhase3Btn').disabled = true;
}

/** The next file is that of another month. The lists of documents need the transactions first. */
async function importTransactions(): Promise<void> {
  // After a failure the upload stays, so that the import can be tried again without choosing the
  // file anew.
  if (!(await executePhase3Import())) return;
  // Once posted, the file is let go of before the reports are dealt with, which disables the
  // import button for it.
  emptyTransactions();
  const { customerTransactions, vendorTransactions, importCompleted } = qbImportState.detailedImportData;
  // With files for several months this point is reached several times; importCompleted keeps the
  // customer and vendor lists from being sent again after they went through.
  if ((customerTransactions || vendorTransactions) && !importCompleted) await importDetailedRecords();
}

/**
 * Fills the hidden preview from the parsed answer and shows it last, when all its parts are drawn.
 * The figure counts every unreadable entry while the list stops at ten: 13 of them give ten lines
 * and "… and 3 more".
 */
function displayPhase3Preview(parsed: ParsedTransactions): void {
  const { count, alreadyImported, beforeMigration, failed, transactions } = parsed;
  const number = (value: number) => value.toLocaleString('en-US');
  draw(document.getElementById('p3Figures')!, [
    figure('Transactions', html`<span id="p3TransactionCount">${number(count)}</span>`),
    figure('Here already', number(alreadyImported)),
    figure('Before the migration date', number(beforeMigration)),
    figure('Cannot be read', number(failed.length), failed.length > 0 ? 'text-danger' : ''),
  ]);
  draw(
    document.getElementById('p3Unreadable')!,
    failed.length > 0
      ? html`<div class="message message-warning"><p>These are left out. Mend them in the file and choose it again, or import the rest.</p>
          <ul class="bullets">${failed
            .slice(0, 10)
            .map(
              ({ date, type, reference, name, reason }) =>
                html`<li>${[date, type, reference, name].filter(Boolean).join(' · ')}: ${reason}</li>`,
            )}</ul>${failed.length > 10 ? html`<p>… and ${number(failed.length - 10)} more</p>` : nothing}</div>`
      : nothing,
  );
  draw(document.getElementById('p3Rows')!, transactionsTemplate(transactions, count));
  document.getElementById('phase3Preview')!.classList.remove('hidden');
}

/**
 * Draws the rows it is given and, when count is larger, says how many are left out: 100 rows with
 * a count of 2500 end in "The first 100 of 2,500".
 */
export function transactionsTemplate(transactions: readonly PreviewedTransaction[], count: number): Content {
  return html`<table class="table"><thead><tr><th class="col-date">Date</th><th class="col-type roomy">Type</th>
      <th class="col-number roomy">Number</th><th>Name</th><th class="roomy">Accounts</th><th class="col-amount amount">Amount</th></tr></thead>
    <tbody>${transactions.map(({ date, type, num, name, memo, lines }) => {
      const accounts = [...new Set(lines.map(({ account }) => account))].join(', ');
      return html`<tr><td class="date">${formatDateDisplay(date)}</td><td class="col-type roomy" title=${type}>${type || 'N/A'}</td>
        <td class="clip roomy">${num}</td><td class="clip" title=${memo || nothing}>${name || memo}</td>
        <td class="clip roomy" title=${accounts}>${accounts}</td>
        ${amountCell(centsToNumber(sumCents(lines.map(({ debit }) => debit))))}</tr>`;
    })}</tbody></table>
    ${count > transactions.length ? html`<p class="text-muted text-small preview-rest">The first ${transactions.length} of ${count.toLocaleString('en-US')}</p>` : nothing}`;
}

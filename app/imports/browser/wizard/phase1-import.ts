// Creates what was chosen of the lists, and says what became of it.
import { draw, html } from '../../../frame/browser/draw.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { productsChanged } from '../../../inventory/browser/changes.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { partiesChanged } from '../../../parties/browser/party-changes.ts';
import { customerKind, vendorKind } from '../../../parties/common/party-kinds.ts';
import { employeesChanged } from '../../../payroll/browser/employees/employee-record.ts';
import { describeIncluded, listNames } from '../../common/master-lists.ts';
import type { ImportedLists } from '../../common/migration-answers.ts';
import { ImportProgress } from '../import-progress.ts';
import { runImport } from './import-runs.ts';
import { idPart, qbImportState } from './import-state.ts';
import { completePhase, returnToPhaseSelection } from './phase-views.ts';

/**
 * Sends the reviewed lists to the server and reports the result in a modal. executePhase1Import
 * takes platform and lists from qbImportState, waits for runImport, marks the phase as complete
 * and tells the other parts of the program what changed. The result then goes through openModal to
 * onOpen, where resultTemplate turns it into a table of created and skipped records. Closing the
 * modal leads back to the choice of phases.
 */
const modalId = 'importResultsModal';

mountModal({
  id: modalId,
  title: 'Lists imported',
  size: 'small',
  body: html`<div id="importResults" class="stack"></div>`,
  footer: html`<button type="button" class="btn btn-primary" data-close>Continue</button>`,
  onOpen: (result: ImportedLists) => draw(document.getElementById('importResults')!, resultTemplate(result)),
  onClose: returnToPhaseSelection,
});

export const closeImportResultsModal = (): Promise<boolean> => closeModal(modalId);

export async function executePhase1Import(): Promise<void> {
  const { platform, phase1Data } = qbImportState;
  ImportProgress.start({
    title: 'Importing lists…',
    indeterminate: true,
    label: `Creating ${describeIncluded(phase1Data)}…`,
  });
  try {
    // The lists go out whole: records that were left out are among them with their excluded mark,
    // and so is itemAccountMap if there is one.
    const result = await runImport<ImportedLists>('/api/qb-import/execute-phase1', { platform, ...phase1Data });
    // Null comes when the user would rather keep a closed year as it is. The phase is not marked
    // then, and no modal opens.
    if (!result) return ImportProgress.fail('Nothing was imported');
    // Skipped records don't count, and a list without a number adds 0: 40 accounts and 12
    // customers give 52.
    const created = listNames.reduce((sum, list) => sum + (result.created[list] ?? 0), 0);
    ImportProgress.finish(`${created.toLocaleString('en-US')} records created`);
    // Comes before the modal, since closing that shows the phases again, and their buttons go by
    // this status. It also opens the second phase.
    completePhase(1, 'Complete');
    journalChanged();
    for (const kind of [customerKind, vendorKind]) partiesChanged(kind);
    // Not awaited, so the results don't wait for it.
    void productsChanged();
    employeesChanged();
    await openModal(modalId, result);
  } catch (error) {
    ImportProgress.fail('Import failed');
    showFailure(error);
  }
}

function resultTemplate({ created, skipped, notes = [] }: ImportedLists) {
  // A list of which nothing was created or skipped gets no row.
  const shown = listNames.filter((list) => created[list] || skipped[list]);
  // The default turns a missing count into 0, and 0 is shown as a dash: 1234 reads "1,234".
  const cell = (count = 0) =>
    html`<td class="amount ${count ? '' : 'zero'}">${count ? count.toLocaleString('en-US') : '–'}</td>`;
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>List</th>
      <th class="col-quantity amount">Created</th><th class="col-quantity amount">Skipped</th></tr></thead>
    <tbody>${shown.map((list) => html`<tr><td>${idPart(list)}</td>${cell(created[list])}${cell(skipped[list])}</tr>`)}</tbody></table></div>
    ${notes.map((note) => html`<p class="message message-warning">${note}</p>`)}`;
}

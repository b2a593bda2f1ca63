// The first phase: the lists of the other product, each from a file of its own.
import { branding } from '../../../frame/browser/branding.ts';
import { confirmDialog, messageDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import { listExports } from '../../common/export-instructions.ts';
import { type DuplicateAccounts, type ListName, listNames } from '../../common/master-lists.ts';
import type { ParsedList } from '../../common/migration-answers.ts';
import { downloadAccountsTemplate, downloadCustomersTemplate, downloadVendorsTemplate } from '../import-templates.ts';
import { emptyStatus, fileField, listFiles } from './file-field.ts';
import { sendFile } from './import-runs.ts';
import { emptyLists, idPart, qbImportState } from './import-state.ts';
import { completePhase, footTemplate, showPhase, stepsTemplate } from './phase-views.ts';
import { showPhase1Preview } from './phase1-review.ts';

/**
 * Typed as a Record over ListName, so a list added to that type fails to compile here until it
 * gets a title. The titles label both the file fields and the figures of the preview.
 */
const titles: Record<ListName, string> = {
  accounts: 'Chart of accounts',
  customers: 'Customers',
  vendors: 'Vendors',
  items: 'Items',
  classes: 'Classes',
  employees: 'Employees',
};

/**
 * Every list gets a file field, a status and a count whose ids are built from idPart(list). The
 * upload and reset functions below find their elements by the same pattern, so an id changed here
 * has to change there too. Both buttons start disabled, and checkPhase1Complete enables them once
 * a list holds records.
 */
export const phase1Template = () => html`<div class="wizard-page qb-phase-view hidden" id="qbPhase1">
  <header><h2>Lists</h2><p>Choose the files that you have. You see what is in them before anything is created.</p></header>
  <div id="phase1Instructions"></div>
  <div class="import-files">${listNames.map((list) =>
    fileField({
      id: `p1${idPart(list)}Input`,
      title: titles[list],
      statusId: `p1${idPart(list)}Status`,
      accept: listFiles,
      onChoose: (event) => handlePhase1Upload(event, list),
    }),
  )}</div>
  <dl class="figures hidden" id="phase1Preview">${listNames.map((list) =>
    figure(titles[list], html`<span id=${`p1${idPart(list)}Count`}>0</span>`),
  )}</dl>
  ${footTemplate(html`<button type="button" class="btn" id="clearPhase1DataBtn" disabled @click=${clearPhase1Data}>Clear all</button>
    <button type="button" class="btn btn-primary writes" id="reviewPhase1DataBtn" disabled @click=${showPhase1Preview}>Review data</button>`)}
</div>`;

/**
 * The platform has to be known first, because the export steps that the phase shows are looked up
 * by it.
 */
export function startPhase1(): void {
  if (!qbImportState.platform) {
    showNotice('Please select a platform first', 'error');
    return;
  }
  showPhase(1);
  displayPhase1Instructions();
}

/** The lists may be there already, from another way in. */
export function skipPhase1(): void {
  // Marks the phase as done without touching phase1Data, so lists that were uploaded before the
  // skip stay in the state.
  completePhase(1, 'Skipped (already imported)');
  showNotice('Phase 1 skipped. You can proceed to Phase 2.', 'success');
}

/**
 * Draws the export steps of the chosen platform. Below them, 'manual' gets buttons for empty
 * templates, a platform whose name starts with 'quickbooks' gets a link to the guide, and any
 * other gets nothing more.
 */
export function displayPhase1Instructions(): void {
  const { platform } = qbImportState;
  if (!platform) return;
  draw(
    document.getElementById('phase1Instructions')!,
    html`${stepsTemplate(listExports[platform])}${
      platform === 'manual'
        ? html`<p class="toolbar import-templates">${[
            ['Accounts template', downloadAccountsTemplate] as const,
            ['Customers template', downloadCustomersTemplate] as const,
            ['Vendors template', downloadVendorsTemplate] as const,
          ].map(
            ([text, run]) =>
              html`<button type="button" class="btn btn-small" @click=${run}>${icon('download')}${text}</button>`,
          )}</p>`
        : platform.startsWith('quickbooks')
          ? html`<p class="import-templates"><button type="button" class="btn-link" @click=${downloadQBGuide}>Open the guide to these exports</button></p>`
          : ''
    }`,
  );
}

/** The maker's own pages tell it with pictures. */
export function downloadQBGuide(): void {
  // With noopener the new tab gets no handle on this window through window.opener.
  window.open(`${branding().company.website}/docs/quickbooks-import.html`, '_blank', 'noopener');
}

export async function handlePhase1Upload({ target }: Event, list: ListName): Promise<void> {
  const input = target as HTMLInputElement;
  // When the user empties the choice there is no first file, and nothing happens: records that
  // were read before stay in place.
  const [file] = input.files ?? [];
  if (file) await uploadList(file, list);
}

/** A second file of a list takes the place of the first. True when it could be read. */
export async function uploadList(file: File, list: ListName): Promise<boolean> {
  const status = document.getElementById(`p1${idPart(list)}Status`)!;
  // The request is tied to the status element of this list. Accounts and vendors can therefore be
  // read side by side, while a second accounts file overtakes the first.
  const asking = askFor(status);
  status.textContent = 'Uploading...';
  try {
    const platform = qbImportState.platform ?? 'manual';
    const sent = sendFile<ParsedList>('/api/qb-import/parse-master-data', file, { dataType: list, platform });
    const answer = await asking.answer(sent);
    // No answer means that a later request for this list has taken over, so neither the state nor
    // the status is written here.
    if (!answer) return false;
    // Duplicates are marked before keepList stores these same objects. They are not removed: a
    // file of 10 records with 3 duplicates still shows 10 records, 3 of them excluded.
    for (const record of answer.records) if (record.isDuplicate) record.excluded = true;
    keepList(list, answer);
    showNotice(`${list} uploaded successfully`, 'success');
    return true;
  } catch (error) {
    // The cast checks nothing at run time. An error of another class gives false, a missing body
    // gives undefined, and a plain text has no matching type, so all of these fall through to the
    // general failure below.
    const duplicates = error instanceof RequestError && (error.body?.error as DuplicateAccounts | undefined);
    if (duplicates && duplicates.type === 'DUPLICATE_ACCOUNTS') {
      status.textContent = 'Duplicates found';
      // Not awaited, so the caller gets its false at once instead of waiting for the user to close
      // the message. After either kind of failure, records from an earlier file of this list stay
      // in phase1Data.
      void showDuplicateAccountsModal(duplicates);
    } else {
      status.textContent = 'Error';
      showFailure(error, `Failed to upload ${list}: `);
    }
    return false;
  }
}

/** Also for lists that were read, and looked through, elsewhere. */
export function keepList(list: ListName, { records, itemGroupMembers }: ParsedList): void {
  // Read from the state at each call, because clearPhase1Data puts a new object in its place; a
  // reference kept from before would write to the old one.
  const { phase1Data } = qbImportState;
  phase1Data[list] = records;
  if (list === 'items' && itemGroupMembers?.length) phase1Data.itemGroupMembers = itemGroupMembers;
  document.getElementById(`p1${idPart(list)}Status`)!.textContent = countOf(records.length, 'record');
  document.getElementById(`p1${idPart(list)}Count`)!.textContent = records.length.toLocaleString('en-US');
  document.getElementById('phase1Preview')!.classList.remove('hidden');
  // Comes after the records are stored, since the check reads the lengths from the state and not
  // from the screen.
  checkPhase1Complete();
}

/** One list is enough to go on. */
export function checkPhase1Complete(): void {
  // Counts records, excluded ones as well. With 5 vendors and five empty lists both buttons are
  // enabled; with all lists empty both are disabled.
  const isEmpty = listNames.every((list) => qbImportState.phase1Data[list].length === 0);
  for (const id of ['reviewPhase1DataBtn', 'clearPhase1DataBtn']) field(id).disabled = isEmpty;
}

export async function clearPhase1Data(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Clear all',
    message: 'Clear all uploaded data? This will reset accounts, customers, vendors, items, and classes.',
    confirmText: 'Clear all',
  });
  if (!agrees) return;
  // The data is replaced before the screen is reset, because emptyPhase1 ends with
  // checkPhase1Complete, which would find the old lengths and leave the buttons enabled.
  qbImportState.phase1Data = emptyLists();
  emptyPhase1();
  showNotice('Upload data cleared', 'success');
}

/**
 * Resets only what is on the screen. The caller has to empty phase1Data itself, and do so first.
 */
export function emptyPhase1(): void {
  for (const list of listNames) {
    // A browser fires no change event when the same file is chosen again, so without this the file
    // just cleared could not be picked once more.
    field(`p1${idPart(list)}Input`).value = '';
    emptyStatus(`p1${idPart(list)}Status`);
    document.getElementById(`p1${idPart(list)}Count`)!.textContent = '0';
  }
  document.getElementById('phase1Preview')!.classList.add('hidden');
  checkPhase1Complete();
}

/** The same account twice can't be imported: which ones, and how to mend them where they come from. */
export function showDuplicateAccountsModal({ duplicates, instructions }: DuplicateAccounts): Promise<void> {
  // An entry is either a plain text or an object. An object gives all its full paths, else its
  // leaf name, else nothing: 'Cash' and an entry with two full paths make three lines in the list.
  const paths = duplicates.flatMap((duplicate) =>
    typeof duplicate === 'string' ? duplicate : (duplicate.fullPaths ?? duplicate.leafName ?? []),
  );
  // The instructions may be one text or a list of texts; wrapping and flattening them gives one
  // paragraph per text in both cases.
  return messageDialog(
    'Duplicate accounts',
    html`<div class="stack" id="duplicateAccountsModal"><p>The file has these accounts more than once:</p>
      <ul class="bullets">${paths.map((path) => html`<li>${path}</li>`)}</ul>
      ${[instructions].flat().map((line) => html`<p>${line}</p>`)}</div>`,
  );
}

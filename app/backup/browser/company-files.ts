// The open company as a file: written for another computer or for later, and read back in place of its books.
import { copyText } from '../../frame/browser/clipboard.ts';
import { askDesktop, hasDesktopOperation } from '../../frame/browser/desktop-bridge.ts';
import { confirmDialog, showModal } from '../../frame/browser/dialogs.ts';
import { saveFile } from '../../frame/browser/downloads.ts';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { openModal } from '../../frame/browser/modal.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { request, requestFile } from '../../frame/browser/request.ts';
import { companyIsKnown, state } from '../../frame/browser/state.ts';
import { importCompany, tellWhatIsLeft } from './import-company.ts';
import { loadPageAnew, withReason } from './refused-work.ts';

/**
 * Exports the open company to a file on the server, lists such files, and puts one of them in
 * place of the company's books. The block for the settings is drawn first and its list is filled
 * afterwards. From a row of that list a file goes one of three ways: over the open company, into
 * the import form as a new company, or down to this computer. The open company is taken from the
 * shared state when an action starts, and without one exporting and restoring stop with a notice.
 * Both ask for agreement before anything is sent.
 */
interface ExportFile {
  path: string;
  company_name: string;
  export_date: string | null;
  total_records: number | null;
}

/**
 * What the dialog after an export shows. The folder and the file name are cut out of filePath, and
 * totalRecords is null if the answer holds no count.
 */
interface ExportSummary {
  filePath: string;
  folderPath: string;
  fileName: string;
  totalRecords: number | null;
}

/**
 * How long the button reads "Copied" before its usual label returns.
 */
const copiedMs = 2000;

/** Draws the block of the settings. */
export async function showCompanyFiles(container: HTMLElement): Promise<void> {
  // The role is read from the state on the next line, so this has to be awaited first.
  await companyIsKnown();
  // Anyone else gets the sentence alone: the list isn't drawn, and no request for it is sent.
  if (state.role !== 'admin')
    return draw(
      container,
      html`<p class="text-muted">The file holds pay and bank details, so only administrators of the company can work with it.</p>`,
    );
  draw(
    container,
    html`<div class="stack">
      <p class="text-muted">Everything that belongs to this company, for another computer or for safekeeping.</p>
      <div class="toolbar">
        <button type="button" class="btn btn-primary" @click=${exportCurrentCompany}>${icon('download')}Export company</button>
        <button type="button" class="btn" @click=${() => openModal('companyImportModal')}>${icon('upload')}Import a file</button>
      </div>
      <div id="companyBackupsList"></div></div>`,
  );
  // Has to come after drawing, because it looks for the list element in the document and does
  // nothing without it.
  await loadCompanyBackupsList();
}

export async function loadCompanyBackupsList(): Promise<void> {
  const list = document.getElementById('companyBackupsList');
  // The function is published and also runs after each export, which can be started where this
  // block isn't in the page.
  if (!list) return;
  const answer = await latest(list, request<{ backups: ExportFile[] }>('GET', '/api/companies/backups/list'));
  // Without an answer from latest the list keeps its rows.
  if (!answer) return;
  const { backups } = answer;
  draw(
    list,
    backups.length === 0
      ? nothing
      : html`<div class="table-wrap"><table class="table">
          <thead><tr><th>Files on the server</th><th class="roomy">Exported</th><th class="amount roomy">Records</th>
            <th><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${backups.map(fileRow)}</tbody></table></div>`,
  );
}

/**
 * A missing date or count becomes a dash, while a count of 0 is still shown as 0. The company's
 * name and the moment go into the labels of the buttons, so that rows of the same company can be
 * told apart by ear.
 */
function fileRow({ path, company_name: name, export_date: date, total_records: records }: ExportFile): TemplateResult {
  const moment = date ? formatMoment(date) : '–';
  return html`<tr>
    <td class="clip" title=${path}>${name}</td><td class="roomy">${moment}</td>
    <td class="amount roomy">${records?.toLocaleString() ?? '–'}</td>
    <td><div class="toolbar row-tools">
      <button type="button" class="btn btn-small" aria-label="Restore ${name} of ${moment}"
        @click=${() => selectBackupForImport(path, name)}>Restore</button>
      <button type="button" class="btn btn-small btn-quiet" aria-label="New company from ${name} of ${moment}"
        @click=${() => openModal('companyImportModal', { path, name })}>New company</button>
      <button type="button" class="btn btn-small btn-quiet" title="Download" aria-label="Download ${name} of ${moment}"
        @click=${() => downloadFile(path)}>${icon('download')}</button></div></td>
  </tr>`;
}

export async function exportCurrentCompany(): Promise<void> {
  // Taken once, before the dialog opens. The name that people agree to and the id that is posted
  // thus belong to the same company, even if the state changes in between.
  const { company } = state;
  if (!company) return void showNotice('Please select a company first', 'error');
  const agrees = await confirmDialog({
    title: 'Export company',
    message: html`<p>Export backup for "${company.name}"?</p>
      <p>This will create a JSON file with all data for this company only.</p>`,
    confirmText: 'Export',
  });
  if (!agrees) return;
  try {
    const work = request('POST', `/api/companies/${company.id}/backup/export`);
    const { result } = await showProgress('Exporting company data...', withReason('', work));
    // Splits at the last slash or backslash, since the first group takes as much as it can.
    // "C:\exports\acme.json" gives the folder "C:\exports" and the file "acme.json", and
    // "/srv/out/acme.json" gives "/srv/out" and "acme.json". A path without a separator leaves
    // both empty, but filePath is still shown whole.
    const parts = /^(.*)[\\/](.*)$/.exec(result.file_path);
    showBackupExportSuccessModal({
      filePath: result.file_path,
      folderPath: parts?.[1] ?? '',
      fileName: parts?.[2] ?? '',
      totalRecords: result.records_exported ?? result.total_records ?? null,
    });
    // Brings the new file into the list, if the list is in the page.
    await loadCompanyBackupsList();
  } catch (error) {
    showFailure(error, 'Failed to export company: ');
  }
}

/** Onto the computer that the browser runs on. */
async function downloadFile(path: string): Promise<void> {
  try {
    // URLSearchParams encodes the path, so that separators, spaces and & stay inside the one
    // parameter: "C:\a b.json" is sent as "path=C%3A%5Ca+b.json".
    const file = requestFile('GET', `/api/companies/backups/download?${new URLSearchParams({ path })}`);
    saveFile(await showProgress('Downloading the file...', file));
  } catch (error) {
    showFailure(error, 'Failed to download the file: ');
  }
}

/** Stays open, so that the path can be read and copied. */
function showBackupExportSuccessModal({ filePath, folderPath, fileName, totalRecords }: ExportSummary): void {
  // The path also stands in a read-only input, which is what copyPath points people to when
  // copying fails. The button for the folder is drawn only where the desktop bridge has that
  // operation, so a plain browser doesn't show it.
  showModal(
    'Company exported',
    html`<div class="stack">
      <dl class="facts">
        <div><dt>File</dt><dd>${fileName}</dd></div>
        <div><dt>Folder</dt><dd>${folderPath}</dd></div>
        ${totalRecords === null ? nothing : html`<div><dt>Records</dt><dd>${totalRecords.toLocaleString()}</dd></div>`}
      </dl>
      <input class="form-input" id="exportedFilePath" readonly aria-label="Path of the file" value=${filePath}>
      <div class="toolbar">
        <button type="button" class="btn btn-primary" @click=${() => downloadFile(filePath)}>${icon('download')}Download</button>
        <button type="button" class="btn" @click=${(event: Event) => copyPath(event, filePath)}>Copy Path</button>
        ${
          hasDesktopOperation('showItemInFolder')
            ? html`<button type="button" class="btn" @click=${() => openFolder(filePath)}>Open Folder</button>`
            : nothing
        }
      </div></div>`,
  );
}

async function copyPath({ currentTarget }: Event, path: string): Promise<void> {
  // An event has its currentTarget only while it is being handled, and afterwards it is null. The
  // parameter list takes it out at once, before the first await, so the button is still at hand
  // after copying.
  const button = currentTarget as HTMLElement;
  if (!(await copyText(path))) {
    const sentence = 'Could not copy automatically. The file path above is selectable — click it and press Ctrl+C.';
    return void showNotice(sentence, 'error');
  }
  button.textContent = 'Copied';
  // The label is written out here again and has to match the one in the dialog.
  setTimeout(() => (button.textContent = 'Copy Path'), copiedMs);
}

async function openFolder(path: string): Promise<void> {
  const prefix = 'Could not open folder: ';
  try {
    const answer = await askDesktop<{ success: boolean; error?: string }>('showItemInFolder', path);
    // No answer at all counts as a failure, just like one without success. A rejected call goes to
    // the catch below, with the same words in front.
    if (!answer?.success) showNotice(`${prefix}${answer?.error ?? 'unknown error'}`, 'error');
  } catch (error) {
    showFailure(error, prefix);
  }
}

/** Puts a listed file in place of the open company's books. */
export async function selectBackupForImport(filePath: string, backupCompanyName: string): Promise<void> {
  // Held from here to the import, so that the company named in the question is the one whose books
  // are replaced.
  const { company } = state;
  if (!company) return void showNotice('Please select a company first', 'error');
  if (!(await confirmReplacement(company.name, backupCompanyName))) return;
  try {
    const result = await importCompany(company.id, { path: filePath });
    // Awaited before the page loads anew, because loading would take the dialog away before anyone
    // has read it.
    await tellWhatIsLeft(result);
    loadPageAnew(`Company imported successfully! (${result.records_imported} records)`);
  } catch (error) {
    showFailure(error, 'Failed to import company: ');
  }
}

/**
 * Also used by the import form. Both arguments are plain strings, so a swap would go unnoticed by
 * the types: the first is the company that loses its data, the second says where the new data
 * comes from, as the name of a company or of a file.
 */
export function confirmReplacement(companyName: string, source: string): Promise<boolean> {
  return confirmDialog({
    title: 'Replace this company?',
    message: html`<p>WARNING: This will REPLACE all data for "${companyName}"!</p>
      <p>Importing from: ${source}</p>
      <p>Current data will be lost. Are you sure you want to continue?</p>`,
    confirmText: 'Replace',
    danger: true,
  });
}

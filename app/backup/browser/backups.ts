// The backups of all companies: when the last one was made, which ones there are, and where they go.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { type Content, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { field, fillFields, readForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { showFailure, showNotice, showProgress } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { checkBackupHealth, forgetBackupAlert } from './backup-notices.ts';
import { createBackup } from './create-backup.ts';
import { isEncrypted, type ListedBackup, restoreFromBackup } from './restore-form.ts';

/**
 * Draws the panel of backups and fills it from the server. The template only sets out places with
 * fixed ids, which the loaders look up in the document, so it has to be in the page before they
 * run. Deleting a backup, making one and saving the folders don't change the table themselves:
 * they ask the server and then load again what may have changed. Nothing is kept in variables of
 * the module, so what people see comes from the latest answers.
 */
export function backupsTemplate(): TemplateResult {
  return html`<div class="toolbar">
      <dl class="figures">
        <div><dt>Newest backup</dt><dd id="newestBackupDate">–</dd></div>
        <div><dt>Every night</dt><dd id="schedulerStatusText">–</dd></div>
      </dl>
      <span class="spacer"></span>
      <button type="button" class="btn btn-primary" id="createBackupBtn" @click=${createManualBackup}>${icon('add')}<span>Back up now</span></button>
    </div>
    <p class="text-muted">Saved in <span id="backupLocationPath" class="selectable"></span></p>
    <div id="backupsList"></div>
    <details id="backupLog" @toggle=${showBackupLog}><summary>What has happened</summary>
      <pre class="backup-log" tabindex="0"></pre></details>
    <section class="stack" aria-labelledby="backupFolders">
      <h2 class="card-title" id="backupFolders">Folders</h2>
      <form id="backupFoldersForm" class="stack folders" @submit=${saveBackupSettings}>
        ${folderField('backupDirFullInput', 'full_backup_dir', 'All companies', html`Without one: <span id="backupDirFullDefault"></span>`)}
        ${folderField(
          'backupDirFullSecondaryInput',
          'full_backup_dir_secondary',
          'Second copy',
          'Best on another drive: each backup is copied there as well.',
        )}
        ${folderField('backupDirCompanyInput', 'company_backup_dir', 'Files of single companies', html`Without one: <span id="backupDirCompanyDefault"></span>`)}
        <div class="toolbar"><button type="submit" class="btn">Save folders</button></div>
      </form>
    </section>`;
}

/**
 * The label encloses its input, so it needs no reference to the id. The hint may be a template,
 * which lets a caller put a span with an id of its own there for loadBackupSettings to fill.
 */
function folderField(id: string, name: string, title: string, hint: Content): TemplateResult {
  return html`<label class="field"><span>${title}</span>
    <input class="form-input" id=${id} name=${name} autocomplete="off" spellcheck="false">
    <small class="field-hint">${hint}</small></label>`;
}

/**
 * The three loads fill separate places, so they can run side by side. A failed request for the
 * status or the list is shown in its own place, while one for the settings rejects the whole call.
 */
export async function showBackups(): Promise<void> {
  await Promise.all([loadBackupSchedulerStatus(), loadBackups(), loadBackupSettings()]);
}

export async function loadBackupSchedulerStatus(): Promise<void> {
  // A failure becomes null here, so it ends as a text in the status line and doesn't reject the
  // Promise.all of showBackups.
  const answer = await request('GET', '/api/backups/scheduler/status').catch(() => null);
  if (!answer) {
    element('schedulerStatusText').textContent = 'Error loading status';
    return;
  }
  const { scheduler } = answer;
  const status = scheduler.running ? 'Active' : 'Inactive';
  draw(
    element('schedulerStatusText'),
    html`<span class="status ${scheduler.running ? 'status-paid' : 'status-refused'}">${status}</span>`,
  );
  element('backupLocationPath').textContent = scheduler.backup_directory;
}

export async function loadBackups(): Promise<void> {
  try {
    const reading = request<{ backups: ListedBackup[] }>('GET', '/api/backups');
    const answer = await latest(element('backupsList'), reading);
    // Without an answer from latest the table stays as it is.
    if (answer) displayBackups(answer.backups);
  } catch (error) {
    const { message } = error as Error;
    // The message of a RequestError is shown as it stands. Other errors get a lead-in: "x is
    // undefined" becomes "Error loading backups: x is undefined".
    const sentence = error instanceof RequestError ? message : `Error loading backups: ${message}`;
    draw(element('backupsList'), html`<p class="empty-state">${sentence}</p>`);
  }
}

/** The last lines, the newest at the end. */
async function showBackupLog(): Promise<void> {
  const details = element('backupLog') as HTMLDetailsElement;
  // The toggle event comes on closing as well as on opening, and createManualBackup calls this
  // whatever the state of the block. Closed, it costs no request, because opening it reads the log
  // afresh.
  if (!details.open) return;
  const { log } = await request<{ log: string }>('GET', '/api/backups/log');
  const text = details.querySelector('pre')!;
  text.textContent = log.trim();
  // Has to follow the change of the text, since scrollHeight measures what is in the block at that
  // moment.
  text.scrollTop = text.scrollHeight;
}

function displayBackups(backups: readonly ListedBackup[]): void {
  // The first entry counts as the newest. Nothing here sorts, so the list has to arrive with the
  // newest first, and the table keeps that order too.
  element('newestBackupDate').textContent = backups[0] ? formatMoment(backups[0].created) : 'None yet';
  draw(
    element('backupsList'),
    backups.length === 0
      ? html`<div class="empty-state"><strong>No backups yet</strong>
          <p>The first one is made tonight. “Back up now” makes one at once.</p>
          <p>To restore one of another computer, copy it into the folder above.</p></div>`
      : html`<div class="table-wrap"><table class="table">
          <thead><tr><th>Made</th><th>File</th><th class="amount roomy">Companies</th>
            <th class="amount roomy">Users</th><th class="amount">Size</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${backups.map(backupRow)}</tbody></table></div>`,
  );
}

/**
 * A backup may come without metadata or without one of its counts, and then shows a dash. Because
 * of ?? a count of 0 is still shown as 0. Restoring needs only the path, while deleting takes the
 * whole entry for its file name and its date.
 */
function backupRow(backup: ListedBackup): TemplateResult {
  const { filename, created, size_mb: size, metadata } = backup;
  const made = formatMoment(created);
  return html`<tr>
    <td>${made}${isEncrypted(backup) ? html` <span class="badge">With password</span>` : nothing}</td>
    <td class="clip" title=${filename}>${filename}</td>
    <td class="amount roomy">${metadata?.company_count ?? '–'}</td><td class="amount roomy">${metadata?.user_count ?? '–'}</td>
    <td class="amount">${size} MB</td>
    <td><div class="toolbar row-tools">
      <button type="button" class="btn btn-small" aria-label="Restore the backup of ${made}"
        @click=${() => restoreFromBackup(backup.path)}>Restore</button>
      <button type="button" class="btn btn-small btn-quiet" title="Delete" aria-label="Delete the backup of ${made}"
        @click=${() => deleteBackup(backup)}>${icon('delete')}</button></div></td>
  </tr>`;
}

async function deleteBackup({ filename, created }: ListedBackup): Promise<void> {
  // The encoding keeps the file name one segment of the address: "a b#1.zip" is sent as
  // "a%20b%231.zip". Unencoded, everything from the # on would not reach the server.
  const isGone = await deleteRecord(
    `/api/backups/${encodeURIComponent(filename)}`,
    'backup',
    `The backup of ${formatMoment(created)} is gone for good then.`,
    { done: 'Backup deleted' },
  );
  // Loading again also corrects the date of the newest backup, in case that was the one deleted.
  // If deleteRecord doesn't report success, the table is left alone.
  if (isGone) await loadBackups();
}

/**
 * Needs the button in the page, even when called from elsewhere, because the button and its label
 * are read before the try begins.
 */
export async function createManualBackup(): Promise<void> {
  const button = document.getElementById('createBackupBtn') as HTMLButtonElement;
  const label = button.querySelector('span')!;
  // Read before the label is overwritten, so that the finally block can put back the same words.
  // Only the span changes, which leaves the icon in place.
  const text = label.textContent;
  label.textContent = 'Creating backup...';
  // Keeps a second click from starting another backup while this one is being made.
  button.disabled = true;
  try {
    const made = await showProgress('Creating backup... This may take a moment.', createBackup());
    const { path, size_mb: size } = made.backup;
    // The order of the cases decides what is told, as one notice is shown per backup. If both
    // flags are set, people read about the folder, because there the file lies somewhere they
    // would not look for it.
    if (made.used_fallback_dir)
      showNotice(
        `Backup saved (${size} MB), but your chosen folder "${made.requested_dir}" could not be used. It was saved to ${path} instead.`,
        'warning',
      );
    else if (made.used_json_fallback)
      showNotice(
        `Backup saved (${size} MB) using the alternate method — the usual database backup tool could not run on this computer. See the banner at the top for details.`,
        'warning',
      );
    else showNotice(`Backup created successfully! (${size} MB)`, 'success');
    // The notice points to the banner, which may have been dismissed before.
    forgetBackupAlert();
    await checkBackupHealth();
    // A new backup can change the table, the status and the log alike. The log is asked for only
    // if its block is open.
    await Promise.all([loadBackups(), loadBackupSchedulerStatus(), showBackupLog()]);
  } catch (error) {
    showFailure(error, 'Backup failed: ');
  } finally {
    // Runs after success and failure alike, so the button can be used again in either case.
    label.textContent = text;
    button.disabled = false;
  }
}

export async function loadBackupSettings(): Promise<void> {
  const settings = await request('GET', '/api/backup-settings');
  const { default_full_backup_dir: full, default_company_backup_dir: company } = settings;
  fillFields(element('backupFoldersForm'), settings);
  // The default folders appear twice: as placeholders, which vanish once a folder is entered, and
  // in the hints below, which stay readable then.
  field('backupDirFullInput').placeholder = full;
  field('backupDirCompanyInput').placeholder = company;
  element('backupDirFullDefault').textContent = full;
  element('backupDirCompanyDefault').textContent = company;
}

export async function saveBackupSettings(event?: Event): Promise<void> {
  // Stops the browser from submitting the form itself, which would load the page anew. The event
  // is optional because the function is also published and can be called without a form behind it.
  event?.preventDefault();
  // An empty field is sent as null, meaning no folder of its own. With "D:\copies" in the first
  // field and the others empty, the server gets full_backup_dir "D:\copies" and null under the
  // other two names. The names of the inputs are the keys that are posted, so renaming an input
  // changes the request.
  const folders = Object.entries(readForm(element('backupFoldersForm'))).map(([name, folder]) => [
    name,
    folder || null,
  ]);
  await request('POST', '/api/backup-settings', Object.fromEntries(folders));
  showNotice('Backup locations saved', 'success');
  // Other folders can mean another location and another list, so all three parts are read again.
  // If the request above fails, neither the notice nor this is reached.
  await showBackups();
}

/**
 * For ids that the template surely holds. If one is missing, the result is null in spite of the
 * type, and the caller fails at its first use of it.
 */
function element(id: string): HTMLElement {
  return document.getElementById(id)!;
}

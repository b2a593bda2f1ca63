// The reports that somebody has kept, above all others: a click runs one with its settings.
import { deleteRecord } from '../../frame/browser/asked-changes.ts';
import { appPrompt, confirmDialog } from '../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { latest } from '../../frame/browser/latest.ts';
import { openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { rowButton } from '../../frame/browser/records/row-button.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { request } from '../../frame/browser/request.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { showContent } from '../../frame/browser/view.ts';
import type { MemorizedReport, MemorizedReportFolder } from '../common/memorized-reports.ts';
import { findReport } from './report-list.ts';

/**
 * Keeps the list of memorized reports in the page and runs the one that is clicked. One request
 * brings folders and reports together, and the list is drawn from that answer alone; renaming,
 * deleting and the list's own button for a new folder read it again afterwards instead of changing
 * what is drawn. A run takes another path: it reads the one report by its id, brings up the
 * reports' screen, looks for the report's type in the shared map of runners and hands over the
 * stored settings. That map is filled from outside, so the screen has to be there before the
 * lookup.
 */
const path = '/api/memorized-reports';

/** By the types of memorized reports: opens the report's screen with the settings, and draws it. */
export const reportRunners = new Map<string, (config: Record<string, unknown>) => Promise<void>>();

/**
 * One answer holds both, so that reports can be sorted into folders without a second request.
 */
interface Lists {
  folders: MemorizedReportFolder[];
  reports: MemorizedReport[];
}

/** Reads the list again where it is in the page. */
export async function loadMemorizedReports(): Promise<void> {
  const container = document.getElementById('memorizedReportsList');
  if (!container) return;
  // Without an answer the list stays as it was drawn.
  const lists = await latest(container, request<Lists>('GET', path));
  if (!lists) return;
  const { folders, reports } = lists;
  // With no folder and no report the whole section goes, its button for a new folder included. One
  // empty folder is enough to keep it.
  container.classList.toggle('hidden', folders.length + reports.length === 0);
  // Decides where a report is drawn. With folders 1 and 2, a report of folder 2 stands below that
  // heading, while one with null or with folder 7 goes to the top, so none is dropped from the
  // list.
  const known = new Set(folders.map((folder) => folder.id));
  // A shared report in a folder that has become personal is nobody else's to lose.
  const loose = reports.filter(({ folder_id }) => folder_id === null || !known.has(folder_id));
  draw(
    container,
    html`<h2>Memorized</h2>${loose.map(reportTemplate)}
      ${folders.map((folder) =>
        folderTemplate(
          folder,
          reports.filter(({ folder_id }) => folder_id === folder.id),
        ),
      )}
      <button type="button" class="btn-link" @click=${promptCreateMemorizedFolderFromList}>New folder</button>`,
  );
}

/** Runs a report as it was kept. A period with a name is today's. */
export async function runMemorizedReport(id: number): Promise<void> {
  // Read anew by its id, so that settings changed since the list was drawn count. The function
  // itself is the key, which makes runs of different reports share one.
  const report = await latest(runMemorizedReport, request<MemorizedReport>('GET', `${path}/${id}`));
  if (!report) return;
  // The screens of the reports register what they run.
  await showContent('reports');
  // Looked up after the screen is shown, because before that the map may not have this type yet.
  const run = reportRunners.get(report.report_type);
  if (!run) {
    showNotice(`No runner registered for report type "${report.report_type}"`, 'error');
    return;
  }
  // Nobody waits for this request, and its failure is swallowed: the report runs either way. A
  // type without a runner never gets here.
  void request('POST', `${path}/${id}/touch`).catch(() => {});
  await run(report.config);
}

/**
 * The list is read again only after a deletion that went through; otherwise it is left alone.
 */
export async function deleteMemorizedReport(id: number, name: string): Promise<void> {
  const question = `Delete memorized report "${name}"?`;
  if (await deleteRecord(`${path}/${id}`, 'report', question, { done: 'Deleted' })) await loadMemorizedReports();
}

/**
 * Nothing is sent when the prompt was cancelled, when only blanks were typed, or when the trimmed
 * name is the old one. A refused request throws before the notice and the reload.
 */
export async function promptRenameMemorizedFolder(id: number, currentName: string): Promise<void> {
  const options = { title: 'Rename Folder', placeholder: 'Folder name' };
  const name = (await appPrompt('Folder name:', currentName, options))?.trim();
  if (!name || name === currentName) return;
  await request('PATCH', `${path}/folders/${id}`, { name });
  showNotice('Renamed', 'success');
  await loadMemorizedReports();
}

/**
 * Reading the list again also shows the folder's reports in their new place.
 */
export async function deleteMemorizedFolder(id: number, name: string): Promise<void> {
  const question = `Delete folder "${name}"?\n\nReports inside will move to the top level (not deleted).`;
  if (await deleteRecord(`${path}/folders/${id}`, 'folder', question)) await loadMemorizedReports();
}

/** Null when the user thought better of it. */
export async function createFolder(): Promise<MemorizedReportFolder | null> {
  const name = (await appPrompt('Folder name:', '', { title: 'New Folder', placeholder: 'Folder name' }))?.trim();
  if (!name) return null;
  // Whoever may not write isn't asked and sends false. For the others, declining means a personal
  // folder; it doesn't call off the new folder.
  const share =
    mayWrite() &&
    (await confirmDialog({
      title: 'New Folder',
      message: 'Share this folder with everyone in this company?',
      confirmText: 'Shared folder',
      cancelText: 'My personal folder',
    }));
  const folder = await request<MemorizedReportFolder>('POST', `${path}/folders`, { name, share });
  showNotice('Folder created', 'success');
  return folder;
}

/**
 * Null from a cancelled prompt or an empty name leaves the list as it is.
 */
export async function promptCreateMemorizedFolderFromList(): Promise<void> {
  if (await createFolder()) await loadMemorizedReports();
}

/** 'last_year' is 'Last Year'. */
const inWords = (key: string): string => key.replaceAll('_', ' ').replace(/\b[a-z]/g, (letter) => letter.toUpperCase());

/** As the list of reports calls it: 'standard:ar_aging' is 'Receivables Aging'. */
function titleOf({ report_type, config }: MemorizedReport): string {
  // For 'standard:ar_aging' this leaves 'ar_aging', and the key below is 'ar-aging'. With
  // isDetailed it is 'ar-aging-detail', which is 'Receivables Aging Detail'. A type that no report
  // has is put into words from its form with underscores, since inWords doesn't split at hyphens.
  const type = report_type.replace(/^standard:/, '');
  const key = type.replaceAll('_', '-');
  return findReport(config.isDetailed ? `${key}-detail` : key)?.title ?? inWords(type);
}

function reportTemplate(report: MemorizedReport): TemplateResult {
  const { id, name, config } = report;
  // Settings may spell the name either way. Without one the period counts as custom, and the line
  // below the report's name shows the title alone, not 'Receivables Aging · Last Year'.
  const preset = String(config.date_preset ?? config.datePreset ?? 'custom');
  const details = [titleOf(report), ...(preset === 'custom' ? [] : [inWords(preset)])].join(' · ');
  // The button is taken from the event at once, because the browser clears currentTarget when the
  // event is over.
  const openMenu = ({ currentTarget }: Event) =>
    openRowMenu(currentTarget as HTMLElement, [
      { text: 'Edit', icon: 'edit', run: () => openModal('memorizeReportModal', id) },
      { text: 'Delete', icon: 'delete', run: () => deleteMemorizedReport(id, name) },
    ]);
  // The link leads to '#', so its usual action is stopped to keep the page's address.
  return html`<div class="memorized"><a href="#" data-memorized=${id} @click=${(event: Event) => {
    event.preventDefault();
    return runMemorizedReport(id);
  }}>${name}<small>${details}</small></a>${rowButton('more', 'More', openMenu as () => unknown, `More for ${name}`)}</div>`;
}

function folderTemplate({ id, name }: MemorizedReportFolder, reports: readonly MemorizedReport[]): TemplateResult {
  const openMenu = ({ currentTarget }: Event) =>
    openRowMenu(currentTarget as HTMLElement, [
      { text: 'Rename', icon: 'edit', run: () => promptRenameMemorizedFolder(id, name) },
      { text: 'Delete', icon: 'delete', run: () => deleteMemorizedFolder(id, name) },
    ]);
  return html`<div class="memorized"><h3>${name}</h3>${rowButton('more', 'More', openMenu as () => unknown, `More for ${name}`)}</div>
    ${reports.length > 0 ? reports.map(reportTemplate) : html`<small>Nothing in this folder</small>`}`;
}

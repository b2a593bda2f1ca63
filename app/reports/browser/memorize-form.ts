// Keeps the report on screen under a name, with the settings that it was made with, or changes one that is kept.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { field, fillForm } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import type { MemorizedReport, MemorizedReportFolder } from '../common/memorized-reports.ts';
import { createFolder, loadMemorizedReports } from './memorized-list.ts';

const modalId = 'memorizeReportModal';
const path = '/api/memorized-reports';

/** What a report screen offers to be kept. */
export interface MemorizableReport {
  reportType: string;
  displayName: string;
  /**
   * Called at saving, not when the form opens, so what is kept are the settings at that moment.
   */
  captureConfig(): Record<string, unknown>;
}

/**
 * Shared by the whole module, so one report at a time can be kept. Null as long as no screen
 * offers one.
 */
let active: MemorizableReport | null = null;
/** The one that is being changed. */
let stored: MemorizedReport | null = null;

mountModal({
  id: modalId,
  title: 'Memorize Report',
  body: html`<div class="stack">
    <label class="field"><span>Name</span><input class="form-input" id="memorizeName" name="name" required maxlength="200"></label>
    <label class="field"><span>Description</span><input class="form-input" id="memorizeDescription" name="description"></label>
    <label class="field"><span>Folder</span><select class="form-select" id="memorizeFolderId" name="folder_id"></select></label>
    <button type="button" class="btn btn-quiet" @click=${promptCreateMemorizedFolder}>${icon('add')}New folder</button>
    <label class="checkbox writes"><input type="checkbox" id="memorizeShare" name="share"> Share with everyone in this company</label>
  </div>`,
  // The order matters: the folders must be in the list before the form is filled, because a select
  // can't take a value that it has no option for.
  async onOpen(id?: number) {
    // Without an id this goes back to null. Otherwise saving a new report would change the one
    // opened before.
    stored = id ? await request<MemorizedReport>('GET', `${path}/${id}`) : null;
    await offerFolders();
    const form = document.querySelector<HTMLFormElement>(`#${modalId} form`)!;
    // With nothing stored, the empty object lets the defaults in, so a new report starts with the
    // name of the one on screen. A null folder_id passes through here and becomes '' below, which
    // is the top level.
    const { name = active?.displayName, description = '', folder_id, is_shared } = stored ?? {};
    fillForm(form, { name, description, folder_id: folder_id ?? '', share: is_shared ?? false });
  },
  async save() {
    // The option for the top level has the value '', which Number turns into 0 and `|| null` into
    // null; folder '7' is sent as 7.
    const body = {
      name: field('memorizeName').value.trim(),
      description: field('memorizeDescription').value.trim(),
      folder_id: Number(field('memorizeFolderId').value) || null,
      share: field('memorizeShare').checked,
    };
    if (stored) {
      // Sends name, description, folder and sharing only. The type and settings of the kept report
      // are not part of a change.
      await request('PATCH', `${path}/${stored.id}`, body);
      showNotice('Memorized report updated', 'success');
    } else {
      // Only a new report needs one on screen; a kept one can be changed without.
      if (!active) throw new Error('No active report');
      await request('POST', path, { ...body, report_type: active.reportType, config: active.captureConfig() });
      showNotice(`Memorized as "${body.name}"`, 'success');
    }
    // Comes after the request, so the list shows the change. If the request fails, neither the
    // notice nor this is reached.
    await loadMemorizedReports();
  },
});

export function setActiveMemorizableReport(report: MemorizableReport | null): void {
  // A form that is already open keeps its fields, but saving a new report takes type and settings
  // from whatever is active by then.
  active = report;
}

export const openMemorizeReportModal = (id?: number): Promise<boolean> => openModal(modalId, id);
export const closeMemorizeReportModal = () => closeModal(modalId);
export const saveMemorizeReport = () => saveModal(modalId);

export async function promptCreateMemorizedFolder(): Promise<void> {
  const folder = await createFolder();
  // Without a folder the form stays as it was.
  if (!folder) return;
  // The new folder has to be among the options before it can be chosen. Only the select is drawn
  // again, so what was typed into the other fields remains.
  await offerFolders();
  field('memorizeFolderId').value = String(folder.id);
}

async function offerFolders(): Promise<void> {
  const { folders } = await request<{ folders: MemorizedReportFolder[] }>('GET', path);
  const group = (label: string, isShared: boolean): TemplateResult | typeof nothing => {
    // Each folder falls into one of the two groups by is_shared, and a group without members is
    // left out along with its heading.
    const members = folders.filter((folder) => folder.is_shared === isShared);
    if (members.length === 0) return nothing;
    return html`<optgroup label=${label}>${members.map(({ id, name }) => html`<option value=${id}>${name}</option>`)}</optgroup>`;
  };
  draw(
    field('memorizeFolderId'),
    html`<option value="">(top level — no folder)</option>${group('My Folders', false)}${group('Shared Folders', true)}`,
  );
}

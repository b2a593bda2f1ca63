// Gives the company's people a document.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { largestFile } from '../../common/firm-portal.ts';
import { uploadOf } from '../files.ts';
import { portalChanged } from './changes.ts';

const modalId = 'firmDocumentModal';

// Mounted once, when this module loads. openFirmDocumentModal then finds it by its id.
mountModal({
  id: modalId,
  title: 'Share a document',
  size: 'small',
  body: html`<div class="stack"><label class="field"><span>File</span><input class="form-input" type="file" id="fpDocFile"></label>
    <label class="field"><span>Description</span><input class="form-input" id="fpDocDescription" autocomplete="off"></label></div>`,
  saveText: 'Share',
  // The same two inputs serve each opening, so the last choice and description have to go. The
  // empty string is the one value that a script may give a file input.
  onOpen() {
    for (const id of ['fpDocFile', 'fpDocDescription']) field(id).value = '';
  },
  save: uploadFirmPortalDocument,
});

export const openFirmDocumentModal = (): Promise<boolean> => openModal(modalId);

/**
 * Ends early with what complainAbout returns if the file is missing or too large, and with
 * undefined once the document is stored. A rejected upload leaves before the notice, the mail and
 * the announcement.
 */
async function uploadFirmPortalDocument(request_key: string): Promise<false | undefined> {
  const { companyId } = state;
  const file = field('fpDocFile').files?.[0];
  if (!file) return complainAbout(field('fpDocFile'), 'Please select a file');
  // A file of exactly largestFile bytes still passes. The check comes before uploadOf, so a larger
  // one is never prepared for sending.
  if (file.size > largestFile) return complainAbout(field('fpDocFile'), 'File too large. Max 10 MB.');
  const upload = await uploadOf(file, field('fpDocDescription').value);
  await request('POST', '/api/firm-portal/documents', { companyId, ...upload, request_key });
  showNotice('Document uploaded', 'success');
  // Whoever shares waits for no mail server.
  request('POST', '/api/firm-portal/notify/document', { companyId, documentName: file.name }).catch((error) =>
    console.warn('Nobody was told of the document:', error),
  );
  // Announced only after the upload has succeeded, so whoever reads the list again finds the new
  // document in it.
  await portalChanged();
  return undefined;
}

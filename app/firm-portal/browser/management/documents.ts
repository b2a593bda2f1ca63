// Files that the firm and the company's people have given each other.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { FirmDocument } from '../../common/firm-portal.ts';
import { sizeText } from '../files.ts';
import { portalChanged } from './changes.ts';
import { openFirmDocumentModal } from './document-form.ts';

/**
 * Here read takes no query and returns rows alone, without pagination or summary, which is why the
 * second type is unknown. The list in activity.ts gets its pages from the server instead.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<FirmDocument, unknown>(pane, {
    records: 'documents',
    columns: [
      { title: 'File', show: ({ file_name: name }) => name },
      { title: 'Description', className: 'roomy', show: ({ description }) => description ?? '' },
      {
        title: 'From',
        className: 'col-status',
        // Only 'client' is told apart. Any other value counts as the firm's side.
        show: ({ uploaded_by_type: side }) => (side === 'client' ? 'Client' : 'Firm'),
      },
      { title: 'Size', className: 'col-quantity roomy', show: ({ file_size: size }) => sizeText(size) },
      {
        title: 'Date',
        className: 'col-date',
        show: ({ created_at: created }) => formatDateDisplay(localDateStr(new Date(created))),
      },
    ],
    nameOf: ({ file_name: name }) => name,
    // The company is taken from the state at each read, so a read after another company was opened
    // asks for that one's documents.
    async read() {
      const { documents } = await request('GET', `/api/firm-portal/documents/${state.companyId}`);
      return { rows: documents };
    },
    open: download,
    rowActions: [
      { text: 'Download', icon: 'download', reads: true, run: download },
      { text: 'Delete', icon: 'delete', run: ({ id }) => deleteFirmPortalDocument(id) },
    ],
    create: { text: 'Share a document', icon: 'upload', run: openFirmDocumentModal },
    empty: {
      icon: 'attach',
      title: 'No documents yet',
      text: 'Share a report or a tax form here. What your client sends you appears here, too.',
    },
  });

/**
 * Serves both a click that opens a row and the Download action. A GET has no body, hence the
 * undefined before the file's name, which is the name it had when it was uploaded.
 */
async function download({ id, file_name: name }: FirmDocument): Promise<void> {
  const path = `/api/firm-portal/documents/${state.companyId}/download/${id}`;
  saveFile(await requestFile('GET', path, undefined, name));
}

/**
 * Takes the id alone, because the path to delete a document doesn't name the company, unlike the
 * paths to list and download.
 */
export async function deleteFirmPortalDocument(docId: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Delete document',
    message: 'Delete this document? This cannot be undone.',
    confirmText: 'Delete',
    danger: true,
    method: 'DELETE',
    path: `/api/firm-portal/documents/${docId}`,
  });
  // A question answered with no leaves everything as it was, so there is nothing to announce.
  // After a deletion, the tabbed view hears of it through onPortalChanged.
  if (isDone) await portalChanged();
}

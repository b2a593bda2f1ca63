// Files that belong to an invoice, such as a signed delivery note.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request, requestFile } from '../../../frame/browser/request.ts';
import type { Attachment } from '../../common/attachments.ts';

const largestFile = 15 * 1024 * 1024;
const accepted = '.pdf,.png,.jpg,.jpeg,.gif,.doc,.docx,.xls,.xlsx,.csv,.txt';
const day = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' });
const pathOf = (invoiceId: number) => `/api/invoices/${invoiceId}/attachments`;

export function attachmentsTemplate(invoiceId: number): Content {
  const upload = ({ target }: Event) => uploadInvoiceAttachment(invoiceId, target as HTMLInputElement);
  return html`<section><h3>Attachments
      <label class="btn btn-small btn-quiet writes" tabindex="-1">${icon('attach')}+ Add File
        <input type="file" class="visually-hidden" accept=${accepted} @change=${upload}></label></h3>
    <div id="invoiceAttachmentsList-${invoiceId}"></div></section>`;
}

export async function loadInvoiceAttachments(invoiceId: number): Promise<void> {
  const container = document.getElementById(`invoiceAttachmentsList-${invoiceId}`);
  if (!container) return;
  try {
    const attachments = await latest(container, request<Attachment[]>('GET', pathOf(invoiceId)));
    if (!attachments) return;
    const none = html`<span class="text-muted">No attachments yet. Click "+ Add File" to attach documents.</span>`;
    draw(container, attachments.length > 0 ? attachments.map((each) => rowTemplate(invoiceId, each)) : none);
  } catch (error) {
    if (!isAborted(error)) draw(container, html`<span class="text-danger">Failed to load attachments</span>`);
  }
}

export async function uploadInvoiceAttachment(invoiceId: number, input: HTMLInputElement): Promise<void> {
  const file = input.files?.[0];
  if (!file) return;
  const form = new FormData();
  form.append('file', file);
  try {
    if (file.size > largestFile) {
      showNotice('File too large. Maximum 15MB allowed.', 'error');
      return;
    }
    await request('POST', pathOf(invoiceId), form);
    showNotice('Attachment uploaded successfully', 'success');
    await loadInvoiceAttachments(invoiceId);
  } catch (error) {
    showFailure(error, '', 'Failed to upload attachment');
  } finally {
    // The same file can be picked again.
    input.value = '';
  }
}

async function downloadInvoiceAttachment(invoiceId: number, { id, file_name: name }: Attachment): Promise<void> {
  try {
    const file = await requestFile('GET', `${pathOf(invoiceId)}/${id}`);
    saveFile(new File([file], name, { type: file.type }));
  } catch (error) {
    if (!isAborted(error)) showNotice('Failed to download attachment', 'error');
  }
}

async function deleteInvoiceAttachment(invoiceId: number, { id, file_name: name }: Attachment): Promise<void> {
  try {
    const isGone = await deleteRecord(`${pathOf(invoiceId)}/${id}`, 'attachment', `Delete attachment "${name}"?`);
    if (isGone) await loadInvoiceAttachments(invoiceId);
  } catch (error) {
    if (!isAborted(error)) showNotice('Failed to delete attachment', 'error');
  }
}

function rowTemplate(invoiceId: number, attachment: Attachment): Content {
  const { file_name: name, file_size: size, created_at: createdAt } = attachment;
  const about = [size ? `${(size / 1024).toFixed(1)} KB` : '', day.format(new Date(createdAt))]
    .filter(Boolean)
    .join(' · ');
  const button = (text: string, sign: IconName, look: string, run: () => unknown) =>
    html`<button type="button" class="row-button ${look}" title=${text} aria-label="${text} ${name}" @click=${run}>${icon(sign)}</button>`;
  return html`<div class="attachment">${icon('attach')}<span title=${name}>${name}</span><small class="text-muted">${about}</small>
    ${button('Download', 'download', '', () => downloadInvoiceAttachment(invoiceId, attachment))}
    ${button('Delete', 'delete', 'delete writes', () => deleteInvoiceAttachment(invoiceId, attachment))}</div>`;
}

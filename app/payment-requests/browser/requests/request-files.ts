// Files of a request: those that it has, and those that wait in the form until the request exists.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { saveFile } from '../../../frame/browser/downloads.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { formatFileSize } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import type { RequestDetail, RequestFile } from '../../common/requests.ts';
import { requestPartsChanged } from '../changes.ts';
import { requestsPath } from './request-actions.ts';

/**
 * Chosen files are read into memory as Base64 and go one of two ways. In the form they gather in
 * one shared list, shown as badges, until the request has an id and the list is sent and emptied,
 * or until it is dropped. In the view of a stored request they are sent at once and the view is
 * told to refresh. Both ways use the same reading, size check and upload, and an upload that fails
 * is reported without stopping those after it.
 */
interface PendingFile {
  name: string;
  type: string;
  /** Base64. */
  data: string;
}

/**
 * In bytes, 10485760. A file of exactly this size still passes. Base64 turns 3 bytes into 4
 * characters, so the text that is sent can reach about 14 million characters.
 */
const largestFile = 10 * 1024 * 1024;

/** Those that were chosen for the request in the form. */
export const tamrixPendingFiles: PendingFile[] = [];

/**
 * Each file joins the list when its own reading ends, so a small file can come before a larger one
 * that was chosen first. The badges are drawn once, after all are read.
 */
export async function handleTamrixFileSelect({ target }: Event): Promise<void> {
  const input = target as HTMLInputElement;
  const read = readFiles(input);
  await Promise.all(read.map(async (file) => tamrixPendingFiles.push(await file)));
  drawPending();
}

/** The input is empty at once, so that the same file can be chosen again. */
function readFiles(input: HTMLInputElement): Promise<PendingFile>[] {
  // The copy has to come before the input is emptied, since that clears its file list. The File
  // objects in the copy stay readable.
  const files = [...(input.files ?? [])];
  input.value = '';
  // A file that is too large yields an empty array and so drops out, while the others are read as
  // usual.
  return files.flatMap((file) => {
    if (file.size <= largestFile) return [readFile(file)];
    showNotice(`File too large: ${file.name} (max 10MB)`, 'error');
    return [];
  });
}

function readFile(file: File): Promise<PendingFile> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      // A data URL has the content after its first comma: a text file that says "Hi" gives
      // "data:text/plain;base64,SGk=", of which "SGk=" is kept.
      const address = String(reader.result);
      resolve({ name: file.name, type: file.type, data: address.slice(address.indexOf(',') + 1) });
    };
    reader.onerror = () => reject(new Error(`${file.name} could not be read`));
    reader.readAsDataURL(file);
  });
}

export function removeTamrixFile(_tag: unknown, position: number): void {
  // The position is the one from the last drawing, so the badges must be redrawn after each
  // removal: once 0 is gone, the former 1 has to answer to 0.
  tamrixPendingFiles.splice(position, 1);
  drawPending();
}

export function dropPendingFiles(): void {
  // Empties the array in place, because other modules import this very array.
  tamrixPendingFiles.length = 0;
  drawPending();
}

function drawPending(): void {
  const tags = tamrixPendingFiles.map(
    ({ name }, position) => html`<span class="badge">${name}
      <button type="button" class="row-button" aria-label="Remove ${name}"
        @click=${({ currentTarget }: Event) => removeTamrixFile(currentTarget, position)}>${icon('close')}</button></span>`,
  );
  draw(document.getElementById('tamrixAttachmentPreview')!, tags);
}

/** The request is stored already: a file that doesn't arrive can be added there. */
export async function sendPendingFiles(requestId: number): Promise<void> {
  // splice(0) takes all files out before the first is sent, so emptying the list meanwhile, as
  // closing the form does, can't cut the sending short, and a second call doesn't send them again.
  for (const file of tamrixPendingFiles.splice(0)) await send(requestId, file);
  drawPending();
}

async function send(requestId: number, { name, type, data }: PendingFile): Promise<void> {
  try {
    const body = { file_name: name, file_type: type, file_data: data };
    await request('POST', `${requestsPath}/${requestId}/attachments`, body);
  } catch (error) {
    showFailure(error, `${name} was not attached: `);
  }
}

export function filesTemplate({ request: { id }, attachments }: RequestDetail): Content {
  const add = async ({ target }: Event) => {
    // All files are being read at once, but they are sent one after another in the order chosen.
    for (const file of readFiles(target as HTMLInputElement)) await send(id, await file);
    await requestPartsChanged(id);
  };
  return html`<section><h3>Files<label class="btn btn-small btn-quiet writes" tabindex="-1">${icon('attach')}Add
        <input type="file" class="visually-hidden" multiple @change=${add}></label></h3>
    ${attachments.map((file) => fileRow(id, file))}</section>`;
}

function fileRow(requestId: number, { id, file_name: name, file_size: size }: RequestFile): Content {
  const path = `/api/tamrix/attachments/${id}`;
  const download = async () => {
    const file = await requestFile('GET', `${path}/download`);
    // Wrapped anew to give the download the name on record; the type is that of the answer.
    saveFile(new File([file], name, { type: file.type }));
  };
  const remove = async () => {
    if (await deleteRecord(path, 'attachment', `Delete ${name}?`)) await requestPartsChanged(requestId);
  };
  return html`<div class="document-file">${icon('attach')}<span><button type="button" class="btn-link" @click=${download}>${name}</button>
      <small class="text-muted">${formatFileSize(size)}</small></span>
    <button type="button" class="row-button delete writes" title="Delete" aria-label="Delete ${name}" @click=${remove}>${icon('delete')}</button></div>`;
}

// A place for one file: it is chosen, or dropped there.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';

interface FileField {
  id: string;
  title: string;
  /** Says what became of the file. */
  statusId: string;
  accept: string;
  onChoose(event: Event): unknown;
}

export const listFiles = '.csv,.xlsx,.xls,.iif,.txt';
export const reportFiles = '.csv,.xlsx,.xls';

/** What the field may hold stands there until a file does. */
const nameKinds = (accept: string) => {
  const kinds = [accept.includes('.iif') && 'IIF', 'CSV', accept.includes('.xls') && 'Excel'].filter(Boolean);
  return new Intl.ListFormat('en', { type: 'disjunction' }).format(kinds as string[]);
};

export function fileField({ id, title, statusId, accept, onChoose }: FileField): Content {
  return html`<div class="file-field" @dragover=${hover} @dragleave=${leave} @drop=${drop}>
    ${icon('report')}<span><strong>${title}</strong><small id=${statusId} role="status" data-empty=${nameKinds(accept)}></small></span>
    <input type="file" class="visually-hidden" id=${id} accept=${accept} tabindex="-1" aria-label=${title} @change=${onChoose}>
    <button type="button" class="btn btn-small" aria-label="Choose file: ${title}" @click=${choose}>Choose file</button></div>`;
}

/** What is still being read for it comes too late then. */
export function emptyStatus(id: string): void {
  const status = document.getElementById(id)!;
  status.textContent = '';
  askFor(status);
}

const inputOf = ({ currentTarget }: Event): HTMLInputElement =>
  (currentTarget as Element).closest('.file-field')!.querySelector('input')!;

function choose(event: Event): void {
  const input = inputOf(event);
  const kept = new DataTransfer();
  for (const file of input.files ?? []) kept.items.add(file);
  // The same file comes again once it is mended, which the browser would take for no change.
  input.value = '';
  input.oncancel = () => {
    input.files = kept.files;
  };
  input.click();
}

function drop(event: DragEvent): void {
  leave(event);
  event.preventDefault();
  const [file] = event.dataTransfer?.files ?? [];
  if (!file) return;
  const input = inputOf(event);
  const files = new DataTransfer();
  files.items.add(file);
  input.files = files.files;
  input.dispatchEvent(new Event('change', { bubbles: true }));
}

function hover(event: DragEvent): void {
  event.preventDefault();
  (event.currentTarget as Element).classList.add('hovered');
}

const leave = ({ currentTarget }: Event): void => (currentTarget as Element).classList.remove('hovered');

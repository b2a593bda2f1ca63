// Files a receipt or a vendor invoice, and leads to the review of what was read from it.
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { type ReceiptType, receiptExtensions, type UploadedReceipt } from '../../common/receipts/receipts.ts';
import { receiptsChanged } from './receipt-changes.ts';
import { openReceiptReview } from './receipt-review.ts';
import styles from './receipts.css' with { type: 'text' };

addStyles(styles);

const modalId = 'receiptUploadModal';
/** Long enough to read what was found. */
const handOverMs = 1000;

/**
 * The upload button is no submit button and calls `uploadReceipt` directly; the dialog has no
 * `save` of its own. Each opening goes through `reset` with the kind of document.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="receiptUploadTitle"></span>`,
  size: 'small',
  body: html`<div class="stack">
    <input type="hidden" id="receiptUploadType">
    <label class="field"><span>Picture or PDF</span><input type="file" class="form-input" id="receiptFileInput" data-unguarded
      accept=${receiptExtensions.join(',')} @change=${(event: Event) => previewReceiptFile(event.target as HTMLInputElement)}></label>
    <div id="receiptPreviewArea"></div>
    <p id="receiptUploadStatus" class="message hidden" role="status"></p></div>`,
  footer: html`<button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn btn-primary" id="receiptUploadBtn" @click=${uploadReceipt}></button>`,
  onOpen: reset,
});
const place = (id: string) => modal.querySelector<HTMLElement>(`#${id}`)!;
const button = modal.querySelector<HTMLButtonElement>('#receiptUploadBtn')!;

/** To whom the next upload belongs. */
let vendorId: number | null = null;
/**
 * Address of the picture on show, or null. `showPicture` alone sets it, so at most one is held at
 * a time.
 */
let previewAddress: string | null = null;
publishValue('receiptUploadVendorId', () => vendorId);

export function openReceiptUploadModal(type: ReceiptType): Promise<boolean> {
  // The explicit null matters: it keeps the vendor of an earlier opening from being sent with this
  // upload.
  return open(type, null);
}

/** For the vendor on screen. */
export function openVendorReceiptUpload(type: ReceiptType): Promise<boolean> {
  // The vendor's page publishes its id on the window. If there is none, the upload belongs to no
  // vendor.
  const { currentVendorId } = window as unknown as { currentVendorId?: number | null };
  return open(type, currentVendorId ?? null);
}

export const closeReceiptUploadModal = (): Promise<boolean> => closeModal(modalId);

async function open(type: ReceiptType, forVendor: number | null): Promise<boolean> {
  // Without a company nothing opens and `vendorId` keeps its value.
  if (!requireCompanySelection('receipts')) return false;
  vendorId = forVendor;
  return openModal(modalId, type);
}

/**
 * The default serves openings that name no kind.
 */
function reset(type: ReceiptType = 'receipt'): void {
  field('receiptUploadType').value = type;
  place('receiptUploadTitle').textContent = type === 'vendor_invoice' ? 'Upload Vendor Invoice' : 'Upload Receipt';
  showButton(false);
  showPicture(null);
  draw(place('receiptPreviewArea'), nothing);
  place('receiptUploadStatus').classList.add('hidden');
  // Also lets the same file be picked again, which would otherwise cause no change event.
  field('receiptFileInput').value = '';
}

function showButton(isReady: boolean, text = 'Upload & Extract with AI'): void {
  button.disabled = !isReady;
  draw(button, html`${icon('assistant')}${text}`);
}

function showStatus(look: 'info' | 'success' | 'error', text: string): void {
  const status = place('receiptUploadStatus');
  // Replaces the whole class list, which removes `hidden` too. `reset` puts it back.
  status.className = `message message-${look}`;
  status.textContent = text;
}

export function previewReceiptFile(input: HTMLInputElement): void {
  const file = input.files?.[0];
  // A chooser that was cancelled changes nothing on show.
  if (!file) return;
  showButton(true);
  // Only pictures get an address. For a PDF this is null, and the file name is drawn instead.
  const address = showPicture(file.type.startsWith('image/') ? file : null);
  draw(
    place('receiptPreviewArea'),
    address
      ? html`<img src=${address} alt="">`
      : html`<span class="receipt-chosen">${icon('invoice')}<span>${file.name}</span></span>`,
  );
}

function showPicture(picture: File | null): string | null {
  // The browser keeps the picture in memory until its address is revoked, so the old one is
  // released before a new one is made. Passing null only releases.
  if (previewAddress) URL.revokeObjectURL(previewAddress);
  previewAddress = picture && URL.createObjectURL(picture);
  return previewAddress;
}

export async function handleReceiptDrop(event: DragEvent): Promise<void> {
  // Without this the browser would open the dropped file in place of the page.
  event.preventDefault();
  document.getElementById('receiptDropZone')?.classList.remove('message-success');
  // The browser forgets what was dropped as soon as the event is over.
  const files = [...(event.dataTransfer?.files ?? [])];
  const [first] = files;
  // The form must be open before the file goes in, because opening runs `reset`, which empties the
  // input.
  if (!first || !(await openReceiptUploadModal('receipt'))) return;
  // An input takes only a `FileList`, and a `DataTransfer` is the way to build one.
  const dropped = new DataTransfer();
  dropped.items.add(first);
  const input = field('receiptFileInput');
  input.files = dropped.files;
  // Setting files by script fires no change event, so the preview is called by hand.
  previewReceiptFile(input);
  if (files.length > 1)
    showStatus('info', `One at a time: only ${first.name} will be uploaded. Drop the others afterwards.`);
}

export async function uploadReceipt(): Promise<void> {
  const file = field('receiptFileInput').files?.[0];
  // The button is disabled during an upload, so this also stops a second call that doesn't come
  // from the button.
  if (!file || button.disabled) return;
  // Kept before any waiting, so that the form carries the vendor of the moment of the click.
  const ofVendor = vendorId;
  const form = new FormData();
  form.set('receipt_type', field('receiptUploadType').value);
  if (ofVendor) form.set('vendor_id', String(ofVendor));
  form.set('receiptFile', file);
  showButton(false, 'Extracting...');
  showStatus('info', 'AI is analyzing your document...');
  let uploaded: UploadedReceipt;
  try {
    uploaded = await request<UploadedReceipt>('POST', '/api/receipts/upload', form);
  } catch (error) {
    // The file is still in the input, so the button can simply be pressed again.
    showButton(true);
    showStatus('error', `Error: ${(error as Error).message}`);
    return;
  }
  const { vendor, amount, confidence } = uploaded.extracted;
  // 0.4 becomes 40, and a missing confidence becomes 0.
  const percent = Math.round((confidence || 0) * 100);
  showStatus('success', `Extracted: ${vendor || 'Unknown'} — $${amount ?? '?'} (${percent}% confidence)`);
  showButton(false, 'Extracted!');
  showNotice('Receipt processed successfully', 'success');
  await new Promise((resolve) => setTimeout(resolve, handOverMs));
  // Asked after the pause, as the form may have been closed meanwhile. The receipt is filed either
  // way and the change is announced; only the review is left out.
  const isWaited = isModalOpen(modalId);
  if (isWaited) await closeModal(modalId);
  receiptsChanged();
  vendorId = null;
  // Whoever has closed the form meanwhile is at something else.
  if (isWaited) await openReceiptReview(uploaded.receipt_id);
}

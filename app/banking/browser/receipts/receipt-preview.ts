// One filed document, as large as the window allows.
import { addStyles, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import styles from './receipts.css' with { type: 'text' };
import { ShownFile } from './shown-file.ts';

addStyles(styles);

const modalId = 'receiptPreviewModal';

/**
 * `onClose` names `shown`, which is set only after this call because it needs an element of the
 * mounted dialog. That works as long as nothing closes the dialog before then.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="receiptPreviewTitle"></span>`,
  size: 'large',
  body: html`<div id="receiptPreviewContent"></div>`,
  footer: html`<button type="button" class="btn" @click=${downloadPreviewedReceipt}>${icon('download')}Download</button>
    <button type="button" class="btn" data-close>Close</button>`,
  onClose: () => shown.clear(),
});
const shown = new ShownFile(modal.querySelector('#receiptPreviewContent')!);
let filename = '';

// Both are handed over as functions, so a reader gets the value of the moment and not the one from
// loading.
publishValue('currentPreviewBlobUrl', () => shown.address);
publishValue('currentPreviewFilename', () => filename);

export async function viewReceiptFile(receiptId: number, name?: string | null): Promise<void> {
  modal.querySelector('#receiptPreviewTitle')!.textContent = name || 'Document Preview';
  // Without a name, receipt 12 is titled "Document Preview" but saved as `receipt-12`.
  filename = name || `receipt-${receiptId}`;
  // The dialog opens before the file is fetched. If fetching fails, it stays open and a notice
  // tells why.
  await openModal(modalId);
  try {
    await shown.show(receiptId, filename);
  } catch (error) {
    showNotice(`Failed to open receipt: ${(error as Error).message}`, 'error');
  }
}

export const closeReceiptPreviewModal = (): Promise<boolean> => closeModal(modalId);

export function downloadPreviewedReceipt(): void {
  shown.save();
}

// Attaching filed documents to a bill, and taking them off again.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { viewBillDetail } from '../../../purchases/browser/bills/bill-detail.ts';
import type { UnlinkedReceipt } from '../../common/receipts/receipts.ts';

const modalId = 'attachReceiptOverlay';

/**
 * The bill travels as an argument: `openAttachReceipt` hands its id to `openModal`, `onOpen`
 * receives it and binds it to the button of each row. No variable of the module remembers it.
 */
const modal = mountModal({
  id: modalId,
  title: 'Attach a document',
  body: html`<div class="attachable-receipts"></div>`,
  async onOpen(billId: number) {
    // Asked for at each opening, since documents may have been filed or tied since the last one.
    const receipts = await request<UnlinkedReceipt[]>('GET', '/api/receipts/unlinked');
    draw(
      modal.querySelector('.attachable-receipts')!,
      receipts.length > 0
        ? receipts.map((receipt) => receiptRow(receipt, billId))
        : html`<div class="empty-state">${icon('attach', 'icon-large')}<strong>No documents wait</strong>
            <p>Upload receipts and vendor invoices in the Receipt Scanner. Those that belong to no bill are offered here.</p></div>`,
    );
  },
});

/** Offers the documents that belong to no bill yet. */
export const openAttachReceipt = (billId: number): Promise<boolean> => openModal(modalId, billId);

function receiptRow(receipt: UnlinkedReceipt, billId: number): TemplateResult {
  const { id, original_filename: name, extracted_vendor: vendor, extracted_amount: amount } = receipt;
  // A missing vendor or amount stays empty here and is dropped by the filter below, so no stray
  // bullet is left. An amount that `toCents` can't read is shown as zero.
  const facts = [vendor, amount && formatMoney(toCents(amount) ?? 0), formatDateDisplay(receipt.created_at)];
  return html`<div class="document-file">${icon('attach')}<span>${name || 'Receipt'}
      <small class="text-muted">${facts.filter(Boolean).join(' • ')}</small></span>
    <button type="button" class="btn btn-small" aria-label="Attach ${name}" @click=${() => linkReceiptToBill(id, billId)}>Attach</button></div>`;
}

/**
 * Also offered to the page by itself, so it can't count on the dialog being open.
 */
export async function linkReceiptToBill(receiptId: number, billId: number): Promise<void> {
  try {
    await request('PATCH', `/api/receipts/${receiptId}/link-bill`, { bill_id: billId });
  } catch (error) {
    showNotice(`Error: ${reasonOf(error, 'Failed to attach document')}`, 'error');
    // Leaves the dialog open after a failure, so the same or another document can be tried.
    return;
  }
  if (isModalOpen(modalId)) await closeModal(modalId);
  showNotice('Document attached to bill', 'success');
  // Comes last, after the server has accepted the tie, so that the bill is shown with its new
  // document.
  await viewBillDetail(billId);
}

export async function unlinkReceiptFromBill(receiptId: number, billId: number): Promise<void> {
  const message = 'Remove this document from the bill? The scanned file will remain in your Receipt Scanner.';
  // Anything but a confirmation ends it here, before a request is sent.
  if (!(await confirmDialog({ title: 'Remove attachment', message, confirmText: 'Remove' }))) return;
  try {
    // The receipt alone tells the server which tie to undo. `billId` only serves to show the bill
    // again afterwards.
    await request('PATCH', `/api/receipts/${receiptId}/unlink-bill`);
  } catch (error) {
    showNotice(`Error: ${reasonOf(error, 'Failed to remove attachment')}`, 'error');
    return;
  }
  showNotice('Attachment removed from bill', 'success');
  await viewBillDetail(billId);
}

/**
 * For a refused request the server's own words count, and its general message is passed over: a
 * body without `error` leads straight to `otherwise`. Other errors give their message, and an
 * empty one falls back in the same way.
 */
const reasonOf = (error: unknown, otherwise: string) =>
  (error instanceof RequestError ? error.body?.error : (error as Error).message) || otherwise;

// One sales receipt as it stands. A wrong one is deleted and entered again.
import { factList, linesTable, type ShownDocument, totalsTable } from '../../../documents/browser/document-view.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ReceiptDetails } from '../../common/sales-receipts.ts';
import { deleteSalesReceipt } from './receipt-actions.ts';

const modalId = 'salesReceiptDetailModal';
const modal = mountModal({
  id: modalId,
  title: 'Sales receipt',
  size: 'large',
  body: html`<div class="stack document-view"></div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${remove}>${icon('delete')}Delete</button>
    <span class="spacer"></span><button type="button" class="btn btn-primary" data-close>Close</button>`,
});

let shown: ReceiptDetails;

export async function viewSalesReceipt(id: number | string): Promise<void> {
  try {
    const receipt = await latest(modal, request<ReceiptDetails>('GET', `/api/sales-receipts/${id}`));
    if (!receipt) return;
    shown = receipt;
  } catch (error) {
    showFailure(error, 'Could not open that receipt: ');
    return;
  }
  modal.querySelector('.modal-title')!.textContent = `Sales receipt ${shown.receipt_number}`;
  const items = shown.items.map((item) => ({ ...item, from_group_id: null }));
  const document: ShownDocument = { ...shown, items, currency: null };
  draw(
    modal.querySelector('.document-view')!,
    html`${factList([
      ['Customer', shown.customer_name || shown.linked_customer_name || 'Walk-in'],
      ['Date', formatDateDisplay(shown.receipt_date)],
      ['Paid by', shown.payment_method],
      ['Put into', shown.deposit_account_name],
      ['Notes', shown.notes ?? ''],
    ])}${linesTable(document)}${totalsTable(document)}`,
  );
  await openModal(modalId);
}

async function remove(): Promise<void> {
  if (await deleteSalesReceipt(shown)) await closeModal(modalId);
}

// The documents of one vendor, as a tab of the vendor's page.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { rowButton } from '../../../frame/browser/records/row-button.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { VendorReceipt } from '../../common/receipts/receipts.ts';
import { viewReceiptFile } from './receipt-preview.ts';
import { openReceiptReview } from './receipt-review.ts';
import { openVendorReceiptUpload } from './receipt-upload.ts';
import { receiptStatus, receiptTypes } from './receipt-words.ts';

/**
 * Fills the tab if the page has one; otherwise it returns before anything is requested. There is
 * no catch, so a failed request rejects towards the caller and the tab is not redrawn.
 */
export async function loadVendorDocuments(vendorId: number): Promise<void> {
  const place = document.getElementById('vendorDocumentsTab');
  if (!place) return;
  const path = `/api/vendors/${vendorId}/receipts`;
  // The tab's element is the key given to `latest`. If that answers with nothing, the tab keeps
  // what it shows.
  const answer = await latest(place, request<{ receipts: VendorReceipt[] }>('GET', path));
  if (answer) draw(place, panelTemplate(answer.receipts));
}

/**
 * The upload buttons stand above both the table and the empty state, so the first document can be
 * added from here too. They pass on only the kind of document, not the vendor.
 */
function panelTemplate(receipts: readonly VendorReceipt[]): TemplateResult {
  return html`<div class="toolbar">
      <button type="button" class="btn btn-small writes" @click=${() => openVendorReceiptUpload('receipt')}>${icon('upload')}Upload receipt</button>
      <button type="button" class="btn btn-small writes" @click=${() => openVendorReceiptUpload('vendor_invoice')}>${icon('upload')}Upload vendor invoice</button></div>
    ${
      receipts.length === 0
        ? html`<div class="empty-state">${icon('attach', 'icon-large')}<strong>No documents yet</strong></div>`
        : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>File</th>
            <th class="col-status roomy">Kind</th><th class="col-amount amount">Amount</th><th class="col-status roomy">Status</th>
            <th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${receipts.map(rowTemplate)}</tbody></table></div>`
    }`;
}

/**
 * The date is the one read from the document, or else the day the record was created. An empty
 * file name is shown as 'Receipt' to leave something to click, while the viewer gets the name
 * unchanged.
 */
function rowTemplate(receipt: VendorReceipt): TemplateResult {
  // A null or empty `amount` ends the `&&` below at once, so the cell stays blank instead of
  // showing a zero.
  const { id, original_filename: name, extracted_amount: amount } = receipt;
  return html`<tr><td class="date">${formatDateDisplay(receipt.extracted_date ?? receipt.created_at)}</td>
    <td class="clip"><button type="button" class="btn-link" @click=${() => openReceiptReview(id)}>${name || 'Receipt'}</button></td>
    <td class="roomy">${receiptTypes[receipt.receipt_type]}</td>
    <td class="amount">${amount && formatMoney(toCents(amount) ?? 0, '')}</td><td class="roomy">${receiptStatus(receipt)}</td>
    <td class="row-actions">${rowButton('eye', 'View document', () => viewReceiptFile(id, name))}</td></tr>`;
}

// One sales receipt as it stands. A wrong one is deleted and entered again.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import {
  type DocumentAction,
  factList,
  linesTable,
  type ShownDocument,
  totalsTable,
} from '../../../documents/browser/document-view.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ReceiptDetails } from '../../common/sales-receipts.ts';
import { deleteSalesReceipt } from './receipt-actions.ts';

/**
 * Shows a single sales receipt in the shared document dialog, with deleting as its one action.
 * Opening reads the receipt by its id, and the template reshapes it for the tables that other
 * documents use too.
 */
const view = new DocumentDialog<ReceiptDetails>({
  id: 'salesReceiptDetailModal',
  title: 'Sales receipt',
  read: (id) => request('GET', `/api/sales-receipts/${id}`),
  name: ({ receipt_number: number }) => `Sales receipt ${number}`,
  body: viewTemplate,
  actions: actionsOf,
});

export async function viewSalesReceipt(id: number | string): Promise<void> {
  // A failure ends here as a notice, so callers get a settled promise and need no handling of
  // their own.
  await view.open(id).catch((error) => showFailure(error, 'Could not open that receipt: '));
}

function actionsOf(receipt: ReceiptDetails): DocumentAction[] {
  // `deleteSalesReceipt` answers true when the receipt is gone, which gives `thenClose` its sign
  // to close the dialog.
  const run = view.thenClose(() => deleteSalesReceipt(receipt));
  return [{ text: 'Delete', icon: 'delete', look: 'btn-quiet', run }];
}

function viewTemplate(receipt: ReceiptDetails): Content {
  // The shared tables expect a group on each line and a currency on the document. Receipts are
  // shown with neither, so both are filled with null.
  const items = receipt.items.map((item) => ({ ...item, from_group_id: null }));
  const document: ShownDocument = { ...receipt, items, currency: null };
  // A name written on the receipt goes before that of the linked customer, and without either it
  // was a walk-in.
  return html`${factList([
    ['Customer', receipt.customer_name || receipt.linked_customer_name || 'Walk-in'],
    ['Date', formatDateDisplay(receipt.receipt_date)],
    ['Paid by', receipt.payment_method],
    ['Put into', receipt.deposit_account_name],
    ['Notes', receipt.notes ?? ''],
  ])}${linesTable(document)}${totalsTable(document)}`;
}

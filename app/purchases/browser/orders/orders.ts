// What the company has ordered and not all received or been billed for yet.

import { listedAmount } from '../../../documents/browser/listed-amount.ts';
import { html } from '../../../frame/browser/draw.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { vendorPicker } from '../../../frame/browser/picker.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedOrder, OrderSummary } from '../../common/purchase-orders.ts';
import { onOrdersChanged } from '../changes.ts';
import { convertPOToBill, deletePurchaseOrder } from './order-actions.ts';
import { isOpenOrder, orderStatusBadge, orderStatuses } from './order-status.ts';

/**
 * Mounting happens when the module is loaded; the rows come through read. The list follows two
 * signals, because an order can change by itself or through the journal, as when its budget is
 * reserved or its bill is deleted. That is why the actions below do no reloading of their own.
 */
const orderList = mountRecordList<ListedOrder, OrderSummary>('purchase-orders', {
  records: 'purchase orders',
  follows: [onJournalChanged, onOrdersChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (order) => order.po_number },
    { title: 'Vendor', show: (order) => order.vendor_name ?? 'Unknown' },
    { title: 'Date', className: 'col-date roomy', show: (order) => order.po_date },
    { title: 'Expected', className: 'col-date roomy', show: (order) => order.expected_date ?? '' },
    {
      title: 'Total',
      className: 'col-amount',
      leads: true,
      // Shown in the order's own currency, which can differ from one row to the next.
      show: (order) => listedAmount(order.total_amount, order.currency),
    },
    { title: 'Status', className: 'col-status', show: ({ status }) => orderStatusBadge(status) },
  ],
  // The order number is what a person recognises; the id serves for requests alone.
  nameOf: (order) => order.po_number,
  // Cancelled orders stay in the list and are set apart by their look.
  rowClass: ({ status }) => (status === 'cancelled' ? 'voided' : ''),
  figures: [
    { title: 'Orders', id: 'poTotalCount', count: (summary) => summary.count },
    { title: 'Ordered', id: 'poTotalValue', amount: (summary) => summary.value },
    { title: 'Pending', id: 'poPendingCount', count: (summary) => summary.pending },
    { title: 'Billed', id: 'poConvertedCount', count: (summary) => summary.converted },
  ],
  filters: html`<span><select id="poFilterVendor" name="vendor_id" aria-label="Vendor"></select></span>
    <select class="form-select" id="poFilterStatus" name="status" aria-label="Status"><option value="">All statuses</option>
      ${Object.entries(orderStatuses).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select>`,
  // The list expects its records under rows, while the server sends them as purchase_orders. The
  // rest of the answer is passed on unchanged beside them.
  async read(query) {
    const answer = await request('GET', `/api/purchase-orders?${query}`);
    return { ...answer, rows: answer.purchase_orders };
  },
  // The view, the form and the receipt are imported on first use, so that the list can appear
  // without waiting for their code.
  open: async ({ id }) => (await import('./order-detail.ts')).openPurchaseOrderDetailModal(id),
  rowActions: [
    {
      text: 'Receive',
      icon: 'deposit',
      // An order that has fully arrived is still open, because it can be billed, so isOpenOrder
      // alone would offer Receive with nothing left to come.
      isOffered: (order) => isOpenOrder(order) && order.status !== 'received',
      // The void drops the boolean that says whether the dialog opened; a row has no use for it.
      run: async ({ id }) => void (await (await import('./order-receipt.ts')).openReceivePOModal(id)),
    },
    {
      text: 'Edit',
      icon: 'edit',
      // Wider than isOpenOrder: a cancelled order can still be edited, a billed one cannot.
      isOffered: ({ status }) => status !== 'converted',
      run: async ({ id }) => void (await (await import('./order-form.ts')).editPurchaseOrder(id)),
    },
    {
      text: 'Convert to Bill',
      icon: 'bill',
      isOffered: isOpenOrder,
      // Asking, reporting errors and announcing the change all happen inside convertPOToBill, so
      // the outcome can be dropped here.
      run: async ({ id }) => void (await convertPOToBill(id)),
    },
    {
      text: 'Delete',
      icon: 'delete',
      // Once goods have arrived in part or a bill was made, other records may depend on the order,
      // so deleting is not offered.
      isOffered: ({ status }) => !['converted', 'partial'].includes(status),
      // deletePurchaseOrder calls ordersChanged itself once the order is gone, and the list
      // follows that signal.
      run: async ({ id }) => void (await deletePurchaseOrder(id)),
    },
  ],
  create: {
    text: 'New order',
    icon: 'add',
    // The same module serves new and stored orders; this entry starts with an empty form.
    run: async () => (await import('./order-form.ts')).openNewPurchaseOrderModal(),
  },
  empty: {
    icon: 'product',
    title: 'No purchase orders yet',
    text: 'Write down what you order. Tick off what arrives, and turn the order into its bill.',
  },
});
// Has to run after mountRecordList, because the select is part of the filters given to it and is
// not in the page before.
vendorPicker(document.getElementById('poFilterVendor') as HTMLSelectElement, {
  placeholder: 'All Vendors',
  waits: true,
});
// An order is open again when its bill is deleted.

/** Reads the list again as it is filtered. It never fails: the list says what is wrong. */
export async function loadPurchaseOrders(): Promise<void> {
  // Without a chosen company there is nothing to ask for, so the call ends quietly. A failed load
  // becomes a notice, which lets callers await this without a catch.
  if (state.companyId !== null) await orderList.load().catch(showFailure);
}

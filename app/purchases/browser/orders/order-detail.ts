// One purchase order: what was ordered, how much of it has arrived, and what comes next.
import {
  actionButtons,
  type DocumentAction,
  factList,
  linesTable,
  totalsTable,
} from '../../../documents/browser/document-view.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import type { OrderDetail } from '../../common/purchase-orders.ts';
import { convertPOToBill, deletePurchaseOrder } from './order-actions.ts';
import { isOpenOrder, orderStatusBadge } from './order-status.ts';

const modalId = 'purchaseOrderDetailModal';

const modal = mountModal({
  id: modalId,
  title: 'Purchase order',
  size: 'large',
  body: html`<div class="stack document-view"></div>`,
  footer: html`<span class="toolbar document-actions"></span>`,
});

export async function openPurchaseOrderDetailModal(id: number): Promise<void> {
  try {
    const order = await latest(modal, request<OrderDetail>('GET', `/api/purchase-orders/${id}`));
    if (!order) return;
    const title = html`Purchase order ${order.po_number} ${orderStatusBadge(order.status)}`;
    draw(modal.querySelector('.modal-title')!, title);
    draw(modal.querySelector('.document-view')!, viewTemplate(order));
    draw(modal.querySelector('.document-actions')!, actionButtons(actionsOf(order)));
  } catch (error) {
    if (!isAborted(error)) showNotice('Failed to load purchase order details', 'error');
    return;
  }
  if (!isModalOpen(modalId)) await openModal(modalId);
}

function viewTemplate(order: OrderDetail): Content {
  const items = order.items.map((line) => ({ ...line, line_type: 'item' }));
  const shown = { ...order, items };
  const arrived = {
    title: 'Received',
    show: (line: (typeof items)[number]) => `${Number(line.quantity_received)} of ${Number(line.quantity)}`,
  };
  const notes = order.notes && html`<section><h3>Notes</h3><div class="lines">${order.notes}</div></section>`;
  return html`<div class="document-columns">
      ${factList([
        ['Vendor', html`<strong>${order.vendor_name ?? 'Unknown'}</strong>`],
        ['Business', order.vendor_company],
        ['Address', order.vendor_address],
        ['Email', order.vendor_email],
      ])}
      ${factList([
        ['Order date', formatDateDisplay(order.po_date)],
        ['Expected', order.expected_date && formatDateDisplay(order.expected_date)],
        ['Ship to', order.ship_to_address && html`<span class="lines">${order.ship_to_address}</span>`],
      ])}</div>
    ${linesTable<(typeof items)[number]>(shown, arrived)}${totalsTable(shown)}${notes}`;
}

function actionsOf(order: OrderDetail): (DocumentAction | false)[] {
  const { id, status, bill_id: billId } = order;
  const isOpen = isOpenOrder(order);
  const leaveFor = (open: () => unknown) => async () => (await closeModal(modalId)) && open();
  return [
    !['converted', 'partial'].includes(status) && {
      text: 'Delete',
      icon: 'delete',
      look: 'btn-quiet',
      run: async () => (await deletePurchaseOrder(id)) && closeModal(modalId),
    },
    status !== 'converted' && {
      text: 'Edit',
      icon: 'edit',
      run: leaveFor(async () => (await import('./order-form.ts')).editPurchaseOrder(id)),
    },
    isOpen &&
      status !== 'received' && {
        text: 'Receive',
        icon: 'deposit',
        run: leaveFor(async () => (await import('./order-receipt.ts')).openReceivePOModal(id)),
      },
    isOpen && {
      text: 'Convert to Bill',
      icon: 'bill',
      look: 'btn-primary',
      run: async () => (await convertPOToBill(id)) && closeModal(modalId),
    },
    billId !== null && {
      text: 'View bill',
      icon: 'bill',
      reads: true,
      run: leaveFor(async () => (await import('../bills/bill-detail.ts')).viewBillDetail(billId)),
    },
  ];
}

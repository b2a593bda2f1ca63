// One purchase order: what was ordered, how much of it has arrived, and what comes next.
import { DocumentDialog } from '../../../documents/browser/document-dialog.ts';
import { type DocumentAction, factList, linesTable, totalsTable } from '../../../documents/browser/document-view.ts';
import { type Content, html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { reportingStandard } from '../../../frame/browser/reporting-standard.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { isOpenEncumbrance, openEncumbrance } from '../../common/encumbrances.ts';
import type { OrderDetail } from '../../common/purchase-orders.ts';
import { releaseBudget, reserveBudget } from './encumbrance-actions.ts';
import { convertPOToBill, deletePurchaseOrder } from './order-actions.ts';
import { isOpenOrder, orderStatusBadge } from './order-status.ts';

/**
 * All that the dialog shows comes from the one order that read returns: the name, the body and the
 * actions are worked out from it. viewTemplate and actionsOf can be named here before they appear
 * because function declarations are hoisted.
 */
const view = new DocumentDialog<OrderDetail>({
  id: 'purchaseOrderDetailModal',
  title: 'Purchase order',
  read: (id) => request('GET', `/api/purchase-orders/${id}`),
  name: (order) => html`Purchase order ${order.po_number} ${orderStatusBadge(order.status)}`,
  body: viewTemplate,
  actions: actionsOf,
  failure: 'Failed to load purchase order details',
});

export const openPurchaseOrderDetailModal = (id: number): Promise<void> => view.open(id);

/**
 * Opens the order again after a success, so that its budget line and its actions come from a fresh
 * read. After a failure the dialog stays as it was.
 */
export async function encumberPurchaseOrder(id: number): Promise<void> {
  if (await reserveBudget(id)) await view.open(id);
}

export async function cancelPoEncumbrance(id: number): Promise<void> {
  // False covers both a user who kept the encumbrance and a request that failed; neither leaves
  // anything new to show.
  if (await releaseBudget(id)) await view.open(id);
}

function viewTemplate(order: OrderDetail): Content {
  // The shared tables of documents are given lines that carry a line_type, so each line is copied
  // with 'item' added. The order itself is left as it was read.
  const items = order.items.map((line) => ({ ...line, line_type: 'item' }));
  const shown = { ...order, items };
  const arrived = {
    title: 'Received',
    // Number drops trailing zeros from quantities that come as text: '2.5000' and '10.0000' read
    // as 2.5 of 10.
    show: (line: (typeof items)[number]) => `${Number(line.quantity_received)} of ${Number(line.quantity)}`,
  };
  // Without notes this is the empty value itself, not a section, so no heading stands over
  // nothing.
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
        ['Budget', budgetText(order)],
      ])}</div>
    ${linesTable<(typeof items)[number]>(shown, arrived)}${totalsTable(shown)}${notes}`;
}

/** Only governments reserve budget. */
function budgetText(order: OrderDetail): string | null {
  // Null is for orders that have no reservation on record. One whose reservation has run down to 0
  // still gets a text, so that the reader sees there once was one.
  if (order.encumbrance_status === 'not_encumbered') return null;
  const open = openEncumbrance(order, order.items);
  return open > 0 ? `${formatMoney(open)} reserved` : 'Nothing reserved any more';
}

/**
 * Each entry is either an action or false, depending on the order's state. Take a sent order
 * without a reservation or a bill, under 'gasb': it offers Delete, Edit, Encumber, Receive and
 * Convert to Bill. Once its budget is reserved, Delete and Encumber go and Cancel Encumbrance
 * appears. A cancelled order without a reservation or a bill keeps Delete and Edit.
 */
function actionsOf(order: OrderDetail): (DocumentAction | false)[] {
  // As a constant of its own, billId stays narrowed to a number inside the callback that opens the
  // bill; order.bill_id would not.
  const { id, status, bill_id: billId } = order;
  const isOpen = isOpenOrder(order);
  const isReserved = isOpenEncumbrance(order.encumbrance_status);
  return [
    !['converted', 'partial'].includes(status) &&
      !isReserved && {
        text: 'Delete',
        icon: 'delete',
        look: 'btn-quiet',
        run: view.thenClose(() => deletePurchaseOrder(id)),
      },
    status !== 'converted' && {
      text: 'Edit',
      icon: 'edit',
      run: view.leaveFor(async () => (await import('./order-form.ts')).editPurchaseOrder(id)),
    },
    reportingStandard() === 'gasb' &&
      isOpen &&
      status !== 'received' &&
      order.encumbrance_status === 'not_encumbered' && {
        text: 'Encumber',
        icon: 'lock',
        // Not wrapped in leaveFor or thenClose like the neighbouring actions, because
        // encumberPurchaseOrder opens this same dialog again by itself.
        run: () => encumberPurchaseOrder(id),
      },
    isReserved &&
      isOpen && {
        text: 'Cancel Encumbrance',
        icon: 'undo',
        // Stays in the dialog for the same reason as Encumber.
        run: () => cancelPoEncumbrance(id),
      },
    isOpen &&
      status !== 'received' && {
        text: 'Receive',
        icon: 'deposit',
        run: view.leaveFor(async () => (await import('./order-receipt.ts')).openReceivePOModal(id)),
      },
    isOpen && {
      text: 'Convert to Bill',
      icon: 'bill',
      look: 'btn-primary',
      run: view.thenClose(() => convertPOToBill(id)),
    },
    billId !== null && {
      text: 'View bill',
      icon: 'bill',
      reads: true,
      run: view.leaveFor(async () => (await import('../bills/bill-detail.ts')).viewBillDetail(billId)),
    },
  ];
}

// Ticks off what has arrived of an order, all at once or in parts.

import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { parseFigure } from '../../../frame/common/money.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { OrderDetail, OrderLine, OrderStatus } from '../../common/purchase-orders.ts';
import { ordersChanged } from '../changes.ts';
import { orderStatuses } from './order-status.ts';

const modalId = 'receivePOModal';
/**
 * The order that the dialog is showing. fill sets it on opening, and bringsStock and
 * saveReceivedItems read it, so neither may run before the first opening.
 */
let order: OrderDetail;

mountModal({
  id: modalId,
  title: 'Receive goods',
  size: 'large',
  saveText: 'Save what arrived',
  body: html`<p><strong id="receivePONumber"></strong> <span class="text-muted" id="receivePOVendor"></span></p>
    <div class="table-wrap record-sheet"><table class="table">
      <thead><tr><th>Description</th><th class="col-amount amount">Ordered</th><th class="col-amount amount">Received</th>
        <th class="col-amount amount">Arrives now</th></tr></thead>
      <tbody id="receivePOItems"></tbody></table></div>
    <p class="field-hint hidden" id="receivePOStock">The goods count as stock once the order is turned into its bill.</p>`,
  onOpen: fill,
  save: saveReceivedItems,
});

export async function openReceivePOModal(id: number): Promise<boolean> {
  // This local order hides the module's variable of the same name, which is not set until fill
  // runs. Undefined means that a later call has overtaken this one, and then no dialog opens for
  // the older order.
  const order = await latest(openReceivePOModal, request<OrderDetail>('GET', `/api/purchase-orders/${id}`));
  return order !== undefined && (await openModal(modalId, order));
}

/**
 * Quantities are compared and added as whole ten-thousandths, 2.5 being 25000, so that fractions
 * cause no rounding errors. A quantity that cannot be read counts as 0.
 */
const ordered = ({ quantity }: OrderLine) => toTenThousandths(quantity) ?? 0;
const received = ({ quantity_received: quantity }: OrderLine) => toTenThousandths(quantity) ?? 0;
/** It does with the bill, which says what the goods have cost. */
const bringsStock = () => order.items.some((line) => line.product_id !== null);
/**
 * The id has to match the one that rowTemplate gives the input.
 */
const nowField = ({ id }: OrderLine) => field(`receivePOItem_${id}`);

function fill(opened: OrderDetail): void {
  // Has to come first, since bringsStock below looks at the module's order and would otherwise
  // judge the one opened before.
  order = opened;
  document.getElementById('receivePONumber')!.textContent = order.po_number;
  document.getElementById('receivePOVendor')!.textContent = order.vendor_name ?? '';
  draw(document.getElementById('receivePOItems')!, order.items.map(rowTemplate));
  document.getElementById('receivePOStock')!.classList.toggle('hidden', !bringsStock());
}

/**
 * The input starts with what is still missing: with 10 ordered and 4 received it says 6. Saving
 * without a change therefore receives all the rest.
 */
function rowTemplate(line: OrderLine): Content {
  return html`<tr><td>${line.description}</td><td class="amount">${quantityText(ordered(line))}</td>
    <td class="amount">${quantityText(received(line))}</td>
    <td><input class="form-input amount figure-field" id="receivePOItem_${line.id}" inputmode="decimal" autocomplete="off"
      value=${quantityText(ordered(line) - received(line))} aria-label="Arrives now: ${line.description}"></td></tr>`;
}

async function saveReceivedItems(): Promise<boolean> {
  // Gathered in full before anything is sent, so one wrong line keeps the whole receipt from being
  // saved in part.
  const items: { id: number; quantity_received: string }[] = [];
  for (const line of order.items) {
    const typed = nowField(line);
    // The server is sent the new total of a line, not what arrived now: 4 received and 6 more
    // become 10. An entry without a figure adds nothing and leaves the line at its old total.
    const sum = received(line) + (parseFigure(typed.value) ?? 0);
    // The new total must lie between 0 and what was ordered. With 10 ordered and 4 received, 7
    // more would make 11, so the form complains at that field and stops at the first such line.
    if (sum > ordered(line) || sum < 0)
      return complainAbout(typed, `Only ${quantityText(ordered(line) - received(line))} are still to come`);
    items.push({ id: line.id, quantity_received: quantityText(sum) });
  }
  // The totals were worked out from the order as it was when the dialog opened, and updated_at
  // tells the server which state that was.
  const body = { items, updated_at: order.updated_at };
  const { status } = await request<{ status: OrderStatus }>('PATCH', `/api/purchase-orders/${order.id}/receive`, body);
  const next = bringsStock() ? '. Stock follows with the bill' : '';
  showNotice(`Items received! Status: ${orderStatuses[status]}${next}`, 'success');
  // An order with a reservation on record also concerns those who follow the journal; for others
  // the signal about orders is enough.
  if (order.encumbrance_status !== 'not_encumbered') journalChanged();
  await ordersChanged();
  return true;
}

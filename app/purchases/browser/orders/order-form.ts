// The form in which goods and services are ordered.

import { DocumentForm } from '../../../documents/browser/document-form.ts';
import { html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { chooseStored } from '../../../frame/browser/picker.ts';
import type { OrderDetail, SavedOrder } from '../../common/purchase-orders.ts';
import { ordersChanged } from '../changes.ts';
import { isExpense } from '../expense-choice.ts';
import { orderStatuses } from './order-status.ts';

/** The others follow from what was received and billed. */
const chosenStatuses = ['draft', 'sent', 'cancelled'] as const;

const form = new DocumentForm<OrderDetail, SavedOrder>({
  prefix: 'po',
  type: 'purchase order',
  path: '/api/purchase-orders',
  party: 'vendor',
  ids: { modal: 'newPurchaseOrderModal', form: 'newPurchaseOrderForm' },
  totals: { discount: true, shipping: true, currency: true },
  head: html`<label class="field"><span>Expected</span>
      <input class="form-input" type="date" id="poExpectedDate" name="expected_date"></label>
    <label class="field"><span>Status</span><select class="form-select" id="poStatus" name="status">${chosenStatuses.map(
      (status) => html`<option value=${status}>${orderStatuses[status]}</option>`,
    )}</select></label>`,
  besideTotals: html`<label class="field"><span>Ship to</span>
    <textarea class="form-textarea" id="poShipTo" name="ship_to_address" rows="2"></textarea></label>`,
  lines: { accounts: isExpense },
  endsOn: 'poExpectedDate',
  onOpen: ({ stored }) => fillStatus(stored ?? null),
  announce: () => showNotice(form.edited ? 'Purchase order updated!' : 'Purchase order created!', 'success'),
  onSaved: ordersChanged,
  show: async (id) => findOwner('purchase order')?.(id),
});

// On an order a rate of 0 says nothing, so the line shows that it takes the order's.
form.lines.container.addEventListener('input', ({ target }) => {
  const rate = target as HTMLInputElement;
  if (rate.matches('.po-tax') && rate.value.trim() === '0') rate.value = '';
});

export const openNewPurchaseOrderModal = (): Promise<boolean> => form.open();

export const editPurchaseOrder = (id: number): Promise<boolean> => form.edit(id);

/** What has arrived decides the status of an order whose goods began to. */
function fillStatus(order: OrderDetail | null): void {
  const status = order?.status ?? 'draft';
  chooseStored(document.getElementById('poStatus') as HTMLSelectElement, status, orderStatuses[status]);
}

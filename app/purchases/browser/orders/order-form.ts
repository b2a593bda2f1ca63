// The form in which goods and services are ordered.
import { DocumentCurrency } from '../../../documents/browser/document-currency.ts';
import { DocumentLines, documentSheet, figureOf, type LineClasses } from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import type { OrderDetail, SavedOrder } from '../../common/purchase-orders.ts';
import { vendorField, wireVendorField } from '../bills/vendor-field.ts';
import { ordersChanged } from './order-actions.ts';
import { orderStatuses } from './order-status.ts';

const modalId = 'newPurchaseOrderModal';
const classes: LineClasses = {
  product: 'po-product',
  description: 'po-description',
  account: 'po-account',
  quantity: 'po-quantity',
  price: 'po-price',
  tax: 'po-tax',
  amount: 'po-amount',
  foreignPrice: 'po-price-foreign',
  foreignAmount: 'po-amount-foreign',
};
/** The others follow from what was received and billed. */
const chosenStatuses = ['draft', 'sent', 'cancelled'] as const;

const modal = mountModal({
  id: modalId,
  formId: 'newPurchaseOrderForm',
  title: 'New purchase order',
  size: 'full',
  body: html`<div class="form-head">
      ${vendorField('po')}
      <label class="field"><span>Order number</span><input class="form-input" id="poNumber" maxlength="50" autocomplete="off"
        placeholder="Next number"></label>
      <label class="field"><span>Order date</span><input class="form-input" type="date" id="poDate" required></label>
      <label class="field"><span>Expected</span><input class="form-input" type="date" id="poExpectedDate"></label>
      <label class="field"><span>Status</span><select class="form-select" id="poStatus">${chosenStatuses.map(
        (status) => html`<option value=${status}>${orderStatuses[status]}</option>`,
      )}</select></label>
    </div>
    ${documentSheet('po', classes)}
    <div class="form-end">
      <div class="stack">
        <label class="field"><span>Ship to</span><textarea class="form-textarea" id="poShipTo" rows="2"></textarea></label>
        <label class="field"><span>Notes</span><textarea class="form-textarea" id="poNotes" rows="2"></textarea></label>
      </div>
      ${totalsFields('po', { discount: true, shipping: true, currency: true })}
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${() => lines.focusNext()}>${icon('add')}Add line</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save order</button>`,
  onOpen: fill,
  save,
  openSaved: async (id) => (await import('./order-detail.ts')).openPurchaseOrderDetailModal(id),
});

const form = document.getElementById('newPurchaseOrderForm') as HTMLFormElement;
const vendor = wireVendorField('po', () => {});
const lines = new DocumentLines({
  prefix: 'po',
  classes,
  accounts: ({ account_type: type, is_active: isActive }) =>
    isActive !== false && /expense|cost of goods|cogs/i.test(type),
  isPurchase: true,
});
const currency: DocumentCurrency = new DocumentCurrency({
  prefix: 'po',
  document: 'purchase order',
  onCurrency: (code) => lines.foreign!.show(code),
  onRate: (isOtherCurrency) => (isOtherCurrency ? lines.foreign!.convertFromDollars() : lines.foreign!.followRate()),
});
let edited: OrderDetail | null = null;

saveByCtrlEnter(modal);
// On an order a rate of 0 says nothing, so the line shows that it takes the order's.
lines.container.addEventListener('input', ({ target }) => {
  const rate = target as HTMLInputElement;
  if (rate.matches('.po-tax') && rate.value.trim() === '0') rate.value = '';
});

/** Opens an empty form. */
export async function openNewPurchaseOrderModal(): Promise<boolean> {
  return requireCompanySelection('purchase orders') && openModal(modalId);
}

export async function editPurchaseOrder(id: number): Promise<boolean> {
  return openModal(modalId, await request<OrderDetail>('GET', `/api/purchase-orders/${id}`));
}

async function fill(order: OrderDetail | null = null): Promise<void> {
  edited = order;
  form.reset();
  modal.querySelector('.modal-title')!.textContent = order ? `Purchase order ${order.po_number}` : 'New purchase order';
  vendor.set(order?.vendor_id ?? null, order?.vendor_name);
  field('poNumber').value = order?.po_number ?? '';
  field('poDate').value = order?.po_date ?? todayLocal();
  field('poExpectedDate').value = order?.expected_date ?? '';
  field('poShipTo').value = order?.ship_to_address ?? '';
  field('poNotes').value = order?.notes ?? '';
  field('poTaxRate').value = String(Number(order?.tax_rate) || '');
  writeAmountField(field('poDiscount'), toCents(order?.discount_amount) || null);
  writeAmountField(field('poShipping'), toCents(order?.shipping_amount) || null);
  fillStatus(order);
  await currency.fill(order ? { currency: order.currency_code, exchange_rate: order.exchange_rate } : undefined);
  lines.fill(order?.items);
}

/** What has arrived decides the status of an order whose goods began to. */
function fillStatus(order: OrderDetail | null): void {
  const status = document.getElementById('poStatus') as HTMLSelectElement;
  for (const option of status.querySelectorAll('[data-stored]')) option.remove();
  const stored = order?.status ?? 'draft';
  if (![...status.options].some(({ value }) => value === stored)) {
    const option = new Option(orderStatuses[stored], stored);
    option.dataset.stored = '';
    status.add(option);
  }
  status.value = stored;
}

async function save(requestKey: string): Promise<boolean> {
  const [date, expected] = [field('poDate'), field('poExpectedDate')];
  if (expected.value && expected.value < date.value) return complainAbout(expected, 'Lies before the order date');
  if (!lines.isComplete() || !(await currency.isCertain())) return false;
  const body = { ...readBody(), request_key: requestKey, updated_at: edited?.updated_at };
  const saved = edited
    ? await sendUnlessChanged(body, (sent) => request<SavedOrder>('PUT', `/api/purchase-orders/${edited!.id}`, sent))
    : await request<SavedOrder>('POST', '/api/purchase-orders', body);
  if (!saved) return false;
  showNotice(edited ? 'Purchase order updated!' : 'Purchase order created!', 'success');
  await ordersChanged();
  return true;
}

function readBody() {
  const text = (id: string) => field(id).value.trim() || null;
  return {
    vendor_id: vendor.id(),
    po_number: text('poNumber'),
    po_date: field('poDate').value,
    expected_date: text('poExpectedDate'),
    status: field('poStatus').value,
    tax_rate: figureOf(field('poTaxRate')),
    shipping_amount: field('poShipping').value,
    discount_amount: field('poDiscount').value,
    notes: text('poNotes'),
    ship_to_address: text('poShipTo'),
    ...currency.read(),
    items: lines.items(),
  };
}

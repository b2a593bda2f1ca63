// Picks an unpaid bill, whoever sent it, and goes on to its payment.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { addStyles, drawInPlace, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { moveFocus } from '../../../frame/browser/menu-keys.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { ListedBill } from '../../common/bills.ts';
import styles from './quick-lists.css' with { type: 'text' };

addStyles(styles);

const modalId = 'quickPayBillModal';

mountModal({
  id: modalId,
  title: 'Pay a bill',
  size: 'medium',
  body: html`<div id="quickPayBillList" class="quick-list" @keydown=${followArrows}></div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${payMany}>Pay several bills</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>`,
  onOpen: loadOpenBillsForPayment,
});

/**
 * Without a company the window stays shut and the result is false.
 */
export async function openQuickPayBillModal(): Promise<boolean> {
  return requireCompanySelection('bill payments') && openModal(modalId);
}

export async function loadOpenBillsForPayment(): Promise<void> {
  const list = document.getElementById('quickPayBillList')!;
  // Rows from the last opening go first, so nobody can click a bill that has been paid since.
  drawInPlace(list, '');
  try {
    const bills = await latest(list, request<ListedBill[]>('GET', '/api/bills?status=unpaid'));
    // Without an answer to show, the list is left alone; an empty array is a different case and
    // gets the text below.
    if (!bills) return;
    const none = html`<p class="text-muted">No open bills to pay</p>`;
    drawInPlace(list, bills.length > 0 ? bills.map(rowTemplate) : none);
  } catch (error) {
    // The list was emptied before the request, so after a failure it stays blank beside the
    // message.
    showFailure(error, '', 'Failed to load open bills');
  }
}

/**
 * One handler on the container serves all rows. It passes on the container itself, not the row
 * that was pressed, because the focus moves among its children.
 */
function followArrows(event: KeyboardEvent): void {
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveFocus(event.currentTarget as HTMLElement, event);
}

function rowTemplate(bill: ListedBill, index: number): TemplateResult {
  // Counted in whole cents to avoid rounding errors: a total of 500.00 with 120.00 paid gives
  // 50000 - 12000 = 38000, shown as 380.00. A missing amount counts as nothing.
  const due = centsToDecimal((toCents(bill.total_amount) ?? 0) - (toCents(bill.amount_paid) ?? 0));
  const date = bill.due_date ? ` - Due: ${formatDateDisplay(bill.due_date)}` : '';
  // The first row asks for the focus, so Enter or the arrow keys work as soon as the list is
  // there.
  return html`<button type="button" class="quick-row" ?autofocus=${index === 0} @click=${() => pay(bill)}>
    <span><strong>${bill.vendor_name ?? 'Vendor'}</strong><small>Bill #${bill.bill_number}${date}</small></span>
    <strong class="amount">${formatCurrencyWithSymbol(due, bill.currency ?? 'USD')}</strong></button>`;
}

/**
 * This window closes before the payment form is fetched and opened, so the two never stand over
 * each other. The vendor goes along because the payment form needs both ids.
 */
async function pay({ id, vendor_id: vendorId }: ListedBill): Promise<void> {
  await closeModal(modalId);
  const { selectBillForPayment } = await import('../payments/payment-form.ts');
  await selectBillForPayment(id, vendorId!);
}

/**
 * Passes neither bill nor vendor, so both are left to be chosen in the payment form.
 */
async function payMany(): Promise<void> {
  await closeModal(modalId);
  const { openRecordBillPaymentModal } = await import('../payments/payment-form.ts');
  await openRecordBillPaymentModal();
}

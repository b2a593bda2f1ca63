// The places in an invoice's view for what was paid on it and what was given back.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { toCents } from '../../../frame/common/money.ts';
import type { InvoiceDetail } from '../../../sales/common/invoices.ts';
import type { GatewayRefund } from '../../common/gateways.ts';
import type { InvoicePayment } from '../../common/payments.ts';
import { formatRefundReason } from '../refunds/refund-reasons.ts';

/** Drafts and void invoices take no payments. */
const isIssued = ({ status }: InvoiceDetail): boolean => !['draft', 'void', 'voided', 'cancelled'].includes(status);

/**
 * Draws the payments and the fitting actions into the element whose id ends in the invoice's id.
 * An invoice that takes no payments is left before anything is requested.
 */
export async function loadInvoicePayments(invoice: InvoiceDetail): Promise<void> {
  if (!isIssued(invoice)) return;
  const reading = request<InvoicePayment[]>('GET', `/api/invoices/${invoice.id}/payments`);
  const payments = await latest(loadInvoicePayments, reading);
  // Looked up after the answer and not before, because the page may have moved to another invoice
  // in the meantime. Then the element is missing and nothing is drawn.
  const place = document.getElementById(`invoicePayments-${invoice.id}`);
  if (!payments || !place) return;
  // The toolbar is drawn even without payments, since an unpaid invoice still needs its reminder
  // and payment plan.
  draw(
    place,
    html`<h3>Payments</h3>
      ${payments.length > 0 ? html`<table class="table"><tbody>${payments.map((payment) => paymentRow(invoice, payment))}</tbody></table>` : nothing}
      <div class="toolbar">${actionsOf(invoice)}</div>`,
  );
}

function paymentRow({ id, currency }: InvoiceDetail, payment: InvoicePayment): Content {
  // Both ids may be missing. Without `payment_id` there is no payment to open and the cell shows
  // plain text; without `gateway_payment_id` there is no refund button.
  const { payment_id: paymentId, payment_number: number, gateway_payment_id: gatewayId } = payment;
  const open = async () => (await import('../payments/payment-form.ts')).openCustomerPaymentModal(paymentId);
  // The `!` holds because the only button that runs this is drawn when `gatewayId` is set.
  const refund = async () => (await import('../refunds/gateway-refund.ts')).openRefundModal(id, gatewayId!);
  return html`<tr><td class="date col-date">${formatDateDisplay(payment.payment_date)}</td>
    <td>${paymentId ? html`<button type="button" class="btn-link" @click=${open}>${number}</button>` : 'Payment'}</td>
    <td class="clip roomy">${[payment.payment_method, payment.reference_number].filter(Boolean).join(' ')}</td>
    <td class="amount">${formatCurrencyWithSymbol(payment.amount, currency)}</td>
    <td class="row-actions">${
      gatewayId
        ? html`<button type="button" class="row-button writes" title="Refund" aria-label="Refund payment ${number}"
            @click=${refund}>${icon('refund')}</button>`
        : nothing
    }</td></tr>`;
}

/**
 * The loaders are only functions here, so drawing the buttons fetches none of the three modules;
 * the click does.
 */
function actionsOf(invoice: InvoiceDetail): Content {
  const { id, customer_email: address, balance_due: balance } = invoice;
  const receipts = () => import('../refunds/receipt-mail.ts');
  const plans = () => import('../plans/plan-form.ts');
  const actions = () => import('./invoice-requests.ts');
  const paid = [
    smallButton('Receipt', 'download', async () => (await receipts()).downloadReceiptPDF(id)),
    smallButton('Email receipt', 'mail', async () => (await receipts()).openEmailReceiptModal(id, address), 'writes'),
  ];
  const owed = [
    smallButton('Send reminder', 'bell', async () => (await actions()).sendReminder(invoice), 'writes'),
    smallButton(
      'Payment plan',
      'calendar',
      async () => (await plans()).openCreatePaymentPlanModal(id, balance),
      'writes',
    ),
    invoice.stripe_payment_link_id
      ? smallButton('Look for online payments', 'search', async () => (await actions()).checkPayment(id), 'writes')
      : null,
  ];
  // Amounts are compared in cents, and a missing one counts as zero. With 40 paid and 60 due both
  // groups appear; once all is paid only the receipts remain, and with nothing paid only the
  // actions for what is owed. The filter removes the `false` that stands for a group left out.
  return [(toCents(invoice.amount_paid) ?? 0) > 0 && paid, (toCents(balance) ?? 0) > 0 && owed].filter(
    (buttons) => buttons !== false,
  );
}

function smallButton(text: string, sign: IconName, run: () => unknown, className = ''): Content {
  return html`<button type="button" class="btn btn-small ${className}" @click=${run}>${icon(sign)}${text}</button>`;
}

/** What went back through a gateway, newest first. */
export async function loadRefundHistory(invoiceId: number | string): Promise<void> {
  // Each answer looks for the place of its own invoice, so a late one cannot land in the view of
  // another.
  const refunds = await request<GatewayRefund[]>('GET', `/api/invoices/${invoiceId}/refunds`);
  const place = document.getElementById(`refundHistory-${invoiceId}`);
  // Without refunds not even the heading appears.
  if (!place || refunds.length === 0) return;
  // The rows keep the order in which the server sends them. Each refund is shown in its own
  // currency, while the payments above use the invoice's. `refunded_at` is turned into a local
  // date first, which `payment_date` does not go through.
  draw(
    place,
    html`<h3>Refunds</h3><table class="table"><tbody>${refunds.map(
      (refund) => html`<tr><td class="date col-date">${formatDateDisplay(toLocalDateStr(refund.refunded_at))}</td>
        <td>${formatRefundReason(refund.refund_reason)}</td><td class="clip roomy">${refund.refund_notes}</td>
        <td class="roomy">${refund.gateway_status}</td>
        <td class="amount">${formatCurrencyWithSymbol(refund.refund_amount, refund.currency)}</td></tr>`,
    )}</tbody></table>`,
  );
}

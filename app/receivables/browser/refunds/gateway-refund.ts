// Gives back what a customer paid on an invoice through Stripe or PayPal, the way it came.
import { formatCents, formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { confirmDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { InvoiceDetail } from '../../../sales/common/invoices.ts';
import type { InvoicePayment } from '../../common/payments.ts';
import { refundReasons } from './refund-reasons.ts';

/**
 * Refunds a payment that a gateway took for an invoice. Opening reads the invoice with its
 * payments, picks the payment and works out the most that can go back, and then hands all three to
 * the dialog. The dialog keeps them in a module variable until saving, which checks the input,
 * asks once more and sends the refund to the books. Nothing is sent before that question is
 * answered with yes.
 */
const modalId = 'refundModal';

interface Refundable {
  invoice: InvoiceDetail;
  payment: InvoicePayment;
  /**
   * The upper limit for this refund, in cents of the invoice's currency.
   */
  maximumCents: number;
}

const modal = mountModal({
  id: modalId,
  title: 'Refund',
  size: 'small',
  body: html`<p id="refundPaid"></p>
    <label class="field"><span>Amount</span>
      <input class="form-input amount amount-field" id="refundAmount" inputmode="decimal" autocomplete="off"></label>
    <label class="field"><span>Reason</span><select class="form-select" id="refundReason"><option value="">Select a reason</option>
      ${Object.entries(refundReasons).map(([code, text]) => html`<option value=${code}>${text}</option>`)}</select></label>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="refundNotes" rows="2"></textarea></label>`,
  saveText: 'Refund',
  onOpen: fill,
  save: processRefund,
});

/**
 * Set each time the dialog opens and read on saving, so `processRefund` relies on `fill` having
 * run before it.
 */
let refunded: Refundable;

/** Opens the dialog for the newest payment of the invoice that a gateway took, or for this one. */
export async function openRefundModal(invoiceId: number | string, gatewayPaymentId?: string): Promise<boolean> {
  try {
    // Both are read at once. If only the payments fail, they count as none and the refund is
    // refused below for want of a gateway payment, while a failing invoice ends in the catch.
    const reading = Promise.all([
      request<InvoiceDetail>('GET', `/api/invoices/${invoiceId}`),
      request<InvoicePayment[]>('GET', `/api/invoices/${invoiceId}/payments`).catch(() => []),
    ]);
    const answers = await latest(openRefundModal, reading);
    if (!answers) return false;
    const [invoice, payments] = answers;
    const paidCents = toCents(invoice.amount_paid) ?? 0;
    // Takes the first match, so "newest" rests on the order in which the server lists the
    // payments. Payments without a gateway id are passed over, and an id that was asked for must
    // match exactly.
    const payment = payments.find(({ gateway_payment_id: id }) => id && (!gatewayPaymentId || id === gatewayPaymentId));
    if (paidCents <= 0) return refuse('No payment to refund');
    if (!payment) return refuse('No gateway payment found for this invoice');
    // Neither more than the invoice still has as paid nor more than this payment brought. If the
    // payment was 100.00 and the invoice now counts 60.00 as paid, the limit is 6000 cents.
    const maximumCents = Math.min(paidCents, toCents(payment.amount) ?? 0);
    return openModal(modalId, { invoice, payment, maximumCents });
  } catch (error) {
    showFailure(error, '', 'Failed to load invoice');
    return false;
  }
}

/**
 * Its type is the literal false, so the checks above can show the reason and return in one
 * statement.
 */
function refuse(sentence: string): false {
  showNotice(sentence, 'error');
  return false;
}

function fill(content: Refundable): void {
  refunded = content;
  const { invoice, payment } = content;
  modal.querySelector('form')!.reset();
  modal.querySelector('.modal-title')!.textContent = `Refund invoice ${invoice.invoice_number}`;
  const paid = formatCurrencyWithSymbol(payment.amount, invoice.currency);
  // Any provider other than PayPal is named as Stripe here. What is sent on saving is the
  // payment's own provider, not this word.
  const provider = payment.gateway_provider === 'paypal' ? 'PayPal' : 'Stripe';
  document.getElementById('refundPaid')!.textContent =
    `${paid} came through ${provider}. The refund goes back the same way, and the invoice is owed again by as much.`;
  // The limit is only a hint and not a value: whoever refunds has to type the amount, and an empty
  // field is turned down on saving.
  field('refundAmount').placeholder = `At most ${centsToDecimal(content.maximumCents)}`;
}

async function processRefund(requestKey: string): Promise<boolean> {
  const { invoice, payment, maximumCents } = refunded;
  const [amount, reason] = [field('refundAmount'), field('refundReason')];
  // An amount that is missing or cannot be read becomes 0 and meets the first complaint.
  const cents = readAmountField(amount) ?? 0;
  const money = (value: number) => formatCents(value, invoice.currency);
  if (cents <= 0) return complainAbout(amount, 'Please enter a valid refund amount');
  // The limit itself is allowed, so the payment can go back in full where the invoice still counts
  // that much as paid.
  if (cents > maximumCents) return complainAbout(amount, `Refund amount cannot exceed ${money(maximumCents)}`);
  if (!reason.value) return complainAbout(reason, 'Please select a refund reason');
  // Comes after all checks, so that the amount in the question is the one that will be sent.
  const agrees = await confirmDialog({
    title: 'Refund',
    message: `Process refund of ${money(cents)}?\n\nThis will be sent to the payment gateway and may take 5-10 business days to complete.`,
    confirmText: 'Refund',
  });
  // Saying no counts as not saved. The key and the fields have gone nowhere yet.
  if (!agrees) return false;
  // Names the payment by its gateway id and provider, as the invoice in the path may have several
  // payments.
  const body = {
    amount: centsToDecimal(cents),
    reason: reason.value,
    notes: field('refundNotes').value.trim(),
    gatewayPaymentId: payment.gateway_payment_id,
    gatewayProvider: payment.gateway_provider,
    request_key: requestKey,
  };
  type Answer = { reopenedYears?: ReopenedYear[] };
  // A falsy answer means that nothing was booked, so the success notice is skipped and the dialog
  // hears false.
  if (!(await saveToBooks<Answer>('POST', `/api/invoices/${invoice.id}/refund`, body))) return false;
  showNotice(`Refund of ${money(cents)} processed successfully!`, 'success');
  return true;
}

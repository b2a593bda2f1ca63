// One payment plan with its installments, and the dialog that notes what came in for one of them.

import { factList } from '../../../documents/browser/document-view.ts';
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Installment, PaymentPlan } from '../../common/payment-plans.ts';
import type { CustomerPayment } from '../../common/payments.ts';
import { paymentPlansChanged } from '../changes.ts';

/**
 * Shows one payment plan with its installments and notes payments for single ones. Opening reads
 * the plan, draws it and only then shows the dialog. The button in an unpaid row hands its
 * installment to a second dialog, whose save gets the whole plan back and draws it again without
 * another read. Two module variables carry the state between these steps: the plan on show and the
 * installment being paid.
 */
interface PlanDetail {
  plan: PaymentPlan;
  installments: Installment[];
}

const modalId = 'paymentPlanDetailModal';
const payModalId = 'recordInstallmentPaymentModal';
const modal = mountModal({ id: modalId, title: 'Payment plan', size: 'large', body: html`<div class="stack"></div>` });
/**
 * Set by each drawing, so it has a value before a row's button can open the second dialog, which
 * takes the customer and the plan's id from here.
 */
let shown: PlanDetail;

/**
 * Answers nothing and does not throw when the reading or drawing fails: the failure is shown as a
 * notice and the dialog is not opened.
 */
export async function openPaymentPlanDetailModal(planId: number | string): Promise<void> {
  try {
    const plan = await latest(openPaymentPlanDetailModal, request<PlanDetail>('GET', `/api/payment-plans/${planId}`));
    // Without an answer from `latest` this call stops, and leaves both the drawing and the opening
    // to the call that has one.
    if (!plan) return;
    displayPaymentPlanDetail(plan);
  } catch (error) {
    showFailure(error, '', 'Error loading payment plan');
    return;
  }
  // If the dialog is already up, drawing has replaced its content and it must not be opened a
  // second time.
  if (!isModalOpen(modalId)) await openModal(modalId);
}

function displayPaymentPlanDetail(detail: PlanDetail): void {
  // Must change together with what is drawn, or a payment would be sent for another plan than the
  // one on screen.
  shown = detail;
  const { plan, installments } = detail;
  modal.querySelector('.modal-title')!.textContent = plan.plan_name || 'Payment plan';
  draw(
    modal.querySelector('.modal-body > .stack')!,
    html`${factList([
      ['Customer', plan.customer_name ?? ''],
      ['Invoice', plan.invoice_number ?? ''],
      ['Total', formatMoney(toCents(plan.total_amount) ?? 0)],
      ['Every', capitalize(plan.frequency ?? '')],
      ['Late fee', lateFeeText(plan)],
      ['Memo', plan.memo ?? ''],
    ])}
    <div class="table-wrap"><table class="table"><thead><tr><th class="col-number">Installment</th><th class="col-date">Due</th>
        <th class="col-amount amount">Amount</th><th class="col-amount amount">Paid</th><th class="col-status roomy">Status</th>
        <th class="col-actions"></th></tr></thead><tbody>${installments.map(installmentRow)}</tbody></table></div>`,
  );
}

/**
 * Also used by the list of payment terms, hence the narrow parameter: whatever has these three
 * fields will do. Text is empty unless both kind and amount are there. A percentage of "1.50" with
 * 5 days gives "1.5% (5 day grace period)", while a flat amount is written as money.
 */
export function lateFeeText(terms: {
  late_fee_type: string | null;
  late_fee_amount: string | null;
  grace_period_days: number;
}): string {
  const { late_fee_type: type, late_fee_amount: amount, grace_period_days: days } = terms;
  if (!type || !amount) return '';
  const fee = type === 'flat' ? formatMoney(toCents(amount) ?? 0) : `${Number(amount)}%`;
  return `${fee} (${days} day grace period)`;
}

function installmentRow(installment: Installment): Content {
  const { installment_number: number, due_date: due, status } = installment;
  const isPaid = status === 'paid';
  // A paid installment is never late, nor is one without a due date. One that is due today is not
  // late yet, as the text of its date must sort before today's.
  const isLate = !isPaid && due !== null && due < todayLocal();
  const money = (amount: string) => formatMoney(toCents(amount) ?? 0, '');
  // The order decides: paid comes before late, and late before the stored status. An unpaid
  // installment from yesterday therefore reads "Overdue" whatever its status says, and only the
  // rest show their own status word.
  const [look, word] = isPaid ? ['paid', 'Paid'] : isLate ? ['overdue', 'Overdue'] : ['pending', capitalize(status)];
  return html`<tr><td>${number}</td><td class="date">${formatDateDisplay(due)}</td><td class="amount">${money(installment.amount_due)}</td>
    <td class="amount">${money(installment.amount_paid)}</td><td class="roomy"><span class="status status-${look}">${word}</span></td>
    <td class="amount">${
      isPaid
        ? nothing
        : html`<button type="button" class="btn-link writes" aria-label="Record payment of installment ${number}"
            @click=${() => openModal(payModalId, installment)}>Paid</button>`
    }</td></tr>`;
}

/**
 * The installment given to `openModal` in the row arrives as the argument of `fillPayment`.
 */
const payModal = mountModal({
  id: payModalId,
  title: 'Installment paid',
  size: 'small',
  body: html`<p class="text-muted">The plan only notes this. The money itself is recorded as a payment of the invoice.</p>
    <label class="field"><span>Payment</span><select class="form-select" id="installmentPayment"></select></label>
    <div class="form-grid"><label class="field"><span>Amount</span>
        <input class="form-input amount amount-field" id="installmentAmount" inputmode="decimal" autocomplete="off"></label>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="installmentDate" required></label></div>`,
  onOpen: fillPayment,
  save: savePayment,
});
/**
 * The installment this dialog was opened for. Saving needs its id, which stands in none of the
 * fields.
 */
let paid: Installment;

async function fillPayment(installment: Installment): Promise<void> {
  paid = installment;
  // Has to come before the fields are filled, since a reset would wipe the amount and the date
  // again.
  payModal.querySelector('form')!.reset();
  // Suggests what is still missing: with 100.00 due and 40.00 paid, 10000 - 4000 leaves 6000
  // cents. A missing amount counts as zero.
  const left = (toCents(installment.amount_due) ?? 0) - (toCents(installment.amount_paid) ?? 0);
  writeAmountField(field('installmentAmount'), left);
  field('installmentDate').value = todayLocal();
  const { customer_id: customer } = shown.plan;
  // The amount and the date are already in place while this waits. A plan without a customer has
  // no payments to ask for, and is left with the one choice "Not recorded here".
  const payments = customer ? await request<CustomerPayment[]>('GET', `/api/customers/${customer}/payments`) : [];
  // Voided payments are left out, so an installment cannot be tied to money that no longer counts.
  draw(field('installmentPayment'), [
    html`<option value="">Not recorded here</option>`,
    ...payments
      .filter((payment) => !payment.voided_at)
      .map(({ id, payment_number: number, payment_date: date, payment_amount: amount }) => {
        const text = `${number}, ${formatDateDisplay(date)}, ${formatMoney(toCents(amount) ?? 0)}`;
        return html`<option value=${id}>${text}</option>`;
      }),
  ]);
}

async function savePayment(request_key: string): Promise<boolean> {
  const amount = field('installmentAmount');
  // An empty or unreadable amount becomes zero here and gets the same complaint as a typed zero.
  const cents = readAmountField(amount) ?? 0;
  if (cents <= 0) return complainAbout(amount, 'Enter the amount that was paid');
  const path = `/api/payment-plans/${shown.plan.id}/installments/${paid.id}/pay`;
  // The choice "Not recorded here" has an empty value, which Number turns into 0 and `||` into
  // null, so the installment is noted as paid without a payment behind it.
  const answer = await request<PlanDetail>('POST', path, {
    payment_id: Number(field('installmentPayment').value) || null,
    amount_paid: centsToDecimal(cents),
    paid_date: field('installmentDate').value,
    request_key,
  });
  showNotice('Installment payment recorded successfully!', 'success');
  // The answer holds the plan after the payment, so this brings both the table and `shown` up to
  // date. The announcement after it is for others, such as the list of plans.
  displayPaymentPlanDetail(answer);
  await paymentPlansChanged();
  return true;
}

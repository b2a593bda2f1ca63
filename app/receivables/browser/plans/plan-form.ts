// Divides what is still owed on an invoice into equal installments.
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, shareCents, toCents } from '../../../frame/common/money.ts';
import { planFrequencies } from '../../common/payment-plans.ts';
import { lateFeeFields, readLateFee } from './late-fee-fields.ts';

/**
 * Mounts the form that splits the balance of an invoice into installments. Whoever opens it gives
 * the invoice and its balance, which pass through `openModal` to `fill`. From then on the fields
 * themselves hold the state, with the invoice's id in a hidden one. The amount of each installment
 * is worked out from the fields again whenever the count changes and once more on saving, so what
 * is shown and what is sent come from the same sum.
 */
const modalId = 'createPaymentPlanModal';

mountModal({
  id: modalId,
  formId: 'createPaymentPlanForm',
  title: 'New payment plan',
  body: html`<input type="hidden" id="planInvoiceId">
    <label class="field"><span>Name</span><input class="form-input" id="planName" maxlength="200" autocomplete="off"></label>
    <div class="form-grid">
      <label class="field"><span>Still owed</span><input class="form-input amount" id="planTotal" readonly tabindex="-1"></label>
      <label class="field"><span>Installments</span><input class="form-input amount" type="number" id="planCount" min="1" max="1000"
        step="1" value="3" required @input=${calculateInstallmentAmount}></label>
      <div class="field"><span class="field-label">Each</span><output class="stat" id="planInstallment"></output></div>
      <label class="field"><span>Every</span><select class="form-select" id="planFrequency">${planFrequencies.map(
        (frequency) => html`<option value=${frequency}>${capitalize(frequency)}</option>`,
      )}</select></label>
      <label class="field"><span>First due</span><input class="form-input" type="date" id="planStart" required></label>
    </div>
    ${lateFeeFields('plan')}
    <label class="field"><span>Memo</span><input class="form-input" id="planMemo" maxlength="500" autocomplete="off"></label>`,
  saveText: 'Create plan',
  onOpen: fill,
  save,
});

/** Opens the form for what is still owed on an invoice. */
export function openCreatePaymentPlanModal(invoiceId: number | string, balance: number | string): Promise<boolean> {
  // Turns the balance into cents before the dialog sees it. A balance that cannot be read becomes
  // 0, which saving then turns down.
  return openModal(modalId, Number(invoiceId), toCents(balance) ?? 0);
}

function fill(invoiceId: number, cents: number): void {
  // First, because a reset after the next lines would undo them. It also brings the count back to
  // 3.
  (document.getElementById('createPaymentPlanForm') as HTMLFormElement).reset();
  field('planInvoiceId').value = String(invoiceId);
  writeAmountField(field('planTotal'), cents);
  field('planFrequency').value = 'monthly';
  field('planStart').value = todayLocal();
  // Values set by code raise no input event, so without this call the amount for each would be
  // missing or left from the invoice before.
  calculateInstallmentAmount();
}

/**
 * One share of the total in cents: 300.00 over 3 installments is 30000 shared by 3, so 10000.
 */
function installmentCents(): number {
  const count = Number(field('planCount').value);
  // An empty count reads as 0 and is answered with 0, which keeps the sharing from dividing by
  // nothing while someone is still typing.
  return count > 0 ? shareCents(readAmountField(field('planTotal')) ?? 0, 1, count) : 0;
}

export function calculateInstallmentAmount(): void {
  document.getElementById('planInstallment')!.textContent = formatMoney(installmentCents());
}

async function save(request_key: string): Promise<boolean> {
  const count = field('planCount');
  // Catches a balance of zero as well as a missing count, since both make the share 0. The
  // complaint goes to the count because the total is read-only.
  if (installmentCents() === 0) return complainAbout(count, 'Nothing would be due');
  // The invoice is part of the path and not of the body. The late fee is read with the prefix
  // 'plan', the one its fields were drawn with above.
  await request('POST', `/api/invoices/${field('planInvoiceId').value}/payment-plans`, {
    plan_name: field('planName').value,
    number_of_installments: Number(count.value),
    installment_amount: centsToDecimal(installmentCents()),
    frequency: field('planFrequency').value,
    start_date: field('planStart').value,
    memo: field('planMemo').value,
    ...readLateFee('plan'),
    request_key,
  });
  showNotice('Payment plan created successfully!', 'success');
  return true;
}

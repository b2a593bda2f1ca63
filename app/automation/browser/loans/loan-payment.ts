// Records the next payment of the loan that is open.

import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { LoanDetail, LoanPayment } from '../../common/loans.ts';

const modalId = 'loanPaymentModal';

/**
 * For figures that are only shown: readonly keeps them from being edited, and the negative
 * tabindex makes the Tab key pass them by on the way to the date.
 */
const figureField = (id: string, label: string) =>
  html`<label class="field"><span>${label}</span><input class="form-input amount" id=${id} readonly tabindex="-1"></label>`;

// The two hidden inputs carry the loan and the payment number from fill to save, so this module
// keeps no state of its own between opening and saving.
mountModal({
  id: modalId,
  title: 'Record loan payment',
  size: 'small',
  body: html`<input type="hidden" id="loanPaymentLoanId"><input type="hidden" id="loanPaymentNumber">
    <div class="form-grid">
      ${figureField('loanPaymentPrincipal', 'Principal')}${figureField('loanPaymentInterest', 'Interest')}
      ${figureField('loanPaymentTotal', 'Total')}${figureField('loanPaymentRemaining', 'Owed after')}
      <label class="field"><span>Payment date</span><input class="form-input" type="date" id="loanPaymentDate" required></label>
      <label class="field"><span>Extra principal</span><input class="form-input amount amount-field" id="loanExtraPrincipal" inputmode="decimal"
        autocomplete="off"></label>
    </div>
    <p class="field-hint">Extra principal ends the loan earlier; the payments stay as high.</p>`,
  saveText: 'Record payment',
  onOpen: fill,
  save,
});

/** Does nothing unless the loan has such a payment. */
export async function openLoanPaymentModal(loanId: number, paymentNumber: number): Promise<boolean> {
  // Fetched anew instead of taken from the caller, so the figures on the form are those the server
  // has now. A number that is not in the schedule gives false and opens nothing.
  const { schedule } = await request<LoanDetail>('GET', `/api/loans/${loanId}`);
  const payment = schedule.find((planned) => planned.payment_number === paymentNumber);
  return payment ? openModal(modalId, loanId, payment) : false;
}

export const closeLoanPaymentModal = (): Promise<boolean> => closeModal(modalId);
export const submitLoanPayment = (): Promise<boolean> => saveModal(modalId);

/**
 * Receives the arguments that follow the modal id in openModal, in the same order.
 */
function fill(loanId: number, payment: LoanPayment): void {
  field('loanPaymentLoanId').value = String(loanId);
  field('loanPaymentNumber').value = String(payment.payment_number);
  field('loanPaymentPrincipal').value = formatCurrency(payment.principal_amount);
  field('loanPaymentInterest').value = formatCurrency(payment.interest_amount);
  field('loanPaymentTotal').value = formatCurrency(payment.payment_amount);
  field('loanPaymentRemaining').value = formatCurrency(payment.remaining_balance);
  // A date input accepts nothing but yyyy-mm-dd, so a time behind it is cut off:
  // 2026-02-01T00:00:00 becomes 2026-02-01. The due date is proposed, not today's.
  field('loanPaymentDate').value = payment.payment_date.slice(0, 10);
  // The form is reused, so extra principal from the payment before must be cleared.
  writeAmountField(field('loanExtraPrincipal'), null);
}

/**
 * Reads the loan and the number back from the hidden inputs. An empty extra principal is null and
 * is sent as zero.
 */
async function save(request_key: string): Promise<boolean> {
  const number = Number(field('loanPaymentNumber').value);
  type Answer = { principal: number; interest: number; reopenedYears: ReopenedYear[] };
  const answer = await saveToBooks<Answer>('POST', `/api/loans/${field('loanPaymentLoanId').value}/payment`, {
    payment_number: number,
    payment_date: field('loanPaymentDate').value,
    extra_principal: centsToDecimal(readAmountField(field('loanExtraPrincipal')) ?? 0),
    request_key,
  });
  // Without an answer there is nothing to announce, and false tells the modal that nothing was
  // saved.
  if (!answer) return false;
  // The figures come from the answer, not from the form, whose principal does not follow the extra
  // amount. With 17,916 planned and 100,000 extra, the notice says 117,916.
  const [principal, interest] = [formatCurrency(answer.principal), formatCurrency(answer.interest)];
  showNotice(`Payment #${number} recorded — Principal: ${principal}, Interest: ${interest}`, 'success');
  return true;
}

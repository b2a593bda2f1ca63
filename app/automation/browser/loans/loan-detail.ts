// A loan with all of its payments, of which the next one can be recorded and the last one taken back.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import { type LoanDetail, type LoanPayment, loanTypes } from '../../common/loans.ts';
import { loansChanged } from '../changes.ts';
import { loanStatus } from './loan-status.ts';

const modalId = 'loanDetailModal';

/**
 * Mounted once, when the module is first imported. confirmDeleteLoan and read are function
 * declarations further down and are hoisted, so they can be named here already. The empty span in
 * the footer is filled by read, because its buttons depend on the loan.
 */
const modal = mountModal({
  id: modalId,
  title: 'Loan',
  size: 'large',
  body: html`<div id="loanDetail" class="stack"></div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger writes" @click=${confirmDeleteLoan}>Delete</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Close</button>
    <span class="toolbar writes" id="loanPaymentActions"></span>`,
  onOpen: read,
});

/** The loan that is open. */
let currentLoanDetail: LoanDetail | null = null;

export const viewLoanDetail = (id: number): Promise<boolean> => openModal(modalId, id);
export const closeLoanDetailModal = (): Promise<boolean> => closeModal(modalId);

/** Its payments post, and those that are taken back. */
onJournalChanged(() => {
  // currentLoanDetail outlives closing the modal, so both checks are needed: without the second, a
  // journal change would fetch a loan that nobody is looking at.
  if (currentLoanDetail && isModalOpen(modalId)) return read(currentLoanDetail.loan.id);
});

/**
 * Runs with the id passed to openModal, and again with the same id when the journal changes. It
 * replaces the title, the schedule and the buttons together, so they describe the same answer.
 */
async function read(id: number): Promise<void> {
  const detail = await latest(modal, request<LoanDetail>('GET', `/api/loans/${id}`));
  // Without a detail the modal and currentLoanDetail stay as they were.
  if (!detail) return;
  // Set before drawing, as the click handlers of the drawn buttons take the loan id from here.
  currentLoanDetail = detail;
  const { loan } = detail;
  modal.querySelector('.modal-title')!.textContent = loan.loan_name;
  // A type that loanTypes does not know is shown as its raw value.
  const kind = loanTypes[loan.loan_type] ?? loan.loan_type;
  // Dropping empty parts keeps the bullet from dangling: without a lender only the type is left.
  modal.querySelector('.modal-subtitle')!.textContent = [kind, loan.lender_name].filter(Boolean).join(' • ');
  draw(document.getElementById('loanDetail')!, detailTemplate(currentLoanDetail));
  draw(document.getElementById('loanPaymentActions')!, paymentActions(currentLoanDetail));
}

/**
 * The rate is rounded for display only. The form takes four decimals, so 5.1234 is shown as 5.12%
 * and 6 as 6.00%.
 */
function detailTemplate({ loan, schedule }: LoanDetail): TemplateResult {
  return html`<dl class="figures">${figure('Owed', leadingAmount(loan.current_balance))}
      ${figure('Borrowed', leadingAmount(loan.original_amount))}${figure('Payment', leadingAmount(loan.monthly_payment))}
      ${figure('Rate', `${Number(loan.annual_interest_rate).toFixed(2)}%`)}${figure('Status', loanStatus(loan))}</dl>
    ${loan.notes ? html`<p class="text-muted">${loan.notes}</p>` : nothing}
    <div class="table-wrap"><table class="table">
      <thead><tr><th class="col-tick">#</th><th class="col-date">Due</th><th class="col-amount amount">Payment</th>
        <th class="col-amount amount roomy">Principal</th><th class="col-amount amount roomy">Interest</th>
        <th class="col-amount amount roomy">Extra</th><th class="col-amount amount">Owed after</th><th class="col-date">Paid</th></tr></thead>
      <tbody>${schedule.map(paymentRow)}</tbody>
    </table></div>`;
}

function paymentRow(payment: LoanPayment): TemplateResult {
  return html`<tr><td>${payment.payment_number}</td><td class="date">${formatDateDisplay(payment.payment_date)}</td>
    ${amountCell(payment.payment_amount)}${amountCell(payment.principal_amount, 'roomy')}${amountCell(payment.interest_amount, 'roomy')}
    ${amountCell(payment.extra_principal, 'roomy')}${amountCell(payment.remaining_balance)}
    <td>${payment.is_paid ? html`<span class="status status-paid date">${formatDateDisplay(payment.paid_date)}</span>` : nothing}</td></tr>`;
}

/** At hand wherever the schedule is scrolled to. */
function paymentActions({ schedule }: LoanDetail): TemplateResult {
  // Relies on the schedule coming in payment order. With #1 and #2 of 60 paid, next is #3 and last
  // is #2. With none paid there is nothing to take back, and with all paid there is nothing to
  // record, so that button is left out.
  const next = schedule.find((payment) => !payment.is_paid);
  const last = schedule.findLast((payment) => payment.is_paid);
  return html`${
    last
      ? html`<button type="button" class="btn" @click=${() => takeBack(last)}>${icon('undo')}Take back #${last.payment_number}</button>`
      : nothing
  }
  ${
    next
      ? html`<button type="button" class="btn btn-primary" @click=${() => pay(next.payment_number)}>Record payment #${next.payment_number}</button>`
      : nothing
  }`;
}

/**
 * Passes just the two numbers, since the payment modal fetches the loan itself. The non-null
 * assertion holds because the button is drawn only after read has set currentLoanDetail.
 */
async function pay(number: number): Promise<void> {
  await (await import('./loan-payment.ts')).openLoanPaymentModal(currentLoanDetail!.loan.id, number);
}

/**
 * The payment is addressed by its number within the loan, while toBooks gets the id of its journal
 * entry. Nothing is redrawn here; that is left to the onJournalChanged listener above.
 */
async function takeBack({ payment_number: number, transaction_id: transactionId }: LoanPayment): Promise<void> {
  await askAndSend({
    title: 'Take back payment',
    message: `Payment #${number} and its journal entry are removed. You can record it again then.`,
    confirmText: 'Take back',
    danger: true,
    method: 'DELETE',
    path: `/api/loans/${currentLoanDetail!.loan.id}/payment/${number}`,
    send: toBooks('delete', transactionId),
  });
}

export async function confirmDeleteLoan(): Promise<void> {
  if (!currentLoanDetail) return;
  // Taken out before the first await, so the question and the request name the same loan even if
  // currentLoanDetail is replaced meanwhile.
  const { id, loan_name: name } = currentLoanDetail.loan;
  const isGone = await deleteRecord(
    `/api/loans/${id}`,
    'loan',
    `Delete loan "${name}"? This cannot be undone. Recorded payment transactions will remain in the journal.`,
  );
  // If the loan was not deleted, the modal stays open with it.
  if (!isGone) return;
  // Closing comes first, then the loan is forgotten, and only then are the followers told, so that
  // none of them finds the deleted loan still open here. The list of loans follows this signal.
  await closeModal(modalId);
  currentLoanDetail = null;
  await loansChanged();
}

// The form for a loan. What its payments follow from is settled when it is created.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { type Account, accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { accountTypesByClass } from '../../../frame/common/account-types.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type ListedLoan, loanTypes } from '../../common/loans.ts';
import { frequencies, frequencyNames } from '../../common/periods.ts';
import { loansChanged } from '../changes.ts';

/**
 * Has to match the id under which entry.ts lists this form.
 */
const modalId = 'loanModal';

/**
 * The terms sit in a fieldset of their own so that fill can lock them with a single switch. The
 * amount and the three account selects carry no name attribute; save collects them by id and adds
 * them to what readForm returns.
 */
const modal = mountModal({
  id: modalId,
  title: 'New Loan',
  body: html`<div class="form-grid">
      <label class="field"><span>Name</span><input class="form-input" id="loanName" name="loan_name" maxlength="255" autocomplete="off" required></label>
      <label class="field"><span>Lender</span><input class="form-input" id="loanLender" name="lender_name" maxlength="255" autocomplete="off"></label>
    </div>
    <fieldset class="form-grid" id="loanTerms">
      <label class="field"><span>Type</span><select class="form-select" id="loanType" name="loan_type">${Object.entries(
        loanTypes,
      ).map(([type, label]) => html`<option value=${type}>${label}</option>`)}</select></label>
      <label class="field"><span>Amount</span><input class="form-input amount amount-field" id="loanAmount" inputmode="decimal"
        autocomplete="off" required></label>
      <label class="field"><span>Interest, % a year</span><input class="form-input amount" type="number" id="loanRate"
        name="annual_interest_rate" min="0" max="999.9999" step="0.0001" required></label>
      <label class="field"><span>Term in months</span><input class="form-input amount" type="number" id="loanTerm" name="term_months"
        min="1" max="1200" step="1" required></label>
      <label class="field"><span>Start date</span><input class="form-input" type="date" id="loanStartDate" name="start_date" required></label>
      <label class="field"><span>First payment</span><input class="form-input" type="date" id="loanFirstPayment" name="first_payment_date" required></label>
      <label class="field"><span>Payments</span><select class="form-select" id="loanFrequency" name="payment_frequency">${frequencies.map(
        (frequency) => html`<option value=${frequency}>${frequencyNames[frequency]}</option>`,
      )}</select></label>
    </fieldset>
    <div class="form-grid">
      <div class="field"><label class="field-label" for="loanLiabilityAccount">Debt account</label><select id="loanLiabilityAccount"></select></div>
      <div class="field"><label class="field-label" for="loanInterestExpenseAccount">Interest account</label><select id="loanInterestExpenseAccount"></select></div>
      <div class="field"><label class="field-label" for="loanPaymentAccount">Paid from</label><select id="loanPaymentAccount"></select></div>
      <label class="field" id="loanStatusField"><span>Status</span><select class="form-select" id="loanStatus" name="status">
        <option value="active">Active</option><option value="inactive">Inactive</option><option value="defaulted">Defaulted</option>
        <option value="paid_off">Paid Off</option></select></label>
    </div>
    <p class="field-hint">The loan itself posts nothing. Enter the money that you got as a deposit from the debt account.</p>
    <label class="field"><span>Notes</span><textarea class="form-textarea" id="loanNotes" name="notes" rows="2"></textarea></label>`,
  onOpen: fill,
  save,
});

/**
 * The keys are column names of a loan, so the same map serves to fill the selects in fill and to
 * build the request in save. It must stay below mountModal, as pickAccount looks the selects up in
 * the document.
 */
const pickers = {
  liability_account_id: pickAccount('loanLiabilityAccount', 'liabilities'),
  interest_expense_account_id: pickAccount('loanInterestExpenseAccount', 'expenses'),
  payment_account_id: pickAccount('loanPaymentAccount', 'assets'),
};

/**
 * Set by fill at each opening and read by save: null means that a loan is created, anything else
 * that this one is updated.
 */
let edited: ListedLoan | null = null;

/** Without a loan it is for a new one. */
export const openLoanModal = (loan?: ListedLoan): Promise<boolean> => openModal(modalId, loan ?? null);
export const closeLoanModal = (): Promise<boolean> => closeModal(modalId);
export const saveLoan = (): Promise<boolean> => saveModal(modalId);

/**
 * Turns the plain select into an account picker. The usual class only decides which accounts are
 * preferred: the debt account prefers liabilities, for example, and accounts of other types come
 * under their own heading.
 */
function pickAccount(id: string, usualClass: keyof typeof accountTypesByClass): HTMLSelectElement {
  const select = document.getElementById(id) as HTMLSelectElement;
  // Widened to plain strings, because includes on a list of literal types would not accept just
  // any account type.
  const usualTypes: readonly string[] = accountTypesByClass[usualClass];
  const prefers = { where: (account: Account) => usualTypes.includes(account.account_type), others: 'Other Accounts' };
  accountPicker(select, { placeholder: '-- Select --', prefers });
  return select;
}

/**
 * One form serves both new and existing loans, so each opening has to set every switch in both
 * directions; otherwise a new loan would inherit locked terms from the one edited before.
 */
async function fill(loan: ListedLoan | null): Promise<void> {
  edited = loan;
  // A new loan starts today by the local calendar and is paid monthly. The first payment date is
  // not preset, although it is required.
  const start = { start_date: todayLocal(), payment_frequency: 'monthly' };
  fillForm(modal.querySelector('form')!, { ...(loan ?? start) });
  // The amount goes through its own helper, which takes cents, while the loan holds it in decimal
  // form.
  writeAmountField(field('loanAmount'), toCents(loan?.original_amount));
  modal.querySelector('.modal-title')!.textContent = loan ? 'Edit Loan' : 'New Loan';
  // Disabling the fieldset disables all the controls in it. A loan that exists keeps its amount,
  // rate, term, dates and frequency.
  document.querySelector<HTMLFieldSetElement>('#loanTerms')!.disabled = loan !== null;
  document.getElementById('loanStatusField')!.classList.toggle('hidden', loan === null);
  // The accounts must be there before the values are set: a select drops a value for which it has
  // no option, and the loan's accounts would appear empty. A missing account becomes the empty
  // string.
  await accountList.load();
  for (const [column, select] of Object.entries(pickers))
    select.value = String(loan?.[column as keyof typeof pickers] ?? '');
}

/**
 * Resolves to true once the loan is stored and to false when the form has to stay as it is. The
 * request_key from the modal goes along with both kinds of request.
 */
async function save(request_key: string): Promise<boolean> {
  // Status is taken out here and added again only for an update, since its field is hidden for a
  // new loan.
  const { status, ...columns } = readForm(modal.querySelector('form')!);
  // An untouched select has the value '', which Number turns into 0 and the fallback into null. A
  // chosen "12" becomes 12.
  const accounts = Object.entries(pickers).map(([column, select]) => [column, Number(select.value) || null]);
  const body = { ...columns, ...Object.fromEntries(accounts), request_key };
  if (edited) {
    const { id, updated_at } = edited;
    // updated_at is the one the loan had when the form was opened, which lets a change made by
    // someone else in the meantime be noticed.
    const changed = { ...body, status, updated_at };
    if (!(await sendUnlessChanged(changed, (sent) => request('PUT', `/api/loans/${id}`, sent)))) return false;
    showNotice('Loan updated', 'success');
  } else {
    const amount = field('loanAmount');
    // An empty field gives null, counts as 0 and is refused just like a typed zero. Only a new
    // loan is checked, because the amount of an existing one is locked.
    const cents = readAmountField(amount) ?? 0;
    if (cents <= 0) return complainAbout(amount, 'Enter what you have borrowed');
    // The amount is added separately, as its input has no name: 1,250,000 typed is 125000000
    // cents, turned back into a decimal for the request.
    await request('POST', '/api/loans', { ...body, original_amount: centsToDecimal(cents) });
    showNotice('Loan created with amortization schedule', 'success');
  }
  // Reached by both branches, but only after their request has succeeded, so the list rereads what
  // is really stored.
  await loansChanged();
  return true;
}

// The form for a paycheck. People type what was worked out elsewhere; only the net pay is worked out here. A new paycheck
// can take over the amounts of the employee's last one.

import { complainAtPicker } from '../../../checks/browser/bank-account-field.ts';
import { NumberSuggestion } from '../../../checks/browser/checks/number-suggestion.ts';
import { saveAndPrintCheck } from '../../../checks/browser/printing/check-print.ts';
import { prepareCheckSettings } from '../../../checks/browser/printing/check-settings.ts';
import { withPaystub } from '../../../checks/common/paystub.ts';
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { leadingAmount } from '../../../frame/browser/figures.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { checkAmounts, readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { ComboSelect } from '../../../frame/browser/inputs/combo-select.ts';
import { LastUsedAccounts } from '../../../frame/browser/inputs/last-used-accounts.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { once } from '../../../frame/browser/records/table-rows.ts';
import { request } from '../../../frame/browser/request.ts';
import { companyIsKnown, state } from '../../../frame/browser/state.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { NewPaycheck, PaycheckLine, PaycheckSetup, SavedPaycheck } from '../../common/paychecks.ts';
import { openPayrollRun } from '../reports/payroll-run.ts';
import { savePayroll } from '../save-payroll.ts';
import {
  chooseAccount,
  deductionRow,
  expenseOptions,
  linesTemplate,
  readLines,
  rowAmount,
  rowsOf,
} from './paycheck-lines.ts';
import styles from './paychecks.css' with { type: 'text' };

addStyles(styles);

const modalId = 'writePaycheckModal';
/** Under this name the bank account of the last paycheck is remembered. */
const rememberedAs = 'writePaycheck';

/**
 * The markup hands its handlers over before they are defined below; that works because function
 * declarations are hoisted. Save is the submit button, while Save and New and Save and Print are
 * plain buttons that reach the same save through submitPaycheck. The table of lines stays empty
 * here, because fill draws it from the setup of the chosen company.
 */
const modal = mountModal({
  id: modalId,
  title: 'Write Paycheck',
  subtitle:
    'No tax is worked out here. Enter the amounts that your payroll service, your accountant or the official tables give you.',
  size: 'full',
  body: html`
    <p class="message message-info hidden" id="pcNobody">Nobody can be paid yet.
      <button type="button" class="btn-link" @click=${addEmployeeFirst}>Add an employee first</button></p>
    <div class="form-head">
      <div class="field"><label class="field-label" for="pcEmployee">Employee</label>
        <select id="pcEmployee" @change=${followEmployee}></select>
        <button type="button" class="btn-link field-hint" id="pcPrefill" @click=${prefillPaycheckFromLast}></button></div>
      <label class="field"><span>Pay date</span><input class="form-input" type="date" id="pcPayDate" required></label>
      <label class="field"><span>Gross pay</span><input class="form-input amount amount-field" id="pcGross"
        inputmode="decimal" placeholder="0.00" autocomplete="off"></label>
      <label class="field"><span>Paid from</span>
        <select class="form-select" id="pcBank" @change=${suggestPaycheckNumber}></select></label>
      <div class="field"><label class="field-label" for="pcCheckNo">Check number</label>
        <input class="form-input" id="pcCheckNo" maxlength="100" autocomplete="off">
        <label class="checkbox field-hint"><input type="checkbox" id="pcPrintLater" @change=${togglePaycheckPrintLater}>
          Print later</label></div>
    </div>
    <div class="paycheck">
      <div class="table-wrap sheet" id="pcLines"></div>
      <div class="stack">
        <dl class="totals" aria-live="polite">
          <div><dt>Gross pay</dt><dd id="pcSumGross"></dd></div>
          <div><dt>Withheld</dt><dd id="pcSumWithheld"></dd></div>
          <div class="total"><dt>Net pay</dt><dd id="pcSumNet"></dd></div>
          <div><dt>Employer taxes / cost</dt><dd id="pcSumEmployer"></dd></div>
        </dl>
        <label class="field"><span>Wages are booked to</span><select class="form-select" id="pcWageAcct"></select></label>
        <label class="field"><span>Employer taxes are booked to</span>
          <select class="form-select" id="pcTaxExpAcct"></select></label>
      </div>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" @click=${addDeduction}>${icon('add')}Add deduction</button>
    <button type="button" class="btn btn-quiet" title="The employer's Social Security and Medicare become what is withheld"
      @click=${matchPaycheckEmployerFica}>${icon('copy')}Match employer's share</button>
    <span class="spacer"></span>
    <button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="button" class="btn" @click=${once(saveAndPrint)}>${icon('print')}Save and Print</button>
    <button type="button" class="btn" @click=${once(saveAndNew)}>Save and New</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
  openSaved: openPayrollRun,
});
// Input events bubble, so one listener on the modal also covers deduction rows that are appended
// later. A value set by script fires no such event, which is why prefilling, matching and removing
// a row call recalcPaycheck themselves.
modal.addEventListener('input', recalcPaycheck);

const employee = field('pcEmployee') as unknown as HTMLSelectElement;
ComboSelect.attach(employee, { placeholder: 'Choose employee...' });

/**
 * The bank account is asked for through a function, since the bank and the Print later box can
 * change while the form is open. With Print later ticked an empty id is given, as the check gets
 * its number when it is printed.
 */
const suggestion = new NumberSuggestion({
  numberId: 'pcCheckNo',
  bankAccountId: () => (field('pcPrintLater').checked ? '' : field('pcBank').value),
});

/**
 * Fetched anew by fill at each opening. Prefilling, adding a deduction and following the employee
 * read it, so they need a form that has been filled before.
 */
let setup: PaycheckSetup;
/** The amounts are those of somebody's last paycheck, so they must not stay for another employee. */
let isPrefilled = false;
/**
 * Hands the outcome of save to saveAndPrint, because submitPaycheck itself answers with a plain
 * boolean.
 */
let saved: SavedPaycheck | null = null;

/** Opens the form, for an employee where one is named. It resolves once everything can be typed. */
export async function openWritePaycheck(employeeId?: number, payDate?: string): Promise<boolean> {
  return requireCompanySelection('writing paychecks') && openModal(modalId, employeeId, payDate);
}

export const closeWritePaycheck = (): Promise<boolean> => closeModal(modalId);
export const submitPaycheck = (): Promise<boolean> => saveModal(modalId);

/** Follows every amount. The employer's taxes cost the company something, and the employee nothing. */
export function recalcPaycheck(): void {
  // Amounts are added up in whole cents, so no rounding errors gather. An empty field counts as 0.
  // With a gross of 433333 and 51240 + 26867 + 6283 + 12000 = 96390 withheld, the net is 336943,
  // shown as $3,369.43.
  const gross = readAmountField(field('pcGross')) ?? 0;
  const sum = (kind: PaycheckLine['kind']) => rowsOf(modal, kind).reduce((cents, row) => cents + rowAmount(row), 0);
  const [withheld, employer] = [sum('withholding'), sum('employer')];
  const net = gross - withheld;
  const show = (id: string, content: unknown) => draw(document.getElementById(id)!, content);
  show('pcSumGross', formatMoney(gross));
  show('pcSumWithheld', `-${formatMoney(withheld)}`);
  show('pcSumNet', leadingAmount(centsToNumber(net)));
  show('pcSumEmployer', `${formatMoney(employer)} / ${formatMoney(gross + employer)}`);
  // A net of zero or less turns red once there is a gross. Without the second condition a fresh
  // form, whose net is 0, would open in red.
  document.getElementById('pcSumNet')!.classList.toggle('text-danger', net <= 0 && gross !== 0);
}

/** Appends a line that the user names. */
export function addPaycheckDeductionRow(
  label = '',
  amount: number | string = '',
  accountId: number | null = null,
): void {
  // recalcPaycheck goes along as the callback for removal, so the totals drop the amount when the
  // user takes the row out again.
  const row = deductionRow(setup, label, toCents(amount), accountId, recalcPaycheck);
  document.getElementById('pcOtherBody')!.append(row);
  recalcPaycheck();
}

/** Without an earlier paycheck the amounts are emptied, and the accounts stay as they are chosen. */
export function prefillPaycheckFromLast(): void {
  // Without a chosen employee the key is Number(''), which is 0. Where no entry is found, lines
  // stays empty and the code below clears the amounts instead of filling them.
  const detail = setup.last_paychecks[Number(employee.value)]?.detail;
  const lines = detail?.lines ?? [];
  // Stays set until fill runs again. Until then a change of employee comes back here through
  // followEmployee and replaces the amounts, even those typed in the meantime.
  isPrefilled = true;
  // Deductions are appended further down, so the rows of an earlier prefill have to go first or
  // they would stand there twice.
  document.getElementById('pcOtherBody')!.replaceChildren();
  // Standard rows alone carry data-key; deductions named by the user have none and are left to the
  // loop below. A standard line that the last paycheck lacks has its amount emptied but keeps its
  // account.
  for (const row of modal.querySelectorAll<HTMLElement>('tr[data-key]')) {
    const line = lines.find(({ kind, key }) => kind === row.dataset.kind && key === row.dataset.key);
    writeAmountField(row.querySelector('input')!, toCents(line?.amount));
    chooseAccount(row.querySelector('select')!, line?.account_id);
  }
  // These lines share the key "other" and cannot be matched to a row, so a new row is appended for
  // each, in their saved order.
  for (const { kind, key, label, amount, account_id } of lines)
    if (kind === 'withholding' && key === 'other') addPaycheckDeductionRow(label, amount, account_id);
  const earning = lines.find(({ kind }) => kind === 'earning');
  writeAmountField(field('pcGross'), toCents(earning?.amount));
  chooseAccount(field('pcWageAcct'), earning?.account_id);
  chooseAccount(field('pcTaxExpAcct'), detail?.tax_expense_account_id);
  chooseAccount(field('pcBank'), detail?.bank_account_id);
  // The line above may have switched the bank by script, which fires no change event, so the
  // number for that account has to be asked for here.
  void suggestPaycheckNumber();
  recalcPaycheck();
}

/** There are no rates here: the employer owes as much as is withheld. */
export function matchPaycheckEmployerFica(): void {
  // The employer's row has the key of the employee's row plus "_company". The text is copied as
  // typed: 268.67 and 62.83 withheld make employer taxes of 331.50. A pair with a missing row is
  // skipped.
  for (const key of ['social_security', 'medicare']) {
    const from = modal.querySelector<HTMLInputElement>(`tr[data-key="${key}"] input`);
    const to = modal.querySelector<HTMLInputElement>(`tr[data-key="${key}_company"] input`);
    if (from && to) to.value = from.value;
  }
  recalcPaycheck();
}

export function suggestPaycheckNumber(): Promise<void> {
  return suggestion.update();
}

/**
 * Keeps the number field in step with the box. Ticking it empties and locks the field, so that
 * save sends null as the number; unticking asks for a suggestion again. fill calls this too,
 * because resetting the form unticks the box without a change event.
 */
export function togglePaycheckPrintLater(): void {
  const number = field('pcCheckNo');
  const isLater = field('pcPrintLater').checked;
  number.disabled = isLater;
  number.placeholder = isLater ? 'Assigned when printed' : '';
  if (isLater) number.value = '';
  else void suggestPaycheckNumber();
}

/**
 * The employee form is loaded on demand, and it opens only if this one has really been closed.
 */
async function addEmployeeFirst(): Promise<void> {
  const { openNewEmployeeModal } = await import('../employees/employee-form.ts');
  if (await closeWritePaycheck()) await openNewEmployeeModal();
}

/**
 * Runs at each opening and depends on its order. The setup must be there before anything is drawn,
 * and options must be drawn before one can be chosen. The arguments are those given to
 * openWritePaycheck; without a pay date it is today.
 */
async function fill(employeeId?: number, payDate = todayLocal()): Promise<void> {
  void prepareCheckSettings();
  setup = await request<PaycheckSetup>('GET', '/api/payroll/paycheck/setup');
  modal.querySelector('form')!.reset();
  // Has to come before followEmployee below, which would otherwise take over amounts because of a
  // prefill from the previous opening.
  isPrefilled = false;
  draw(employee, [
    html`<option value=""></option>`,
    ...setup.employees.map(({ id, employee_name: name }) => html`<option value=${id}>${name}</option>`),
  ]);
  document.getElementById('pcNobody')!.classList.toggle('hidden', setup.employees.length > 0);
  draw(document.getElementById('pcLines')!, linesTemplate(setup));
  draw(field('pcWageAcct'), expenseOptions(setup, setup.wage_expense));
  draw(field('pcTaxExpAcct'), expenseOptions(setup, setup.tax_expense));
  draw(
    field('pcBank'),
    setup.bank_accounts.map(({ id, account_name: name }) => html`<option value=${id}>${name}</option>`),
  );
  // If nothing is remembered, Number gives 0 or NaN. chooseAccount ignores both, and the first
  // bank account of the list stays chosen.
  chooseAccount(field('pcBank'), Number(LastUsedAccounts.get(rememberedAs)));
  field('pcPayDate').value = payDate;
  // Setting the value by script fires no change event, hence the direct call of followEmployee.
  // Without a named employee the empty first option is chosen.
  employee.value = String(employeeId ?? '');
  followEmployee();
  // The old suggestion is dropped before the toggle below asks for a new one.
  suggestion.forget();
  togglePaycheckPrintLater();
  recalcPaycheck();
}

/**
 * Offers the last paycheck by date and gross, such as "As on 11/30/2026 ($4,333.33)", and hides
 * the offer where there is none. The amounts are taken over at a click on it, or at once if the
 * form already holds somebody's prefilled amounts.
 */
function followEmployee(): void {
  const last = setup.last_paychecks[Number(employee.value)];
  const gross = last?.detail.lines.find(({ kind }) => kind === 'earning')?.amount;
  const offer = document.getElementById('pcPrefill')!;
  offer.classList.toggle('hidden', !last);
  if (last) offer.textContent = `As on ${formatDateDisplay(last.pay_date)} (${formatMoney(toCents(gross) ?? 0)})`;
  if (isPrefilled) prefillPaycheckFromLast();
}

function addDeduction(): void {
  addPaycheckDeductionRow();
  // The first input of the new row is its label, so the user can type the name and go on to the
  // amount with Tab.
  document.querySelector<HTMLElement>('#pcOtherBody tr:last-child input')!.focus();
}

/**
 * Checks run from the top, and the first that fails puts its message at its field and ends the
 * check. Both save and saveAndPrint rely on it.
 */
function isComplete(): boolean {
  if (!employee.value) return complainAtPicker(employee, 'Choose the employee');
  const gross = readAmountField(field('pcGross')) ?? 0;
  if (gross <= 0) return complainAbout(field('pcGross'), 'Enter the gross pay');
  if (!field('pcBank').value)
    return complainAbout(field('pcBank'), 'Add a bank account to the chart of accounts first');
  // A deduction needs a name as soon as it has an amount. A row added but left without either is
  // let through.
  const unnamed = [...modal.querySelectorAll<HTMLInputElement>('#pcOtherBody input[name="label"]')].find(
    (label) => label.value.trim() === '' && rowAmount(label.closest('tr')!) !== 0,
  );
  return !unnamed || complainAbout(unnamed, 'Say what is deducted: it stands on the paystub');
}

async function save(requestKey: string): Promise<boolean> {
  // Cleared first, so that a failed attempt cannot leave the check of an earlier paycheck for
  // saveAndPrint.
  saved = null;
  // What can be seen in the form is checked before the number, which has to be waited for. Either
  // failure answers false before anything is posted.
  if (!isComplete() || !(await suggestion.mayUse(requestKey))) return false;
  // The gross may be read without a fallback because isComplete has found it above zero. An
  // account choice with an empty value, the "(new)" one, becomes null, as does a blank check
  // number.
  const paycheck = {
    employee_id: Number(employee.value),
    pay_date: field('pcPayDate').value,
    gross: centsToDecimal(readAmountField(field('pcGross'))!),
    wage_account_id: Number(field('pcWageAcct').value) || null,
    tax_expense_account_id: Number(field('pcTaxExpAcct').value) || null,
    bank_account_id: Number(field('pcBank').value),
    check_number: field('pcCheckNo').value.trim() || null,
    print_later: field('pcPrintLater').checked,
    lines: readLines(modal),
    request_key: requestKey,
  } satisfies NewPaycheck;
  saved = await savePayroll<SavedPaycheck>('/api/payroll/paycheck', paycheck);
  if (!saved) return false;
  // The bank account is remembered after the save has succeeded, so an abandoned paycheck does not
  // change the next preselection.
  LastUsedAccounts.remember(rememberedAs, paycheck.bank_account_id);
  const name = setup.employees.find(({ id }) => id === paycheck.employee_id)!.employee_name;
  showNotice(`Paycheck for ${name} saved: ${formatMoney(toCents(saved.check?.amount) ?? 0)}`, 'success');
  return true;
}

async function saveAndNew(): Promise<void> {
  // Read before saving, since the reopened form is reset. The next paycheck starts with the same
  // pay date and no employee.
  const payDate = field('pcPayDate').value;
  if (await submitPaycheck()) await openWritePaycheck(undefined, payDate);
}

async function saveAndPrint(): Promise<void> {
  // Print later and printing now exclude each other, so this stops before anything is saved.
  if (field('pcPrintLater').checked) {
    complainAbout(
      field('pcPrintLater'),
      'This paycheck waits for the next print of all checks. Untick it to print now.',
    );
    return;
  }
  // Whatever the form itself can find wrong is reported before printing begins. This button does
  // not submit the form, so the browser's own check, such as for the required pay date, has to be
  // called.
  if (!checkAmounts(modal) || !modal.querySelector('form')!.reportValidity() || !isComplete()) return;
  // The paycheck is saved inside the callback, which returns the check with its paystub, or null
  // if the save failed or brought no check. The company is awaited first because its name stands
  // on the paystub.
  await saveAndPrintCheck(async () => {
    await companyIsKnown();
    return (await submitPaycheck()) && saved?.check ? withPaystub(saved.check, state.company!.name) : null;
  });
}

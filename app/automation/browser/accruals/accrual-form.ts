// The form for an amount that is spread over periods. Its type says which account is which.

import { html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { accountPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, shareCents } from '../../../frame/common/money.ts';
import { accrualTypes, isAccrualType } from '../../common/accruals.ts';
import { frequencies, frequencyNames } from '../../common/periods.ts';
import { accrualsChanged } from '../changes.ts';
import { typeTexts } from './accrual-types.ts';

/**
 * Builds the dialog for a new accrual schedule as soon as the module loads, then keeps its hints
 * in step with what is typed. Opening runs fill, which puts back the defaults and works out the
 * hint texts and the share of one period; later changes to type, amount or periods work them out
 * again. Saving checks the amount, sends the fields to the server and announces the change. The
 * fields themselves hold the state, so the functions look them up by id and need the modal to be
 * mounted first.
 */
const modalId = 'accrualScheduleModal';

/**
 * Has to run before the account pickers below, which look up their selects in this markup. The
 * handlers can be named ahead of their code because function declarations are hoisted.
 */
const modal = mountModal({
  id: modalId,
  title: 'New Accrual Schedule',
  body: html`<label class="field"><span>Name</span>
      <input class="form-input" id="accrualName" maxlength="200" autocomplete="off" required></label>
    <label class="field"><span>Type</span>
      <select class="form-select" id="accrualType" required @change=${updateAccrualTypeHelp}><option value="">Select type...</option>${accrualTypes.map(
        (type) => html`<option value=${type}>${typeTexts[type].label}</option>`,
      )}</select><small class="field-hint" id="accrualTypeHelp"></small></label>
    <div class="form-grid">
      <div class="field"><label class="field-label" id="sourceAccountLabel" for="accrualSourceAccount"></label>
        <select id="accrualSourceAccount" required></select></div>
      <div class="field"><label class="field-label" id="targetAccountLabel" for="accrualTargetAccount"></label>
        <select id="accrualTargetAccount" required></select></div>
      <label class="field"><span>Total amount</span><input class="form-input amount amount-field" id="accrualTotalAmount"
        inputmode="decimal" autocomplete="off" required @input=${calculatePerPeriod} @change=${calculatePerPeriod}></label>
      <label class="field"><span>Periods</span><input class="form-input amount" type="number" id="accrualPeriods" min="1" max="1200"
        step="1" required @input=${calculatePerPeriod}></label>
      <label class="field"><span>Frequency</span><select class="form-select" id="accrualFrequency">${frequencies.map(
        (frequency) => html`<option value=${frequency}>${frequencyNames[frequency]}</option>`,
      )}</select></label>
      <p class="field" id="perPeriodDisplay"><span class="field-label">Each period</span><strong id="perPeriodAmount"></strong></p>
      <label class="field"><span>First period</span><input class="form-input" type="date" id="accrualStartDate" required></label>
      <label class="field"><span>End date</span><input class="form-input" type="date" id="accrualEndDate"></label>
    </div>
    <label class="field"><span>Description</span><textarea class="form-textarea" id="accrualDescription" rows="2"></textarea></label>
    <label class="checkbox"><input type="checkbox" id="accrualAutoPost" checked> Post each period by itself, on its own day</label>`,
  saveText: 'Create schedule',
  onOpen: fill,
  save,
});

/**
 * The filter drops only accounts whose flag is false; one without the flag stays on offer.
 */
const [source, target] = ['accrualSourceAccount', 'accrualTargetAccount'].map((id) => {
  const select = document.getElementById(id) as HTMLSelectElement;
  accountPicker(select, { placeholder: 'Select account...', where: (account) => account.is_active !== false });
  return select;
}) as [HTMLSelectElement, HTMLSelectElement];

export const openAccrualScheduleModal = (): Promise<boolean> => openModal(modalId);
export const saveAccrualSchedule = (): Promise<boolean> => saveModal(modalId);

/**
 * Assigning a value by script fires no input or change event, so the hint and the share are worked
 * out by explicit calls once the defaults stand. The reset covers what isn't set here: empty name,
 * end date and description, and posting by itself switched on.
 */
async function fill(): Promise<void> {
  modal.querySelector('form')!.reset();
  writeAmountField(field('accrualTotalAmount'), null);
  field('accrualPeriods').value = '12';
  field('accrualFrequency').value = 'monthly';
  field('accrualStartDate').value = todayLocal();
  updateAccrualTypeHelp();
  calculatePerPeriod();
  await accountList.load();
  // Cleared after the list has loaded, so that neither account starts with a choice the user
  // didn't make.
  source.value = '';
  target.value = '';
}

/** Which account is debited and which credited follows from the type. */
export function updateAccrualTypeHelp(): void {
  // The empty first option is no accrual type, so texts is null and the labels fall back to their
  // neutral wording.
  const type = field('accrualType').value;
  const texts = isAccrualType(type) ? typeTexts[type] : null;
  document.getElementById('accrualTypeHelp')!.textContent = texts?.help ?? '';
  document.getElementById('sourceAccountLabel')!.textContent = texts?.source ?? 'Source Account *';
  document.getElementById('targetAccountLabel')!.textContent = texts?.target ?? 'Target Account *';
}

export function calculatePerPeriod(): void {
  // An amount read as null counts as 0, and an empty periods field gives Number('') which is 0
  // too, so either one hides the line. With 120000 cents over 12 periods the first share is 10000
  // cents.
  const cents = readAmountField(field('accrualTotalAmount')) ?? 0;
  const periods = Number(field('accrualPeriods').value);
  const isKnown = cents > 0 && Number.isInteger(periods) && periods > 0;
  // Visibility keeps the space taken, so the grid doesn't jump while somebody types.
  document.getElementById('perPeriodDisplay')!.style.visibility = isKnown ? '' : 'hidden';
  if (isKnown) document.getElementById('perPeriodAmount')!.textContent = formatMoney(shareCents(cents, 1, periods));
}

async function save(request_key: string): Promise<boolean> {
  const amount = field('accrualTotalAmount');
  const cents = readAmountField(amount) ?? 0;
  // The required attribute only asks for some text; zero or less is stopped here, before anything
  // is sent.
  if (cents <= 0) return complainAbout(amount, 'Enter the amount to spread');
  // A failed request throws out of save, so neither the notice nor the refresh below runs. An
  // empty end date or description goes as null.
  await request('POST', '/api/accrual-schedules', {
    schedule_name: field('accrualName').value.trim(),
    schedule_type: field('accrualType').value,
    source_account_id: Number(source.value),
    target_account_id: Number(target.value),
    total_amount: centsToDecimal(cents),
    periods: Number(field('accrualPeriods').value),
    frequency: field('accrualFrequency').value,
    start_date: field('accrualStartDate').value,
    end_date: field('accrualEndDate').value || null,
    description: field('accrualDescription').value.trim() || null,
    auto_post: field('accrualAutoPost').checked,
    request_key,
  });
  showNotice('Accrual schedule created successfully', 'success');
  // Announced only after the server has taken the schedule; the accruals view, when it is on
  // screen, answers by going to its Schedules tab.
  await accrualsChanged();
  return true;
}

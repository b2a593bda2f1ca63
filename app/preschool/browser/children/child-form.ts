// The form for a child, and its first and last day.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, selectOf } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  dateField,
  fillRecord,
  notesField,
  pickerField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { openQuickCreate } from '../../../frame/browser/inputs/party-field.ts';
import { customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { loadVerticalSidebarVisibility } from '../../../frame/browser/main-app/sidebar.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import {
  type Child,
  type Classroom,
  childStatuses,
  type ListedChild,
  type PsSettings,
  type TuitionPlan,
} from '../../common/preschool.ts';
import { preschoolChanged } from '../changes.ts';

/**
 * The id names the select that should receive the new customer, which lets the family and agency
 * fields share one button. Must stand above the modal, whose template calls it while the module
 * loads.
 */
const newCustomer = (id: string, text: string) =>
  html`<button type="button" class="btn-link" @click=${() => psQuickFamily(id)}>${text}</button>`;

/**
 * One dialog serves both new and existing children. The title, the save button and the label of
 * the registration fee are empty here, because `fill` writes them anew at each opening. `fill` and
 * `save` are function declarations and can be named before their place in the file.
 */
const modal = mountModal({
  id: 'psChildModal',
  title: html`<span id="psCdTitle"></span>`,
  size: 'large',
  body: html`<div class="form-grid">
    ${textField('First name', { id: 'psCdFirst', name: 'first_name', required: true })}
    ${textField('Last name', { id: 'psCdLast', name: 'last_name', required: true })}
    ${pickerField('Family', { id: 'psCdFamily', name: 'family_customer_id', hint: newCustomer('psCdFamily', 'New family'), required: true })}
    ${dateField('Date of birth', { id: 'psCdDob', name: 'date_of_birth' })}
    ${choiceField('Status', Object.entries(childStatuses), { id: 'psCdStatus', name: 'status' })}
    ${dateField('Start date', { id: 'psCdStart', name: 'start_date' })}
    <label class="field"><span>Classroom</span><select class="form-select" id="psCdRoom" name="classroom_id"></select></label>
    <label class="field"><span>Tuition plan</span><select class="form-select" id="psCdPlan" name="tuition_plan_id"></select></label>
    ${amountField('Custom monthly rate', { id: 'psCdOverride', name: 'tuition_override', placeholder: 'In place of the plan' })}
    ${pickerField('Subsidy agency', { id: 'psCdAgency', name: 'subsidy_agency_customer_id', hint: newCustomer('psCdAgency', 'New agency') })}
    ${amountField('Monthly subsidy', { id: 'psCdSubsidy', name: 'subsidy_monthly_amount' })}
    ${notesField('Notes', { id: 'psCdNotes', name: 'notes' })}
  </div>
  <label class="checkbox" id="psCdRegFeeRow"><input type="checkbox" id="psCdRegFee" name="add_registration_fee"><span></span></label>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="psCdSave"></button>`,
  onOpen: fill,
  save,
});
/**
 * Looked up once, since the dialog is mounted once and then reused.
 */
const form = modal.querySelector('form')!;
customerPicker(selectOf('psCdFamily'), { placeholder: '— Select family —' });
customerPicker(selectOf('psCdAgency'), { placeholder: '— No subsidy —' });

/**
 * The child the form was opened with, or null for a new one. `fill` sets it and `save` reads it,
 * to decide between PATCH and POST.
 */
let edited: ListedChild | null = null;

/** Without a child it is for a new one. */
export const psOpenChild = (child?: ListedChild): Promise<boolean> => openModal('psChildModal', child ?? null);

/**
 * Everything is loaded before the form is touched. The customer list's result is not taken; it is
 * awaited so that the customers are there when the family and agency are filled in.
 */
async function fill(child: ListedChild | null): Promise<void> {
  const [rooms, plans, settings] = await Promise.all([
    request<Classroom[]>('GET', '/api/preschool/classrooms'),
    request<TuitionPlan[]>('GET', '/api/preschool/plans'),
    request<PsSettings>('GET', '/api/preschool/settings'),
    customerList.load(),
  ]);
  // Set only once loading has succeeded, in the same run that fills the form, so that the record
  // to be saved and the fields on screen belong to the same child.
  edited = child;
  document.getElementById('psCdTitle')!.textContent = child
    ? `Edit ${child.first_name} ${child.last_name}`
    : 'Enroll Child';
  document.getElementById('psCdSave')!.textContent = child ? 'Save' : 'Add Child';
  // An inactive room or plan is left out unless this child already has it. Without that exception
  // the select would have no option for the current value, and saving an unrelated change would
  // drop the room or plan. For a new child `chosen` is undefined, so only active ones are offered.
  const isOffered = (each: { id: number; is_active: boolean }, chosen?: number | null) =>
    each.is_active || each.id === chosen;
  // A full room stays on offer; the count, such as 12 of 12, only informs. Both selects are drawn
  // before `fillRecord`, which needs their options.
  draw(field('psCdRoom'), [
    html`<option value="">No classroom yet</option>`,
    ...rooms
      .filter((room) => isOffered(room, child?.classroom_id))
      .map((room) => html`<option value=${room.id}>${room.name} (${room.enrolled} of ${room.capacity})</option>`),
  ]);
  draw(field('psCdPlan'), [
    html`<option value="">No plan</option>`,
    ...plans
      .filter((plan) => isOffered(plan, child?.tuition_plan_id))
      .map((plan) => html`<option value=${plan.id}>${plan.name} — ${formatCurrency(plan.monthly_amount)}</option>`),
  ]);
  // Whoever leaves does so by `psWithdraw`, which asks for the last day: tuition is billed until then.
  for (const option of selectOf('psCdStatus').options)
    option.hidden = option.value === 'withdrawn' && child?.status !== 'withdrawn';
  // A subsidy of 0 becomes null, so that the field looks empty and not like an agreed amount of
  // zero.
  const subsidy = child && Number(child.subsidy_monthly_amount) > 0 ? child.subsidy_monthly_amount : null;
  // A new child starts with today's date and the fee box ticked; the spread leaves the caller's
  // `child` object unaltered.
  fillRecord(
    form,
    child ? { ...child, subsidy_monthly_amount: subsidy } : { start_date: todayLocal(), add_registration_fee: true },
  );
  const row = document.getElementById('psCdRegFeeRow')!;
  // The fee is offered only for a new child, and only if the settings have one. `Number` lets an
  // amount that arrives as text, such as "0.00", count as zero too.
  row.classList.toggle('hidden', child !== null || Number(settings.registration_fee) === 0);
  row.querySelector('span')!.textContent =
    `Add the registration fee of ${formatCurrency(settings.registration_fee)} to the next invoice`;
}

/**
 * Resolves to false when the user declines to go on or the update is not sent through; nothing is
 * announced then.
 */
async function save(request_key: string): Promise<unknown> {
  // The fee box is split off because it concerns enrolment only: the PATCH below leaves it out,
  // the POST adds it back.
  const { add_registration_fee, ...child } = readRecord(form);
  // Asks only about enrolled children, as one on the waitlist may well have no plan yet. The
  // custom rate is compared with null, so a rate of 0 counts as a decision and raises no question.
  if (child.status === 'enrolled' && !child.tuition_plan_id && child.tuition_override === null) {
    const message = "No tuition plan or custom rate — this child won't be billed. Continue?";
    if (!(await confirmDialog({ title: 'Without tuition', message, confirmText: 'Continue' }))) return false;
  }
  if (edited) {
    const path = `/api/preschool/children/${edited.id}`;
    // Sends the time stamp the child had when the form opened, which is what reveals a change made
    // by somebody else in between.
    const body = { ...child, updated_at: edited.updated_at };
    if (!(await sendUnlessChanged(body, (sent) => request('PATCH', path, sent)))) return false;
    showNotice('Saved', 'success');
  } else {
    const body = { ...child, add_registration_fee, request_key };
    // The notice follows the status in the answer, so it tells what was stored.
    const { status, first_name } = await request<Child>('POST', '/api/preschool/children', body);
    showNotice(`${first_name} ${status === 'waitlist' ? 'added to the waitlist' : 'enrolled'}`, 'success');
    // The first child tells that the company is a preschool.
    void loadVerticalSidebarVisibility();
  }
  void preschoolChanged();
}

/** Puts a family or an agency on file, and chooses it in the field that asked. */
export async function psQuickFamily(selectId: string): Promise<void> {
  // Without a created customer the field keeps its earlier choice.
  const created = await openQuickCreate('customer', '');
  if (!created) return;
  const select = selectOf(selectId);
  // Assigning a value selects an existing option only, so the new customer has to be among the
  // options by now.
  select.value = String(created.id);
  // A value set by code fires no event. This one tells listeners, on the select or above it, of
  // the new choice.
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/**
 * Sends the status alone and leaves the other fields out of the request. It resolves only after
 * `preschoolChanged` has, while the forms' save handlers don't wait for it.
 */
export async function psEnrollFromWaitlist(id: number): Promise<void> {
  await request('PATCH', `/api/preschool/children/${id}`, { status: 'enrolled' });
  showNotice('Enrolled — starts today', 'success');
  await preschoolChanged();
}

/**
 * The dialog below is mounted once for all children, so the id of the one who leaves is kept here
 * from `onOpen` until `save`. It is 0 until the first opening.
 */
let leaving = 0;

mountModal({
  id: 'psWithdrawModal',
  title: html`Withdraw <span id="psWdName"></span>`,
  size: 'small',
  body: dateField('Last day of care', {
    id: 'psWdDate',
    hint: 'Tuition is billed through the month this falls in.',
    required: true,
  }),
  saveText: 'Withdraw',
  onOpen(id: number, name: string) {
    leaving = id;
    document.getElementById('psWdName')!.textContent = name ?? '';
    // Suggests today; the day can be moved, and the month it falls in is the last one billed.
    field('psWdDate').value = todayLocal();
  },
  async save() {
    await request('POST', `/api/preschool/children/${leaving}/withdraw`, { withdraw_date: field('psWdDate').value });
    showNotice('Withdrawn', 'success');
    void preschoolChanged();
  },
});

/**
 * The arguments reach `onOpen` above in the same order.
 */
export const psWithdraw = (id: number, name = ''): Promise<boolean> => openModal('psWithdrawModal', id, name);

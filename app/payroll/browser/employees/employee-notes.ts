// The two short forms beside an employee's record: somebody to call, and a change of pay with the day from which it holds.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Employee } from '../../common/employees.ts';
import { employeesChanged, payRateField, payTypeNames } from './employee-record.ts';

/**
 * Mounts two modal forms when the module loads, and exports a way to open and to submit each.
 * Opening hands an id or a whole employee to the form's onOpen, which stores the id in the
 * variable both forms share. Saving builds its URL from that id, posts the fields, then shows a
 * notice and calls employeesChanged so that listeners can read the record again. A save therefore
 * relies on an opening before it.
 */
const contactModal = 'emergencyContactModal';
const payModal = 'payChangeModal';

/**
 * The employee whom the open form concerns. It is 0 until a form is opened, and each onOpen
 * replaces it, so whichever form was opened last decides where either save posts.
 */
let employeeId = 0;

mountModal({
  id: contactModal,
  title: 'Add emergency contact',
  size: 'small',
  body: html`<label class="field"><span>Name</span><input class="form-input" id="ecName" required autocomplete="off"></label>
    <label class="field"><span>Relationship</span><input class="form-input" id="ecRelationship" autocomplete="off"></label>
    <label class="field"><span>Phone</span><input class="form-input" id="ecPhone" type="tel" autocomplete="off"></label>
    <label class="checkbox"><input type="checkbox" id="ecPrimary"> Call this one first</label>`,
  onOpen(id: number) {
    employeeId = id;
    document.querySelector<HTMLFormElement>(`#${contactModal} form`)!.reset();
  },
  async save(requestKey) {
    // A rejected request ends the save here, so neither the notice nor the announcement below
    // claims a change that was not stored.
    await request('POST', `/api/employees/${employeeId}/emergency-contacts`, {
      name: field('ecName').value,
      relationship: textOf('ecRelationship'),
      phone: textOf('ecPhone'),
      is_primary: field('ecPrimary').checked,
      request_key: requestKey,
    });
    showNotice('Emergency contact added', 'success');
    employeesChanged();
  },
});

mountModal({
  id: payModal,
  title: 'Record pay change',
  size: 'small',
  body: html`<label class="field"><span>Effective from</span>
      <input class="form-input" type="date" id="pcEffectiveDate" required></label>
    <label class="field"><span>Pay type</span><select class="form-select" id="pcPayType">
      ${Object.entries(payTypeNames).map(([type, name]) => html`<option value=${type}>${name}</option>`)}</select></label>
    ${payRateField('pcPayRate', true)}
    <label class="field"><span>Reason</span><input class="form-input" id="pcReason" autocomplete="off"></label>`,
  onOpen(employee: Employee) {
    employeeId = employee.id;
    // The reset must come before the two assignments below, or it would wipe today's date and the
    // employee's pay type again. The pay rate stays empty and has to be typed.
    document.querySelector<HTMLFormElement>(`#${payModal} form`)!.reset();
    field('pcEffectiveDate').value = todayLocal();
    field('pcPayType').value = employee.pay_type ?? 'hourly';
  },
  async save(requestKey) {
    await request('POST', `/api/employees/${employeeId}/pay-change`, {
      effective_date: field('pcEffectiveDate').value,
      pay_type: field('pcPayType').value,
      pay_rate: figureOf(field('pcPayRate')),
      reason: textOf('pcReason'),
      request_key: requestKey,
    });
    showNotice('Pay change recorded', 'success');
    employeesChanged();
  },
});

export const openEmergencyContact = (id: number): Promise<boolean> => openModal(contactModal, id);
export const openPayChange = (employee: Employee): Promise<boolean> => openModal(payModal, employee);

export function submitEmergencyContact(event?: Event): Promise<boolean> {
  // Keeps the browser from submitting the form itself and leaving the page. Callers without an
  // event may omit it.
  event?.preventDefault();
  return saveModal(contactModal);
}

export function submitPayChange(event?: Event): Promise<boolean> {
  event?.preventDefault();
  return saveModal(payModal);
}

/**
 * Trims an optional field and turns blank into null: ' Sister ' is sent as 'Sister', and three
 * spaces as null.
 */
function textOf(id: string): string | null {
  return field(id).value.trim() || null;
}

// The record of an employee as it is filled in: the person, the job, and the time clock where the company has one.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { figureOf } from '../../../frame/browser/inputs/figure-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { isAtHome, mayNameUsers } from '../../../frame/browser/requests/remote-client.ts';
import { state } from '../../../frame/browser/state.ts';
import type { EmergencyContact, Employee, EmployeeDetail } from '../../common/employees.ts';
import { showTimeClock } from '../places.ts';
import { employeesChanged, employmentTypeNames, payRateField, payTypeNames } from './employee-record.ts';

const modalId = 'employeeModal';
/**
 * The keys double as the data-panel names in the form below, and their order is the order of the
 * tabs. A tab added here needs a panel of the same name.
 */
const tabs = { personal: 'Personal', job: 'Job and pay', contact: 'Emergency contact', timeclock: 'Time clock' };
type Tab = keyof typeof tabs;

/**
 * Runs while the module loads, before the variables further down are initialised. That works
 * because the helpers called here are hoisted function declarations, and because fill and save,
 * which use those variables, are merely handed over. All panels lie in one form, so the contact's
 * inputs carry the prefix contact_ to keep its phone apart from the employee's.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="employeeModalTitle"></span>`,
  size: 'large',
  formId: 'employeeForm',
  body: html`<input type="hidden" id="employeeId">
    <div class="tabs" role="tablist">${Object.entries(tabs).map(
      ([tab, title]) => html`<button type="button" class="tab" role="tab" data-tab=${tab}
        @click=${() => switchEmployeeModalTab(tab as Tab)}>${title}</button>`,
    )}</div>
    <div class="form-grid" data-panel="personal">
      ${textField('first_name', 'First name', true)}${textField('last_name', 'Last name', true)}
      ${textField('employee_number', 'Employee number')}
      <label class="field"><span>Email</span><input class="form-input" type="email" name="email" autocomplete="off"></label>
      <label class="field"><span>Phone</span><input class="form-input" type="tel" name="phone" autocomplete="off"></label>
      <label class="field"><span>Date of birth</span><input class="form-input" type="date" name="date_of_birth"></label>
      <label class="field"><span>Identity number</span><input class="form-input" name="ssn" inputmode="numeric"
        placeholder="123-45-6789" autocomplete="off">
        <small class="field-hint">Stored encrypted. Afterwards only the last four digits are shown.</small></label>
      <label class="field"><span>Login user</span><select class="form-select" id="empLinkedUserId" name="user_id"></select>
        <small class="field-hint">May then see this record, and punch in and out in the program.</small></label>
    </div>
    <div class="form-grid" data-panel="job">
      ${textField('job_title', 'Job title')}${textField('department', 'Department')}
      ${choiceField('employment_type', 'Employment type', employmentTypeNames)}
      ${choiceField('pay_type', 'Pay type', payTypeNames)}
      ${payRateField('empPayRate')}
      <label class="field"><span>Paid</span><input class="form-input" name="pay_frequency" list="payFrequencies"
        autocomplete="off"><datalist id="payFrequencies">${[
          'Weekly',
          'Every two weeks',
          'Twice a month',
          'Monthly',
        ].map((frequency) => html`<option>${frequency}</option>`)}</datalist></label>
      <label class="field"><span>Hired</span><input class="form-input" type="date" name="hire_date"></label>
      <label class="field"><span>Last day</span><input class="form-input" type="date" name="termination_date"></label>
    </div>
    <div class="form-grid" data-panel="contact">
      ${textField('contact_name', 'Name')}${textField('contact_relationship', 'Relationship')}
      <label class="field"><span>Phone</span><input class="form-input" type="tel" name="contact_phone" autocomplete="off"></label>
    </div>
    <div data-panel="timeclock" id="empTimeClockPanel"></div>`,
  onOpen: fill,
  save,
  openSaved: editEmployee,
});
/**
 * The listener below has to capture: invalid events don't bubble, so the form wouldn't otherwise
 * hear of those fired at its fields.
 */
const form = modal.querySelector('form')!;
// A complaint about a field must not come from behind another tab.
form.addEventListener(
  'invalid',
  ({ target }) =>
    switchEmployeeModalTab((target as Element).closest<HTMLElement>('[data-panel]')?.dataset.panel as Tab),
  { capture: true },
);

/** Null for a new employee. */
let edited: Employee | null = null;
/**
 * The contact as it was when the form was filled, or null if there was none. By it saveContact
 * decides between creating, changing and deleting.
 */
let primaryContact: EmergencyContact | null = null;

/**
 * Opens the form without a record, which fill takes as a new employee. Resolves to false if no
 * company is selected.
 */
export async function openNewEmployeeModal(): Promise<boolean> {
  return requireCompanySelection('employees') && openModal(modalId);
}

/**
 * Loads the record before opening, so the form never shows up half filled. Resolves to false when
 * the request fails, which is also reported, or when latest gives no employee, in which case
 * nothing opens.
 */
export async function editEmployee(id: number | string): Promise<boolean> {
  try {
    const employee = await latest(editEmployee, request<EmployeeDetail>('GET', `/api/employees/${Number(id)}`));
    return employee !== undefined && (await openModal(modalId, employee));
  } catch (error) {
    showFailure(error);
    return false;
  }
}

export const closeEmployeeModal = (): Promise<boolean> => closeModal(modalId);

/**
 * Marks one tab as selected and hides every panel but its own. The default also serves the invalid
 * listener: a field outside any panel passes undefined and so leads to the personal tab.
 */
export function switchEmployeeModalTab(shown: Tab = 'personal'): void {
  for (const tab of modal.querySelectorAll<HTMLElement>('[data-tab]'))
    tab.ariaSelected = String(tab.dataset.tab === shown);
  for (const panel of modal.querySelectorAll<HTMLElement>('[data-panel]'))
    panel.classList.toggle('hidden', panel.dataset.panel !== shown);
}

/** Offers the company's users. Only administrators may read them: for others the link stays as it is. */
export async function populateEmpLinkedUsers(userId: number | null): Promise<void> {
  // The select is drawn at once with what is known and drawn again if the list of users arrives.
  const select = field('empLinkedUserId');
  const offer = (users: readonly { id: number; username: string; email?: string | null }[]) => {
    // A linked user missing from the list gets an option of their own. With user 7 linked and an
    // empty list, "Linked user" with value 7 is offered and selected; without it the select
    // couldn't hold 7, and saving would send the employee without their link.
    const isListed = userId === null || users.some(({ id }) => id === userId);
    draw(select, [
      html`<option value="">— Not linked —</option>`,
      isListed ? null : html`<option value=${userId}>Linked user</option>`,
      ...users.map(
        ({ id, username, email }) => html`<option value=${id}>${email ? `${username} (${email})` : username}</option>`,
      ),
    ]);
    // Set after drawing, since a select can take only a value for which it has an option.
    select.value = String(userId ?? '');
  };
  // This state remains for people who may not read the users, and also when the request below
  // fails.
  offer([]);
  if (!mayNameUsers()) return;
  // A failure is passed over quietly, because the form stays usable with the link as it is.
  await request('GET', `/api/companies/${state.companyId}/users`).then(offer, () => {});
}

/** Archives an employee, or takes one back. Resolves to true when that was done. */
export async function toggleEmployeeStatus(id: number, isActive: boolean): Promise<boolean> {
  // isActive is the present state, not the wanted one: true archives the employee, false restores
  // them.
  const message = isActive
    ? 'Delete this employee?\n\nThey will be archived and hidden from your active roster. Their payroll history, pay stubs, and tax records are preserved for compliance (IRS requires retention).\n\nUse "Show Inactive" to view or restore archived employees later.'
    : 'Restore this employee to active status?';
  const title = isActive ? 'Archive employee' : 'Restore employee';
  // Declining the question resolves to false before anything is sent.
  if (!(await confirmDialog({ title, message, confirmText: isActive ? 'Archive' : 'Restore' }))) return false;
  try {
    // The DELETE request is the one that archives, while restoring is an ordinary change of
    // is_active.
    if (isActive) await request('DELETE', `/api/employees/${id}`);
    else await request('PUT', `/api/employees/${id}`, { is_active: true });
  } catch (error) {
    showFailure(error, `Failed to ${isActive ? 'deactivate' : 'activate'} employee: `);
    return false;
  }
  showNotice(isActive ? 'Employee archived' : 'Employee restored', 'success');
  // Announced after the server has agreed, so a refused change doesn't set off a refresh.
  employeesChanged();
  return true;
}

/**
 * Prepares the form for the given record, or for a new employee when there is none. It also sets
 * edited and primaryContact, on which save depends, so both are replaced each time the form opens.
 */
async function fill(detail?: EmployeeDetail): Promise<void> {
  edited = detail?.employee ?? null;
  // The form handles the primary contact alone; further contacts of the employee are neither shown
  // nor changed.
  primaryContact = detail?.emergency_contacts.find((contact) => contact.is_primary) ?? null;
  document.getElementById('employeeModalTitle')!.textContent = edited ? 'Edit Employee' : 'Add Employee';
  field('employeeId').value = String(edited?.id ?? '');
  modal.dataset.primaryContactId = String(primaryContact?.id ?? '');
  // The contact's values get the prefixed names of their inputs. Spreading null adds nothing, so a
  // new employee brings no values along.
  fillForm(form, {
    ...edited,
    contact_name: primaryContact?.name,
    contact_relationship: primaryContact?.relationship,
    contact_phone: primaryContact?.phone,
  });
  // Set by its id, apart from the named fields, just as save reads it apart from them through
  // figureOf.
  field('empPayRate').value = edited?.pay_rate ?? '';
  // Whoever last left the form on another tab starts on the personal one again.
  switchEmployeeModalTab();
  // PINs and punch links are given out where people work.
  const hasClock = Boolean(showTimeClock.content) && isAtHome();
  modal.querySelector('[data-tab="timeclock"]')!.classList.toggle('hidden', !hasClock);
  // Not awaited, so a slow time clock doesn't hold up the rest of the form. Null tells it that the
  // employee has no id yet.
  if (hasClock) void showTimeClock.content!(edited?.id ?? null);
  // Comes after fillForm because the select's options are drawn here, and it sets the linked user
  // itself.
  await populateEmpLinkedUsers(edited?.user_id ?? null);
}

/**
 * Saves the employee first and the contact second. It resolves to true when both are through and
 * to false when sendUnlessChanged yields no record; a failed request rejects.
 */
async function save(requestKey: string): Promise<boolean> {
  // Takes the contact's fields out, so that what remains in record is the employee's own data.
  const { contact_name, contact_relationship, contact_phone, ...record } = readForm(form);
  const contact = { name: contact_name, relationship: contact_relationship, phone: contact_phone, is_primary: true };
  // Checked before the first request, so an incomplete contact doesn't leave an employee saved
  // without it. A phone number without a name is refused, for example, while three empty fields
  // are fine.
  if (!contact_name && (contact_relationship || contact_phone)) {
    switchEmployeeModalTab('contact');
    throw new Error('The emergency contact needs a name');
  }
  const pay_rate = figureOf(field('empPayRate'));
  // updated_at is that of the record as it was loaded, for recognising a change made meanwhile; a
  // new employee has none. The request key is the one passed in by the caller.
  const body = { ...record, pay_rate, request_key: requestKey, updated_at: edited?.updated_at };
  const saved = edited
    ? await sendUnlessChanged(body, (sent) => request('PUT', `/api/employees/${edited!.id}`, sent))
    : await request('POST', '/api/employees', body);
  if (!saved) return false;
  // Worded before edited is replaced below; afterwards a new employee would be announced as
  // updated.
  const done = edited ? 'Employee updated' : 'Employee added';
  // Should the contact be refused, the next attempt changes the record that is there already.
  edited = saved.employee;
  // Needs the id from the saved record, which a new employee doesn't have until the server has
  // answered.
  await saveContact(saved.employee.id, contact, requestKey);
  showNotice(done, 'success');
  employeesChanged();
  return true;
}

/**
 * Brings the stored primary contact in line with the form, sending one request at most.
 */
async function saveContact(
  employeeId: number,
  contact: { name: string; relationship: string; phone: string },
  requestKey: string,
): Promise<void> {
  const path = `/api/employees/${employeeId}/emergency-contacts`;
  // Emptying the name deletes a stored contact; save has already refused an empty name beside a
  // relationship or phone. A stored contact is changed only if something differs, and a name
  // without a stored contact creates one. The suffix keeps the contact's request key distinct from
  // the one the employee was sent with.
  if (primaryContact && !contact.name) await request('DELETE', `${path}/${primaryContact.id}`);
  else if (primaryContact && isChanged(primaryContact, contact))
    await request('PUT', `${path}/${primaryContact.id}`, contact);
  else if (contact.name && !primaryContact)
    await request('POST', path, { ...contact, request_key: `${requestKey}-contact` });
}

function isChanged(stored: EmergencyContact, given: { name: string; relationship: string; phone: string }): boolean {
  // An empty column counts as an empty field: a stored phone of null and a given '' are the same,
  // so opening and saving a record doesn't send the contact again.
  return (['name', 'relationship', 'phone'] as const).some((column) => (stored[column] ?? '') !== given[column]);
}

/**
 * Has to stay a function declaration, as choiceField does: mountModal above calls both while the
 * module loads, when a const would not be initialised yet.
 */
function textField(name: string, title: string, isRequired = false) {
  return html`<label class="field"><span>${title}</span>
    <input class="form-input" name=${name} autocomplete="off" ?required=${isRequired}></label>`;
}

function choiceField(name: string, title: string, choices: Record<string, string>) {
  // The empty first option lets a new record start without a choice. The keys of choices become
  // the submitted values and their texts the labels, in the order of the object.
  return html`<label class="field"><span>${title}</span><select class="form-select" name=${name}><option value=""></option>
    ${Object.entries(choices).map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></label>`;
}

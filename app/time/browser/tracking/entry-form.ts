// The form for hours, whether they were worked already or a timer begins to count them.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, drawInto, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, fillForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { figureOf, priceText } from '../../../frame/browser/inputs/figure-field.ts';
import { openQuickCreate } from '../../../frame/browser/inputs/party-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { formatMoney, priceLine } from '../../../frame/common/money.ts';
import type { ListedTimeEntry, Project } from '../../common/time-entries.ts';
import { hoursChanged } from '../changes.ts';
import { projectLabel, readActiveProjects } from '../projects.ts';

/**
 * Drives one form for three outcomes: a new entry, a changed entry or a running timer. Opening
 * leads to fill, which loads the projects, writes the fields and remembers the entry in edited;
 * saveTimeEntry later takes its id and updated_at from there. Customer, project, rate and total
 * depend on each other, so a value set by code has to be followed by a call to the function that
 * its event would have run. A second, smaller dialog creates a project and puts it straight into
 * the form.
 */
const modalId = 'timeEntryModal';
const projectModalId = 'quickProjectModal';
const select = (id: string) => document.getElementById(id) as HTMLSelectElement;

/**
 * Null while the form is for a new entry. It is set anew at each filling, so it belongs to what
 * the form shows and not to a list elsewhere.
 */
let edited: ListedTimeEntry | null = null;

/**
 * The handlers named in here are function declarations further down, which are hoisted and so
 * exist already when the module runs this call.
 */
const modal = mountModal({
  id: modalId,
  title: html`<span id="timeEntryTitle"></span>`,
  size: 'medium',
  body: html`<div class="form-grid">
      <div class="field"><label class="field-label" for="timeEntryCustomer">Customer</label>
        <div class="with-button"><select id="timeEntryCustomer" name="customer_id" @change=${filterTimeEntryProjects}></select>
          ${addButton('New customer', showQuickAddCustomerModal)}</div></div>
      <div class="field"><label class="field-label" for="timeEntryProject">Project</label>
        <div class="with-button"><select class="form-select" id="timeEntryProject" name="project_id" @change=${applyProjectRate}></select>
          ${addButton('New project', showQuickAddProjectModal)}</div></div>
      <label class="field"><span>Date</span><input class="form-input" type="date" id="timeEntryDate" name="entry_date"></label>
      <label class="field"><span>Hours</span><input class="form-input amount figure-field" id="timeEntryHours" name="hours" inputmode="decimal"
        autocomplete="off" @input=${updateTimeEntryTotal}></label>
      <label class="field wide"><span>Description</span>
        <textarea class="form-textarea" id="timeEntryDescription" name="description"></textarea></label>
      <label class="field"><span>Hourly rate</span><input class="form-input amount figure-field price-field" id="timeEntryRate" name="hourly_rate"
        inputmode="decimal" autocomplete="off" @input=${updateTimeEntryTotal}></label>
      <div class="field"><span>Total</span><strong class="time-total" id="timeEntryTotalDisplay" role="status"></strong></div>
      <label class="checkbox wide"><input type="checkbox" id="timeEntryBillable" name="billable" checked> Billable</label>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="timeEntryStartTimer" @click=${startTimerFromModal}>${icon('clock')}Start timer</button>
    <span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  // An arrow function, so that edited is read at the moment of saving; at mounting it is still
  // null.
  save: (requestKey) => saveTimeEntry(edited?.id ?? null, requestKey),
  openSaved: editTimeEntry,
});
// Has to follow mountModal, which brings the select into the document.
customerPicker(select('timeEntryCustomer'), { placeholder: 'No customer' });

mountModal({
  id: projectModalId,
  title: 'New Project',
  size: 'small',
  saveText: 'Save Project',
  body: html`<label class="field"><span>Project Name *</span><input class="form-input" id="quickProjectName" autocomplete="off"></label>
    <div class="field"><label class="field-label" for="quickProjectCustomer">Customer</label><select id="quickProjectCustomer"></select></div>
    <div class="form-grid"><label class="field"><span>Code</span><input class="form-input" id="quickProjectCode" autocomplete="off"></label>
      <label class="field"><span>Hourly rate</span><input class="form-input amount figure-field price-field" id="quickProjectRate" inputmode="decimal" autocomplete="off"></label></div>`,
  onOpen() {
    for (const id of ['quickProjectName', 'quickProjectCode', 'quickProjectRate']) field(id).value = '';
    // Starts with the customer already chosen for the hours, as the new project is usually for
    // them.
    field('quickProjectCustomer').value = field('timeEntryCustomer').value;
  },
  save: saveQuickAddProject,
});
customerPicker(select('quickProjectCustomer'), { placeholder: 'No customer' });

export const openTimeEntryModal = (): Promise<boolean> => openModal(modalId);
export const closeTimeEntryModal = (): Promise<boolean> => closeModal(modalId);

export async function editTimeEntry(id: number): Promise<void> {
  const entry = await latest(editTimeEntry, request<ListedTimeEntry>('GET', `/api/time-entries/${id}`));
  // The entry handed over here ends up as fill's argument; openTimeEntryModal passes none, which
  // makes a new entry.
  if (entry) await openModal(modalId, entry);
}

/** Offers the customer's projects and those of nobody in particular. */
export function filterTimeEntryProjects(): void {
  const customerId = field('timeEntryCustomer').value;
  const projects = select('timeEntryProject');
  for (const option of projects.options) {
    const { customerId: owner } = option.dataset;
    // With customer 5 chosen, projects of 5 and those with an empty owner stay and one of 7 is
    // hidden. Without a customer nothing is hidden. Both sides are strings, so they compare
    // directly.
    option.hidden = Boolean(customerId && owner && owner !== customerId);
  }
  // Hiding an option doesn't deselect it, and the project of another customer would be saved
  // unseen.
  if (projects.selectedOptions[0]?.hidden) projects.value = '';
}

/** Takes the project's rate where none stands yet. */
export function applyProjectRate(): void {
  const rate = select('timeEntryProject').selectedOptions[0]?.dataset.hourlyRate;
  // A rate in the field wins, even one taken from a project chosen before: after 80 from the first
  // project, choosing one with 95 leaves 80.
  if (!rate || field('timeEntryRate').value.trim()) return;
  field('timeEntryRate').value = rate;
  // Setting a value from code fires no input event, so the total has to be brought up to date
  // here.
  updateTimeEntryTotal();
}

export function updateTimeEntryTotal(): void {
  const [hours, rate] = [figureOf(field('timeEntryHours')), figureOf(field('timeEntryRate'))];
  // Fields that are empty or give no figure count as 0, so the total shows an amount at all times.
  document.getElementById('timeEntryTotalDisplay')!.textContent = formatMoney(priceLine(hours ?? 0, rate ?? 0) ?? 0);
}

export async function saveTimeEntry(id: number | null, requestKey?: string): Promise<boolean> {
  const hours = Number(figureOf(field('timeEntryHours')));
  const sentence = 'Please enter valid date and hours (0-24)';
  if (!field('timeEntryDate').value) return complainAbout(field('timeEntryDate'), sentence);
  // Put as a negation so that NaN is refused as well, since every comparison with it is false. 24
  // passes; 0 and 24.5 don't.
  if (!(hours > 0 && hours <= 24)) return complainAbout(field('timeEntryHours'), sentence);
  const rate = figureOf(field('timeEntryRate'));
  // Only a negative rate stops the saving. Zero or an empty field passes and goes out as null,
  // meaning no rate.
  if (Number(rate) < 0) return complainAbout(field('timeEntryRate'), 'Please enter a rate like 85.50');
  // An empty choice gives Number('') = 0, which becomes null, so the server gets no id of 0.
  const body = {
    customer_id: Number(field('timeEntryCustomer').value) || null,
    project_id: Number(field('timeEntryProject').value) || null,
    entry_date: field('timeEntryDate').value,
    hours,
    description: field('timeEntryDescription').value,
    billable: field('timeEntryBillable').checked,
    hourly_rate: Number(rate) > 0 ? rate : null,
  };
  // Only a new entry carries the request key; a change carries updated_at instead.
  if (id === null) await request('POST', '/api/time-entries', { ...body, request_key: requestKey });
  else {
    // updated_at comes from the entry in the form, so id must be that entry's.
    const change = { ...body, updated_at: edited?.updated_at };
    // Without a result there is neither a notice nor a refresh, and the caller learns that nothing
    // was saved.
    if (!(await sendUnlessChanged(change, (sent) => request('PUT', `/api/time-entries/${id}`, sent)))) return false;
  }
  showNotice(id === null ? 'Time entry saved' : 'Time entry updated', 'success');
  await hoursChanged();
  return true;
}

/** Counts from now on for what the form says. */
export async function startTimerFromModal(): Promise<void> {
  try {
    // Date and hours are left out, and saveTimeEntry's checks don't apply: the hours are yet to be
    // counted.
    await request('POST', '/api/time-entries/timer/start', {
      customer_id: Number(field('timeEntryCustomer').value) || null,
      project_id: Number(field('timeEntryProject').value) || null,
      description: field('timeEntryDescription').value,
      billable: field('timeEntryBillable').checked,
      hourly_rate: figureOf(field('timeEntryRate')),
    });
  } catch (error) {
    // Returns with the form still open, so what was typed is kept for another attempt.
    showFailure(error, '', 'Error starting timer');
    return;
  }
  showNotice('Timer started successfully', 'success');
  // The timer doesn't go through the dialog's own save, so the form is marked as saved before it
  // is closed.
  markModalSaved(modalId);
  await closeModal(modalId);
  await showContent('time-tracking');
}

export async function showQuickAddCustomerModal(): Promise<void> {
  const customer = await openQuickCreate('customer', '');
  // Also covers a dialog closed without a customer; the form then stays as it was.
  if (customer?.type !== 'customer') return;
  field('timeEntryCustomer').value = String(customer.id);
  // Called by hand because assigning the value fires no change event. A project of another
  // customer is dropped here.
  filterTimeEntryProjects();
}

export function showQuickAddProjectModal(): Promise<boolean> {
  return openModal(projectModalId);
}

/**
 * Creates the project and selects it in the hours form. A failed request throws before that form
 * is touched.
 */
export async function saveQuickAddProject(requestKey?: string): Promise<boolean> {
  const name = field('quickProjectName').value.trim();
  if (!name) return complainAbout(field('quickProjectName'), 'Project name is required');
  const project = await request<Project>('POST', '/api/projects', {
    name,
    customer_id: Number(field('quickProjectCustomer').value) || null,
    code: field('quickProjectCode').value.trim() || null,
    hourly_rate: figureOf(field('quickProjectRate')),
    status: 'active',
    request_key: requestKey,
  });
  // With no customer chosen this may be just the text of the empty choice, which is why the name
  // is passed on only if the project has a customer.
  const customer_name = select('quickProjectCustomer').selectedOptions[0]?.textContent ?? null;
  // Otherwise the new project would be hidden at once.
  if (project.customer_id) field('timeEntryCustomer').value = String(project.customer_id);
  const projects = select('timeEntryProject');
  // Saves reading all projects again. The option must exist before its id is assigned, as a select
  // ignores a value that it has no option for.
  drawInto(projects, optionOf({ ...project, customer_name: project.customer_id ? customer_name : null }));
  filterTimeEntryProjects();
  // Comes after the filter, which would otherwise act on the old choice, and before the rate,
  // which is read from the selected option.
  projects.value = String(project.id);
  applyProjectRate();
  showNotice('Project created', 'success');
  return true;
}

/**
 * The order counts: options first, then the fields, as a select can only take a value it offers;
 * then the filter and the total, which read the fields.
 */
async function fill(entry: ListedTimeEntry | null = null): Promise<void> {
  edited = entry;
  document.getElementById('timeEntryTitle')!.textContent = entry ? 'Edit time entry' : 'New time entry';
  document.getElementById('timeEntryStartTimer')!.classList.toggle('hidden', entry !== null);
  // Contractors record hours for the customers and projects that there are.
  for (const button of modal.querySelectorAll('.with-button .row-button'))
    button.classList.toggle('hidden', state.role === 'contractor');
  const projects = await readActiveProjects();
  // Hours stay on a project that has ended since.
  const isEnded = entry?.project_id && !projects.some(({ id }) => id === entry.project_id);
  // The option of an ended project carries no customer, so the filter treats it as nobody's and
  // never hides it.
  draw(select('timeEntryProject'), [
    html`<option value="">No project</option>`,
    isEnded ? html`<option value=${entry.project_id}>${entry.project_name}</option>` : null,
    ...projects.map(optionOf),
  ]);
  const form = modal.querySelector('form')!;
  // Later values win: today and the empty customer are defaults that an entry's own fields
  // replace. Hours come last, as a number, so that '2.50' shows as 2.5.
  fillForm(form, { entry_date: todayLocal(), customer_id: '', ...entry, hours: entry ? Number(entry.hours) : '' });
  field('timeEntryRate').value = priceText(entry?.hourly_rate);
  filterTimeEntryProjects();
  updateTimeEntryTotal();
}

function optionOf(
  project: Pick<Project, 'id' | 'name' | 'code' | 'customer_id' | 'customer_name' | 'hourly_rate'>,
): TemplateResult {
  const { id, customer_id: customerId, customer_name: customer, hourly_rate: rate } = project;
  // The two data attributes are what the filter and the rate read later. An empty customer id
  // marks a project open to all customers.
  return html`<option value=${id} data-customer-id=${customerId ?? ''} data-hourly-rate=${priceText(rate)}
    >${projectLabel(project)}${customer ? ` — ${customer}` : nothing}</option>`;
}

function addButton(label: string, run: () => unknown): TemplateResult {
  return html`<button type="button" class="row-button" title=${label} aria-label=${label} @click=${run}>${icon('add')}</button>`;
}

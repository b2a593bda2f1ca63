// The form for a job, new or stored.
import { sendUnlessChanged } from '../../frame/browser/changed-meanwhile.ts';
import { html } from '../../frame/browser/draw.ts';
import { field, selectOf } from '../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  dateField,
  fillRecord,
  notesField,
  numberField,
  pickerField,
  readRecord,
  textField,
} from '../../frame/browser/form-fields.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { customerList } from '../../frame/browser/lists.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { loadVerticalSidebarVisibility } from '../../frame/browser/main-app/sidebar.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { customerPicker } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import { showContent } from '../../frame/browser/view.ts';
import { type Job, jobStatuses } from '../common/construction.ts';
import { jobsChanged } from './changes.ts';
import './help-tips.ts';

/**
 * The dialog is mounted once, on import, and filled anew at each opening. The `name` of each field
 * is its key in the record that `fillRecord` writes and `readRecord` returns, so it must match the
 * key the API expects.
 */
const modal = mountModal({
  id: 'cnJobModal',
  title: html`<span id="cnJobTitle"></span>`,
  body: html`<div class="form-grid">
    ${textField('Job name', { id: 'cnNjName', name: 'job_name', placeholder: 'Smith residence — kitchen remodel', required: true })}
    ${textField('Job #', { id: 'cnNjNumber', name: 'job_number', tip: 'cn-job-number' })}
    ${pickerField('Customer (owner)', { id: 'cnNjCustomer', name: 'customer_id', required: true })}
    ${textField('Site address', { id: 'cnNjAddress', name: 'site_address' })}
    ${amountField('Contract amount', { id: 'cnNjContract', name: 'contract_amount' })}
    ${numberField('Retainage %', { id: 'cnNjRetainage', name: 'retainage_percent', value: '10', max: 100, step: 'any', tip: 'cn-retainage' })}
    ${dateField('Start date', { id: 'cnNjStart', name: 'start_date' })}
    ${dateField('Expected completion', { id: 'cnNjEnd', name: 'expected_end_date' })}
    ${choiceField('Status', Object.entries(jobStatuses), { id: 'cnNjStatus', name: 'status' })}
    ${notesField('Notes', { id: 'cnNjNotes', name: 'notes' })}
  </div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="cnJobSave"></button>`,
  onOpen: fill,
  save,
});
const form = modal.querySelector('form')!;
// The select is looked up by its id, so this must come after the dialog is mounted.
customerPicker(selectOf('cnNjCustomer'), { placeholder: 'Select the customer' });
activateHelpTips(modal);

/**
 * The job being edited, or null for a new one. `fill` sets it at each opening, and `save` decides
 * by it between PATCH and POST.
 */
let edited: Job | null = null;

export const cnOpenNewJob = (): Promise<boolean> => openModal('cnJobModal', null);
export const editJob = (job: Job): Promise<boolean> => openModal('cnJobModal', job);

/**
 * The customers are loaded first, so that the picker knows them when the record puts a
 * `customer_id` into it.
 */
async function fill(job: Job | null): Promise<void> {
  await customerList.load();
  edited = job;
  document.getElementById('cnJobTitle')!.textContent = job ? `Edit Job ${job.job_number}` : 'New Job';
  document.getElementById('cnJobSave')!.textContent = job ? 'Save' : 'Create Job';
  // `Number` drops idle zeros, so a stored 10.00 shows as 10. A new job brings only its start
  // date, and its retainage comes from the field's default of 10.
  fillRecord(form, job ? { ...job, retainage_percent: Number(job.retainage_percent) } : { start_date: todayLocal() });
  const number = field('cnNjNumber');
  // On a day in 2031 this reads "Auto (JOB-2031-0001)". The last digits are fixed: they show the
  // pattern, not the number the job will get.
  number.placeholder = `Auto (JOB-${todayLocal().slice(0, 4)}-0001)`;
  // A job keeps its number: papers of the owner name it.
  number.disabled = job !== null;
  // A new job is not asked for a status, and `save` leaves it out of the POST as well.
  field('cnNjStatus')
    .closest('.field')!
    .classList.toggle('hidden', job === null);
}

async function save(request_key: string): Promise<unknown> {
  // These two are taken out because each goes with one request only: the number when a job is
  // created, the status when one is edited.
  const { job_number, status, ...fields } = readRecord(form);
  if (edited) {
    const path = `/api/construction/jobs/${edited.id}`;
    // `updated_at` is the job's state when the form was opened, so that a change made by someone
    // else in the meantime can be noticed.
    const body = { ...fields, status, updated_at: edited.updated_at };
    // A refused save returns false before the notice and the announcement, since nothing was
    // stored.
    if (!(await sendUnlessChanged(body, (sent) => request('PATCH', path, sent)))) return false;
    showNotice('Job saved', 'success');
  } else {
    const job = await request<Job>('POST', '/api/construction/jobs', { ...fields, job_number, request_key });
    showNotice(`Job ${job.job_number} created`, 'success');
    // The first job tells that the company is a builder.
    void loadVerticalSidebarVisibility();
    // Neither the new job's page nor the announcement below is awaited, so saving ends without
    // waiting for them to be drawn.
    void showContent('construction-job', { id: job.id });
  }
  void jobsChanged();
}

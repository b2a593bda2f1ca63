// When an automated job runs.
import { draw, html } from '../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { mountModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { type AutomatedJob, jobFrequencies } from '../../common/jobs.ts';
import { jobsPath, loadAutomatedJobs } from './job-panel.ts';

/**
 * The callbacks use form and openedId, which are declared further down. That works because they
 * run only when the modal is opened or saved, after the module has finished loading.
 */
const modal = mountModal({
  id: 'automatedJobConfigModal',
  title: 'Configure',
  size: 'small',
  body: html`<label class="field"><span>Schedule Time:</span>
      <input class="form-input" type="time" id="jobScheduleTime" name="schedule_time" required>
      <small class="text-muted">When should this job run?</small></label>
    <label class="field"><span>Frequency:</span>
      <select class="form-select" id="jobScheduleDays" name="schedule_days">${jobFrequencies.map(
        (frequency) => html`<option value=${frequency}>${capitalize(frequency)}</option>`,
      )}</select></label>`,
  // Reads the job anew instead of taking it from the panel. openedId is set only once the answer
  // is there, so a failed request can't point save at a job whose values aren't in the form.
  async onOpen(id: number) {
    const { job } = await request<{ job: AutomatedJob }>('GET', `${jobsPath}/${id}`);
    openedId = id;
    draw(modal.querySelector('.modal-title')!, `Configure ${job.job_name}`);
    fillForm(form, { ...job });
  },
  async save() {
    await request('PUT', `${jobsPath}/${openedId}`, readForm(form));
    showNotice('Job configuration saved', 'success');
    await loadAutomatedJobs();
  },
});
/**
 * Has to follow mountModal, since the form is part of the modal it creates.
 */
const form = modal.querySelector('form')!;
let openedId: number | undefined;

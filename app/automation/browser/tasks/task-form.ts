// The form for a reminder: what is to be done, and how often.

import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, fillForm, readForm } from '../../../frame/browser/form.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { weekdays, withOrdinalSuffix } from '../../common/task-words.ts';
import { findTaskKind, isWeekly, type ScheduledTask, type TaskHistory, taskKinds } from '../../common/tasks.ts';
import { tasksChanged, tasksPath } from './task-actions.ts';

/**
 * Mounts one modal that serves both for creating and for editing a scheduled task. The variable
 * `opened` ties its steps together: onOpen sets it to the task read from the server or to null,
 * and save uses it to choose between a POST and a PUT. The choice of days depends on the schedule
 * type, so it is redrawn on opening and whenever that type changes. A successful save ends by
 * announcing the change to the other task views.
 */
const modalId = 'scheduledTaskModal';

const schedules = {
  weekly: 'Weekly',
  biweekly: 'Every 2 weeks',
  monthly: 'Monthly',
  bimonthly: 'Every 2 months',
  quarterly: 'Quarterly',
  yearly: 'Yearly',
};

const daysOfMonth = Array.from({ length: 31 }, (_, index) => index + 1);

const modal = mountModal({
  id: modalId,
  title: 'Create Scheduled Task',
  formId: 'scheduledTaskForm',
  body: html`<label class="field"><span>Name</span>
      <input class="form-input" id="taskName" name="task_name" maxlength="200" autocomplete="off" required></label>
    <label class="field"><span>Type</span>
      <select class="form-select" id="taskType" name="task_type" required @change=${updateTaskTypeDescription}>
        ${Object.entries(taskKinds).map(([type, { label }]) => html`<option value=${type}>${label}</option>`)}</select>
      <small class="text-muted" id="taskTypeDescription"></small></label>
    <label class="field"><span>Description</span>
      <textarea class="form-textarea" id="taskDescription" name="description" rows="2"></textarea></label>
    <div class="form-grid">
      <label class="field"><span>Repeats</span>
        <select class="form-select" id="taskScheduleType" name="schedule_type" required @change=${updateScheduleDayOptions}>
          ${Object.entries(schedules).map(([type, label]) => html`<option value=${type}>${label}</option>`)}</select></label>
      <label class="field"><span id="scheduleDayLabel"></span>
        <select class="form-select" id="taskScheduleDay" name="schedule_day"></select></label>
      <label class="field"><span>Remind days before</span>
        <input class="form-input amount" type="number" id="taskNotifyDays" name="notify_days_before" min="0" max="366" step="1" value="3"></label>
    </div>
    <label class="checkbox"><input type="checkbox" id="taskQuickAction" name="quick_action_enabled" checked> Offer in the list to run it</label>
    <label class="checkbox"><input type="checkbox" id="taskAutoNavigate" name="auto_navigate" checked> Open its screen at once when it is run</label>
    <label class="checkbox"><input type="checkbox" id="taskIsActive" name="is_active" checked> Active</label>`,
  async onOpen(id?: number) {
    // The task is read afresh for each edit, which also gives the updated_at that a later save
    // sends back. Without an id, `opened` has to become null again, or the form would still update
    // the task edited before.
    opened = id ? (await request<TaskHistory>('GET', `${tasksPath}/${id}`)).task : null;
    draw(modal.querySelector('.modal-title')!, opened ? 'Edit Scheduled Task' : 'Create Scheduled Task');
    // Spreading null gives an empty object, so a new task passes no values of its own here.
    fillForm(form, { ...opened });
    // Has to follow fillForm, because it reads the schedule type that was just filled in to decide
    // which days to list.
    updateScheduleDayOptions();
    // Drawing the options has just reset the day to 1, so the stored day is set afterwards. A
    // weekly task for Sunday has day 0: the options 0 to 6 are drawn, 1 is selected, then "0"
    // replaces it.
    if (opened) field('taskScheduleDay').value = String(opened.schedule_day);
    updateTaskTypeDescription();
  },
  async save(request_key) {
    // Only creating sends the request_key; an edit relies on updated_at instead. A falsy answer
    // from either path makes save return false, without a notice or an announcement.
    const saved = await (opened ? change(opened) : request('POST', tasksPath, { ...readForm(form), request_key }));
    if (!saved) return false;
    showNotice(opened ? 'Task updated!' : 'Task created!', 'success');
    return tasksChanged();
  },
  openSaved: editScheduledTask,
});
/**
 * Can only be looked up once mountModal has returned. The callbacks above use it and `opened` when
 * they are called, which must be after this module has run to its end.
 */
const form = modal.querySelector('form')!;

/** Null for a new task. */
let opened: ScheduledTask | null = null;

export const openNewScheduledTaskModal = (): Promise<boolean> => openModal(modalId);

export function editScheduledTask(id: number): Promise<boolean> {
  return openModal(modalId, id);
}

/**
 * The updated_at is that of the task as it was read on opening, and it is placed after the form's
 * values so that it wins over them. The request sends the body that sendUnlessChanged passes in,
 * not the object built here.
 */
const change = ({ id, updated_at }: ScheduledTask) =>
  sendUnlessChanged({ ...readForm(form), updated_at }, (body) => request('PUT', `${tasksPath}/${id}`, body));

/** Days of the week or of the month, as the schedule wants them. */
function updateScheduleDayOptions(): void {
  const isOfWeek = isWeekly(field('taskScheduleType').value);
  // Weekdays are numbered by their index from 0, while days of the month start at 1.
  const days = isOfWeek
    ? weekdays.map((name, day) => ({ day, name }))
    : daysOfMonth.map((day) => ({ day, name: withOrdinalSuffix(day) }));
  draw(document.getElementById('scheduleDayLabel')!, isOfWeek ? 'Day of Week:' : 'Day of Month:');
  draw(
    field('taskScheduleDay'),
    days.map(({ day, name }) => html`<option value=${day}>${name}</option>`),
  );
  // Day 1 exists in both lists, as Monday or as the 1st. A day chosen earlier, such as the 31st,
  // may have no counterpart after the switch.
  field('taskScheduleDay').value = '1';
}

function updateTaskTypeDescription(): void {
  draw(document.getElementById('taskTypeDescription')!, findTaskKind(field('taskType').value)?.description);
}

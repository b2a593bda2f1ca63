// One reminder: when it was completed or skipped, by whom, and what can be done with it now.
import { type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatTaskDate, getScheduleDescription, getTaskTypeLabel } from '../../common/task-words.ts';
import type { TaskCompletion, TaskHistory } from '../../common/tasks.ts';
import { completeScheduledTask, skipScheduledTask, tasksPath } from './task-actions.ts';
import { editScheduledTask } from './task-form.ts';

/**
 * Shows one task with its past completions and skips, and offers to edit, skip or complete it.
 * Opening stores the id in shownId before anything is read, and the footer's buttons go through
 * goOn, which closes this modal and passes that id to the chosen action. The content is drawn only
 * after the server has answered.
 */
const modalId = 'taskHistoryModal';

mountModal({
  id: modalId,
  title: 'Task history',
  body: html`<div class="stack" id="taskHistoryContent"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn writes" @click=${() => goOn(editScheduledTask)}>Edit</button>
    <button type="button" class="btn writes" @click=${() => goOn(skipScheduledTask)}>Skip</button>
    <button type="button" class="btn btn-primary writes" @click=${() => goOn(completeScheduledTask)}>Complete</button>`,
  async onOpen(id: number) {
    // The buttons can be pressed while this is read, and mean this task.
    shownId = id;
    // If this read fails, the drawing below is not reached, yet shownId already names the new
    // task.
    const { task, history } = await request<TaskHistory>('GET', `${tasksPath}/${id}`);
    const schedule = getScheduleDescription(task.schedule_type, task.schedule_day);
    draw(
      document.getElementById('taskHistoryContent')!,
      html`<div><strong>${task.task_name}</strong><p class="text-muted">${getTaskTypeLabel(task.task_type)} • ${schedule}</p>
          ${task.description ? html`<p>${task.description}</p>` : nothing}</div>
        ${
          history.length === 0
            ? html`<p class="text-muted">No completion history yet</p>`
            : html`<ul class="attention">${history.map(completionTemplate)}</ul>`
        }`,
    );
  },
});

/**
 * Shared by onOpen, which sets it, and goOn, which reads it. It keeps its value after closing,
 * which goOn depends on.
 */
let shownId: number | undefined;

/**
 * Waits for this modal to close before acting, since editing opens a modal of its own and skipping
 * asks a question first. The id is read only after that wait. It can be taken as set, because the
 * buttons that lead here stand in the modal that onOpen prepares.
 */
async function goOn(act: (id: number) => unknown): Promise<void> {
  await closeModal(modalId);
  await act(shownId!);
}

export const viewTaskHistory = (id: number): Promise<boolean> => openModal(modalId, id);

function completionTemplate({ completion_type, completed_at, completed_by_name, notes }: TaskCompletion): Content {
  // Every completion_type other than 'manual' is shown as skipped, with the warning colour and the
  // other icon.
  const isDone = completion_type === 'manual';
  return html`<li><span class="attention-sign ${isDone ? 'text-success' : 'text-warning'}">${icon(isDone ? 'done' : 'last')}</span>
    <div><strong>${isDone ? 'Completed' : 'Skipped'}</strong>
      <p title=${formatMoment(completed_at)}>${formatTaskDate(completed_at)} by ${completed_by_name ?? 'Unknown'}</p>
      ${notes ? html`<p>${notes}</p>` : nothing}</div></li>`;
}

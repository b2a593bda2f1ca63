// What the accountant has to do, on a board with a column for each status.
import { draw, html, nothing, type TemplateResult } from '../../../../frame/browser/draw.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { formatDateDisplay, todayLocal } from '../../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { whileShown } from '../../../../frame/browser/view.ts';
import { type AccountantTask, taskStatuses, taskStatusTexts } from '../../../common/workspace.ts';
import { onTasksChanged } from '../../changes.ts';
import { loadList } from '../section-loading.ts';

/**
 * The tasks of the latest load. The columns are drawn from it and findTask looks in it, so a click
 * on a card needs no further request.
 */
let accountantTasksData: readonly AccountantTask[] = [];

// Registered once, on import. The arrow function drops whatever arguments the caller may pass,
// which loadAccountantTasks would otherwise take for filters; a refresh after a change thus loads
// without filters.
onTasksChanged(whileShown('practice', () => loadAccountantTasks()));

export async function showCreateTaskModal(): Promise<void> {
  await (await import('./task-form.ts')).openTaskForm();
}

/**
 * Opens the form with the task as last loaded. If it is no longer in that list, findTask has told
 * the user and nothing opens. The form's module is imported on first use, which also mounts its
 * modal.
 */
export async function showEditTaskModal(taskId: number): Promise<void> {
  const task = findTask(taskId);
  if (task) await (await import('./task-form.ts')).openTaskForm(task);
}

/**
 * Filters become the query, with special characters encoded: { status: 'pending' } gives
 * 'tasks?status=pending'. Without any, the query is empty.
 */
export async function loadAccountantTasks(filters: Record<string, string> = {}): Promise<void> {
  await loadList<{ tasks: AccountantTask[] }>(
    'tasks',
    `/api/accountant/tasks?${new URLSearchParams(filters)}`,
    'Failed to load tasks',
    ({ tasks }, section) => {
      // Must come before the drawing, since columnTemplate reads this variable and not an
      // argument. A missing list counts as empty.
      accountantTasksData = tasks ?? [];
      draw(
        section,
        html`<div class="toolbar"><h2 class="card-title">Task Management</h2><span class="spacer"></span>
            <button type="button" class="btn btn-primary" @click=${showCreateTaskModal}>${icon('add')}Create Task</button></div>
          <div class="task-board">${taskStatuses.map(columnTemplate)}</div>`,
      );
    },
  );
}

function findTask(id: number): AccountantTask | undefined {
  const task = accountantTasksData.find((listed) => listed.id === id);
  if (!task) showNotice('Task not found', 'error');
  return task;
}

/**
 * Keeps the order in which the server listed the tasks. A task appears in the column whose status
 * equals its own exactly.
 */
function columnTemplate(status: (typeof taskStatuses)[number]): TemplateResult {
  const { title, empty } = taskStatusTexts[status];
  const tasks = accountantTasksData.filter((task) => task.status === status);
  return html`<section class="stack" aria-label=${title}><div class="toolbar"><h3 class="card-title">${title}</h3>
      <span class="badge">${tasks.length}</span></div>
    ${tasks.length > 0 ? tasks.map(taskCard) : html`<p class="text-muted">${empty}</p>`}</section>`;
}

function taskCard({
  id,
  task_name: name,
  company_name: company,
  due_date: due,
  status,
  checklist_items: items,
}: AccountantTask): TemplateResult {
  // Compares the dates as text, which gives their true order as long as both are written year
  // first, with leading zeros. A task due on '2025-03-10' isn't late on that day but is on
  // '2025-03-11'. One without a date, or a completed one, is never late.
  const isLate = due !== null && due < todayLocal() && status !== 'completed';
  // With five items of which two are ticked, the card reads '2 of 5 done'. Without a checklist the
  // count is left out.
  const doneCount = items.filter(({ completed }) => completed).length;
  return html`<button type="button" class="card task-card" @click=${() => showEditTaskModal(id)}><strong>${name}</strong>
    <span class="text-muted">${company || 'No company'}</span>
    <span class="task-facts">${due ? html`<span class=${isLate ? 'text-danger' : ''}>${formatDateDisplay(due)}</span>` : nothing}
      ${items.length > 0 ? html`<span class="text-muted">${doneCount} of ${items.length} done</span>` : nothing}
      <span class="badge">${status?.replace('_', ' ')}</span></span></button>`;
}

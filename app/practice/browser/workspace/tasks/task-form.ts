// The form for a task, with its checklist.
import { deleteRecord } from '../../../../frame/browser/asked-changes.ts';
import { draw, html } from '../../../../frame/browser/draw.ts';
import { fillForm, readForm } from '../../../../frame/browser/form.ts';
import { icon } from '../../../../frame/browser/icons.ts';
import { closeModal, markModalSaved, mountModal, openModal } from '../../../../frame/browser/modal.ts';
import { showNotice } from '../../../../frame/browser/notice.ts';
import { request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { type AccountantTask, type ChecklistItem, taskStatuses, taskStatusTexts } from '../../../common/workspace.ts';
import { tasksChanged } from '../../changes.ts';
import { clientOptions, readClients } from '../client-dashboard.ts';

const modalId = 'taskModal';
/**
 * The keys are what is stored as task_type, the values are what the user reads. The key 'review'
 * must stay, since fill falls back on it for a task without a type.
 */
const types = {
  review: 'Review',
  bookkeeping: 'Bookkeeping',
  reconciliation: 'Reconciliation',
  tax: 'Tax',
  payroll: 'Payroll',
  year_end: 'Year End',
  other: 'Other',
};

/**
 * Built once, when this module is first imported, and used again for each opening. The fields thus
 * keep what was last in them until fill overwrites it. The handlers named here are function
 * declarations further down, which exist already at this point; as const arrows they would not.
 */
const modal = mountModal({
  id: modalId,
  title: 'Create Task',
  body: html`<label class="field"><span>Task</span><input class="form-input" name="task_name" maxlength="200" autocomplete="off" required></label>
    <div class="form-grid">
      <label class="field"><span>Company</span><select class="form-select" name="company_id" id="taskCompany" required></select></label>
      <label class="field"><span>Due date</span><input class="form-input" type="date" name="due_date" id="taskDueDate"></label>
      <label class="field"><span>Type</span><select class="form-select" name="task_type">${Object.entries(types).map(
        ([type, label]) => html`<option value=${type}>${label}</option>`,
      )}</select></label>
      <label class="field" id="taskStatusField"><span>Status</span><select class="form-select" name="status">${taskStatuses.map(
        (status) => html`<option value=${status}>${taskStatusTexts[status].title}</option>`,
      )}</select></label>
    </div>
    <label class="field"><span>Description</span><textarea class="form-textarea" name="notes" rows="2"></textarea></label>
    <div class="stack" role="group" aria-label="Checklist"><span class="field-label">Checklist</span><div class="stack" id="taskChecklist"></div>
      <div><button type="button" class="btn btn-small" @click=${addItem}>${icon('add')}Add item</button></div></div>`,
  footer: html`<button type="button" class="btn btn-quiet text-danger" id="taskDelete" @click=${remove}>Delete</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary">Save</button>`,
  onOpen: fill,
  save,
});
const form = () => modal.querySelector('form')!;

/**
 * Null while a new task is being entered. It decides in save between creating and updating, and
 * gives remove its id, so fill must set it on each opening.
 */
let editedTask: AccountantTask | null = null;
/**
 * The working copy of the checklist. The inputs write straight into these items, and save reads
 * them from here rather than from the page.
 */
let taskChecklistItems: ChecklistItem[] = [];

/** Without a task it is for a new one. */
export const openTaskForm = (task?: AccountantTask): Promise<boolean> => openModal(modalId, task ?? null);

/**
 * Prepares the shared modal for one task or for a new one. The task and checklist are set before
 * the wait for the clients, and the checklist is drawn at the end from that copy.
 */
async function fill(task: AccountantTask | null): Promise<void> {
  editedTask = task;
  // Copies each item, since ticking and typing change the items themselves. Without the copy, an
  // edit that the user then cancels would already have altered the task held by the board.
  taskChecklistItems = (task?.checklist_items ?? []).map((item) => ({ ...item }));
  modal.querySelector('.modal-title')!.textContent = task ? 'Edit Task' : 'Create Task';
  // The options have to be there before the form is filled: a select can't take on a value for
  // which it has no option.
  draw(document.getElementById('taskCompany')!, clientOptions(await readClients(), 'Select Company...'));
  // A new task starts with the company that is open.
  const record = task ?? { company_id: state.companyId };
  // An empty type or status falls back as well as a missing one, because of || instead of ??.
  fillForm(form(), { ...record, task_type: task?.task_type || 'review', status: task?.status || 'pending' });
  // A new one is always pending and due on some day.
  document.getElementById('taskStatusField')!.classList.toggle('hidden', task === null);
  // Hidden for a new task, as remove takes the id from editedTask, which is null then.
  document.getElementById('taskDelete')!.classList.toggle('hidden', task === null);
  // An older task may have no date, and requiring one would keep the user from saving any other
  // change to it. Its empty date is sent as null.
  (document.getElementById('taskDueDate') as HTMLInputElement).required = task === null;
  renderTaskChecklist();
}

/**
 * Needed after an item is added or removed. Typing and ticking don't call it, as the input on
 * screen already shows the new value.
 */
function renderTaskChecklist(): void {
  draw(
    document.getElementById('taskChecklist')!,
    taskChecklistItems.length > 0
      ? taskChecklistItems.map(itemTemplate)
      : html`<p class="text-muted">No checklist items yet</p>`,
  );
}

/**
 * The handlers hold the item itself and not its index, so they still reach the right one after
 * others have been removed.
 */
function itemTemplate(item: ChecklistItem) {
  const remove = () => {
    // Compares by identity: of two items that both read 'Call the bank', just the clicked one
    // goes. The list is replaced by a new array, so other code must read the variable afresh
    // instead of keeping the old one.
    taskChecklistItems = taskChecklistItems.filter((other) => other !== item);
    renderTaskChecklist();
  };
  return html`<div class="toolbar checklist-item"><input type="checkbox" aria-label="Done" .checked=${item.completed}
      @change=${({ currentTarget }: Event) => (item.completed = (currentTarget as HTMLInputElement).checked)}>
    <input class="form-input" placeholder="Checklist item..." aria-label="Checklist item" autocomplete="off" .value=${item.text}
      @input=${({ currentTarget }: Event) => (item.text = (currentTarget as HTMLInputElement).value)}>
    <button type="button" class="row-button" title="Remove" aria-label="Remove item" @click=${remove}>${icon('close')}</button></div>`;
}

/**
 * The row has to be drawn before its input can be found and focused. An item left blank does no
 * harm, as save drops it.
 */
function addItem(): void {
  taskChecklistItems.push({ text: '', completed: false });
  renderTaskChecklist();
  document.querySelector<HTMLInputElement>('#taskChecklist > :last-child .form-input')!.focus();
}

/**
 * Sends the form's columns with the checklist from taskChecklistItems, then has the lists of tasks
 * brought up to date. If the request rejects, neither the notice nor the refresh is reached.
 */
async function save(request_key: string): Promise<boolean> {
  const { company_id, due_date, ...columns } = readForm(form());
  // Selects and date inputs yield text, so the company '12' becomes 12 and an empty date becomes
  // null. Of the items 'Call', '  ' and '' the first alone is sent; trimming serves the test and
  // leaves the sent text as typed.
  const body = {
    ...columns,
    company_id: Number(company_id),
    due_date: due_date || null,
    frequency: 'one_time',
    checklist_items: taskChecklistItems.filter(({ text }) => text.trim() !== ''),
  };
  // An update names its task in the path. A new task has no id yet, so request_key goes along with
  // it instead.
  if (editedTask) await request('PUT', `/api/accountant/tasks/${editedTask.id}`, body);
  else await request('POST', '/api/accountant/tasks', { ...body, request_key });
  showNotice(`Task ${editedTask ? 'updated' : 'created'} successfully`, 'success');
  await tasksChanged();
  return true;
}

/**
 * Reached from the Delete button, which is shown for an existing task, hence the assertion. When
 * the deletion doesn't go through, the form stays open as it was. The modal is marked as saved
 * before it is closed, and the lists are refreshed after that.
 */
async function remove(): Promise<void> {
  const { id, task_name: name } = editedTask!;
  if (!(await deleteRecord(`/api/accountant/tasks/${id}`, 'task', `Delete the task "${name}"?`))) return;
  markModalSaved(modalId);
  await closeModal(modalId);
  await tasksChanged();
}

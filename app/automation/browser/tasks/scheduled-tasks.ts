// The reminders of recurring work, the most urgent first, and below them the automated jobs.
import { addStyles, draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView, whileShown } from '../../../frame/browser/view.ts';
import { formatTaskDate, getScheduleDescription, getTaskTypeLabel } from '../../common/task-words.ts';
import { type DueStatus, type ListedTask, taskKinds } from '../../common/tasks.ts';
import { loadAutomatedJobs } from '../jobs/job-panel.ts';
import { dueStatuses, statusTemplate } from './due-status.ts';
import styles from './scheduled-tasks.css' with { type: 'text' };
import {
  completeScheduledTask,
  deleteScheduledTask,
  onTasksChanged,
  runScheduledTask,
  skipScheduledTask,
  tasksPath,
} from './task-actions.ts';
import { editScheduledTask, openNewScheduledTaskModal } from './task-form.ts';
import { viewTaskHistory } from './task-history.ts';

// Mounts the view of recurring reminders and leaves a section below it for the automated jobs. The
// list reads all tasks in one request and filters them in the browser, while its figures are
// counted over the unfiltered answer. Row actions hand over to the task modules by id, and the
// list is read again when tasks change while the view is shown. A change of company clears both
// parts.
addStyles(styles);

/**
 * Shared by the button at the top and the one in the empty list, so both open the same form.
 */
const create = { text: 'New task', icon: 'add', run: () => openNewScheduledTaskModal() } as const;

// Has to run before the list is made, because the list looks up an element of this body.
mountView('scheduled-tasks', {
  actions: html`<button type="button" class="btn btn-primary writes" @click=${create.run}>${icon(create.icon)}${create.text}</button>`,
  body: html`<div id="scheduledTaskList"></div><section id="automatedJobs"></section>`,
});

/** Counts the active tasks, whatever the filters show. */
const countOf = (status: DueStatus) => (tasks: readonly ListedTask[]) =>
  tasks.filter((task) => task.is_active && task.due_status === status).length;

const options = (choices: readonly (readonly [value: string, label: string])[]) =>
  choices.map(([value, label]) => html`<option value=${value}>${label}</option>`);

/**
 * The second type is the summary: here it is the whole array of tasks, and each figure counts its
 * own share of it.
 */
const list = new RecordList<ListedTask, readonly ListedTask[]>(document.getElementById('scheduledTaskList')!, {
  records: 'tasks',
  columns: [
    { title: 'Task', show: (task) => task.task_name },
    { title: 'Type', className: 'col-type roomy', show: (task) => getTaskTypeLabel(task.task_type) },
    {
      title: 'Schedule',
      className: 'roomy',
      show: (task) => getScheduleDescription(task.schedule_type, task.schedule_day),
    },
    { title: 'Due', className: 'col-date', show: (task) => html`${formatTaskDate(task.due_date)}` },
    { title: 'Status', className: 'col-status', show: statusTemplate },
  ],
  nameOf: (task) => task.task_name,
  figures: [
    { title: 'Overdue', count: countOf('overdue'), isBad: true, id: 'taskOverdueCount' },
    { title: 'Due Today', count: countOf('due_today'), id: 'taskDueTodayCount' },
    { title: 'Upcoming', count: countOf('upcoming'), id: 'taskUpcomingCount' },
    { title: 'Active Tasks', count: (tasks) => tasks.filter((task) => task.is_active).length, id: 'taskTotalCount' },
  ],
  filters: html`<select class="form-select" name="status" id="taskStatusFilter" aria-label="Status">
      <option value="">All Statuses</option>${options(Object.entries(dueStatuses).map(([value, { label }]) => [value, label]))}</select>
    <select class="form-select" name="type" id="taskTypeFilter" aria-label="Type">
      <option value="">All Types</option>${options(Object.entries(taskKinds).map(([value, { label }]) => [value, label]))}</select>
    <label class="checkbox"><input type="checkbox" name="inactive" id="showInactiveTasks"> Show inactive</label>`,
  // The choices in the query are applied here and not sent to the server. A task has to pass all
  // three: activity, status and type. An empty choice lets every task through.
  async read(query) {
    const tasks = await request<ListedTask[]>('GET', tasksPath);
    const [status, type] = [query.get('status'), query.get('type')];
    // Where all are inactive, an empty list would hide the box that shows them.
    const showsInactive = query.has('inactive') || !tasks.some((task) => task.is_active);
    // With three tasks, all inactive, the list shows all three although the box is not ticked. As
    // soon as one task is active, the inactive ones appear only when asked for.
    const rows = tasks.filter(
      (task) =>
        (task.is_active || showsInactive) &&
        (!status || task.due_status === status) &&
        (!type || task.task_type === type),
    );
    // The unfiltered tasks go along as the summary, so choosing 'Overdue' shortens the list but
    // leaves the other figures as they were.
    return { rows, summary: tasks };
  },
  open: ({ id }) => viewTaskHistory(id),
  rowActions: [
    { text: 'Complete', icon: 'done', run: ({ id }) => completeScheduledTask(id) },
    {
      text: 'Run',
      icon: 'forward',
      reads: true,
      run: ({ id }) => runScheduledTask(id),
      // Needs both the task's own setting and a kind that has somewhere to go. A type missing from
      // taskKinds counts as having nowhere, instead of throwing.
      isOffered: (task) => task.quick_action_enabled && Boolean(taskKinds[task.task_type]?.navigate),
    },
    { text: 'Skip', icon: 'last', run: ({ id }) => skipScheduledTask(id) },
    { text: 'History', icon: 'clock', reads: true, run: ({ id }) => viewTaskHistory(id) },
    { text: 'Edit', icon: 'edit', run: ({ id }) => editScheduledTask(id) },
    { text: 'Delete', icon: 'delete', run: ({ id }) => deleteScheduledTask(id) },
  ],
  create,
  empty: {
    icon: 'calendar',
    title: 'No tasks yet',
    text: 'Plan what has to be done each week or month, and the dashboard reminds you.',
  },
});

// Tasks and jobs are read side by side; neither waits for the other.
registerView('scheduled-tasks', { onShow: () => Promise.all([list.load(), loadAutomatedJobs()]) });
onCompanyChanged(() => {
  list.reset();
  // The jobs are not part of the list, so resetting it would leave the former company's jobs
  // standing here.
  draw(document.getElementById('automatedJobs')!, null);
});

/**
 * Has to stand above the next line, which uses its value at once; a constant, unlike a function
 * declaration, can't be used before it is set.
 */
export const loadScheduledTasks = (): Promise<void> => list.load();
onTasksChanged(whileShown('scheduled-tasks', loadScheduledTasks));

export const filterScheduledTasks = (): Promise<void> => list.load(1);

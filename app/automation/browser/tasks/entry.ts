// Reminders of recurring work, and below them what the server does by itself.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Tells the frame what this area offers: a view, its dialogs, its published functions and a
 * dashboard tile. Each comes with a function that imports its module when called, so this
 * description loads without pulling in the code behind it.
 */
const list = () => import('./scheduled-tasks.ts');
const form = () => import('./task-form.ts');
const history = () => import('./task-history.ts');
const tile = () => import('./dashboard-tasks.ts');

/**
 * The names are plain strings and have to match the modules: 'scheduled-tasks' is the view mounted
 * there, 'dashboardTasksWidget' the element the tile draws into, and the offered names are exports
 * of the module beside them.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'scheduled-tasks',
      contentId: 'scheduledTasksContent',
      title: 'Scheduled Tasks',
      icon: 'clock',
      group: 'Accounting',
      load: list,
    },
  ],
  modals: [
    { id: 'scheduledTaskModal', load: form },
    { id: 'taskHistoryModal', load: history },
    { id: 'automatedJobConfigModal', load: () => import('../jobs/job-form.ts') },
  ],
  published: [
    offer(list, 'filterScheduledTasks', 'loadScheduledTasks'),
    offer(form, 'editScheduledTask', 'openNewScheduledTaskModal'),
    offer(history, 'viewTaskHistory'),
    offer(
      () => import('./task-actions.ts'),
      'completeScheduledTask',
      'deleteScheduledTask',
      'runScheduledTask',
      'skipScheduledTask',
    ),
    offer(tile, 'loadDashboardTasks', 'updateDashboardTasksWidget'),
    offer(
      () => import('../jobs/job-panel.ts'),
      'configureAutomatedJob',
      'loadAutomatedJobs',
      'runAutomatedJobNow',
      'toggleAutomatedJob',
    ),
  ],
  tiles: [{ id: 'dashboardTasksWidget', fill: async () => (await tile()).loadDashboardTasks() }],
};

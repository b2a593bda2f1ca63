// Reminders of recurring work, and below them what the server does by itself.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

const list = () => import('./scheduled-tasks.ts');
const form = () => import('./task-form.ts');
const history = () => import('./task-history.ts');
const tile = () => import('./dashboard-tasks.ts');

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
    { names: ['filterScheduledTasks', 'loadScheduledTasks'], load: list },
    { names: ['editScheduledTask', 'openNewScheduledTaskModal'], load: form },
    { names: ['viewTaskHistory'], load: history },
    {
      names: ['completeScheduledTask', 'deleteScheduledTask', 'runScheduledTask', 'skipScheduledTask'],
      load: () => import('./task-actions.ts'),
    },
    { names: ['loadDashboardTasks', 'updateDashboardTasksWidget'], load: tile },
    {
      names: ['configureAutomatedJob', 'loadAutomatedJobs', 'runAutomatedJobNow', 'toggleAutomatedJob'],
      load: () => import('../jobs/job-panel.ts'),
    },
  ],
  tiles: [{ id: 'dashboardTasksWidget', fill: async () => (await tile()).loadDashboardTasks() }],
};

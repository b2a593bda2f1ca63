// What the accountant's workspace offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';
import { state } from '../../../frame/browser/state.ts';

/**
 * Registers the practice view, its modals and the functions that the page may call by name. The
 * modules behind them are named only in dynamic imports, so nothing here pulls one in before its
 * loader is called. A loader shared by several entries, such as this one, is kept in a constant.
 */
const workspace = () => import('./workspace.ts');
const templates = () => import('./templates/templates.ts');

export const entry: AreaEntry = {
  views: [
    {
      view: 'practice',
      contentId: 'practiceContent',
      title: 'Practice',
      icon: 'customer',
      group: 'Accounting',
      // A missing role counts as admin, so the view is also offered while no role is known. A role
      // outside the list gets false, and so does an empty one, as ?? replaces only null and
      // undefined.
      isOffered: () => ['admin', 'manager', 'accountant'].includes(state.role ?? 'admin'),
      load: workspace,
    },
  ],
  modals: [
    { id: 'templateModal', load: () => import('./templates/template-form.ts') },
    { id: 'applyTemplateModal', load: () => import('./templates/template-applying.ts') },
    { id: 'noteModal', load: () => import('./notes/note-form.ts') },
    { id: 'taskModal', load: () => import('./tasks/task-form.ts') },
    { id: 'messageModal', load: () => import('./messages/message-form.ts') },
    { id: 'accountantTimeModal', load: () => import('./time/time-form.ts') },
  ],
  published: [
    offer(workspace, 'showAccountantSection'),
    offer(
      () => import('./client-dashboard.ts'),
      'filterClients',
      'loadClientDashboard',
      'switchToCompanyFromDashboard',
    ),
    offer(templates, 'applyTemplate', 'showCreateTemplateModal', 'showEditTemplateModal'),
    offer(() => import('./notes/notes.ts'), 'showCreateNoteModal', 'showEditNoteModal'),
    offer(() => import('./tasks/tasks.ts'), 'showCreateTaskModal', 'showEditTaskModal'),
  ],
};

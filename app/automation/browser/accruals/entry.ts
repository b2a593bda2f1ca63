// What accrual schedules offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Declares the accruals view, its modal and the functions it publishes, with importers that fetch
 * the code when they are called.
 */
const accruals = () => import('./accruals.ts');
const form = () => import('./accrual-form.ts');

/**
 * The view name and the modal id must equal the constants in the two modules, which mount
 * themselves under these names when they are imported.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'accrual-schedules',
      contentId: 'accrualSchedulesContent',
      title: 'Accruals',
      icon: 'split',
      group: 'Accounting',
      load: accruals,
    },
  ],
  modals: [{ id: 'accrualScheduleModal', load: form }],
  published: [
    offer(
      accruals,
      'deleteAccrualSchedule',
      'loadAccrualSchedules',
      'postAllPendingAccruals',
      'postSingleAccrual',
      'showAccrualTab',
      'toggleAccrualActive',
      'viewAccrualHistory',
    ),
    offer(form, 'calculatePerPeriod', 'openAccrualScheduleModal', 'saveAccrualSchedule', 'updateAccrualTypeHelp'),
  ],
};

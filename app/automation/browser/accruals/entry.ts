// What accrual schedules offer to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

const accruals = () => import('./accruals.ts');
const form = () => import('./accrual-form.ts');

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
    {
      names: [
        'deleteAccrualSchedule',
        'loadAccrualSchedules',
        'postAllPendingAccruals',
        'postSingleAccrual',
        'showAccrualTab',
        'toggleAccrualActive',
        'viewAccrualHistory',
      ],
      load: accruals,
    },
    {
      names: ['calculatePerPeriod', 'openAccrualScheduleModal', 'saveAccrualSchedule', 'updateAccrualTypeHelp'],
      load: form,
    },
  ],
};

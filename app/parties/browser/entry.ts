// What customers, vendors and sales reps offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  modals: [
    { id: 'entityTypeSelectionModal', load: () => import('./entity-type-choice.ts') },
    { id: 'quickCreateModal', load: () => import('./quick-create.ts') },
    { id: 'salesRepModal', load: () => import('./sales-reps.ts') },
  ],
  published: [
    {
      names: ['cancelEntityTypeSelection', 'selectEntityType'],
      load: () => import('./entity-type-choice.ts'),
    },
    {
      names: ['openNewCustomerModal', 'openNewVendorModal', 'saveQuickCreate'],
      load: () => import('./quick-create.ts'),
    },
    {
      names: [
        'handleMultiSelectCb',
        'renderCustomerMultiSelectView',
        'renderVendorMultiSelectView',
        'toggleMultiSelect',
        'toggleMultiSelectAllItems',
      ],
      load: () => import('./party-multi-select.ts'),
    },
    {
      names: ['dpLoadSalesReps', 'dpPopulateSalesRepDropdown'],
      load: () => import('./sales-rep-picker.ts'),
    },
    {
      names: [
        'deleteSalesRep',
        'editSalesRep',
        'loadSalesReps',
        'openSalesRepModal',
        'salesRepCreateMatchingVendor',
        'saveSalesRep',
      ],
      load: () => import('./sales-reps.ts'),
    },
  ],
  settings: [
    {
      section: 'tracking-dimensions',
      title: 'Sales reps',
      show: async (container) => (await import('./sales-reps.ts')).showSalesReps(container),
    },
  ],
};

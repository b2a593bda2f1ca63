// What forms for customers, vendors and sales reps offer to the page. Their lists and records belong to the areas that know
// what was bought and sold.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  modals: [
    { id: 'newCustomerModal', load: () => import('./customer-form.ts') },
    { id: 'newVendorModal', load: () => import('./vendor-form.ts') },
    { id: 'multiAddClientsModal', load: () => import('./multi-add.ts') },
    { id: 'multiAddVendorsModal', load: () => import('./multi-add.ts') },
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
      names: ['deleteCustomer', 'editCustomer', 'openNewCustomerModal', 'toggleCustomerStatus'],
      load: () => import('./customer-form.ts'),
    },
    {
      names: ['deleteVendor', 'editVendor', 'openNewVendorModal', 'toggleVendorStatus'],
      load: () => import('./vendor-form.ts'),
    },
    { names: ['openMultiAddClients', 'openMultiAddVendors'], load: () => import('./multi-add.ts') },
    { names: ['saveQuickCreate'], load: () => import('./quick-create.ts') },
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
  quickActions: [
    { label: 'Customer', group: 'Sales', run: async () => (await import('./customer-form.ts')).openNewCustomerModal() },
    { label: 'Vendor', group: 'Purchases', run: async () => (await import('./vendor-form.ts')).openNewVendorModal() },
  ],
  settings: [
    {
      section: 'tracking-dimensions',
      title: 'Sales reps',
      show: async (container) => (await import('./sales-reps.ts')).showSalesReps(container),
    },
  ],
};

// What forms for customers, vendors and sales reps offer to the page. Their lists and records belong to the areas that know
// what was bought and sold.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Everything here is a promise to load, not the code itself: the modules are imported when one of
 * the functions runs. Importing a form module also mounts its modal, which is why a modal's id is
 * paired with an import and nothing more. The ids have to match those the modules mount, and the
 * names given to offer have to match their exports. Both are plain text, so a rename must be made
 * in both places. Two ids may share a module, as with multi-add: it is evaluated once and mounts
 * both of its modals then.
 */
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
    offer(() => import('./entity-type-choice.ts'), 'cancelEntityTypeSelection', 'selectEntityType'),
    offer(
      () => import('./customer-form.ts'),
      'deleteCustomer',
      'editCustomer',
      'openNewCustomerModal',
      'toggleCustomerStatus',
    ),
    offer(() => import('./vendor-form.ts'), 'deleteVendor', 'editVendor', 'openNewVendorModal', 'toggleVendorStatus'),
    offer(() => import('./multi-add.ts'), 'openMultiAddClients', 'openMultiAddVendors'),
    offer(() => import('./quick-create.ts'), 'saveQuickCreate'),
    offer(() => import('./sales-rep-picker.ts'), 'dpLoadSalesReps', 'dpPopulateSalesRepDropdown'),
    offer(
      () => import('./sales-reps.ts'),
      'deleteSalesRep',
      'editSalesRep',
      'loadSalesReps',
      'openSalesRepModal',
      'salesRepCreateMatchingVendor',
      'saveSalesRep',
    ),
  ],
  quickActions: [
    { label: 'Customer', group: 'Sales', run: async () => (await import('./customer-form.ts')).openNewCustomerModal() },
    { label: 'Vendor', group: 'Purchases', run: async () => (await import('./vendor-form.ts')).openNewVendorModal() },
  ],
  settings: [
    {
      section: 'tracking-dimensions',
      title: 'Sales reps',
      // The section's code is fetched when it is shown, and draws into the container it is given.
      show: async (container) => (await import('./sales-reps.ts')).showSalesReps(container),
    },
  ],
};

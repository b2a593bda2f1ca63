// What customers, vendors and sales reps offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'customers',
      contentId: 'customersContent',
      title: 'Customers',
      icon: 'customer',
      group: 'Sales',
      load: () => import('./customers.ts'),
    },
    {
      view: 'customer',
      contentId: 'customerDetailView',
      title: 'Customer',
      icon: 'customer',
      load: () => import('./customer.ts'),
    },
  ],
  modals: [
    { id: 'newCustomerModal', load: () => import('./customer-form.ts') },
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
      names: [
        'clearCustomerListSearch',
        'displayCustomers',
        'ensureCustomerListLoaded',
        'filterCustomers',
        'loadCustomers',
        'toggleInactiveCustomers',
      ],
      load: () => import('./customers.ts'),
    },
    {
      names: [
        'clearCustomerFilters',
        'closeCustomerDetail',
        'editCurrentCustomer',
        'loadCustomerHistory',
        'loadCustomerSummary',
        'switchCustomerTab',
        'viewCustomerDetail',
      ],
      load: () => import('./customer.ts'),
    },
    {
      names: ['deleteCustomer', 'editCustomer', 'openNewCustomerModal', 'toggleCustomerStatus'],
      load: () => import('./customer-form.ts'),
    },
    { names: ['openMultiAddClients', 'openMultiAddVendors'], load: () => import('./multi-add.ts') },
    { names: ['loadIntercompanyPartners'], load: () => import('./intercompany-partner.ts') },
    { names: ['openNewVendorModal', 'saveQuickCreate'], load: () => import('./quick-create.ts') },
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
  quickActions: [{ label: 'Customer', run: async () => (await import('./customer-form.ts')).openNewCustomerModal() }],
  settings: [
    {
      section: 'tracking-dimensions',
      title: 'Sales reps',
      show: async (container) => (await import('./sales-reps.ts')).showSalesReps(container),
    },
  ],
};

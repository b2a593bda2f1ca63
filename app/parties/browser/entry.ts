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
    {
      view: 'vendors',
      contentId: 'vendorsContent',
      title: 'Vendors',
      icon: 'vendor',
      group: 'Purchases',
      load: () => import('./vendors.ts'),
    },
    {
      view: 'vendor',
      contentId: 'vendorDetailView',
      title: 'Vendor',
      icon: 'vendor',
      load: () => import('./vendor.ts'),
    },
  ],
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
    { names: ['loadVendors', 'renderVendors'], load: () => import('./vendors.ts') },
    { names: ['loadVendorHistory', 'loadVendorSummary', 'viewVendorDetail'], load: () => import('./vendor.ts') },
    {
      names: ['deleteVendor', 'editVendor', 'openNewVendorModal', 'toggleVendorStatus'],
      load: () => import('./vendor-form.ts'),
    },
    { names: ['openMultiAddClients', 'openMultiAddVendors'], load: () => import('./multi-add.ts') },
    { names: ['loadIntercompanyPartners'], load: () => import('./intercompany-partner.ts') },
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

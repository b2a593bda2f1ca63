// What products and services offer to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'products',
      contentId: 'productsContent',
      title: 'Products & Services',
      icon: 'product',
      group: 'Sales',
      load: () => import('./products.ts'),
    },
    {
      view: 'inventory',
      contentId: 'inventoryContent',
      title: 'Inventory',
      icon: 'tag',
      group: 'Purchases',
      load: () => import('./stock/workspace.ts'),
    },
  ],
  modals: [
    { id: 'inventoryLocationModal', load: () => import('./stock/location-form.ts') },
    { id: 'receiveInventoryModal', load: () => import('./stock/receipt-form.ts') },
    { id: 'inventoryAdjustmentModal', load: () => import('./stock/adjustment-form.ts') },
    { id: 'buildHistoryModal', load: () => import('./assemblies/build-history.ts') },
    { id: 'assemblyBomImportModal', load: () => import('./assemblies/recipe-import.ts') },
    { id: 'productModal', load: () => import('./product-form.ts') },
    { id: 'productCategoriesModal', load: () => import('./category-list.ts') },
  ],
  published: [
    {
      names: ['clearProductFilters', 'deleteProduct', 'displayProducts', 'loadProducts', 'toggleProductStatus'],
      load: () => import('./products.ts'),
    },
    { names: ['openEditProductModal', 'openNewProductModal'], load: () => import('./product-form.ts') },
    { names: ['openManageCategoriesModal'], load: () => import('./category-list.ts') },
    { names: ['pcApplyClassFromProduct', 'pcLoadCategories'], load: () => import('./categories.ts') },
    {
      names: [
        'showInventoryAdjustments',
        'showInventoryDashboard',
        'showInventoryLocations',
        'showInventoryReceive',
        'showInventoryReports',
        'showInventorySettings',
      ],
      load: () => import('./stock/workspace.ts'),
    },
    { names: ['loadInventoryDashboard'], load: () => import('./stock/stock-list.ts') },
    { names: ['viewProductMovements'], load: () => import('./stock/movements.ts') },
    {
      names: ['deleteInventoryLocation', 'editLocation', 'openNewLocationModal'],
      load: () => import('./stock/location-form.ts'),
    },
    { names: ['loadInventoryLocations'], load: () => import('./stock/locations.ts') },
    { names: ['openNewReceiptModal'], load: () => import('./stock/receipt-form.ts') },
    { names: ['deleteInventoryReceipt', 'loadInventoryReceipts'], load: () => import('./stock/receipts.ts') },
    { names: ['openNewAdjustmentModal'], load: () => import('./stock/adjustment-form.ts') },
    {
      names: ['deleteAdjustment', 'loadInventoryAdjustments', 'postAdjustment'],
      load: () => import('./stock/adjustments.ts'),
    },
    { names: ['viewAdjustment', 'viewReceipt'], load: () => import('./stock/stored-records.ts') },
    { names: ['openAssemblyBomImportModal'], load: () => import('./assemblies/recipe-import.ts') },
  ],
  owners: {
    receipt: async (id) => (await import('./stock/stored-records.ts')).viewReceipt(id),
    adjustment: async (id) => (await import('./stock/stored-records.ts')).viewAdjustment(id),
    build: async (id) => (await import('./stock/stored-records.ts')).viewBuild(id),
  },
  quickActions: [
    {
      label: 'Product or service',
      group: 'Sales',
      run: async () => (await import('./product-form.ts')).openNewProductModal(),
    },
    {
      label: 'Goods received',
      group: 'Purchases',
      run: async () => (await import('./stock/receipt-form.ts')).openNewReceiptModal(),
    },
  ],
};

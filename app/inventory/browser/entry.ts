// What products and services offer to the page.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';

/**
 * Every module here is named inside a function, so it is loaded when that function is called and
 * not with this entry. The names are plain strings to be kept in step by hand: a modal's id is the
 * one its module passes to `mountModal`, and an offered name is one the module exports.
 * `productCategoryModal` has no line of its own, as `category-list.ts` mounts it together with
 * `productCategoriesModal`.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'products',
      contentId: 'productsContent',
      title: 'Products & Services',
      icon: 'product',
      group: 'Sales',
      // The same module also backs the first `offer` below. A module is evaluated once however
      // often it is imported, so both work on the same state.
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
    offer(
      () => import('./products.ts'),
      'clearProductFilters',
      'deleteProduct',
      'displayProducts',
      'loadProducts',
      'toggleProductStatus',
    ),
    offer(() => import('./product-form.ts'), 'openEditProductModal', 'openNewProductModal'),
    offer(() => import('./category-list.ts'), 'openManageCategoriesModal'),
    offer(() => import('./categories.ts'), 'pcApplyClassFromProduct', 'pcLoadCategories'),
    offer(
      () => import('./stock/workspace.ts'),
      'showInventoryAdjustments',
      'showInventoryDashboard',
      'showInventoryLocations',
      'showInventoryReceive',
      'showInventoryReports',
      'showInventorySettings',
    ),
    offer(() => import('./stock/stock-list.ts'), 'loadInventoryDashboard'),
    offer(() => import('./stock/movements.ts'), 'viewProductMovements'),
    offer(() => import('./stock/location-form.ts'), 'deleteInventoryLocation', 'editLocation', 'openNewLocationModal'),
    offer(() => import('./stock/locations.ts'), 'loadInventoryLocations'),
    offer(() => import('./stock/receipt-form.ts'), 'openNewReceiptModal'),
    offer(() => import('./stock/receipts.ts'), 'deleteInventoryReceipt', 'loadInventoryReceipts'),
    offer(() => import('./stock/adjustment-form.ts'), 'openNewAdjustmentModal'),
    offer(() => import('./stock/adjustments.ts'), 'deleteAdjustment', 'loadInventoryAdjustments', 'postAdjustment'),
    offer(() => import('./stock/stored-records.ts'), 'viewAdjustment', 'viewReceipt'),
    offer(() => import('./assemblies/recipe-import.ts'), 'openAssemblyBomImportModal'),
  ],
  owners: {
    // Opens a stored record from its kind and id. The three kinds share one module, and each waits
    // for it to load before calling its own viewer with the id unchanged.
    receipt: async (id) => (await import('./stock/stored-records.ts')).viewReceipt(id),
    adjustment: async (id) => (await import('./stock/stored-records.ts')).viewAdjustment(id),
    build: async (id) => (await import('./stock/stored-records.ts')).viewBuild(id),
  },
  quickActions: [
    {
      label: 'Product or service',
      group: 'Sales',
      // The import has to finish before the form can be opened. It calls the function that is also
      // offered as `openNewProductModal`, so both ways lead to the same form.
      run: async () => (await import('./product-form.ts')).openNewProductModal(),
    },
    {
      label: 'Goods received',
      group: 'Purchases',
      run: async () => (await import('./stock/receipt-form.ts')).openNewReceiptModal(),
    },
  ],
};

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
  ],
  modals: [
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
  ],
  quickActions: [
    {
      label: 'Product or service',
      group: 'Sales',
      run: async () => (await import('./product-form.ts')).openNewProductModal(),
    },
  ],
};

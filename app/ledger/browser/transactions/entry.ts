// What the list of transactions offers to the page.
import type { AreaEntry } from '../../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'transactions',
      contentId: 'transactionsContent',
      title: 'Transactions',
      icon: 'journal',
      group: 'Accounting',
      load: () => import('./transactions-hub.ts'),
    },
  ],
  modals: [{ id: 'importTransactionsModal', load: () => import('./transaction-import.ts') }],
  published: [
    {
      names: [
        'deleteTransaction',
        'editTransaction',
        'openAdvancedTransactionEditor',
        'openTransactionByType',
        'viewTransactionDetails',
      ],
      load: () => import('./transaction-editing.ts'),
    },
    {
      names: [
        'applyTransactionFilters',
        'bulkOperations',
        'clearTransactionFilters',
        'displayTransactions',
        'executeBulkOperation',
        'exportSelectedTransactions',
        'exportTransactions',
        'loadTransactions',
        'toggleAllTransactions',
        'toggleReconciliationStatus',
        'updateSelectedTransactions',
      ],
      load: () => import('./transactions-hub.ts'),
    },
    { names: ['populateEntityFilters'], load: () => import('./transaction-filters.ts') },
    { names: ['exportTransactionsToCSV'], load: () => import('./transaction-export.ts') },
    { names: ['importTransactions'], load: () => import('./transaction-import.ts') },
    { names: ['parseCSVDate', 'parseCSVTransaction'], load: () => import('./transaction-csv.ts') },
    { names: ['createQuickEntry'], load: () => import('./quick-entry.ts') },
  ],
  owners: { transaction: async (id) => (await import('./transaction-editing.ts')).editTransaction(id) },
};
